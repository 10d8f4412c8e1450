/*
 * Draws the bar above a chat: its title, the split into panes, crew, knowledge, context limit and
 * export. Nothing is kept here. Each control works out new fields from the chat it was given,
 * change writes them to the store, and the new record comes back as a prop. The menus for crew and
 * knowledge get the library's items from the store and report a whole new list of ids.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { MenuCheckRow, MenuItem, MenuLabel, MenuLine } from "../../../app/menu/MenuRows.tsx";
import { copyToClipboard } from "../../../services/clipboard.ts";
import { downloadTextFile } from "../../../services/downloadTextFile.ts";
import { chatModelLabel } from "../../../services/localModels/index.ts";
import type { LibraryItem } from "../library/client.ts";
import {
  type ChatRecord,
  MAX_CREW,
  MAX_PANES,
  MAX_STACKS,
  MAX_TITLE,
  newPane,
} from "../records/chatRecord.ts";
import { isBusy } from "../state/chatStore.ts";
import { chatStore, openLibrary, useChat } from "../state/useChat.ts";
import { toggled } from "../toggled.ts";
import { chatToMarkdown, serializeChatExport } from "../transfer/exportChat.ts";
import { ToolbarMenu } from "./ToolbarMenu.tsx";
import "./chatToolbar.css";

/**
 * 0 stands for no limit. The values are strings for the dropdown, and its onChange turns them back
 * into numbers.
 */
const CONTEXT_LIMIT_OPTIONS = [0, 4, 10, 20, 50].map((limit) => ({
  value: String(limit),
  label: limit ? `Last ${limit}` : "All messages",
}));

export function ChatToolbar({ chat }: { chat: ChatRecord }) {
  const busy = useChat(isBusy);
  // The fields are laid over the record the store holds at that moment, not over the one last
  // drawn, so that pieces of an answer that came in between aren't lost.
  const change = (fields: Partial<ChatRecord>) =>
    chatStore().updateChat(chat.id, (current) => ({ ...current, ...fields }));
  // The new pane starts with the model of the last one. The crew is emptied because its menu is
  // hidden as soon as there are two panes, and nobody could see or change it there.
  const split = () => change({ panes: [...chat.panes, newPane(chat.panes.at(-1)?.model ?? "")], crew: [] });
  // A stored limit may be any finite number. For one that isn't among the options, such as 7, the
  // placeholder supplies the text "Last 7".
  return (
    <header className="chat-tools window-drag">
      <input
        className="chat-title"
        aria-label="Chat title"
        maxLength={MAX_TITLE}
        value={chat.title}
        onChange={({ target }) => change({ title: target.value.slice(0, MAX_TITLE) })}
      />
      <Button
        variant="quiet"
        icon="plus"
        aria-label="Split"
        disabled={busy || chat.panes.length >= MAX_PANES}
        data-tip="Add a pane: every prompt goes to each pane so you can compare models side by side"
        onClick={split}
      >
        <span className="chat-tool-label">Split</span>
      </Button>
      <CrewMenu chat={chat} onChange={(crew) => change({ crew })} />
      <KnowledgeMenu chat={chat} onChange={(stacks) => change({ stacks })} />
      <Dropdown
        label="Context"
        title="How many earlier messages each answer sees"
        value={String(chat.contextLimit)}
        placeholder={`Last ${chat.contextLimit}`}
        groups={[{ options: CONTEXT_LIMIT_OPTIONS }]}
        align="right"
        onChange={(limit) => change({ contextLimit: Number(limit) })}
      />
      <ExportMenu chat={chat} />
    </header>
  );
}

/**
 * onChange takes the full list that replaces the old one, not just the id that was clicked.
 */
interface ChoiceProps {
  chat: ChatRecord;
  onChange(ids: string[]): void;
}

