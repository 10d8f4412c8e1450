/*
 * Shows the on-demand switch, the credit balance with its packs, and the automatic top-up below
 * the usage pools. What is on or off comes from the record, while each change goes through the
 * callbacks of `usage`, which put the cloud's answer into a new record. Only the two top-up
 * amounts are kept here, until the switch sends them. While a change is under way, the switches
 * and the buy buttons are disabled.
 */
import { type ReactNode, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { NumberField } from "../../app/controls/NumberField.tsx";
import { Switch } from "../../app/controls/Switch.tsx";
import type { UsagePools } from "../../services/controlPlane/usagePools.ts";
import { formatUsdOrUnlimited } from "./money.ts";
import type { Usage } from "./useUsage.ts";

/**
 * Stands in only when the record names no packs; an empty list from the record shows no buttons.
 */
const DEFAULT_PACKS = [10, 25, 50];

/** What happens when the included usage is used up. */
export function CreditControls({ usage, record }: { usage: Usage; record: UsagePools }) {
  // Kept as text, so that a field can be empty while someone types. The switch turns both into
  // numbers: an empty field becomes 0, which `useUsage` refuses as below the minimum. Since they
  // live here and not in the fields, what was typed outlasts the hiding of the fields while top-up
  // is on.
  const [threshold, setThreshold] = useState("5");
  const [amount, setAmount] = useState("25");
  const { isBusy, problem, notice } = usage;
  const { auto_topup_enabled: isTopupOn = false, on_demand_enabled: isOnDemand } = record;
  return (
    <>
      <UsageRow
        title="On-demand billing"
        text={
          isOnDemand
            ? "On — usage beyond included (and credits) is billed monthly."
            : "Off — after included usage, requests use credits, then stop."
        }
        control={(label) => (
          <Switch
            aria-labelledby={label}
            checked={isOnDemand}
            disabled={isBusy}
            onChange={usage.toggleOnDemand}
          />
        )}
      />
      <UsageRow
        title={`Credits · ${formatUsdOrUnlimited(record.credit_balance_usd ?? 0)}`}
        text="Prepaid, used after included usage. Never expire."
      />
      <div className="usage-packs">
        {(record.credit_packs_usd ?? DEFAULT_PACKS).map((size) => (
          <Button key={size} disabled={isBusy} onClick={() => usage.buy(size)}>
            Buy ${size}
          </Button>
        ))}
      </div>
      <UsageRow
        title="Auto top-up"
        text={
          isTopupOn
            ? `On — adds ${formatUsdOrUnlimited(record.auto_topup_amount_usd)} when credits fall below ${formatUsdOrUnlimited(record.auto_topup_threshold_usd)}.`
            : "Charge your saved card automatically when credits run low."
        }
        control={(label) => (
          <Switch
            aria-labelledby={label}
            checked={isTopupOn}
            disabled={isBusy}
            onChange={() => usage.toggleTopup(Number(threshold), Number(amount))}
          />
        )}
      />
      {!isTopupOn && (
        <div className="usage-topup">
          <AmountField label="When below $" value={threshold} min={1} onChange={setThreshold} />
          <AmountField label="add $" value={amount} min={10} onChange={setAmount} />
        </div>
      )}
      {record.auto_topup_last_error && <p className="is-error">{record.auto_topup_last_error}</p>}
      {notice && <p role="status">{notice}</p>}
      {problem && (
        <p className="is-error" role="alert">
          {problem}
        </p>
      )}
    </>
  );
}

interface UsageRowProps {
  title: string;
  text: string;
  /**
   * Gets the id of the row's title, so that a switch without a text of its own can be named by it
   * through `aria-labelledby`. Rows that only inform leave it out.
   */
  control?(labelId: string): ReactNode;
}

function UsageRow({ title, text, control }: UsageRowProps) {
  // Several rows stand on the page at once, so each needs an id of its own.
  const id = useId();
  return (
    <div className="usage-row">
      <div>
        <strong id={id}>{title}</strong>
        <small>{text}</small>
      </div>
      {control?.(id)}
    </div>
  );
}

interface AmountFieldProps {
  label: string;
  value: string;
  min: number;
  onChange(text: string): void;
}

/**
 * The limits repeat the ranges in `useUsage.ts`, 1 to 500 for the threshold and 10 to 500 for the
 * amount; change both places together.
 */
const AmountField = ({ label, value, min, onChange }: AmountFieldProps) => (
  <NumberField label={label} min={min} max={500} value={value} onChange={onChange} />
);
