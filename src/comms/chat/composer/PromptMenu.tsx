/*
 * Lists the prompts that fit what the user typed after the slash, and hands the chosen one back to
 * the composer. Matching ignores case and looks at names only, not at bodies. When nothing fits,
 * it offers the way to the library instead.
 */
import type { Ref } from "react";
import type { LibraryItem } from "../library/client.ts";
import { openLibrary, useChat } from "../state/useChat.ts";

const MAX_SHOWN = 8;

interface Props {
  ref: Ref<HTMLDivElement>;
  query: string;
  onChoose(prompt: LibraryItem): void;
}

/** The library's prompts whose name holds the text. */
export function PromptMenu({ ref, query, onChoose }: Props) {
  // A lone slash gives an empty query, which every name includes: the first eight prompts are
  // shown.
  const wanted = query.trim().toLowerCase();
  const found = useChat((state) => state.items)
    .filter(({ kind, name }) => kind === "prompt" && name.toLowerCase().includes(wanted))
    .slice(0, MAX_SHOWN);
  // The ref stays unattached in this case, so the composer has no list to move the focus through.
  if (found.length === 0) {
    return (
      <p className="chat-prompts is-empty">
        No prompt matches.{" "}
        <button type="button" className="chat-link" onClick={() => openLibrary("prompt")}>
          Add prompts
        </button>
      </p>
    );
  }
  return (
    <div ref={ref} className="chat-prompts" role="listbox" aria-label="Prompts">
      {found.map((prompt) => (
        <PromptRow key={prompt.id} prompt={prompt} onChoose={() => onChoose(prompt)} />
      ))}
    </div>
  );
}

/**
 * The body is cut to 80 characters for display only; choosing hands over the whole prompt.
 */
const PromptRow = ({ prompt, onChoose }: { prompt: LibraryItem; onChoose(): void }) => (
  <button type="button" role="option" aria-selected={false} className="menu-row" onClick={onChoose}>
    <strong>{prompt.name}</strong>
    <span className="menu-row-label chat-prompts-body">{prompt.body.slice(0, 80)}</span>
  </button>
);
