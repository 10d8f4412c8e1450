/** From a chosen model id to what a request asks for. */
import type { ModelRequest } from "../controlPlane/chat.ts";
import { builtinModels, DEFAULT_MODEL_ID } from "./builtinCatalog.ts";
import { allModels, findModel } from "./catalog.ts";
import { modelSpecs } from "./specs.ts";
import { createTextStore } from "./stores.ts";
import type { ModelEntry } from "./types.ts";

/** What automatic routing favours. */
export type AutoMode = "intelligence" | "balance" | "cost";
const AUTO_MODES: readonly string[] = ["intelligence", "balance", "cost"] satisfies AutoMode[];
const autoModeStore = createTextStore("tarnwick.auto.mode");

export function getAutoMode(): AutoMode | null {
  const mode = autoModeStore.get();
  return mode && AUTO_MODES.includes(mode) ? (mode as AutoMode) : null;
}
export const setAutoMode = (mode?: AutoMode | null): void => autoModeStore.set(mode ?? null);

/** Always answers a model: the default one for an id that no catalog knows. */
export function resolveModel(id: string): ModelEntry {
  const model = findModel(id) ?? defaultModel(id);
  if (model.id !== "auto") return model;
  const mode = getAutoMode();
  return { ...model, modelOverride: mode ? `auto:${mode}` : "auto" };
}

export function modelRequestParams(id: string): ModelRequest {
  const { modelClass, modelOverride } = resolveModel(id);
  return { model_class: modelClass, ...(modelOverride ? { model_override: modelOverride } : {}) };
}

export const modelSupportsVision = (id: string): boolean => modelSpecs(resolveModel(id)).capabilities.vision;

/** Nobody knows what the user's own models can see: they get the images. */
export function modelAcceptsImages(id: string): boolean {
  const model = resolveModel(id);
  return Boolean(model.custom) || modelSpecs(model).capabilities.vision;
}

function defaultModel(unknownId: string): ModelEntry {
  if (unknownId) {
    console.warn(`[models] "${unknownId}" is not in the catalog; falling back to ${DEFAULT_MODEL_ID}`);
  }
  const model = allModels().find(({ id }) => id === DEFAULT_MODEL_ID) ?? builtinModels[0];
  if (!model) throw new Error("The built-in model catalog is empty.");
  return model;
}
