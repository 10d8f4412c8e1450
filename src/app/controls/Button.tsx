import type { ComponentPropsWithRef, MouseEvent } from "react";
import { Icon, type IconName } from "../icons/Icon.tsx";
import { Spinner } from "./Spinner.tsx";
import "./button.css";

export interface ButtonProps extends ComponentPropsWithRef<"button"> {
  /** "primary" for the one thing that a view is about; "quiet" has no frame. Default: "secondary". */
  variant?: "primary" | "secondary" | "quiet" | "danger";
  icon?: IconName;
  /** Shows a spinner and takes no presses. */
  busy?: boolean;
}

export function Button({
  variant = "secondary",
  icon,
  busy,
  className = "",
  children,
  onClick,
  ...rest
}: ButtonProps) {
  const press = (event: MouseEvent<HTMLButtonElement>) => {
    // A double click is one press. Its second click would meet what the first has put there: the next request to
    // approve, or "Clear" in place of "Save".
    if (event.detail < 2) return onClick?.(event);
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <button
      type="button"
      {...rest}
      onClick={press}
      disabled={rest.disabled || busy}
      aria-busy={busy}
      className={`btn is-${variant} ${className}`}
    >
      {busy ? <Spinner size={13} /> : icon && <Icon name={icon} size={14} />}
      {children}
    </button>
  );
}

export interface IconButtonProps extends ComponentPropsWithRef<"button"> {
  icon: IconName;
  /** What it does: name for a screen reader and, unless `tip` says more, the tooltip. */
  label: string;
  tip?: string;
  /** Marked as switched on. */
  active?: boolean;
  size?: number;
}

export function IconButton({
  icon,
  label,
  tip,
  active,
  size = 15,
  className = "",
  ...rest
}: IconButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      aria-label={label}
      data-tip={tip ?? label}
      className={`icon-btn ${active ? "is-active" : ""} ${className}`}
    >
      <Icon name={icon} size={size} />
      {rest.children}
    </button>
  );
}
