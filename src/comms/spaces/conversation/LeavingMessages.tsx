/*
 * Draws the user's own messages that are still being sent, in the style of ordinary rows but
 * without tools. MessageList places them after the stored messages and has already removed those
 * that arrived in the feed.
 */
import type { WorkspacePerson } from "../../../services/controlPlane/people.ts";
import type { OwnMessage } from "../state/drafts.ts";
import { MessageText } from "./MessageText.tsx";

interface LeavingMessagesProps {
  messages: readonly OwnMessage[];
  people: readonly WorkspacePerson[];
}

/** What the user has sent and no answer has come to, where it is going to stand. */
export function LeavingMessages({ messages, people }: LeavingMessagesProps) {
  // Own messages carry no author, so the name comes from the person marked as "you". It is
  // undefined while the people list lacks that entry.
  const author = people.find(({ you }) => you)?.name;
  return messages.map(({ id, text, files }) => (
    <article key={id} className="spaces-message is-leaving" aria-label={author}>
      <header>
        <strong>{author}</strong>
        <small className="spaces-sending" role="status">
          Sending…
        </small>
      </header>
      <p className="spaces-body selectable">
        <MessageText text={text} />
      </p>
      {files.length > 0 && (
        <div className="spaces-files">
          {files.map((file) => (
            <span key={file.id} className="spaces-file">
              <span>{file.name}</span>
            </span>
          ))}
        </div>
      )}
    </article>
  ));
}