/** What has left the library can't be seen or taken out any more, so it doesn't count. */
const existing = (ids: readonly string[], items: readonly LibraryItem[]) =>
  ids.filter((id) => items.some((item) => item.id === id));

function CrewMenu({ chat, onChange }: ChoiceProps) {
  // Filtered outside the selector: useChat needs the same value while nothing changes, and a
  // filter inside would give a new array at every look, which React takes for a change.
  const personas = useChat((state) => state.items).filter(({ kind }) => kind === "persona");
  // Stands after the hook, since React needs the same hooks in every render. A crew needs a single
  // pane and at least two personas to choose from.
  if (chat.panes.length > 1 || personas.length < 2) return null;
  // Keeps the order of chat.crew, which is the order of answering. With ["p1", "gone", "p2"] and
  // "gone" no longer in the library, p2 answers as no. 2, and the next click stores the list
  // without "gone". When MAX_CREW are chosen, a click on another changes nothing, because toggled
  // cuts it off again.
  const crew = existing(chat.crew, personas);
  return (
    <ToolbarMenu icon="users" label="Crew" count={crew.length}>
      {() => (
        <>
          <p className="chat-menu-hint">
            Each persona answers in turn, in this order, and sees the others' replies.
          </p>
          {personas.map(({ id, name }) => (
            <MenuCheckRow
              key={id}
              label={name}
              hint={crew.includes(id) && `Answers as no. ${crew.indexOf(id) + 1}`}
              checked={crew.includes(id)}
              onClick={() => onChange(toggled(crew, id, MAX_CREW))}
            />
          ))}
        </>
      )}
    </ToolbarMenu>
  );
}

function KnowledgeMenu({ chat, onChange }: ChoiceProps) {
  // Unlike the crew, this menu is also there with nothing to choose from, as it leads to the
  // library where stacks are managed.
  const stacks = useChat((state) => state.items).filter(({ kind }) => kind === "stack");
  // Ids of stacks that are gone don't count towards MAX_STACKS, or they would block places that
  // nobody could free.
  const chosen = existing(chat.stacks, stacks);
  return (
    <ToolbarMenu icon="book" label="Knowledge" count={chosen.length}>
      {(close) => (
        <>
          {stacks.length === 0 && <MenuLabel>No knowledge stacks yet.</MenuLabel>}
          {stacks.map(({ id, name, documents = 0 }) => (
            <MenuCheckRow
              key={id}
              label={name}
              hint={`${documents} docs`}
              checked={chosen.includes(id)}
              onClick={() => onChange(toggled(chosen, id, MAX_STACKS))}
            />
          ))}
          <MenuLine />
          <MenuItem
            label="Manage knowledge…"
            onClick={() => {
              close();
              // Sets the tab in the store, so the library opens on the stacks.
              openLibrary("stack");
            }}
          />
        </>
      )}
    </ToolbarMenu>
  );
}

function ExportMenu({ chat }: { chat: ChatRecord }) {
  // A title of nothing but spaces would leave the file without a name, so it becomes "chat".
  const name = chat.title.trim() || "chat";
  // A function, so that the text is built on a click and not with every render while an answer
  // streams in.
  const toMarkdown = () => chatToMarkdown(chat, chatModelLabel);
  const actions: [label: string, run: () => void][] = [
    ["Export as Markdown", () => downloadTextFile(`${name}.md`, toMarkdown(), "text/markdown")],
    ["Export as JSON", () => downloadTextFile(`${name}.json`, serializeChatExport(chat), "application/json")],
    ["Copy as Markdown", () => void copyToClipboard(toMarkdown())],
  ];
  return (
    <ToolbarMenu icon="cloud-download" label="Export">
      {(close) =>
        actions.map(([label, run]) => (
          <MenuItem
            key={label}
            label={label}
            onClick={() => {
              // Closed first, so that the menu is gone even when the export throws.
              close();
              run();
            }}
          />
        ))
      }
    </ToolbarMenu>
  );
}
