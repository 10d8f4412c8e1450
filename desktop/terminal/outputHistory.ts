/** What was written to a terminal, for a page that takes the place of the one which showed it. */

/** More than the window keeps of its lines. Up to twice as much is there for a while. */
const KEPT = 1_000_000;

export interface OutputHistory {
  add(text: string): void;
  /** Shows the same again on an empty terminal. */
  read(): string;
  /** Whether the output's beginning is gone, so that parts of a full screen may be missing. */
  isCut(): boolean;
}

export function createOutputHistory(): OutputHistory {
  let older = "";
  let newer = "";
  let isCut = false;
  /** Set in what is gone and still in force: the second screen, the mouse, the way in which pasted text comes. */
  const modes = new Map<string, string>();
  return {
    add(text) {
      newer += text;
      if (newer.length < KEPT) return;
      isCut ||= older !== "";
      // biome-ignore lint/suspicious/noControlCharactersInRegex: it begins every control sequence
      for (const [, numbers = "", action = ""] of older.matchAll(/\x1b\[\?([\d;]+)([hl])/g))
        for (const mode of numbers.split(";")) modes.set(mode, action);
      // No sequence may come apart.
      const end = newer.lastIndexOf("\x1b");
      older = end > 0 ? newer.slice(0, end) : newer;
      newer = newer.slice(older.length);
    },
    read: () => [...modes].map(([mode, action]) => `\x1b[?${mode}${action}`).join("") + older + newer,
    isCut: () => isCut,
  };
}
