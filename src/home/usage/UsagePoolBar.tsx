/*
 * Draws one pool as a bar with its amounts and a note that tells unlimited, used up, or what
 * remains.
 */
import type { UsagePool } from "../../services/controlPlane/usagePools.ts";
import { formatUsdOrUnlimited } from "./money.ts";

export function UsagePoolBar({ pool }: { pool: UsagePool }) {
  const { included_usd: included, used_usd: used = 0, remaining_usd: remaining } = pool;
  // An included amount of 0 is a limit like others; only null or a missing one means unlimited.
  const isUnlimited = included === null || included === undefined;
  const isOver = !isUnlimited && used > included;
  // Without an included amount, or with 0, there is nothing to divide by. Otherwise 30 used of 20
  // would be 150 percent, and the cap keeps the bar at 100.
  const percent = included ? Math.min(100, (used / included) * 100) : 0;
  const note = isUnlimited
    ? "Unlimited (Enterprise)"
    : isOver
      ? "Included used — on-demand rates apply"
      : `${formatUsdOrUnlimited(remaining)} remaining this cycle`;
  return (
    <div className="usage-pool">
      <div className="usage-pool-head">
        <span>{pool.pool === "auto" ? "Auto + Composer" : "API"}</span>
        <span>
          {formatUsdOrUnlimited(used)}
          {!isUnlimited && ` / ${formatUsdOrUnlimited(included)}`}
        </span>
      </div>
      <div className={`usage-bar ${isOver ? "is-over" : ""}`}>
        <span style={{ width: `${percent}%` }} />
      </div>
      <small>{note}</small>
    </div>
  );
}
