import type { ReactNode } from "react";
import { Icon, type IconName } from "../icons/Icon.tsx";
import "./emptyState.css";

interface EmptyStateProps {
  icon?: IconName;
  title: string;
  /** What the user can do about it. */
  children?: ReactNode;
}

/** A view without content says so, and what would fill it. */
export function EmptyState({ icon, title, children }: EmptyStateProps) {
  return (
    <div className="empty">
      {icon && <Icon name={icon} size={22} strokeWidth={1.4} />}
      <strong>{title}</strong>
      {children && <div className="empty-text">{children}</div>}
    </div>
  );
}
