/** The list beside a module's page: a `nav.side-list` with heads and entries in a `div.side-entries`. */
import type { ComponentPropsWithRef } from "react";
import { IconButton } from "../controls/Button.tsx";
import "./sideList.css";

interface SideHeadProps {
  title: string;
  /** What the plus button does: "New channel". */
  action?: string;
  onAction?(): void;
}

export const SideHead = ({ title, action, onAction }: SideHeadProps) => (
  <div className="side-head">
    <h3>{title}</h3>
    {action && <IconButton icon="plus" size={13} label={action} onClick={onAction} />}
  </div>
);

interface SideEntryProps extends ComponentPropsWithRef<"button"> {
  isOpen?: boolean;
}

/** Holds an icon, a `span.side-name`, and what there is to say about it. */
export const SideEntry = ({ isOpen, className = "", ...rest }: SideEntryProps) => (
  <button
    type="button"
    {...rest}
    className={`side-entry ${className}`}
    aria-current={isOpen ? "page" : undefined}
  />
);
