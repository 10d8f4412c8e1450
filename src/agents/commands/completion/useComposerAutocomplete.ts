import { type KeyboardEvent, type RefObject, useLayoutEffect, useMemo, useRef, useState } from "react";
import { loadSettings } from "../../../services/settings/appSettings.ts";
import { getWorkspaceRoot } from "../../../services/workspace/root.ts";
import { type CompletionToken, completionTokenAt, EMPTY_COMPLETION_TOKEN } from "./completionToken.ts";
import { type FieldCommands, noteOnFiles, type Suggestion, suggestionsFor } from "./suggestions.ts";
import { useCompletionSources } from "./useCompletionSources.ts";

interface Composer {
  text: string;
  setText(text: string): void;
  taRef: RefObject<HTMLTextAreaElement | null>;
  /** Folder whose files and commands are offered; the active root when absent. */
  root?: string;
  commands: FieldCommands;
}

export interface ComposerAutocomplete {
  /** What is being completed. */
  auto: CompletionToken;
  /** Index of the highlighted suggestion. */
  autoIdx: number;
  suggestions: Suggestion[];
  /** What to know of them; "" for nothing. */
  note: string;
  /** To be called after every change of the text, key release and click in the text box. */
  recompute(text: string, caret: number): void;
  reset(): void;
  insert(suggestion: string): void;
  /** Answers whether the key was for the suggestions; the composer then leaves it alone. */
  handleKeyDown(event: KeyboardEvent): boolean;
}

const isSame = (a: CompletionToken | null, b: CompletionToken) =>
  a?.kind === b.kind && a.token === b.token && a.start === b.start;

export function useComposerAutocomplete({
  text,
  setText,
  taRef,
  root,
  commands,
}: Composer): ComposerAutocomplete {
  const [auto, setAuto] = useState(EMPTY_COMPLETION_TOKEN);
  const [autoIdx, setAutoIdx] = useState(0);
  /** Closed by Escape: stays closed until the word changes. */
  const dismissed = useRef<CompletionToken | null>(null);
  /** Where the caret belongs once the inserted text is in the box. */
  const nextCaret = useRef<number | null>(null);
  const sources = useCompletionSources(auto.kind, root ?? getWorkspaceRoot());
  const suggestions = useMemo(() => suggestionsFor(auto, sources, commands), [auto, sources, commands]);

  // With the new text, and not a moment later: the user may be typing on already.
  useLayoutEffect(() => {
    const caret = nextCaret.current;
    if (caret === null) return;
    nextCaret.current = null;
    taRef.current?.focus();
    taRef.current?.setSelectionRange(caret, caret);
  });

  const show = (token: CompletionToken) => {
    setAuto(token);
    setAutoIdx(0);
  };

  const recompute = (newText: string, caret: number) => {
    const token = loadSettings().agentAutocomplete
      ? completionTokenAt(newText, caret)
      : EMPTY_COMPLETION_TOKEN;
    // The release of an arrow key comes here too, and must not take the highlight back.
    if (isSame(auto, token) || isSame(dismissed.current, token)) return;
    dismissed.current = null;
    show(token);
  };

  const insert = (suggestion: string) => {
    if (!auto.kind) return;
    const inserted = suggestion.endsWith(":") ? suggestion : `${suggestion} `;
    const caret = auto.start + inserted.length;
    setText(text.slice(0, auto.start) + inserted + text.slice(auto.start + auto.token.length));
    nextCaret.current = caret;
    show(EMPTY_COMPLETION_TOKEN);
  };

  const actions: Record<string, () => void> = {
    ArrowDown: () => setAutoIdx((index) => (index + 1) % suggestions.length),
    ArrowUp: () => setAutoIdx((index) => (index + suggestions.length - 1) % suggestions.length),
    Tab: () => insert(suggestions[autoIdx]?.text ?? ""),
    Enter: () => insert(suggestions[autoIdx]?.text ?? ""),
    Escape: () => {
      dismissed.current = auto;
      show(EMPTY_COMPLETION_TOKEN);
    },
  };

  /** Typed to its end, a name needs no completing: Enter sends it. Who has moved the highlight wants another. */
  const isComplete =
    suggestions[autoIdx]?.text === auto.token ||
    (autoIdx === 0 && suggestions.some(({ text: name }) => name === auto.token));

  const handleKeyDown = (event: KeyboardEvent): boolean => {
    const isSubmit = event.key === "Enter" && (event.metaKey || event.ctrlKey || isComplete);
    const action = actions[event.key];
    if (!auto.kind || suggestions.length === 0 || !action || isSubmit) return false;
    event.preventDefault();
    action();
    return true;
  };

  return {
    auto,
    autoIdx: Math.min(autoIdx, Math.max(0, suggestions.length - 1)),
    suggestions,
    note: noteOnFiles(auto, sources, suggestions),
    recompute,
    reset: () => show(EMPTY_COMPLETION_TOKEN),
    insert,
    handleKeyDown,
  };
}
