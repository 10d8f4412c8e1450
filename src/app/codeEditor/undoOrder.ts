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

/** Lets the last step come before those since `version`, down to the first one that it touches. */
export function putBeforeSteps(model: editor.ITextModel, version: number): StepPlace {
  const { past } = (model as WithHistory)._undoRedoService.getElements(model.uri);
  let at = past.length - 1;
  const theirs = dataOf(past[at] as Step) as StepData;
  const newBefore = new Map<number, number>();
  const newAfter = new Map<number, number>();
  for (; at > 0; at--) {
    const own = dataOf(past[at - 1] as Step);
    if (!own || own.afterVersionId <= version) break;
    const { beforeVersionId, afterVersionId } = own;
    // Some steps only move the cursor.
    if (beforeVersionId === afterVersionId) own.beforeVersionId = own.afterVersionId = theirs.afterVersionId;
    else if (swap(own, theirs)) {
      newBefore.set(beforeVersionId, own.beforeVersionId);
      newAfter.set(afterVersionId, own.afterVersionId);
    } else break;
    (past[at] as Step)._data = own;
  }
  (past[at] as Step)._data = theirs;
  for (const step of past.slice(Math.max(0, at - 1))) step.close();
  for (const place of followed.get(model) ?? []) {
    place.before = newBefore.get(place.before) ?? place.before;
    place.after = newAfter.get(place.after) ?? place.after;
  }
  return { before: theirs.beforeVersionId, after: theirs.afterVersionId };
}
