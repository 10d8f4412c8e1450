import { useState } from "react";
import { TextField } from "../../app/controls/TextField.tsx";

interface AmountFieldProps {
  label: string;
  value: number;
  onChange(value: number): void;
  disabled?: boolean;
}

/** Takes over every usable amount while it is typed; leaving the field shows the one that counts. */
export function AmountField({ label, value, onChange, disabled }: AmountFieldProps) {
  const [text, setText] = useState<string | null>(null);
  const take = (typed: string) => {
    setText(typed);
    const amount = Number(typed);
    if (typed.trim() && Number.isFinite(amount) && amount >= 0) onChange(amount);
  };
  return (
    <TextField
      className="set-amount"
      aria-label={label}
      inputMode="decimal"
      disabled={disabled}
      value={text ?? String(value)}
      onChange={(event) => take(event.target.value)}
      onBlur={() => setText(null)}
    />
  );
}
