/*
 * Builds the menu of actions on one session from whichever callbacks the owner passes: an action
 * without its callback has no row, while the copy submenu is always there. Each row goes through
 * `closeAnd`, so the menu closes first and the action follows. Toggles such as pinning send the
 * opposite of the session's present state and leave it to the owner to store it.
 */
import type { RefObject } from "react";
import { ShortcutKeys } from "../../app/controls/ShortcutKeys.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { FlyoutSubmenu } from "../../app/menu/FlyoutSubmenu.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { Popup } from "../../app/popup/Popup.tsx";
import { copyToClipboard } from "../../services/clipboard.ts";
import type { AgentThreadProps } from "../state/types.ts";

interface Props extends AgentThreadProps {
  anchor: RefObject<Element | null>;
  onClose(): void;
  /**
   * Only opens the title for editing. Saving is the work of `onRename`, which is why the Rename
   * row depends on that one being present.
   */
  onStartRename(): void;
}

export function ThreadContextMenu(props: Props) {
  const { session, anchor, onClose, onStartRename } = props;
  const { onSetPinned, onSetUnread, onSetArchived, onOpenToSide, onFork, onExport } = props;
  // Makes a click handler that closes and then acts. For Rename this means the menu is already
  // told to close when the title turns into a field.
  const closeAnd = (action?: () => void) => () => {
    onClose();
    action?.();
  };
  // Prepares a handler for a text known at render time. A missing text is copied as an empty
  // string, and the result of the copy isn't waited for. The callers use `||` to pick the text, so
  // an empty name gives way to the title.
  const copy = (text: string | null | undefined) => closeAnd(() => void copyToClipboard(text ?? ""));
  return (
    <Popup
      anchor={anchor}
      placement={{ align: "end" }}
      onClose={onClose}
      role="menu"
      aria-label="More actions"
    >
      {onSetPinned && (
        <MenuItem
          icon="pin"
          label={session.pinned ? "Unpin" : "Pin"}
          onClick={closeAnd(() => onSetPinned(!session.pinned))}
        />
      )}
      {props.onRename && <MenuItem icon="pencil" label="Rename" onClick={closeAnd(onStartRename)} />}
      {onSetUnread && (
        <MenuItem
          icon="eye-off"
          label={session.unread ? "Mark as Read" : "Mark as Unread"}
          onClick={closeAnd(() => onSetUnread(!session.unread))}
        />
      )}
      {onSetArchived && (
        <MenuItem
          icon="archive"
          label={session.archived ? "Unarchive" : "Archive"}
          value={<ShortcutKeys keys="⇧⌘E" />}
          onClick={closeAnd(() => onSetArchived(!session.archived))}
        />
      )}
      {(onSetPinned || onSetUnread || onSetArchived) && <MenuLine />}
      <FlyoutSubmenu label={<IconLabel icon="copy" text="Copy" />} width={190}>
        <MenuItem label="Copy Title" onClick={copy(session.name || session.title)} />
        <MenuItem label="Copy Prompt" onClick={copy(session.displayGoal || session.goal)} />
        <MenuItem label="Copy Session ID" onClick={copy(session.sessionId || session.id)} />
      </FlyoutSubmenu>
      {onOpenToSide && (
        <FlyoutSubmenu label={<IconLabel icon="panel-right" text="Split" />} width={190}>
          <MenuItem label="Split Right" onClick={closeAnd(() => onOpenToSide(session.id))} />
        </FlyoutSubmenu>
      )}
      {(onFork || onExport) && <MenuLine />}
      {onFork && <MenuItem icon="git-branch" label="Fork Chat" onClick={closeAnd(onFork)} />}
      {onExport && <MenuItem icon="cloud-download" label="Export Chat" onClick={closeAnd(onExport)} />}
    </Popup>
  );
}

/**
 * Gives a submenu's label the icon that plain menu items take as a prop.
 */
const IconLabel = ({ icon, text }: { icon: IconName; text: string }) => (
  <span className="thread-menu-label">
    <Icon name={icon} size={15} />
    {text}
  </span>
);
