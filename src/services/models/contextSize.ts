/** How much of a model's context window the user wants to use: a larger one costs more at every step. */
import { formatContextSize, modelSpecs } from "./specs.ts";
import { createTextStore } from "./stores.ts";
import type { ModelEntry } from "./types.ts";

export const DEFAULT_CONTEXT_CAP = 200_000;
/**
 * Offered as a step of its own only for models that go beyond it.
 */
const LONG_CONTEXT = 1_000_000;
const CAPPED = -1;
const MODEL_MAXIMUM = 0;

/** -1: at most `DEFAULT_CONTEXT_CAP`; 0: the model's maximum; else a number of tokens. */
export type ContextSizeChoice = number;
export interface ContextSizeOption {
  id: ContextSizeChoice;
  label: string;
  hint: string;
}

const choiceStore = createTextStore("tarnwick.context.v2");
const olderChoiceStore = createTextStore("tarnwick.context");

export function getContextSizeChoice(): ContextSizeChoice {
  const choice = numberOf(choiceStore.get());
  // Text that is no number gives NaN, which fails both comparisons and leads on to the older key.
  // There only a positive number counts: "500000" is kept, "0" becomes -1.
  if (choice === CAPPED || choice >= 0) return choice;
  const older = numberOf(olderChoiceStore.get());
  return older > 0 ? older : CAPPED;
}
export const setContextSizeChoice = (choice: ContextSizeChoice): void => choiceStore.set(String(choice));

export function contextSizeOptions(model: ModelEntry): ContextSizeOption[] {
  const max = modelSpecs(model).contextSize;
  const maxLabel = formatContextSize(max);
  // With a maximum of 200,000 or less, the cap and the maximum are the same size, so one option is
  // enough. 400,000 gives two options, and so does exactly 1,000,000, where "1M" would repeat the
  // maximum.
  if (max <= DEFAULT_CONTEXT_CAP) return [{ id: CAPPED, label: maxLabel, hint: "Model maximum" }];
  const long = { id: LONG_CONTEXT, label: "1M", hint: "Longer sessions without compaction" };
  return [
    { id: CAPPED, label: "200K", hint: "Default · compacts sooner, costs less" },
    ...(max > LONG_CONTEXT ? [long] : []),
    { id: MODEL_MAXIMUM, label: maxLabel, hint: "Max · model maximum, costs more per step" },
  ];
}

/** In tokens. */
export function effectiveContextSize(model: ModelEntry, choice: ContextSizeChoice): number {
  const max = modelSpecs(model).contextSize;
  if (choice === MODEL_MAXIMUM) return max;
  // Negative, infinite and NaN choices all take the default cap. 500,000 on a model of 400,000
  // gives 400,000.
  return Math.min(choice > 0 && Number.isFinite(choice) ? choice : DEFAULT_CONTEXT_CAP, max);
}

/** The choice as one of the model's own options. */
export function normalizeContextSizeChoice(model: ModelEntry, choice: ContextSizeChoice): ContextSizeChoice {
  const options = contextSizeOptions(model);
  if (options.some(({ id }) => id === choice)) return choice;
  // Compares by resulting size: 0 on a model of 128,000 becomes -1, its only option. 500,000 on a
  // model of 1,000,000 equals no option and falls back to the cap.
  const size = effectiveContextSize(model, choice);
  return options.find(({ id }) => effectiveContextSize(model, id) === size)?.id ?? CAPPED;
}

/**
 * `Number("")` is 0, which would mean the model's maximum, so blank text has to give NaN.
 */
const numberOf = (text: string | null): number => (text?.trim() ? Number(text) : Number.NaN);
