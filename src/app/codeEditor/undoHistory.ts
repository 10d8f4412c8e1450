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
  /** Where the cursors go when it is taken back. */
  beforeCursorState: ISelection[] | null;
  afterCursorState: ISelection[] | null;
  /** From the top of the text downwards. */
  changes: Change[];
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
}

export type Way = "undo" | "redo";

function historyOf(model: editor.ITextModel): History {
  const { _undoRedoService: service } = model as WithHistory;
  return service._editStacks.get(service.getUriComparisonKey(model.uri)) ?? { _past: [], _future: [] };
}

function listsOf(model: editor.ITextModel) {
  const { _past, _future } = historyOf(model);
  return { undo: _past, redo: _future };
}

/** The steps that can be undone, or redone. The next one to go is the last. */
export const stepsOf = (model: editor.ITextModel, way: Way): readonly Step[] =>
  listsOf(model)[way].map(({ actual }) => actual);

export const lastStep = (model: editor.ITextModel, way: Way): Step | undefined =>
  listsOf(model)[way].at(-1)?.actual;

/** What could be done again still can after a change. */
export function keepNextSteps(model: editor.ITextModel, change: () => void): void {
  const next = historyOf(model)._future;
  change();
  historyOf(model)._future = next;
}

/** Makes a step the next one that way. */
export function makeLast(model: editor.ITextModel, step: Step, way: Way): void {
  const steps = listsOf(model)[way];
  steps.push(
    ...steps.splice(
      steps.findIndex(({ actual }) => actual === step),
      1,
    ),
  );
}

/** Takes the step out of the history: it can be neither undone nor redone any more. */
export function dropStep(model: editor.ITextModel, step: Step): void {
  for (const steps of Object.values(listsOf(model))) {
    const place = steps.findIndex(({ actual }) => actual === step);
    if (place >= 0) steps.splice(place, 1);
  }
}

export function dropSteps(model: editor.ITextModel): void {
  for (const steps of Object.values(listsOf(model))) steps.length = 0;
}

export function readStep(step: Step): StepData | undefined {
  step.close();
  const packed = step._data;
  step.open();
  const data = step._data as StepData | undefined;
  step._data = packed;
  return data;
}

export function writeStep(step: Step, data: StepData): void {
  step._data = data;
  step.close();
}
