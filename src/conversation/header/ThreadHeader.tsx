/*
 * Shows a session's title with its badges, the tabs of its siblings and the actions that fit its
 * state. Two flags drive it: one opens the context menu, the other swaps the title for a text
 * field. The menu's Rename and a double-click on the title both lead to that field, whose result
 * comes back through `rename` to the owner. Archiving has a keyboard shortcut too, which is tied
 * to this header's own thread through the header ref.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import type { AgentThreadProps } from "../state/types.ts";
import { SubSessionTabs } from "./SubSessionTabs.tsx";
import { ThreadContextMenu } from "./ThreadContextMenu.tsx";
import "./threadHeader.css";

interface Props extends AgentThreadProps {
  running: boolean;
}

export function ThreadHeader(props: Props) {
  const { session, running, cloud, onRename, onSetArchived } = props;
  const [isMenuOpen, setMenuOpen] = useState(false);
  const [isEditing, setEditing] = useState(false);
  const menuButton = useRef<HTMLButtonElement>(null);
  const header = useRef<HTMLElement>(null);
  // The callback is made anew on each render, so it reads the current archived state; the hook
  // takes care that its one listener calls the newest.
  useArchiveShortcut(header, () => onSetArchived?.(!session.archived));
  // "Agent" is for display only. The field starts from the name or title without this fallback, so
  // the placeholder can't be saved as a name by accident.
  const title = session.name || session.title || "Agent";

  // Editing ends whatever was typed. The text is trimmed first, so "  Fix login " is saved as "Fix
  // login", while blank text or the name it already has is dropped without a call to the owner.
  const rename = (text: string) => {
    setEditing(false);
    const name = text.trim();
    if (name && name !== session.name) onRename?.(name);
  };
  return (
    <header ref={header} className="thread-header">
      {isEditing ? (
        <TitleField
          title={session.name || session.title}
          onDone={rename}
          onCancel={() => setEditing(false)}
        />
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: the menu has the same for the keyboard
        <div className="thread-title" data-tip={title} onDoubleClick={() => setEditing(true)}>
          {session.pinned && <Icon name="pin" size={13} />}
          {cloud && (
            <span className="thread-cloud" data-tip="This session ran in the cloud">
              <Icon name="cloud" size={14} />
            </span>
          )}
          <h1>{title}</h1>
          {session.archived && <span className="thread-badge">Archived</span>}
        </div>
      )}
      <SubSessionTabs {...props} />
      <div className="thread-header-actions">
        {cloud?.onResume && !running && (
          <IconButton icon="refresh" label="Run this again" onClick={cloud.onResume} />
        )}
        {cloud?.onMoveLocal && (
          <IconButton
            icon="cloud-download"
            label="Continue this work on this machine"
            onClick={cloud.onMoveLocal}
          />
        )}
        {cloud?.prUrl && (
          <IconButton
            icon="git-pull-request"
            label="Open the pull request"
            onClick={() => (cloud.onOpenPullRequest ?? openExternalUrl)(cloud.prUrl ?? "")}
          />
        )}
        <IconButton
          ref={menuButton}
          icon="more-horizontal"
          label="More actions"
          aria-haspopup="menu"
          aria-expanded={isMenuOpen}
          active={isMenuOpen}
          onClick={() => setMenuOpen(!isMenuOpen)}
        />
        {props.headerTools}
      </div>
      {isMenuOpen && (
        <ThreadContextMenu
          {...props}
          anchor={menuButton}
          onClose={() => setMenuOpen(false)}
          onStartRename={() => setEditing(true)}
        />
      )}
    </header>
  );
}

interface TitleFieldProps {
  title: string;
  onDone(text: string): void;
  onCancel(): void;
}

/**
 * The draft is seeded from `title` at mount only, so a title that changes meanwhile doesn't
 * overwrite what is being typed.
 */
function TitleField({ title, onDone, onCancel }: TitleFieldProps) {
  const [text, setText] = useState(title);
  const field = useRef<HTMLInputElement>(null);
  // Runs once, after mounting, and selects the whole text so that typing replaces it. Running it
  // on every change would select the draft again at each keystroke.
  useEffect(() => field.current?.select(), []);
  return (
    <input
      ref={field}
      className="thread-title-field"
      aria-label="Name of the session"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => onDone(text)}
      onKeyDown={(event) => {
        // Enter saves by way of blur, so leaving the field and pressing Enter share one path.
        // Calling `onDone` here as well would report the text twice.
        if (event.key === "Enter") event.currentTarget.blur();
        if (event.key === "Escape") onCancel();
      }}
    />
  );
}

function useArchiveShortcut(header: RefObject<HTMLElement | null>, toggle: () => void): void {
  // The listener reads the callback through this ref. It can then stay registered across renders
  // and still see the newest one.
  const latest = useLatest(toggle);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Accepts Command or Control together with Shift. Shift usually makes the key arrive as "E",
      // hence the lower-casing.
      if (!(event.metaKey || event.ctrlKey) || !event.shiftKey || event.key.toLowerCase() !== "e") return;
      // It leaves the view, and is another command in an editor: it counts only where the user is at work.
      const thread = event.target instanceof Element && event.target.closest(".thread");
      // Every mounted header listens on the same window. Only the one inside the thread where the
      // key was pressed may act, or one press would archive each session on show.
      if (!thread || !header.current || !thread.contains(header.current)) return;
      // Comes after the checks, so elsewhere the keys keep their other meaning.
      event.preventDefault();
      latest.current();
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [header, latest]);
}
