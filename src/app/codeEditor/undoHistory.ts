/** The steps by which a text can be taken back and done again: the code editor's own, which its types leave out. */
import type { editor, ISelection, Uri } from "monaco-editor";

export interface Change {
  oldPosition: number;
  oldText: string;
  newPosition: number;
  newText: string;
}
export interface StepData {
  beforeVersionId: number;
  afterVersionId: number;
  afterEOL: unknown;
  /** Where the cursors go when it is taken back. */
  beforeCursorState: ISelection[] | null;
  afterCursorState: ISelection[] | null;
  /** From the top of the text downwards. */
  changes: Change[];
  /** Takes the step after it into this one. */
  append(
    model: editor.ITextModel,
    changes: Change[],
    eol: unknown,
    version: number,
    cursors: ISelection[] | null,
  ): void;
}
export interface Step {
  /** Packed while the step is closed. A step that concerns several texts has none. */
  _data?: unknown;
  open(): void;
  close(): void;
}
interface History {
  _past: { actual: Step }[];
  /** The next one is the last. */
  _future: { actual: Step }[];
}
interface WithHistory extends editor.ITextModel {
  _undoRedoService: { _editStacks: Map<string, History>; getUriComparisonKey(uri: Uri): string };
  _overwriteVersionId(version: number): void;
}

export function historyOf(model: editor.ITextModel): History {
  const { _undoRedoService: service } = model as WithHistory;
  return service._editStacks.get(service.getUriComparisonKey(model.uri)) ?? { _past: [], _future: [] };
}

export const overwriteVersion = (model: editor.ITextModel, version: number) =>
  (model as WithHistory)._overwriteVersionId(version);

/** Opens the step. */
export function dataOf(step: Step): StepData | undefined {
  step.open();
  return step._data as StepData | undefined;
}

/** Some steps only move the cursor. */
export const isChange = ({ beforeVersionId, afterVersionId }: StepData) => beforeVersionId !== afterVersionId;

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);
const growth = (changes: readonly Change[]) =>
  sum(changes.map(({ oldText, newText }) => newText.length - oldText.length));
const lineCount = (text: string) => text.split("\n").length;
const lineGrowth = (changes: readonly Change[]) =>
  sum(changes.map(({ oldText, newText }) => lineCount(newText) - lineCount(oldText)));

/** Of a step at a place where now others' text comes first. Where only words were typed, the cursors stand right behind that. */
function moveCursorsBehind({ changes, beforeCursorState }: StepData, text: string): void {
  const [change] = changes;
  const [cursor] = beforeCursorState ?? [];
  if (!change || !cursor || changes.length > 1 || change.oldText || beforeCursorState?.length !== 1) return;
  const end = text.length - (text.lastIndexOf("\n") + 1) + 1;
  const column = text.includes("\n") ? end : cursor.positionColumn + text.length;
  Object.assign(cursor, { selectionStartColumn: column, positionColumn: column });
}

function moveCursors(step: StepData, lines: number): void {
  const moved = (selections: ISelection[] | null) =>
    selections?.map((selection) => ({
      ...selection,
      selectionStartLineNumber: selection.selectionStartLineNumber + lines,
      positionLineNumber: selection.positionLineNumber + lines,
    })) ?? null;
  step.beforeCursorState = moved(step.beforeCursorState);
  step.afterCursorState = moved(step.afterCursorState);
}

const endsBefore = (one: Change, other: Change) => one.newPosition + one.newText.length <= other.oldPosition;
const beginsAfter = (one: Change, other: Change) =>
  one.newPosition >= other.oldPosition + other.oldText.length;
// Both tell where they are in the text between them. What comes where something has been deleted stands for that.
const isAbove = (one: Change, other: Change) => endsBefore(one, other) && !beginsAfter(one, other);
const isBelow = (one: Change, other: Change) => beginsAfter(one, other) && !endsBefore(one, other);

