/*
 * Remembers which model the user chose, as an id in a text store, and looks it up in the catalog
 * on each read.
 */
import { DEFAULT_MODEL_ID } from "./builtinCatalog.ts";
import { findModel } from "./catalog.ts";
import { createTextStore } from "./stores.ts";
import { isModelVisible, setModelVisible } from "./visibility.ts";

const selected = createTextStore("tarnwick.model");

export function getSelectedModelId(): string {
  const stored = selected.get();
  const model = stored && findModel(stored);
  if (!model) return DEFAULT_MODEL_ID;
  // The catalog can answer an older id with a model that has another one; the current id then
  // replaces the stored one.
  if (model.id !== stored) selected.set(model.id);
  return model.id;
}

/** A hidden model becomes visible, so that the pickers show what is chosen. */
export function setSelectedModel(id: string): void {
  selected.set(id);
  const model = findModel(id);
  if (model && !isModelVisible(model)) setModelVisible(model, true);
}

export const onSelectedModelChanged = (listener: () => void): (() => void) => selected.subscribe(listener);
