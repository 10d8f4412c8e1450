/*
 * Lays out one pane: a head to choose its model and persona or close it, and below it the messages
 * of the branch shown. The pane record comes in as a prop, and changes go to the store as
 * functions of the current pane or chat, so they build on what is there at that moment. Which
 * answers are running is read from the store and matched to messages by pane and node id. Entries
 * are virtualized, which is why they need keys and estimated heights.
 */
import { memo, useEffect, useMemo } from "react";
import { IconButton } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { ModelPicker } from "../../../app/controls/ModelPicker.tsx";
import { Spoken } from "../../../app/controls/Spoken.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { ThreadEntries } from "../../../conversation/thread/ThreadEntries.tsx";
import { useThreadScroll } from "../../../conversation/thread/useThreadScroll.ts";
import { plainText } from "../../../lib/format/plainText.ts";
import { chatModelLabel, isLocalModelId, localModelId } from "../../../services/localModels/index.ts";
import { getSelectedModelId } from "../../../services/models/index.ts";
import { type ChatNode, type ChatPane, MAX_PANES } from "../records/chatRecord.ts";
import { activeBranch, siblingVersions } from "../records/messageTree.ts";
import { isBusy } from "../state/chatStore.ts";
import { chatStore, useChat } from "../state/useChat.ts";
import { ChatMessageRow } from "./ChatMessageRow.tsx";
import "./chatPane.css";

interface Props {
  chatId: string;
  pane: ChatPane;
  isOnly: boolean;
  /** Several personas answer; the pane's own one doesn't. */
  hasCrew: boolean;
}

/** One column of a chat, with the model that answers in it. */
export const ChatPaneColumn = memo(function ChatPaneColumn(props: Props) {
  return (
    <section className="chat-pane" aria-label={chatModelLabel(props.pane.model)}>
      <PaneHead {...props} />
      <PaneMessages chatId={props.chatId} pane={props.pane} />
    </section>
  );
});

function PaneMessages({ chatId, pane }: Pick<Props, "chatId" | "pane">) {
  const busy = useChat(isBusy);
  const running = useChat((state) => state.running);
  // The list depends on the pane object alone, so changes elsewhere in the store don't walk the
  // message tree again.
  const items = useMemo(() => shownMessages(pane), [pane]);
  const { scroller, content, virtualizer, onScroll, scrollToEnd } = useThreadScroll(items, estimateHeight);
  // Running answers are kept under pane id and node id joined by a colon; this must match the way
  // they are registered.
  const isRunning = (id: string) => running.has(`${pane.id}:${id}`);
  // The text for screen readers is taken from this message, but only if it is an answer and
  // nothing here is running; until then it stays empty.
  const last = items.at(-1);
  const isAnswering = items.some(({ key }) => isRunning(key));
  // Wherever the user was reading: the new answer is what they asked for.
  useEffect(() => {
    // Runs when answering begins, not with each new piece of text, so the user can scroll away
    // while it grows.
    if (isAnswering) scrollToEnd();
  }, [isAnswering, scrollToEnd]);
  return (
    <section
      ref={scroller}
      className="chat-scroll"
      aria-label="Messages"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolled by keyboard
      tabIndex={0}
      onScroll={onScroll}
    >
      <div ref={content} className="chat-messages">
        {items.length === 0 && <p className="chat-hint">Ask anything to start.</p>}
        <ThreadEntries items={items} virtualizer={virtualizer} className="chat-entry">
          {(item) => (
            <ChatMessageRow
              {...item}
              chatId={chatId}
              paneId={pane.id}
              paneModel={pane.model}
              isRunning={isRunning(item.key)}
              busy={busy}
            />
          )}
        </ThreadEntries>
      </div>
      {/* Whole and once, not word by word. */}
      <Spoken text={!isAnswering && last?.node.role === "assistant" ? plainText(last.node.content) : ""} />
    </section>
  );
}

interface ShownMessage {
  key: string;
  node: ChatNode;
  place: number;
  count: number;
}

