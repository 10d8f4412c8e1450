/*
 * Shows the account's plan and how much of the included usage is spent. The page fetches the usage
 * pools when it opens, keeps the one named "auto", and derives both the text and the meter from
 * it. That one state also tells loading from failure, so the helpers take a missing pool as well.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { capitalize } from "../../lib/format/capitalize.ts";
import { getAccount } from "../../services/account.ts";
import { webAppBase } from "../../services/controlPlane/index.ts";
import { fetchUsagePools, type UsagePool } from "../../services/controlPlane/usagePools.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import "./usagePage.css";

/** First day of the next month. */
function resetDate(today = new Date()): string {
  // Months count from 0 and `Date` carries over: in December this asks for month 12, which is
  // January 1 of the next year.
  const date = new Date(today.getFullYear(), today.getMonth() + 1, 1);
  return date.toLocaleDateString(undefined, { month: "short", day: "numeric", year: "numeric" });
}

export function UsagePage() {
  // undefined: still loading. null: no answer, or no such pool in it.
  const [pool, setPool] = useState<UsagePool | null | undefined>();
  useEffect(() => {
    const request = new AbortController();
    void fetchUsagePools(request.signal).then((usage) => {
      // An answer that arrives after the page has closed is dropped.
      if (!request.signal.aborted) setPool(usage?.pools.find((other) => other.pool === "auto") ?? null);
    });
    return () => request.abort();
  }, []);
  const plan = getAccount()?.plan;
  // Without a pool, `included_usd` is undefined and not null, so the meter stands at 0% then; an
  // unlimited pool hides it.
  return (
    <>
      <SettingsPageHeader title="Plan & Usage" />
      <SettingsSection>
        {plan && (
          <SettingsRow label="Plan" description={capitalize(plan)}>
            <Button icon="external-link" onClick={() => void openExternalUrl(`${webAppBase()}/dashboard`)}>
              Open Dashboard
            </Button>
          </SettingsRow>
        )}
        <SettingsRow stacked label="Included Usage" description={textOf(pool)}>
          {pool?.included_usd !== null && <Meter percent={percentOf(pool)} />}
        </SettingsRow>
      </SettingsSection>
    </>
  );
}

function textOf(pool: UsagePool | null | undefined): string {
  if (pool === undefined) return "Loading…";
  if (pool === null) return "The usage couldn't be read. Are you online?";
  return pool.included_usd === null ? "Unlimited" : `Resets ${resetDate()}`;
}

/**
 * 7.5 of 20 dollars is 37.5, shown as 38; 30 of 20 is cut to 100. A missing or zero allowance
 * gives 0 and avoids dividing by it.
 */
const percentOf = (pool: UsagePool | null | undefined): number =>
  pool?.included_usd ? Math.min(100, Math.round(((pool.used_usd ?? 0) / pool.included_usd) * 100)) : 0;

const Meter = ({ percent }: { percent: number }) => (
  <div className="usage-meter">
    <meter aria-label="Included usage" max={100} value={percent} />
    <strong>{percent}%</strong>
  </div>
);
