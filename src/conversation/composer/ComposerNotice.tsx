import type { ReactNode } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";

interface Props {
  icon?: IconName;
  /** Interrupts a screen reader. */
  urgent?: boolean;
  /** Absent for what can't be put aside yet. */
  onDismiss?: (() => void) | undefined;
  children: ReactNode;
}

/** A message of the composer that stays until it is dismissed. */
export function ComposerNotice({ icon, urgent, onDismiss, children }: Props) {
  return (
    <div className="composer-notice" role={urgent ? "alert" : "status"}>
      {icon && <Icon name={icon} size={14} />}
      <div className="composer-notice-text">{children}</div>
      {onDismiss && <IconButton icon="x" size={13} label="Dismiss" onClick={onDismiss} />}
    </div>
  );
}
