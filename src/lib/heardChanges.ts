/** One change of a live document: the editor that it comes from, and its number among that one's changes, from 1 on. */
export type ChangeId = readonly [editor: string, number: number];

type Span = readonly [first: number, last: number];

/** Which changes somebody has. */
export interface HeardChanges {
  add(editor: unknown, number: unknown): void;
  /** `written` comes from outside. */
  addAll(written: unknown): void;
  /** The id may come from outside. */
  has(id: ChangeId): boolean;
  hasAll(others: HeardChanges): boolean;
  /** For messages and records. */
  write(): Record<string, readonly Span[]>;
}

/** Every opened window is an editor of its own; the oldest have nothing left to send. */
const MAX_EDITORS = 200;

export function createHeardChanges(...written: unknown[]): HeardChanges {
  const byEditor = new Map<string, readonly Span[]>();
  const addSpan = (editor: string, first: number, last: number) => {
    const spans = byEditor.get(editor) ?? [];
    const touches = ([from, to]: Span) => from <= last + 1 && to >= first - 1;
    const joined = [...spans.filter(touches), [first, last] as const];
    const span: Span = [Math.min(...joined.map(([from]) => from)), Math.max(...joined.map(([, to]) => to))];
    // Last in the map is who changed something last.
    byEditor.delete(editor);
    byEditor.set(editor, [...spans.filter((one) => !touches(one)), span]);
  };
  const heard: HeardChanges = {
    add(editor, number) {
      if (typeof editor === "string" && Number.isInteger(number))
        addSpan(editor, Number(number), Number(number));
    },
    addAll(written) {
      for (const [editor, spans] of Object.entries(written ?? {})) {
        if (!Array.isArray(spans)) continue;
        for (const span of spans)
          if (Array.isArray(span) && span.every(Number.isFinite)) addSpan(editor, span[0], span[1]);
      }
    },
    has(id) {
      const [editor, number] = Array.isArray(id) ? (id as ChangeId) : ["", 0];
      return byEditor.get(editor)?.some(([first, last]) => first <= number && number <= last) ?? false;
    },
    hasAll: (others) =>
      Object.entries(others.write()).every(([editor, spans]) =>
        spans.every(([first, last]) =>
          byEditor.get(editor)?.some(([from, to]) => from <= first && last <= to),
        ),
      ),
    write: () => Object.fromEntries([...byEditor].slice(-MAX_EDITORS)),
  };
  for (const one of written) heard.addAll(one);
  return heard;
}
