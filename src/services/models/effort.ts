/*
 * Keeps the user's reasoning effort as a bare level id in a text store and checks it on each read
 * against the list of levels, which also supplies the types and the options offered for a model.
 */
import { modelSpecs } from "./specs.ts";
import { createTextStore } from "./stores.ts";
import type { ModelEntry } from "./types.ts";

export const REASONING_EFFORT_LEVELS = [
  { id: "auto", label: "Auto", hint: "Match thinking depth to the task (recommended)" },
  { id: "low", label: "Low", hint: "Faster responses with less reasoning" },
  { id: "medium", label: "Medium", hint: "Balanced reasoning and speed" },
  { id: "high", label: "High", hint: "Greater reasoning depth but slower" },
  { id: "xhigh", label: "Xhigh", hint: "Highest reasoning depth but slowest" },
  { id: "max", label: "Max", hint: "Absolute maximum capability with no constraints" },
] as const;
export type ReasoningEffortLevel = (typeof REASONING_EFFORT_LEVELS)[number];
export type ReasoningEffort = ReasoningEffortLevel["id"];

const effort = createTextStore("tarnwick.effort");

/**
 * A stored id that matches no level, or nothing stored, reads as "auto", so a level taken off the
 * list needs no migration.
 */
export const getReasoningEffort = (): ReasoningEffort =>
  REASONING_EFFORT_LEVELS.find(({ id }) => id === effort.get())?.id ?? "auto";
export const setReasoningEffort = (level: ReasoningEffort): void => effort.set(level);

/** Empty for a model that doesn't reason. */
export const reasoningEffortOptions = (model: ModelEntry): readonly ReasoningEffortLevel[] =>
  modelSpecs(model).capabilities.reasoning === false ? [] : REASONING_EFFORT_LEVELS;
