/*
 * Edits and sends the draft that belongs to a feed. Text and files live in the drafts store under
 * the feed's key, not in component state, so the composer of a conversation and that of a thread
 * each show their own draft. Typing writes to the store, the store's change redraws the field, and
 * sending hands the draft to spaces.send. The mention menu sits in between and sees key presses
 * first.
 */
import { type KeyboardEvent, useCallback, useEffect, useRef, useSyncExternalStore } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { leaveFocus } from "../../../app/lostFocus.ts";
import {
  attachFiles,
  changeDraft,
  getDraft,
  MAX_MESSAGE_ATTACHMENTS,
  onDraftsChange,
  sendDraft,
  writeMessage,
} from "../state/drafts.ts";
import type { Spaces } from "../state/spaces.ts";
import type { Feed } from "../state/spacesState.ts";
import { useMentions } from "./useMentions.tsx";
import "./composer.css";

interface SpacesComposerProps {
  spaces: Spaces;
  feed: Feed;
  placeholder: string;
}

export function SpacesComposer({ spaces, feed, placeholder }: SpacesComposerProps) {
  const { key, channelId, isLoaded } = feed;
  // The callback is remade when the key changes, so moving to another feed reads that feed's
  // draft. React compares snapshots by identity, so getDraft must return the same object until the
  // draft changes.
  const draft = useSyncExternalStore(
    onDraftsChange,
    useCallback(() => getDraft(key), [key]),
  );
  const { text, files, isUploading } = draft;
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  // The field takes the focus each time that the conversation is opened.
  useEffect(() => {
    // The effect runs on mount and when isLoaded flips. It acts only while the feed is not loaded,
    // so the arrival of the messages doesn't pull the focus back from wherever the user has gone.
    if (isLoaded || !field.current) return;
    field.current.focus({ preventScroll: true });
    // A half-written message is gone on with.
    field.current.setSelectionRange(field.current.value.length, field.current.value.length);
  }, [isLoaded]);

  // Blank text counts as nothing: "  " alone can't be sent, but a file without text can. A running
  // upload holds the button back so that its files aren't left behind.
  const canSend = (text.trim() !== "" || files.length > 0) && !isUploading;
  const send = () => void sendDraft(key, (...message) => spaces.send(feed, ...message));
  const attach = async (chosen: File[]) => {
    // The previous notice is replaced before the upload starts, so it can't be taken for a result
    // of the new files.
    spaces.showError("");
    spaces.showError(await attachFiles(feed, chosen));
  };
  const mentions = useMentions(field, (changed) => writeMessage(key, changed));
  const onKeyDown = (event: KeyboardEvent) => {
    // The mention menu must be asked before Enter is handled; otherwise a key meant for the menu
    // would send the message.
    if (mentions.takesKey(event)) return;
    // Shift+Enter falls through to the textarea and makes a line break.
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  };
  return (
    <div className="spaces-composer">
      {mentions.menu}
      <textarea
        ref={field}
        rows={2}
        maxLength={8000}
        aria-label={placeholder}
        placeholder={placeholder}
        value={text}
        onChange={({ target }) => {
          writeMessage(key, target.value);
          mentions.look();
          // Input that is only whitespace isn't reported as typing.
          if (target.value.trim()) spaces.typing(channelId);
        }}
        onKeyDown={onKeyDown}
        onSelect={mentions.look}
        onBlur={mentions.close}
      />
      <div className="spaces-composer-foot">
        <input
          ref={chooser}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            // The files are copied out first, because resetting the value empties the input's file
            // list. The reset is needed so that choosing the same file again still fires a change
            // event.
            const chosen = [...(target.files ?? [])];
            target.value = "";
            void attach(chosen);
          }}
        />
        <IconButton
          icon="plus"
          label="Attach files"
          disabled={isUploading || files.length >= MAX_MESSAGE_ATTACHMENTS}
          onClick={() => chooser.current?.click()}
        />
        <ul aria-label="Attached files">
          {files.map((file) => (
            <li key={file.id}>
              <span>{file.name}</span>
              <IconButton
                icon="x"
                size={11}
                label={`Remove ${file.name}`}
                onClick={() => changeDraft(key, { files: files.filter(({ id }) => id !== file.id) })}
              />
            </li>
          ))}
          {isUploading && <li role="status">Uploading…</li>}
        </ul>
        <Button
          variant="primary"
          icon="arrow-up"
          disabled={!canSend}
          onPointerDown={leaveFocus}
          onClick={send}
        >
          Send
        </Button>
      </div>
    </div>
  );
}
