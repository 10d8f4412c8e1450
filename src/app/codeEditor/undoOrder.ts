/** The order in which the steps of a text are taken back. */
import type { editor, ISelection, Uri } from "monaco-editor";

interface Change {
  oldPosition: number;
  oldText: string;
  newPosition: number;
  newText: string;
}
interface StepData {
  beforeVersionId: number;
  afterVersionId: number;
  /** Where the cursors go when it is taken back. */
  beforeCursorState: ISelection[] | null;
  afterCursorState: ISelection[] | null;
  /** From the top of the text downwards. */
  changes: Change[];
}
interface Step {
  /** Packed while the step is closed. A step that concerns several texts has none. */
  _data?: unknown;
  open(): void;
  close(): void;
}
/** The widget's types leave out the history of a text. */
interface WithHistory extends editor.ITextModel {
  _undoRedoService: { getElements(uri: Uri): { past: Step[] } };
}

/** The versions of a text on both sides of one of its steps. */
export interface StepPlace {
  before: number;
  after: number;
}
const followed = new WeakMap<editor.ITextModel, Set<StepPlace>>();

/** Keeps `place` true when the step gets another one. */
export function followStep<Place extends StepPlace>(model: editor.ITextModel, place: Place): Place {
  followed.set(model, (followed.get(model) ?? new Set()).add(place));
  return place;
}
export const leaveStep = (model: editor.ITextModel, place: StepPlace) => followed.get(model)?.delete(place);

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);
const growth = (changes: readonly Change[]) =>
  sum(changes.map(({ oldText, newText }) => newText.length - oldText.length));
const lineCount = (text: string) => text.split("\n").length;
const lineGrowth = (changes: readonly Change[]) =>
  sum(changes.map(({ oldText, newText }) => lineCount(newText) - lineCount(oldText)));

function dataOf(step: Step): StepData | undefined {
  step.open();
  return step._data as StepData | undefined;
}

/** Makes `later` the earlier one of two steps. Answers false where they touch, as then it builds on the other. */
function swap(earlier: StepData, later: StepData): boolean {
  const [start, end] = [earlier.beforeVersionId, later.afterVersionId];
  // Some steps only move the cursor.
  if (earlier.afterVersionId === start) Object.assign(earlier, { beforeVersionId: end, afterVersionId: end });
  if (later.beforeVersionId === end) Object.assign(later, { beforeVersionId: start, afterVersionId: start });
  if (earlier.beforeVersionId !== start || later.afterVersionId !== end) return true;
  // Both tell where they are in the text between them.
  const isAbove = (one: Change, other: Change) => one.newPosition + one.newText.length < other.oldPosition;
  const isBelow = (one: Change, other: Change) => other.oldPosition + other.oldText.length < one.newPosition;
  const isApart = (one: Change) => later.changes.every((other) => isAbove(one, other) || isBelow(one, other));
  if (!earlier.changes.every(isApart)) return false;

  const aboveEarlier = earlier.changes.map((one) => later.changes.filter((other) => isBelow(one, other)));
  const shifts = later.changes.map((other) => growth(earlier.changes.filter((one) => isAbove(one, other))));
  for (const [index, change] of earlier.changes.entries()) {
    const shift = growth(aboveEarlier[index] ?? []);
    change.oldPosition += shift;
    change.newPosition += shift;
  }
  for (const [index, change] of later.changes.entries()) {
    change.oldPosition -= shifts[index] ?? 0;
    change.newPosition -= shifts[index] ?? 0;
  }
  const lines = lineGrowth(aboveEarlier[0] ?? []);
  const moved = (selections: ISelection[] | null) =>
    selections?.map((selection) => ({
      ...selection,
      selectionStartLineNumber: selection.selectionStartLineNumber + lines,
      positionLineNumber: selection.positionLineNumber + lines,
    })) ?? null;
  earlier.beforeCursorState = moved(earlier.beforeCursorState);
  earlier.afterCursorState = moved(earlier.afterCursorState);

  const { beforeVersionId, afterVersionId } = earlier;
  Object.assign(earlier, { beforeVersionId: later.beforeVersionId, afterVersionId: later.afterVersionId });
  Object.assign(later, { beforeVersionId, afterVersionId });
  return true;
}

const historyOf = (model: editor.ITextModel) =>
  (model as WithHistory)._undoRedoService.getElements(model.uri).past;

/** Moves a step up to the first one that it touches or may not pass. Answers what it is then. */
function moveStep(
  model: editor.ITextModel,
  from: number,
  by: -1 | 1,
  mayPass = (_other: StepData) => true,
): StepData {
  const past = historyOf(model);
  const moved = dataOf(past[from] as Step) as StepData;
  const before = new Map([[moved.beforeVersionId, moved]]);
  const after = new Map([[moved.afterVersionId, moved]]);
  let at = from;
  for (; ; at += by) {
    const other = past[at + by] && dataOf(past[at + by] as Step);
    if (!other || !mayPass(other)) break;
    const { beforeVersionId, afterVersionId } = other;
    if (!(by < 0 ? swap(other, moved) : swap(moved, other))) break;
    if (beforeVersionId !== afterVersionId) {
      before.set(beforeVersionId, other);
      after.set(afterVersionId, other);
    }
    (past[at] as Step)._data = other;
  }
  (past[at] as Step)._data = moved;
  const [first, last] = [Math.min(from, at), Math.max(from, at)];
  for (const step of past.slice(Math.max(0, first - 1), last + 2)) step.close();
  for (const place of followed.get(model) ?? []) {
    const isState = Number.isNaN(place.before);
    // Without the moved step, that text has never been.
    if (isState && by > 0 && after.has(place.after) && place.after !== moved.afterVersionId)
      place.after = Number.NaN;
    else if (!isState || by < 0) {
      place.before = before.get(place.before)?.beforeVersionId ?? place.before;
      place.after = after.get(place.after)?.afterVersionId ?? place.after;
    }
  }
  return moved;
}

/** Lets the last step come before those since `version`, down to the first one that it touches. */
export function putBeforeSteps(model: editor.ITextModel, version: number): StepPlace {
  const isSince = ({ afterVersionId }: StepData) => afterVersionId > version;
  const moved = moveStep(model, historyOf(model).length - 1, -1, isSince);
  return { before: moved.beforeVersionId, after: moved.afterVersionId };
}

/** Makes a step the last one. Answers false where a later one builds on it. */
export function putAfterSteps(model: editor.ITextModel, { after }: StepPlace): boolean {
  const past = historyOf(model);
  const from = past.findLastIndex((step) => {
    const data = dataOf(step);
    return data?.afterVersionId === after && data.beforeVersionId !== after;
  });
  for (const step of past.slice(Math.max(0, from))) step.close();
  return from >= 0 && moveStep(model, from, 1).afterVersionId === model.getAlternativeVersionId();
}
