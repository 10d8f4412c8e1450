/** Which changes of a live document somebody has: for each editor the number of the last one, which has those before it. */
export interface HeardChanges {
  add(editor: unknown, number: unknown): void;
  has(editor: string, number: number): boolean;
  hasAll(others: HeardChanges): boolean;
  /** For messages and records. */
  write(): Record<string, number>;
}

/** Every opened window is an editor of its own; the oldest have nothing left to send. */
const MAX_EDITORS = 200;

/** `written` comes from outside. */
export function createHeardChanges(...written: unknown[]): HeardChanges {
  const last = new Map<string, number>();
  const heard: HeardChanges = {
    add(editor, number) {
      if (typeof editor !== "string" || typeof number !== "number") return;
      const newest = Math.max(number, last.get(editor) ?? 0);
      last.delete(editor);
      last.set(editor, newest);
    },
    has: (editor, number) => number <= (last.get(editor) ?? 0),
    hasAll: (others) => Object.entries(others.write()).every(([editor, number]) => heard.has(editor, number)),
    write: () => Object.fromEntries([...last].slice(-MAX_EDITORS)),
  };
  for (const one of written)
    for (const [editor, number] of Object.entries(one ?? {})) heard.add(editor, number);
  return heard;
}
