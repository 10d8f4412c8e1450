import type { ReactNode } from "react";
import "./checkField.css";

interface CheckFieldProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  /** Where the label alone stands beside others of the same. */
  "aria-label"?: string;
  /** The label. */
  children: ReactNode;
}

export const CheckField = ({ children, onChange, ...rest }: CheckFieldProps) => (
  <label className="check-field">
    <input type="checkbox" {...rest} onChange={({ target }) => onChange(target.checked)} />
    <span>{children}</span>
  </label>
);

interface RadioFieldProps extends CheckFieldProps {
  /** All fields of which one can be chosen share this name. */
  name: string;
}

export const RadioField = ({ children, onChange, ...rest }: RadioFieldProps) => (
  <label className="check-field">
    <input type="radio" {...rest} onChange={({ target }) => onChange(target.checked)} />
    <span>{children}</span>
  </label>
);