const linesWithWords = (text: string) => text.split(/\r?\n/).filter((line) => /\w/.test(line));

/** Whether `other` puts back a line that `one` has taken away. It may begin with its end, and so stand beside that. */
function bringsBack(other: Change, one: Change): boolean {
  const isBeside =
    one.newPosition - 2 <= other.oldPosition + other.oldText.length &&
    other.oldPosition <= one.newPosition + one.newText.length + 2;
  if (!isBeside || !one.oldText || !other.newText) return false;
  const taken = linesWithWords(one.oldText);
  const kept = linesWithWords(one.newText);
  return linesWithWords(other.newText).some((line) => taken.includes(line) && !kept.includes(line));
}

/**
 * Where a change of the text after a step would have been before it, or how it is about the same words: `within` them, or
 * `instead` of what the step has deleted.
 */
export function placeBefore(change: Change, { changes }: StepData): Change | "within" | "instead" {
  if (changes.some((one) => bringsBack(change, one))) return "instead";
  const met = changes.filter((one) => !isAbove(one, change) && !isBelow(one, change));
  if (met.length > 0) return met.some(({ newText }) => newText === "") ? "instead" : "within";
  const shift = growth(changes.filter((one) => isAbove(one, change)));
  return { ...change, oldPosition: change.oldPosition - shift };
}

/** Makes `later` the earlier one of two steps. Answers false where they are about the same words, as then it builds on the other. */
export function swap(earlier: StepData, later: StepData): boolean {
  const [start, end] = [earlier.beforeVersionId, later.afterVersionId];
  if (!isChange(earlier)) Object.assign(earlier, { beforeVersionId: end, afterVersionId: end });
  if (!isChange(later)) Object.assign(later, { beforeVersionId: start, afterVersionId: start });
  if (!isChange(earlier) || !isChange(later)) return true;
  const isApart = (one: Change) =>
    later.changes.every((other) => (isAbove(one, other) || isBelow(one, other)) && !bringsBack(other, one));
  if (!earlier.changes.every(isApart)) return false;

  const aboveEarlier = earlier.changes.map((one) => later.changes.filter((other) => isBelow(one, other)));
  const next = aboveEarlier[0]?.find(
    ({ oldPosition, oldText }) => oldPosition + oldText.length === earlier.changes[0]?.newPosition,
  );
  const aboveLater = later.changes.map((other) => earlier.changes.filter((one) => isAbove(one, other)));
  for (const [index, change] of earlier.changes.entries()) {
    const shift = growth(aboveEarlier[index] ?? []);
    change.oldPosition += shift;
    change.newPosition += shift;
  }
  for (const [index, change] of later.changes.entries()) {
    const shift = growth(aboveLater[index] ?? []);
    change.oldPosition -= shift;
    change.newPosition -= shift;
  }
  moveCursors(earlier, lineGrowth(aboveEarlier[0] ?? []));
  if (next) moveCursorsBehind(earlier, next.newText);
  moveCursors(later, -lineGrowth(aboveLater[0] ?? []));

  const { beforeVersionId, afterVersionId } = earlier;
  Object.assign(earlier, { beforeVersionId: later.beforeVersionId, afterVersionId: later.afterVersionId });
  Object.assign(later, { beforeVersionId, afterVersionId });
  return true;
}

/** A step that takes back another one, after it. */
export function inverseOf(step: Step): StepData {
  step.close();
  const packed = step._data;
  const inverse = dataOf(step) as StepData;
  step._data = packed;
  const { afterVersionId, changes } = inverse;
  for (const change of changes) {
    const { oldPosition, oldText, newPosition, newText } = change;
    Object.assign(change, { oldPosition: newPosition, oldText: newText });
    Object.assign(change, { newPosition: oldPosition, newText: oldText });
  }
  return Object.assign(inverse, { beforeVersionId: afterVersionId, afterVersionId: afterVersionId + 1 });
}
