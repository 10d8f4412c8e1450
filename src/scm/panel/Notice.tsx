import type { ReactNode } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";

interface NoticeProps {
  icon: IconName;
  title: string;
  children: ReactNode;
  action: string;
  busy: boolean;
  onAction(): void;
  onDismiss(): void;
  /** What to offer isn't known yet: its place is kept, so that nothing below moves later. */
  pending?: boolean;
  /** Further buttons. */
  more?: ReactNode;
}

/** An offer that the user may decline for good. */
export function Notice({
  icon,
  title,
  children,
  action,
  busy,
  onAction,
  onDismiss,
  pending,
  more,
}: NoticeProps) {
  return (
    <section className={`scm-notice ${pending ? "is-pending" : ""}`} aria-label={title}>
      <header>
        <Icon name={icon} size={15} />
        <strong>{title}</strong>
        <IconButton icon="x" size={12} label="Dismiss" onClick={onDismiss} />
      </header>
      <p>{children}</p>
      <div className="scm-notice-actions">
        <Button disabled={busy} onClick={onAction}>
          {action}
        </Button>
        {more}
      </div>
    </section>
  );
}
