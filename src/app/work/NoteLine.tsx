/*
 * Shows what an action came to as one line: errors as an alert, the rest as a status, with web
 * addresses in the text turned into buttons that open them through openExternalUrl.
 */
import type { ReactNode } from "react";
import { WEB_ADDRESS } from "../../lib/webAddress.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { IconButton } from "../controls/Button.tsx";
import { Icon } from "../icons/Icon.tsx";
import type { Note } from "./failureNote.ts";
import "./noteLine.css";

interface NoteLineProps {
  note: Note | null;
  onDismiss?: () => void;
  /** What the user can do about it. */
  children?: ReactNode;
}

/** What the last action came to. */
export function NoteLine({ note, onDismiss, children }: NoteLineProps) {
  if (!note) return null;
  const isError = note.kind === "error";
  return (
    <div
      className={`note-line is-${note.kind} ${note.isPast ? "is-past" : ""}`}
      role={isError ? "alert" : "status"}
    >
      <Icon name={isError ? "circle-alert" : "info"} size={14} />
      <div className="selectable">
        <div className="note-line-text">{withLinks(note.text)}</div>
        {note.advice && <p>{note.advice}</p>}
      </div>
      {children}
      {onDismiss && <IconButton icon="x" size={12} label="Dismiss" onClick={onDismiss} />}
    </div>
  );
}

/**
 * Splitting by a pattern with a capturing group keeps the matches, so addresses land at odd
 * indexes: text, address, text gives parts 0, 1 and 2. This needs WEB_ADDRESS to have no capturing
 * group of its own, which would shift them.
 */
const withLinks = (text: string) =>
  text.split(new RegExp(`(${WEB_ADDRESS.source})`, "i")).map((part, index) =>
    index % 2 ? (
      <button key={part} type="button" className="text-link" onClick={() => void openExternalUrl(part)}>
        {part}
      </button>
    ) : (
      part
    ),
  );
