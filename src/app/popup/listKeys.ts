import type { KeyboardEvent } from "react";

const ENTRIES = '[role^="menuitem"], [role="option"], .menu-row';

/** Letters that come within this time belong to one name. */
const PAUSE_MS = 800;
let typed = { text: "", at: 0 };

/** Arrow keys, Home, End and typed names move the focus through a menu or list. Answers whether it moved. */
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
  return key.length === 1 ? entryNamed(key.toLowerCase(), entries, current) : undefined;
}

/** The same letter again leads on to the next name that begins with it. */
function entryNamed(letter: string, entries: HTMLElement[], current: number): HTMLElement | undefined {
  const now = performance.now();
  const before = now - typed.at < PAUSE_MS ? typed.text : "";
  // A blank that doesn't go on with a typed name presses the entry.
  if (letter === " " && !before) return undefined;
  typed = { text: before + letter, at: now };
  const isRepeated = [...typed.text].every((each) => each === letter);
  const name = isRepeated ? letter : typed.text;
  const from = isRepeated ? current + 1 : Math.max(0, current);
  const inTurn = [...entries.slice(from), ...entries.slice(0, from)];
  const named = inTurn.find((entry) => entry.textContent?.trim().toLowerCase().startsWith(name));
  return named ?? (before ? entries[current] : undefined);
}

function firstChoice(entries: HTMLElement[]): number {
  return Math.max(
    0,
    entries.findIndex((entry) => entry.ariaSelected === "true" || entry.ariaChecked === "true"),
  );
}
