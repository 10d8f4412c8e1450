/*
 * Draws one message of a pane with its head, its text or an editor, and the actions on it. The row
 * holds only whether it is being edited; every other change goes through the chat store or the
 * turn functions and comes back as a new `node`. Editing a user message and regenerating an answer
 * both go through the turn functions with the pane and message ids. What could disturb a running
 * answer is disabled while `busy`, whereas copying and hiding stay possible.
 */
import { memo, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { CopyIconButton } from "../../../app/controls/CopyButton.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { MarkdownView } from "../../../conversation/answer/AnswerMarkdown.tsx";
import { OutsideText } from "../../../conversation/answer/OutsideText.tsx";
import { chatModelLabel } from "../../../services/localModels/index.ts";
import { ChatSourcesList } from "../library/ChatSourcesList.tsx";
import type { ChatNode } from "../records/chatRecord.ts";
import { patchChatNode, removeChatNode, restoreChatNodes, switchVersion } from "../records/messageTree.ts";
import { chatStore } from "../state/useChat.ts";
import { editAsBranch, regenerateAnswer } from "../turns/turns.ts";
import { failureText } from "./failureText.ts";
import "./chatMessage.css";

interface Props {
  chatId: string;
  paneId: string;
  paneModel: string;
  node: ChatNode;
  /** Which of its versions it is, from 1. */
  place: number;
  count: number;
  isRunning: boolean;
  /** Something is being answered somewhere. */
  busy: boolean;
}

export const ChatMessageRow = memo(function ChatMessageRow(props: Props) {
  const { paneId, paneModel, node, count } = props;
  const [editing, setEditing] = useState(false);
  const isUser = node.role === "user";
  // `||` also passes over an empty model name. An answer keeps the name of the model that wrote
  // it, even after the pane has been switched to another.
  const model = chatModelLabel(node.model || paneModel);
  return (
    <article className={`chat-message is-${node.role} ${node.hidden ? "is-hidden" : ""}`}>
      <header className="chat-message-head">
        <strong>{isUser ? "You" : node.personaName || model}</strong>
        {!isUser && node.personaName && <span className="chat-message-hint">{model}</span>}
        {node.hidden && <span className="chat-message-hint">hidden from context</span>}
        {count > 1 && <Versions {...props} />}
        <MessageActions {...props} onEdit={() => setEditing(true)} />
      </header>
      {editing ? (
        <MessageEditor
          id={node.id}
          text={node.content}
          busy={props.busy}
          onSend={(text) => {
            // The editor closes at once; the new branch is started without waiting for its answer.
            setEditing(false);
            void editAsBranch(chatStore(), paneId, node.id, text);
          }}
          onCancel={() => setEditing(false)}
        />
      ) : (
        <MessageBody node={node} isRunning={props.isRunning} />
      )}
    </article>
  );
});

const MessageBody = memo(function MessageBody({ node, isRunning }: Pick<Props, "node" | "isRunning">) {
  const { role, content, error, imported, sources = [] } = node;
  // Imported answers go to a different view than those written here, because their text may come
  // from anybody. What the user wrote skips both and is shown as plain text.
  const Text = imported ? OutsideText : MarkdownView;
  if (role === "user") return <p className="chat-message-text">{content}</p>;
  return (
    <>
      {content && <Text text={content} streaming={isRunning} />}
      {error && (
        <p role="alert" className="chat-message-error">
          {failureText(error)}
        </p>
      )}
      {!content && !error && <p className="chat-message-wait">{emptyText(isRunning, sources.length > 0)}</p>}
      <ChatSourcesList sources={sources} />
    </>
  );
});

function emptyText(isRunning: boolean, hasSources: boolean): string {
  // Running is checked first, so an empty answer that has ended says so, even if it had sources.
  // While it runs, sources present before any text mean that the search is over and the model is
  // at work on them.
  if (!isRunning) return "No answer.";
  return hasSources ? "Reading the sources…" : "Thinking…";
}

/**
 * Shown only where there is more than one version. `place` counts from 1, so with 1/3 the left
 * button is off and with 3/3 the right one; a step therefore stays within the versions.
 */
function Versions({ chatId, paneId, node, place, count, busy }: Props) {
  const go = (step: -1 | 1) =>
    chatStore().updatePane(chatId, paneId, (pane) => switchVersion(pane, node.id, step));
  return (
    // biome-ignore lint/a11y/useSemanticElements: buttons, not form fields
    <span role="group" aria-label="Alternatives" className="chat-versions">
      <IconButton
        icon="chevron-left"
        size={13}
        label="Previous version"
        disabled={busy || place <= 1}
        onClick={() => go(-1)}
      />
      {place}/{count}
      <IconButton
        icon="chevron-right"
        size={13}
        label="Next version"
        disabled={busy || place >= count}
        onClick={() => go(1)}
      />
    </span>
  );
}

/**
 * Users' messages can be edited and answers regenerated, not the other way round. Hiding merely
 * sets a flag on the node, which keeps its place in the tree and can be shown to the model again.
 */
function MessageActions({ chatId, paneId, node, busy, onEdit }: Props & { onEdit(): void }) {
  const store = chatStore();
  const { id, hidden = false } = node;
  return (
    <span className="chat-message-actions">
      <CopyIconButton text={node.content} size={13} />
      {node.role === "user" ? (
        <IconButton
          icon="pencil"
          size={13}
          label="Edit"
          tip="Edit as a new branch"
          disabled={busy}
          onClick={onEdit}
        />
      ) : (
        <IconButton
          icon="refresh"
          size={13}
          label="Regenerate"
          tip="Answer again (keeps this one)"
          disabled={busy}
          onClick={() => void regenerateAnswer(store, paneId, id)}
        />
      )}
      <IconButton
        icon={hidden ? "eye" : "eye-off"}
        size={13}
        label={hidden ? "Include in context" : "Hide from context"}
        tip={hidden ? "Send to the model again" : "Leave out of what the model sees"}
        onClick={() =>
          store.updatePane(chatId, paneId, (pane) => patchChatNode(pane, id, { hidden: !hidden }))
        }
      />
      <IconButton
        icon="trash"
        size={13}
        label="Delete"
        tip="Delete this and what follows"
        disabled={busy}
        onClick={() => removeWithWayBack(chatId, paneId, id)}
      />
    </span>
  );
}

function removeWithWayBack(chatId: string, paneId: string, id: string): void {
  const store = chatStore();
  // The undo is offered from inside the update because only there are the pane before and after
  // both at hand. The count comes from their difference: 12 nodes before and 9 after read "3
  // messages deleted".
  store.updatePane(chatId, paneId, (before) => {
    const after = removeChatNode(before, id);
    // The same object back means that nothing was removed, so no undo is offered.
    if (after === before) return before;
    const count = Object.keys(before.nodes).length - Object.keys(after.nodes).length;
    // Undo works on the pane as it is by then, with both snapshots to tell what was removed.
    // Putting `before` back whole would lose messages written in the meantime.
    showUndo(count === 1 ? "Message deleted" : `${count} messages deleted`, () =>
      store.updatePane(chatId, paneId, (pane) => restoreChatNodes(pane, before, after)),
    );
    return after;
  });
}

interface MessageEditorProps {
  id: string;
  text: string;
  busy: boolean;
  onSend(text: string): void;
  onCancel(): void;
}

function MessageEditor({ id, text, busy, onSend, onCancel }: MessageEditorProps) {
  // Kept under the message's id, so that drafts of different messages stay apart.
  const [draft, setDraft] = useDraft(`changed message ${id}`, text);
  // Both ways out set the draft back to the message's text, so the next edit starts from that.
  // Sending still passes on what was typed: `draft` in the click handler is the value of the
  // render it belongs to, which `setDraft` doesn't alter.
  const end = (then: () => void) => {
    setDraft(text);
    then();
  };
  return (
    <div className="chat-edit">
      <textarea
        rows={4}
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to edit it
        autoFocus
        aria-label="Message"
        value={draft}
        onChange={({ target }) => setDraft(target.value)}
      />
      <div className="chat-edit-foot">
        <Button onClick={() => end(onCancel)}>Cancel</Button>
        <Button variant="primary" disabled={busy || !draft.trim()} onClick={() => end(() => onSend(draft))}>
          Send as a new branch
        </Button>
      </div>
    </div>
  );
}
