/*
 * Draws a button with a caret that tells assistive technology whether its content is open; the
 * caller holds that state.
 */
import type { ComponentPropsWithRef } from "react";
import { Codicon } from "../../app/icons/Codicon.tsx";
import "./disclosure.css";

interface Props extends ComponentPropsWithRef<"button"> {
  open: boolean;
}

/** The head of something that opens below it. */
export function Disclosure({ open, className = "", children, ...rest }: Props) {
  // aria-expanded follows the spread, so passed props can't contradict open.
  return (
    <button type="button" {...rest} aria-expanded={open} className={`disclosure ${className}`}>
      <Codicon name="chevron-right" size={12} className="disclosure-caret" />
      {children}
    </button>
  );
}
