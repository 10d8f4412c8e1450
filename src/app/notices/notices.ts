/** Short messages and questions of the whole window, asked from anywhere and drawn by `WindowNotices`. */

import type { ReactNode } from "react";
import { messageOf } from "../../lib/messageOf.ts";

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

export interface ConfirmOptions {
  title: string;
  message?: ReactNode;
  /** What the button does: "Delete", not "OK". */
  confirmLabel: string;
  cancelLabel?: string;
  danger?: boolean;
}
export interface Question extends ConfirmOptions {
  id: number;
  answer(yes: boolean): void;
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
  toasts.add({ ...(typeof options === "string" ? { text: options } : options), id });
  return () => toasts.remove(id);
}

/** Shows a failure in its own words. */
export function showError(error: unknown): () => void {
  return showToast({ kind: "error", text: messageOf(error) });
}

/** Asks the user to confirm something; closing the question answers no. */
export function confirmAction(options: ConfirmOptions): Promise<boolean> {
  lastId += 1;
  const id = lastId;
  return new Promise((resolve) => {
    const answer = (yes: boolean) => {
      questions.remove(id);
      resolve(yes);
    };
    questions.add({ ...options, id, answer });
  });
}
