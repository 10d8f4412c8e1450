/** The order in which the steps of a text are taken back and done again. */
import type { editor } from "monaco-editor";
import {
  type Change,
  dataOf,
  historyOf,
  inverseOf,
  isChange,
  overwriteVersion,
  placeBefore,
  type Step,
  type StepData,
  swap,
} from "./undoHistory.ts";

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

const pastOf = (model: editor.ITextModel) => historyOf(model)._past.map(({ actual }) => actual);

/** Moves a step up to the first one that it touches or may not pass. Answers what it is then. */
function moveStep(
  model: editor.ITextModel,
  from: number,
  by: -1 | 1,
  mayPass = (_other: StepData) => true,
): StepData {
  const past = pastOf(model);
  const moved = dataOf(past[from] as Step) as StepData;
  const before = new Map([[moved.beforeVersionId, moved]]);
  const after = new Map([[moved.afterVersionId, moved]]);
  let at = from;
  for (; ; at += by) {
    const other = past[at + by] && dataOf(past[at + by] as Step);
    if (!other || !mayPass(other)) break;
    const { beforeVersionId, afterVersionId } = other;
    if (!(by < 0 ? swap(other, moved) : swap(moved, other))) break;
    if (isChange(other)) {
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

/** Tells of a change of the text as it is whether it could have come before the steps that it may pass. */
export function besideSteps(
  model: editor.ITextModel,
  mayPass: (place: StepPlace) => boolean,
): (change: Change) => "apart" | "within" | "instead" {
  const passed: StepData[] = [];
  for (const { actual: step } of historyOf(model)._past.toReversed()) {
    const data = dataOf(step);
    step.close();
    if (!data || !mayPass({ before: data.beforeVersionId, after: data.afterVersionId })) break;
    if (isChange(data)) passed.push(data);
  }
  return (change) => {
    let place = change;
    for (const step of passed) {
      const next = placeBefore(place, step);
      if (typeof next === "string") return next;
      place = next;
    }
    return "apart";
  };
}

/** Lets the last step come before others, down to the first one that it touches or may not pass. */
export function putBeforeSteps(model: editor.ITextModel, mayPass: (place: StepPlace) => boolean): StepPlace {
  const mayPassStep = ({ beforeVersionId, afterVersionId }: StepData) =>
    mayPass({ before: beforeVersionId, after: afterVersionId });
  const moved = moveStep(model, pastOf(model).length - 1, -1, mayPassStep);
  return { before: moved.beforeVersionId, after: moved.afterVersionId };
}

/** Makes a step the last one. Answers false where a later one builds on it. */
export function putAfterSteps(model: editor.ITextModel, { after }: StepPlace): boolean {
  const past = pastOf(model);
  const from = past.findLastIndex((step) => {
    const data = dataOf(step);
    return data?.afterVersionId === after && isChange(data);
  });
  for (const step of past.slice(Math.max(0, from))) step.close();
  return from >= 0 && moveStep(model, from, 1).afterVersionId === model.getAlternativeVersionId();
}

/** Whether it is this step that would be done again. */
export function isNextStep(model: editor.ITextModel, { after }: StepPlace): boolean {
  for (const { actual: step } of historyOf(model)._future.toReversed()) {
    const data = dataOf(step);
    step.close();
    if (!data || isChange(data)) return data?.afterVersionId === after;
  }
  return false;
}

/**
 * `change` makes a step, after which all that could be done again still can. Where that is about the same words, it brings
 * back the text without the new step: answers the place at which it does so. `isWhole`: so does any step with which the whole
 * text became another.
 */
export function keepNextSteps(
  model: editor.ITextModel,
  change: () => void,
  isWhole: (place: StepPlace) => boolean,
): StepPlace | null {
  const next = historyOf(model)._future;
  change();
  const history = historyOf(model);
  const made = history._past.at(-1)?.actual;
  if (!made || next.length === 0 || history._future === next) return null;

  // They go on from the text without the new step. What leads back there comes as late as it can, and not at all if it is last.
  let back: StepData | null = inverseOf(made);
  let version = back.afterVersionId;
  let replacing: StepData | null = null;
  const before = new Map<number, StepData>();
  const after = new Map<number, StepData>();
  for (const { actual: step } of next.toReversed()) {
    let data = dataOf(step);
    if (!data) return null;
    const places = [data.beforeVersionId, data.afterVersionId] as const;
    data.beforeVersionId = version;
    if (places[0] !== places[1]) version++;
    data.afterVersionId = version;
    const isAll = isChange(data) && isWhole({ before: places[0], after: places[1] });
    if (back && (isAll || !swap(back, data))) {
      back.append(model, data.changes, data.afterEOL, version, data.afterCursorState);
      data = replacing = Object.assign(back, { beforeCursorState: data.beforeCursorState });
      back = null;
      step._data = data;
    }
    step.close();
    if (!isChange(data)) continue;
    before.set(places[0], data);
    after.set(places[1], data);
  }
  history._future = next;
  // The next change needs a version of its own.
  overwriteVersion(model, version);
  for (const place of followed.get(model) ?? []) {
    const isState = Number.isNaN(place.before);
    const step = after.get(place.after);
    if (isState && step && replacing && step.afterVersionId >= replacing.afterVersionId)
      place.after = Number.NaN;
    else {
      place.before = before.get(place.before)?.beforeVersionId ?? place.before;
      place.after = step?.afterVersionId ?? place.after;
    }
  }
  return (
    replacing && followStep(model, { before: replacing.beforeVersionId, after: replacing.afterVersionId })
  );
}
