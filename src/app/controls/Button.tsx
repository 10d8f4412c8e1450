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

let lastPressed: Element | null = null;

/**
 * The second click of a double one means what the first has met. When that has gone, as a request that was approved,
 * the next one stands in its place.
 */
function isStray({ detail, currentTarget }: MouseEvent): boolean {
  if (detail > 1 && currentTarget !== lastPressed) return true;
  lastPressed = currentTarget;
  return false;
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
    if (!isStray(event)) return onClick?.(event);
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
