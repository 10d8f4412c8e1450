import { type FocusEvent, type KeyboardEvent, memo, useState } from "react";
import { Icon } from "../../../app/icons/Icon.tsx";
import { formatFileSize } from "../../../lib/format/size.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { isModuleVisible } from "../../../services/modules/index.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { getSpacesFileUrl, type SpacesFile, type SpacesMessage } from "../client.ts";
import type { Spaces } from "../state/spaces.ts";
import { MessageText } from "./MessageText.tsx";
import { MessageToTask } from "./MessageToTask.tsx";

const QUICK_REACTIONS = ["👍", "✅", "👀", "🎉"];

interface SpacesMessageRowProps {
  spaces: Spaces;
  message: SpacesMessage;
  canPin: boolean;
  /** Not within a thread. */
  onOpenThread?(rootId: number): void;
}

export const SpacesMessageRow = memo(function SpacesMessageRow(props: SpacesMessageRowProps) {
  const { spaces, message, canPin, onOpenThread } = props;
  const { id, author, author_kind, body, deleted, pinned, edited, reactions, files, reply_count } = message;
  const [isMakingTask, setMakingTask] = useState(false);
  const present = reactions.map(({ emoji }) => emoji);
  const openThread = onOpenThread && (() => onOpenThread(id));
  return (
    <article className="spaces-message" aria-label={author}>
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
              onClick={() => void spaces.react(id, emoji)}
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
      <div
        className="spaces-tools"
        role="toolbar"
        aria-label="Message"
        onKeyDown={walkTools}
        onFocus={keepStop}
      >
        {!deleted &&
          QUICK_REACTIONS.filter((emoji) => !present.includes(emoji)).map((emoji, index) => (
            <button
              key={emoji}
              type="button"
              tabIndex={index === 0 ? 0 : -1}
              className="spaces-tool"
              aria-label={`React ${emoji}`}
              onClick={() => void spaces.react(id, emoji)}
            >
              {emoji}
            </button>
          ))}
        {openThread && reply_count === 0 && (
          <button type="button" tabIndex={-1} className="spaces-tool" onClick={openThread}>
            Reply
          </button>
        )}
        {!deleted && canPin && (
          <button
            type="button"
            tabIndex={-1}
            className="spaces-tool"
            onClick={() => void spaces.pin(message)}
          >
            {pinned ? "unpin" : "pin"}
          </button>
        )}
        {!deleted && isModuleVisible("manage") && (
          <button
            type="button"
            tabIndex={-1}
            className="spaces-tool"
            aria-expanded={isMakingTask}
            onClick={() => setMakingTask(!isMakingTask)}
          >
            task
          </button>
        )}
        {!deleted && message.author_user_id === spaces.me() && (
          <button
            type="button"
            tabIndex={-1}
            className="spaces-tool"
            aria-label="Delete message"
            onClick={() => void spaces.remove(id)}
          >
            delete
          </button>
        )}
      </div>
      {isMakingTask && !deleted && <MessageToTask message={message} onDone={() => setMakingTask(false)} />}
    </article>
  );
});

const toolsOf = ({ currentTarget }: { currentTarget: HTMLElement }) => [
  ...currentTarget.querySelectorAll<HTMLElement>(".spaces-tool"),
];

/** Each message is one stop of the Tab key; the arrows lead through what can be done with it. */
function walkTools(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
  if (!step) return;
  const tools = toolsOf(event);
  const at = tools.indexOf(document.activeElement as HTMLElement);
  tools.at((at + step) % tools.length)?.focus();
  event.preventDefault();
}
function keepStop(event: FocusEvent<HTMLElement>): void {
  for (const tool of toolsOf(event)) tool.tabIndex = tool === event.target ? 0 : -1;
}

const formatTime = (time: string) =>
  new Date(time).toLocaleTimeString([], { hour: "numeric", minute: "2-digit" });

interface FileButtonProps {
  file: SpacesFile;
  onFailure(text: string): void;
}

function FileButton({ file: { id, name, size_bytes, status }, onFailure }: FileButtonProps) {
  const isChecked = status === "clean";
  const isBeingChecked = status === "scanning";
  const open = async () => {
    try {
      await openExternalUrl(await getSpacesFileUrl(id));
    } catch (error) {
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
