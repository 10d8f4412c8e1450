/*
 * Draws an on/off button that keeps no state: a click reports the opposite of `checked`, and the
 * switch moves once the caller passes that back.
 */
import "./switch.css";

export interface SwitchProps {
  checked: boolean;
  onChange(on: boolean): void;
  disabled?: boolean;
  "aria-label"?: string;
  "aria-labelledby"?: string;
  "aria-describedby"?: string;
  "data-tip"?: string;
}

export function Switch({ checked, onChange, ...rest }: SwitchProps) {
  return (
    <button
      type="button"
      {...rest}
      role="switch"
      aria-checked={checked}
      className="switch"
      onClick={() => onChange(!checked)}
    />
  );
}
