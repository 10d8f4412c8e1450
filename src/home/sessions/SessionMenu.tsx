/*
 * Draws the popup menu of one session and hands each choice to a callback from the list. Labels
 * and new values come from the session's own flags, a missing flag counting as false, so a toggle
 * always sends the opposite of the present state. Every entry goes through one wrapper that runs
 * the action and then closes the menu.
 */
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { ListedSession } from "../../agents/types.ts";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import type { Box } from "../../app/popup/place.ts";
import { sessionEnvironment } from "./checkout.ts";
import type { SessionListProps } from "./SessionList.tsx";

type Operations = Pick<
  SessionListProps,
  "onSetPinned" | "onSetDone" | "onSetArchived" | "onOpenToSide" | "onFork" | "onRemove"
>;
interface SessionMenuProps extends Operations {
  session: ListedSession;
  at: Box;
  onStartRename(): void;
  onClose(): void;
}

export function SessionMenu(props: SessionMenuProps) {
  const { session, at, onClose, onStartRename, onSetPinned, onSetDone, onSetArchived } = props;
  const { onOpenToSide, onFork, onRemove } = props;
  const { id, pinned = false, done = false, archived = false } = session;
  const isLocal = sessionEnvironment(session) === "local";
  // The action comes first and isn't awaited. If it throws at once, onClose isn't reached and the
  // menu stays open.
  const thenClose = (run: () => void) => () => {
    run();
    onClose();
  };
  // A local session goes to onRemove without a question. For a cloud session the menu closes while
  // the confirmation is still pending, and a refusal ends here with nothing removed.
  const remove = async () => {
    if (isLocal || (await confirmCloudDelete(session))) onRemove(id);
  };
  return (
    <Popup anchor={at} placement={{ gap: 0 }} onClose={onClose} role="menu" aria-label="Session">
      <MenuItem icon="pencil" label="Rename" onClick={thenClose(onStartRename)} />
      <MenuItem
        icon="pin"
        label={pinned ? "Unpin" : "Pin"}
        onClick={thenClose(() => onSetPinned(id, !pinned))}
      />
      <MenuItem
        icon="circle-check"
        label={done ? "Mark not done" : "Mark done"}
        onClick={thenClose(() => onSetDone(id, !done))}
      />
      {onOpenToSide && isLocal && (
        <MenuItem icon="panel-right" label="Open to Side" onClick={thenClose(() => onOpenToSide(id))} />
      )}
      {isLocal && <MenuItem icon="git-branch" label="Fork session" onClick={thenClose(() => onFork(id))} />}
      <MenuItem
        icon="archive"
        label={archived ? "Unarchive" : "Archive"}
        onClick={thenClose(() => onSetArchived(id, !archived))}
      />
      <MenuLine />
      <MenuItem icon="trash" label="Delete" danger onClick={thenClose(() => void remove())} />
    </Popup>
  );
}

/**
 * Names the session in the question, because the menu has gone by the time it is answered.
 */
const confirmCloudDelete = (session: ListedSession) =>
  confirmAction({
    title: `Delete "${sessionDisplayTitle(session)}"?`,
    message: "This removes the run and its transcript from the cloud for everyone, and cannot be undone.",
    confirmLabel: "Delete",
    danger: true,
  });
