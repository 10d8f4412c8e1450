import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from "react";
import {
  type ComposerAutocomplete,
  type FieldCommands,
  useComposerAutocomplete,
} from "../../../agents/commands/index.ts";
import { isFocusLost } from "../../../app/lostFocus.ts";
import { focusNextFrame, isCoveredByDialog } from "../../../app/popup/dismiss.ts";
import { typeOver } from "../../../app/typeOver.ts";
import { getDraft, setDraft } from "../../../services/drafts.ts";
import type { ImageAttachment } from "../../../services/images.ts";
import {
  loadPromptHistory,
  type PromptHistoryEntry,
  type PromptHistoryKind,
  pushPromptHistory,
} from "../../../services/promptHistory.ts";
import { type HistoryStep, leftOnTheWay, NO_WALK, stepThroughHistory } from "./historyWalk.ts";
import { keepWalk, readWalk } from "./keptWalk.ts";
import { keepUntilSent, type Message, takeBackUnsent } from "./underway.ts";
import { useAddedText } from "./useAddedText.ts";

export interface PromptInputOptions {
  /** Under which the unsent text is kept. */
  draftKey: string;
  historyKind: PromptHistoryKind;
  /** From where the arrow keys leave the text for the history. */
  historyBeyond: "first and last line" | "start and end";
  /** Folder whose files and commands are offered; the active root when absent. */
  root?: string;
  images: { list: ImageAttachment[]; set(images: ImageAttachment[]): void };
  /** The same function at each call. */
  commands: FieldCommands;
}

export interface PromptInput {
  field: RefObject<HTMLTextAreaElement | null>;
  text: string;
  /** The text of this moment, for what goes on while the user types. */
  currentText(): string;
  /** As if the user had typed it. */
  write(text: string): void;
  /** Writes, and lets the user go on at the end. */
  writeAndFocus(text: string): void;
  /** As `writeAndFocus`, but Undo takes it back. `selected`: words of it that the user is to replace. */
  type(text: string, selected?: string): void;
  focusEnd(): void;
  clear(): void;
  /** `send` empties the field. Should the page end before it is through, the next one has the message there again. */
  keepUntilSent<T>(message: Message, send: () => Promise<T>): Promise<T>;
  /** Puts what is being sent into the history. */
  remember(text: string, images: ImageAttachment[]): void;
  completion: ComposerAutocomplete;
  /** Keys of the suggestions and of the history; answers whether this was one. */
  takeKey(event: KeyboardEvent<HTMLTextAreaElement>): boolean;
}

/** The text of a composer with its draft, its history and its suggestions. */
export function usePromptInput(options: PromptInputOptions): PromptInput {
  const { draftKey, historyKind, images, root, commands } = options;
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setShownText] = useState(() => {
    takeBackUnsent(draftKey);
    return getDraft<string>(draftKey) ?? "";
  });
  const current = useRef(text);
  // The images of what was left on the way take a moment to read.
  useEffect(() => void readWalk(draftKey), [draftKey]);

  // Where the last focused thing went away, as when the composer makes way for the thread, typing goes on here. It
  // never goes on in a conversation that merely stands beside that one.
  useEffect(() => {
    // The caret of a field that begins with a text, a draft here, stands before it.
    const { length } = current.current;
    field.current?.setSelectionRange(length, length);
    const isBeside = field.current?.closest("[data-beside]") != null;
    if (!isBeside && isFocusLost()) field.current?.focus({ preventScroll: true });
  }, []);

  const show = (next: string) => {
    current.current = next;
    setShownText(next);
    setDraft(draftKey, next || undefined);
  };
  const write = (next: string) => {
    // Whoever empties the field begins anew.
    if (!next && leftOnTheWay(readWalk(draftKey)).length === 0) keepWalk(draftKey, NO_WALK);
    show(next);
  };
  const completion = useComposerAutocomplete({ text, setText: write, taRef: field, root, commands });
  const focusEnd = () => {
    // The next letter may come before the next frame.
    if (!isCoveredByDialog()) field.current?.focus();
    focusNextFrame(() => {
      const { length } = current.current;
      field.current?.focus();
      field.current?.setSelectionRange(length, length);
    });
  };

  const writeAndFocus = (next: string) => {
    write(next);
    completion.reset();
    focusEnd();
  };
  const type = (next: string, selected = "") => {
    if (!typeOver(field.current, next)) write(next);
    completion.reset();
    focusNextFrame(() => {
      const start = selected ? next.indexOf(selected) : next.length;
      field.current?.focus();
      field.current?.setSelectionRange(start, start + selected.length);
    });
  };
  useAddedText(field, () => current.current, writeAndFocus, root);

  const recall = (step: HistoryStep): boolean => {
    const present = { text: current.current, images: images.list };
    const next = stepThroughHistory(loadPromptHistory(historyKind), readWalk(draftKey), step, present);
    if (!next) return false;
    keepWalk(draftKey, next.walk);
    show(next.entry.text);
    images.set(next.entry.images ?? []);
    completion.reset();
    focusEnd();
    return true;
  };
  /** The browser's own step comes first. It knows only what was typed since the field showed another prompt. */
  const recallUnlessUndone = (): void => {
    const before = current.current;
    setTimeout(() => current.current === before && recall("undo"));
  };
  /** The walk ends with the message. What was left on the way stays within reach of the arrow keys. */
  const endWalk = (...sent: PromptHistoryEntry[]) => {
    for (const entry of [...leftOnTheWay(readWalk(draftKey)), ...sent])
      pushPromptHistory(historyKind, loadPromptHistory(historyKind), entry);
    keepWalk(draftKey, NO_WALK);
  };

  return {
    field,
    text,
    currentText: () => current.current,
    write,
    writeAndFocus,
    type,
    focusEnd,
    clear: () => {
      endWalk();
      show("");
      completion.reset();
    },
    keepUntilSent: (message, send) => keepUntilSent(draftKey, message, send),
    remember: (sent, sentImages) =>
      endWalk({ text: sent, ...(sentImages.length > 0 && { images: sentImages }) }),
    completion,
    takeKey: (event) => {
      if (completion.handleKeyDown(event)) return true;
      if (isUndoKey(event)) recallUnlessUndone();
      const direction = historyDirection(event, options.historyBeyond);
      if (!direction || !recall(direction)) return false;
      event.preventDefault();
      return true;
    },
  };
}

const isUndoKey = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) =>
  key.toLowerCase() === "z" && (ctrlKey || metaKey) && !shiftKey && !altKey;

function historyDirection(
  event: KeyboardEvent<HTMLTextAreaElement>,
  beyond: PromptInputOptions["historyBeyond"],
): "older" | "newer" | null {
  if (event.shiftKey) return null;
  const { value, selectionStart, selectionEnd } = event.currentTarget;
  const isOutside = (rest: string) => (beyond === "start and end" ? rest === "" : !rest.includes("\n"));
  if (event.key === "ArrowUp" && isOutside(value.slice(0, selectionStart))) return "older";
  if (event.key === "ArrowDown" && isOutside(value.slice(selectionEnd))) return "newer";
  return null;
}
