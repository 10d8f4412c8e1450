import type { KeyboardEvent } from "react";

const ENTRIES = '[role^="menuitem"], [role="option"], .menu-row';

/** Arrow keys, Home, End and first letters move the focus through a menu or list. Answers whether it moved. */
export function moveFocusByKey(event: KeyboardEvent, list: HTMLElement | null): boolean {
  if (event.ctrlKey || event.metaKey || event.altKey || !list) return false;
  const entries = [...list.querySelectorAll<HTMLElement>(ENTRIES)].filter(
    (entry) => !entry.matches(":disabled"),
  );
  const next = entryForKey(event.key, entries, entries.indexOf(document.activeElement as HTMLElement));
  if (!next) return false;
  event.preventDefault();
  event.stopPropagation();
  next.focus();
  return true;
}

/** Where arrow keys begin: at the present choice, else at the first entry. */
export function focusChoice(list: HTMLElement | null): void {
  const entries = [...(list?.querySelectorAll<HTMLElement>(ENTRIES) ?? [])].filter(
    (entry) => !entry.matches(":disabled"),
  );
  entries[firstChoice(entries)]?.focus();
}

function entryForKey(key: string, entries: HTMLElement[], current: number): HTMLElement | undefined {
  const at = (index: number) => entries[(index + entries.length) % entries.length];
  switch (key) {
    case "ArrowDown":
      return at(current < 0 ? firstChoice(entries) : current + 1);
    case "ArrowUp":
      return at(current < 0 ? -1 : current - 1);
    case "Home":
      return entries[0];
    case "End":
      return entries.at(-1);
  }
  if (key.length !== 1 || key === " ") return undefined;
  const letter = key.toLowerCase();
  const inTurn = [...entries.slice(current + 1), ...entries.slice(0, current + 1)];
  return inTurn.find((entry) => entry.textContent?.trim().toLowerCase().startsWith(letter));
}

function firstChoice(entries: HTMLElement[]): number {
  return Math.max(
    0,
    entries.findIndex((entry) => entry.ariaSelected === "true" || entry.ariaChecked === "true"),
  );
}
