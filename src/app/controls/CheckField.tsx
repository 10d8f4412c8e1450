import type { ReactNode } from "react";
import "./checkField.css";

interface CheckFieldProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  /** The label. */
  children: ReactNode;
}

export const CheckField = ({ children, onChange, ...rest }: CheckFieldProps) => (
  <label className="check-field">
    <input type="checkbox" {...rest} onChange={({ target }) => onChange(target.checked)} />
    <span>{children}</span>
  </label>
);
