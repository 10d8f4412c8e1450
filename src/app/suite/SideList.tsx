/** The list beside a module's page: a `nav.side-list` with heads and entries in a `div.side-entries`. */
import type { ComponentPropsWithRef } from "react";
import { IconButton } from "../controls/Button.tsx";
import { Icon } from "../icons/Icon.tsx";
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

interface SideFoldProps {
  label: string;
  count: number;
  isOpen: boolean;
  onToggle(): void;
}

/** The rest of a long list, after what the user looks for most. */
export const SideFold = ({ label, count, isOpen, onToggle }: SideFoldProps) => (
  <SideEntry aria-expanded={isOpen} onClick={onToggle}>
    <Icon name={isOpen ? "chevron-down" : "chevron-right"} size={14} />
    <span className="side-name">{label}</span>
    <small>{count}</small>
  </SideEntry>
);
