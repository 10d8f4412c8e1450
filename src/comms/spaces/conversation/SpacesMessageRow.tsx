/*
 * Draws one message with its files, reactions and tools, both in a channel and inside a thread.
 * The tools are worked out anew on each render from the message's state and the user's rights,
 * then passed to MessageTools as a list. Actions go through the Spaces object, and the row changes
 * when a new message object comes back as a prop. Its own state is just whether the task form is
 * open.
 */
import { memo, useState } from "react";
import { Icon } from "../../../app/icons/Icon.tsx";
import { useMark } from "../../../app/suite/useMark.ts";
import { formatFileSize } from "../../../lib/format/size.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { isModuleVisible } from "../../../services/modules/index.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { getSpacesFileUrl, type SpacesFile, type SpacesMessage } from "../client.ts";
import type { Spaces } from "../state/spaces.ts";
import { MessageText } from "./MessageText.tsx";
import { type MessageTool, MessageTools } from "./MessageTools.tsx";
import { MessageToTask } from "./MessageToTask.tsx";

const QUICK_REACTIONS = ["👍", "✅", "👀", "🎉"];

interface SpacesMessageRowProps {
  spaces: Spaces;
  message: SpacesMessage;
  canPin: boolean;
  /** Left out within a thread. */
  onOpenThread?(rootId: number): void;
}

/**
 * memo skips rows whose props are the same objects as before. A changed message must therefore
 * arrive as a new object, and an onOpenThread created inline by a parent would redraw every row.
 */
export const SpacesMessageRow = memo(function SpacesMessageRow(props: SpacesMessageRowProps) {
  const { spaces, message, canPin, onOpenThread } = props;
  const { id, author, author_kind, body, deleted, pinned, edited, reactions, files, reply_count } = message;
  const [isMakingTask, setMakingTask] = useState(false);
  // Emoji already on the message have their own button with a count, so they are left out of the
  // quick ones. With 👍 present, the tools offer ✅, 👀 and 🎉.
  const present = reactions.map(({ emoji }) => emoji);
  // Undefined inside a thread, which removes both ways into a thread from the row. Elsewhere the
  // message's own id serves as the root id.
  const openThread = onOpenThread && (() => onOpenThread(id));
  const tools: MessageTool[] = [];
  if (!deleted)
    for (const emoji of QUICK_REACTIONS.filter((emoji) => !present.includes(emoji)))
      tools.push({
        id: emoji,
        text: emoji,
        label: `React ${emoji}`,
        run: () => void spaces.react(id, emoji, true),
      });
  // Offered only at zero replies; from the first reply on, the button with the reply count opens
  // the thread instead.
  if (openThread && reply_count === 0) tools.push({ id: "reply", text: "Reply", run: openThread });
  // The id stays "pin" while the text flips between "pin" and "unpin", so the toolbar keeps its
  // place on this tool after it is pressed.
  if (!deleted && canPin)
    tools.push({ id: "pin", text: pinned ? "unpin" : "pin", run: () => void spaces.pin(message) });
  if (!deleted && isModuleVisible("manage"))
    tools.push({
      id: "task",
      text: "task",
      isOpen: isMakingTask,
      run: () => setMakingTask(!isMakingTask),
    });
  // Only the author gets this tool, by comparing user ids rather than display names.
  if (!deleted && message.author_user_id === spaces.me())
    tools.push({ id: "delete", text: "delete", label: "Delete message", run: () => void spaces.remove(id) });
  // The task form also checks for deletion, so it disappears if the message is deleted while the
  // form is open.
  return (
    <article {...useMark<HTMLElement>(String(id))} className="spaces-message" aria-label={author}>
      <header>
        <strong>{author}</strong>
        {author_kind !== "user" && <small className="spaces-tag">{author_kind}</small>}
        {pinned && <small className="spaces-tag">pinned</small>}
        <time dateTime={message.created_at} data-tip={formatDateTime(message.created_at)}>
          {formatTime(message.created_at)}
          {edited && " · edited"}
        </time>
      </header>
      <p className="spaces-body selectable">{deleted ? <em>deleted</em> : <MessageText text={body} />}</p>
      {!deleted && files.length > 0 && (
        <div className="spaces-files">
          {files.map((file) => (
            <FileButton key={file.id} file={file} onFailure={spaces.showError} />
          ))}
        </div>
      )}
      {(reactions.length > 0 || (openThread && reply_count > 0)) && (
        <div className="spaces-reactions">
          {reactions.map(({ emoji, count, mine }) => (
            <button
              key={emoji}
              type="button"
              className="spaces-reaction"
              aria-pressed={mine}
              onClick={() => void spaces.react(id, emoji, !mine)}
            >
              {emoji} {count}
            </button>
          ))}
          {openThread && reply_count > 0 && (
            <button type="button" className="spaces-reaction is-thread" onClick={openThread}>
              {reply_count === 1 ? "1 reply" : `${reply_count} replies`}
            </button>
          )}
        </div>
      )}
      <MessageTools tools={tools} />
      {isMakingTask && !deleted && <MessageToTask message={message} onDone={() => setMakingTask(false)} />}
    </article>
  );
});

/**
 * The empty locale list means the user's default locale, which also decides between 12 and 24
 * hours.
 */
const formatTime = (time: string) =>
  new Date(time).toLocaleTimeString([], { hour: "numeric", minute: "2-digit" });

interface FileButtonProps {
  file: SpacesFile;
  onFailure(text: string): void;
}

/**
 * A clean file shows its size. One being scanned reads "checking…" but can still be pressed, so
 * the request decides whether it opens. With any other status the button is disabled and reads
 * "blocked".
 */
function FileButton({ file: { id, name, size_bytes, status }, onFailure }: FileButtonProps) {
  const isChecked = status === "clean";
  const isBeingChecked = status === "scanning";
  const open = async () => {
    try {
      // The address is asked for at the click, not when the row is drawn.
      await openExternalUrl(await getSpacesFileUrl(id));
    } catch (error) {
      // Catches a failed request as well as a failed opening. The click handler discards the
      // promise, so without this the user would see nothing.
      onFailure(messageOf(error));
    }
  };
  return (
    <button
      type="button"
      className="spaces-file"
      disabled={!isChecked && !isBeingChecked}
      data-tip={isBeingChecked ? "Checking for malware…" : undefined}
      onClick={() => void open()}
    >
      <Icon name="files" size={13} />
      <span>{name}</span>
      <small>{isChecked ? formatFileSize(size_bytes) : isBeingChecked ? "checking…" : "blocked"}</small>
    </button>
  );
}
