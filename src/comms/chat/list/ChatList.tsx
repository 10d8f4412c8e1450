/*
 * Shows the chats as a searchable side list, from which they are started, opened, pinned, deleted
 * and imported. The list is derived on each render from the chats in the shared store and a query
 * kept locally; rows and buttons write back to that store, which brings the next render. Opening
 * or deleting the selected chat also clears `combined`, since a combined answer belongs to the
 * chat it was made from.
 */
import { memo, useMemo, useRef, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { getSelectedModelId } from "../../../services/models/index.ts";
import { type ChatRecord, chatMatchesQuery } from "../records/chatRecord.ts";
import { chatStore, openLibrary, useChat } from "../state/useChat.ts";
import { importChat } from "../transfer/importChat.ts";
import { startChat } from "../turns/turns.ts";
import "./chatList.css";

export function ChatList() {
  const chats = useChat((state) => state.chats);
  const selectedId = useChat((state) => state.selectedId);
  const [query, setQuery] = useState("");
  const matches = useMatch(query);
  // `filter` returns a new array, so the in-place `sort` doesn't reorder the store's own. Pinned
  // chats come first: for a pinned `a` and an unpinned `b` the difference is 0 - 1 = -1, which
  // puts `a` ahead. Between two of a kind it is 0, and the later `updatedAt` wins.
  const shown = chats
    .filter(matches)
    .sort((a, b) => Number(b.pinned ?? false) - Number(a.pinned ?? false) || b.updatedAt - a.updatedAt);
  return (
    <aside className="chat-list" aria-label="Chats">
      <Button icon="plus" onClick={() => startChat(chatStore())}>
        New chat
      </Button>
      <TextField
        icon="search"
        type="search"
        aria-label="Search chats"
        placeholder="Search chats"
        value={query}
        onChange={({ target }) => setQuery(target.value)}
      />
      <ul className="chat-list-rows">
        {shown.map(({ id, title, pinned }) => (
          <ChatRow key={id} id={id} title={title} pinned={pinned ?? false} selected={id === selectedId} />
        ))}
        {shown.length === 0 && (
          <li className="chat-list-empty">{query.trim() ? "No chats match." : "No chats yet."}</li>
        )}
      </ul>
      <div className="chat-list-foot">
        <Button variant="quiet" icon="book" onClick={() => openLibrary("persona")}>
          Library
        </Button>
        <ImportButton />
      </div>
    </aside>
  );
}

/** While one chat grows, the long texts of the others are not searched again. */
function useMatch(query: string): (chat: ChatRecord) => boolean {
  return useMemo(() => {
    // Keyed by the record object, not its id. A changed chat is a new object and is searched
    // afresh, while unchanged ones find their old result. Results hold for one query only, hence a
    // new map whenever it changes; weak keys let replaced records go.
    const known = new WeakMap<ChatRecord, boolean>();
    return (chat) => {
      // `??` and not `||`, so that a remembered false counts as an answer and isn't worked out
      // again.
      const matches = known.get(chat) ?? chatMatchesQuery(chat, query);
      known.set(chat, matches);
      return matches;
    };
  }, [query]);
}

interface ChatRowProps extends Pick<ChatRecord, "id" | "title"> {
  pinned: boolean;
  selected: boolean;
}

/**
 * The props are plain values, not the record, so memo can skip a row while its chat's messages
 * grow and its title and pin stay the same.
 */
const ChatRow = memo(function ChatRow({ id, title, pinned, selected }: ChatRowProps) {
  const store = chatStore();
  const remove = async () => {
    const question = { title: `Delete “${title}”?`, confirmLabel: "Delete", danger: true };
    if (!(await confirmAction(question))) return;
    // Read after the question is answered: chats may have changed while it was open, and an older
    // list would undo those changes.
    const { chats, selectedId } = store.get();
    // Deleting some other chat leaves the selection and the combined answer as they are.
    const isSelected = selectedId === id;
    store.set({
      chats: chats.filter((chat) => chat.id !== id),
      ...(isSelected && { selectedId: null, combined: null }),
    });
  };
  return (
    <li className={`chat-list-row ${selected ? "is-selected" : ""}`}>
      <button
        type="button"
        className="chat-list-open"
        aria-current={selected ? "true" : undefined}
        data-tip={title}
        data-tip-side="right"
        onClick={() => store.set({ selectedId: id, combined: null })}
      >
        {pinned && <Icon name="pin" size={12} />}
        <span>{title}</span>
      </button>
      <IconButton
        icon="pin"
        size={13}
        label={pinned ? "Unpin" : "Pin"}
        tip={pinned ? "Unpin" : "Pin to top"}
        onClick={() => store.updateChat(id, (chat) => ({ ...chat, pinned: !pinned }))}
      />
      <IconButton
        icon="trash"
        size={13}
        label={`Delete ${title}`}
        tip="Delete"
        onClick={() => void remove()}
      />
    </li>
  );
});

function ImportButton() {
  const input = useRef<HTMLInputElement>(null);
  const read = async (file: File) => {
    const store = chatStore();
    try {
      // The arguments are worked out first, so a file that can't be read or parsed throws before
      // `startChat` runs and no chat is begun. Success clears the notice of an earlier failure.
      startChat(store, importChat(await file.text(), getSelectedModelId()));
      store.set({ notice: null });
    } catch (error) {
      store.set({ notice: messageOf(error) || "That file couldn't be read." });
    }
  };
  return (
    <>
      <Button
        variant="quiet"
        icon="folder-open"
        data-tip="Import a chat exported from Tarnwick, or a JSON list of {role, content}"
        onClick={() => input.current?.click()}
      >
        Import
      </Button>
      <input
        ref={input}
        type="file"
        accept=".json,application/json"
        hidden
        onChange={({ target }) => {
          // Taken out before the input is reset below, because the reset empties its file list. If
          // nothing was chosen, `file` is undefined and nothing is read.
          const [file] = target.files ?? [];
          // The same file can be chosen again.
          target.value = "";
          if (file) void read(file);
        }}
      />
    </>
  );
}