const shownMessages = (pane: ChatPane): ShownMessage[] =>
  activeBranch(pane).map((node) => {
    // Versions are compared by identity, so `node` must be the very object held in the pane. The
    // second of three has index 1, which gives place 2 and count 3.
    const versions = siblingVersions(pane, node.id);
    return { key: node.id, node, place: versions.indexOf(node) + 1, count: versions.length };
  });

/**
 * A rough height in pixels: 400 characters give 60 + 100 = 160. Only a starting value for the
 * virtualizer, so it needn't be exact.
 */
const estimateHeight = ({ node }: ShownMessage) => 60 + node.content.length / 4;

function PaneHead({ chatId, pane, isOnly, hasCrew }: Props) {
  const busy = useChat(isBusy);
  const isLocal = isLocalModelId(pane.model);
  // Merges into the pane as the store holds it, not into the prop, so that messages added since
  // this render are kept.
  const change = (fields: Partial<ChatPane>) =>
    chatStore().updatePane(chatId, pane.id, (current) => ({ ...current, ...fields }));
  const close = () => {
    const { updateChat } = chatStore();
    updateChat(chatId, (chat) => {
      // Looked up in the current chat, as the position may have shifted since the render. A pane
      // that is already gone leaves the chat unchanged.
      const place = chat.panes.findIndex(({ id }) => id === pane.id);
      const closed = chat.panes[place];
      if (!closed) return chat;
      // A pane without a shown message closes without an undo. Otherwise undo puts the pane back
      // at its old index: with B closed out of A, B, C, it returns between A and C. If the chat
      // has filled up to MAX_PANES by then, undo changes nothing.
      if (closed.leaf !== null)
        showUndo("Pane closed", () =>
          updateChat(chatId, (now) =>
            now.panes.length < MAX_PANES ? { ...now, panes: now.panes.toSpliced(place, 0, closed) } : now,
          ),
        );
      return { ...chat, panes: chat.panes.toSpliced(place, 1) };
    });
  };
  return (
    <header className="chat-pane-head">
      <ModelPicker
        value={isLocal ? getSelectedModelId() : pane.model}
        title={isLocal ? "Choose a cloud model instead" : undefined}
        onChange={(model) => change({ model })}
      />
      <LocalModelPicker model={pane.model} onChange={(model) => change({ model })} />
      {isLocal && <span className="chat-badge">{chatModelLabel(pane.model)}</span>}
      {!hasCrew && <PersonaPicker persona={pane.persona} onChange={(persona) => change({ persona })} />}
      {!isOnly && (
        <IconButton
          className="chat-pane-close"
          icon="x"
          size={14}
          label="Close pane"
          disabled={busy}
          onClick={close}
        />
      )}
    </header>
  );
}

function LocalModelPicker({ model, onChange }: { model: string; onChange(model: string): void }) {
  const servers = useChat((state) => state.localServers);
  // Without a server there is nothing to choose, so the picker is absent.
  if (servers.length === 0) return null;
  // The value joins the server's address and the model name, so the same model on two servers
  // makes two options. The label names the server for the same reason.
  const options = servers.flatMap(({ label, base, models }) =>
    models.map((name) => ({ value: localModelId(base, name), label: `${name} · ${label}` })),
  );
  return (
    <Dropdown
      label="Model on this computer"
      value={isLocalModelId(model) ? model : ""}
      groups={[{ options: [{ value: "", label: "On this computer…" }, ...options] }]}
      onChange={(chosen) => chosen && onChange(chosen)}
    />
  );
}

interface PersonaPickerProps {
  persona: string | null;
  onChange(persona: string | null): void;
}

function PersonaPicker({ persona, onChange }: PersonaPickerProps) {
  const personas = useChat((state) => state.items).filter(({ kind }) => kind === "persona");
  // The pane stores the id, not the name, so a renamed persona stays chosen. An id that matches no
  // option shows as "No persona", and the pane keeps it until the user picks something. The empty
  // choice is handed back as null.
  const options = personas.map(({ id, name }) => ({ value: id, label: name }));
  return (
    <Dropdown
      label="Persona"
      value={options.some(({ value }) => value === persona) ? (persona ?? "") : ""}
      groups={[{ options: [{ value: "", label: "No persona" }, ...options] }]}
      onChange={(chosen) => onChange(chosen || null)}
    />
  );
}
