/** Short messages and questions of the whole window, asked from anywhere and drawn by `WindowNotices`. */

import type { ReactNode } from "react";
import { tellUnsaved } from "../../lib/format/runningCommands.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { plainFailure } from "../../lib/plainFailure.ts";

export interface ToastOptions {
  text: ReactNode;
  /** Default: "info". */
  kind?: "info" | "ok" | "error";
  action?: { label: string; run(): void };
  /** Milliseconds; 0 keeps it until it is dismissed. Default: 5000, for an error 10000. */
  duration?: number;
}
export interface Toast extends ToastOptions {
  id: number;
}

/** For a message whose button undoes what it tells. */
export const WAY_BACK_MS = 20_000;

interface QuestionTexts {
  title: string;
  message?: ReactNode;
  cancelLabel?: string;
  danger?: boolean;
}
export interface ConfirmOptions extends QuestionTexts {
  /** What the button does: "Delete", not "OK". */
  confirmLabel: string;
}
export interface ChoiceOptions<T> extends QuestionTexts {
  /** The main one last. */
  choices: readonly { value: T; label: string }[];
}
export interface AskedText {
  label: string;
  /** What stands there at first. */
  start?: string;
  isOptional?: boolean;
  /** Takes several lines. */
  isLong?: boolean;
  /** The answer is one of these; the first one unless `start` says otherwise. */
  choices?: readonly string[];
}
/** The form stays until this has worked, and what was typed stays beyond that of a closed one. */
export interface SentTexts {
  /** Names what is asked for, by an id that stays: "contact of acc_1". */
  of: string;
  /** Asks for its change before it waits. */
  send(texts: string[]): Promise<unknown>;
}
export interface Question extends ChoiceOptions<unknown> {
  /** Asks for these texts; they are the answer. */
  fields?: readonly AskedText[];
  sent?: SentTexts | undefined;
  id: number;
  /** null: none of them. */
  answer(value: unknown): void;
}

function createList<T extends { id: number }>() {
  let items: readonly T[] = [];
  const listeners = new Set<() => void>();
  const replace = (next: readonly T[]) => {
    items = next;
    for (const listener of [...listeners]) listener();
  };
  return {
    get: () => items,
    add: (item: T) => replace([...items, item]),
    remove: (id: number) => replace(items.filter((item) => item.id !== id)),
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

export const toasts = createList<Toast>();
export const questions = createList<Question>();
let lastId = 0;

/** Shows a message at the window's edge; answers the function that takes it away. */
export function showToast(options: ToastOptions | string): () => void {
  lastId += 1;
  const id = lastId;
  const toast = typeof options === "string" ? { text: options } : options;
  const { kind, text: given, action } = toast;
  const text = kind === "error" && typeof given === "string" ? plainFailure(given) : given;
  // What is said again takes the place of what was said.
  for (const other of toasts.get())
    if (typeof text === "string" && other.text === text && !action && !other.action) toasts.remove(other.id);
  toasts.add({ ...toast, text, id });
  return () => toasts.remove(id);
}

/** Tells what was done without a question, and takes it back if that was a slip. */
export const showUndo = (text: string, undo: () => void): (() => void) =>
  showToast({ text, duration: WAY_BACK_MS, action: { label: "Undo", run: undo } });

/** Shows a failure in its own words. */
export function showError(error: unknown): () => void {
  return showToast({ kind: "error", text: messageOf(error) });
}

/** One form for all that a new thing needs. Answers the texts without the blanks around them; null for "Cancel". */
export function askTexts(
  title: string,
  fields: readonly AskedText[],
  sent?: SentTexts,
): Promise<string[] | null> {
  lastId += 1;
  const id = lastId;
  return new Promise((resolve) => {
    const answer = (value: unknown) => {
      questions.remove(id);
      resolve(value as string[] | null);
    };
    questions.add({ id, title, fields, sent, choices: [], answer });
  });
}

/** Asks the user to choose; closing the question answers null. */
export function chooseAction<T>(options: ChoiceOptions<T>): Promise<T | null> {
  lastId += 1;
  const id = lastId;
  return new Promise((resolve) => {
    const answer = (value: unknown) => {
      questions.remove(id);
      resolve(value as T | null);
    };
    questions.add({ ...options, id, answer });
  });
}

/** Asks the user to confirm something; closing the question answers no. */
export const confirmAction = async ({ confirmLabel, ...options }: ConfirmOptions): Promise<boolean> =>
  (await chooseAction({ ...options, choices: [{ value: true, label: confirmLabel }] })) ?? false;

/**
 * Asks before programs end with something. `ended`: their names, as a sentence lists them; nothing where there are none.
 * `unsaved`: titles of web pages that would lose what was typed into them.
 */
export async function mayStop(
  ended: readonly string[],
  doing: string,
  confirmLabel: string,
  unsaved: readonly string[] = [],
): Promise<boolean> {
  const texts = tellUnsaved(unsaved).join("");
  if (ended.length === 0)
    return (
      !texts ||
      confirmAction({
        title: "What you wrote may be lost",
        message: texts,
        confirmLabel: "Leave",
        cancelLabel: "Stay",
        danger: true,
      })
    );
  return confirmAction({
    title: "Something is still running",
    message:
      `${doing} stops ${new Intl.ListFormat("en").format(ended)} in the middle of the work. ${texts}`.trim(),
    confirmLabel,
    cancelLabel: "Keep Running",
    danger: true,
  });
}

/** Asks before something ends that was agreed on or is under way. "Cancel" would answer both ways. */
export const confirmCancelling = (title: string, what: string, message?: string): Promise<boolean> =>
  confirmAction({ title, message, confirmLabel: `Cancel ${what}`, cancelLabel: "Keep", danger: true });
