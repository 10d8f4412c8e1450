/*
 * Draws the heading of one group in the session list: a button that folds the group and, where
 * allowed, another that starts a session in it. It keeps no state; whether the group is open comes
 * from the list, and a click only reports back.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { ARCHIVED_GROUP_KEY } from "../../services/sessionView.ts";
import type { SessionGroup } from "./grouping.ts";

interface GroupHeaderProps {
  group: SessionGroup;
  isOpen: boolean;
  onToggle(): void;
  /**
   * When undefined, the plus button is left out; newSessionIn in the list decides.
   */
  onNewSession: (() => void) | undefined;
}

export function SessionGroupHeader(props: GroupHeaderProps) {
  const { group, isOpen, onToggle, onNewSession } = props;
  const { key, label, agents } = group;
  return (
    <div className="sl-group-head">
      <button type="button" aria-expanded={isOpen} onClick={onToggle}>
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} size={12} />
        {key === ARCHIVED_GROUP_KEY && <Icon name="archive" size={12} />}
        <span className="sl-group-label">{label}</span>
        <span className="sl-group-count">{agents.length}</span>
      </button>
      {onNewSession && (
        <IconButton icon="plus" size={13} label={`New session in ${label}`} onClick={onNewSession} />
      )}
    </div>
  );
}
