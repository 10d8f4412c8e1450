/*
 * Shows the library beside the chat, one kind of item per tab, with an editor for making or
 * changing an item. Items come from the shared store; the tab, the edited item, the open row and
 * the last error are kept here and passed down. After a save the library is loaded again, and the
 * list follows from the store.
 */
import { useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import type { ChatRecord } from "../records/chatRecord.ts";
import { chatStore, closeLibrary, loadLibrary, useChat } from "../state/useChat.ts";
import type { LibraryItem, LibraryKind } from "./client.ts";
import { LibraryItemEditor } from "./LibraryItemEditor.tsx";
import { LibraryRow } from "./LibraryRow.tsx";
import "./chatLibrary.css";

/**
 * Fixes the order of the tabs and their words. A new LibraryKind needs an entry here to be
 * reachable in the drawer.
 */
const LIBRARY_TABS: { kind: LibraryKind; label: string; hint: string; create: string }[] = [
  {
    kind: "persona",
    label: "Personas",
    hint: "Instructions, a default model and knowledge an assistant always uses.",
    create: "New persona",
  },
  {
    kind: "prompt",
    label: "Prompts",
    hint: "Reusable prompts. Type / in a chat to insert one; {{name}} becomes a field to fill in.",
    create: "New prompt",
  },
  {
    kind: "stack",
    label: "Knowledge",
    hint: "Documents, folders and web pages that chats search and cite.",
    create: "New knowledge stack",
  },
];

interface Props {
  startTab: LibraryKind;
  /**
   * Undefined while no chat is chosen; the rows then offer no "Use".
   */
  chat: ChatRecord | undefined;
}

export function ChatLibraryDrawer({ startTab, chat }: Props) {
  const allItems = useChat((state) => state.items);
  const libraryError = useChat((state) => state.libraryError);
  // `startTab` only gives the first value. The page keys the drawer by it, so asking for another
  // tab mounts a new drawer.
  const [kind, setKind] = useState(startTab);
  /** An item, or the kind of a new one. */
  const [edited, setEdited] = useState<LibraryItem | LibraryKind | null>(null);
  // A single id, so opening one row closes the other. An id also still fits after a reload has
  // replaced the item objects.
  const [openId, setOpenId] = useState<string | null>(null);
  // Shared by the editor and the rows. Both set it to null before they try again, so an old
  // message doesn't outlive a new attempt.
  const [error, setError] = useState<string | null>(null);
  const items = allItems.filter((item) => item.kind === kind);
  const tab = LIBRARY_TABS.find((entry) => entry.kind === kind);
  // The editor and the open row belong to the tab being left, so both are closed along with the
  // switch.
  const show = (next: LibraryKind) => {
    setKind(next);
    setEdited(null);
    setOpenId(null);
  };
  const use = (persona: LibraryItem) => {
    // Only the first pane gets the persona: in a chat with three panes the other two keep theirs.
    // Without a chat the list is empty and `pane` is undefined.
    const [pane] = chat?.panes ?? [];
    if (chat && pane) {
      // Changes the pane as the store has it at that moment, and leaves its other fields as they
      // are.
      chatStore().updatePane(chat.id, pane.id, (current) => ({ ...current, persona: persona.id }));
    }
    closeLibrary();
  };
  return (
    <aside className="chat-library" aria-label="Chat library">
      <header className="chat-library-head">
        <strong>Library</strong>
        <IconButton icon="x" label="Close library" onClick={closeLibrary} />
      </header>
      <div className="chat-library-tabs" role="tablist" aria-label="Library">
        {LIBRARY_TABS.map((entry) => (
          <button
            key={entry.kind}
            type="button"
            role="tab"
            aria-selected={entry.kind === kind}
            onClick={() => show(entry.kind)}
          >
            {entry.label}
          </button>
        ))}
      </div>
      <div className="chat-library-body">
        <p className="chat-hint">{tab?.hint}</p>
        {error && (
          <p role="alert" className="chat-message-error">
            {error}
          </p>
        )}
        {edited ? (
          <LibraryItemEditor
            key={typeof edited === "string" ? edited : edited.id}
            edited={edited}
            onSaved={() => {
              // Closes the editor without waiting for the reload, so the list may show the former
              // items for a moment.
              setEdited(null);
              void loadLibrary();
            }}
            onCancel={() => setEdited(null)}
            onError={setError}
          />
        ) : (
          <Button icon="plus" onClick={() => setEdited(kind)}>
            {tab?.create}
          </Button>
        )}
        <ul className="chat-library-items">
          {items.map((item) => (
            <LibraryRow
              key={item.id}
              item={item}
              isOpen={item.id === openId}
              onToggle={() => setOpenId(item.id === openId ? null : item.id)}
              onUse={chat && kind === "persona" ? () => use(item) : undefined}
              onEdit={() => setEdited(item)}
              onError={setError}
            />
          ))}
        </ul>
        {items.length === 0 && !edited && (
          <p className="chat-hint">
            {libraryError ? `Library unavailable: ${libraryError}` : "Nothing here yet."}
          </p>
        )}
      </div>
    </aside>
  );
}
