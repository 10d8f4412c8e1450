/** Which models the pickers show. */
import { customModelStore, modelGroupsWithCustom, remoteCatalogStore } from "./catalog.ts";
import { createListStore } from "./stores.ts";
import type { ModelEntry, ModelGroup } from "./types.ts";

const isText = (value: unknown): value is string => typeof value === "string";
const disabled = createListStore("tarnwick.models.disabled", isText);
const pinned = createListStore("tarnwick.models.pinned", isText);

/**
 * Strictly false: a model with no `recommended` at all shows by default, as the user's own models
 * do.
 */
const needsPin = (model: ModelEntry) => !model.custom && model.recommended === false;

/**
 * The disabled list is asked first, so a model on both lists stays hidden.
 */
export function isModelVisible(model: ModelEntry): boolean {
  if (disabled.get().includes(model.id)) return false;
  return !needsPin(model) || pinned.get().includes(model.id);
}

export function setModelVisible(model: ModelEntry, visible: boolean): void {
  // Each model is written to the one list that departs from its default: showing an unrecommended
  // model pins it, hiding another disables it. The opposite wish takes it off that same list.
  const [store, listed] = needsPin(model) ? [pinned, visible] : [disabled, !visible];
  // Taking the id out before adding it again keeps it from being listed twice.
  store.set((ids) => {
    const others = ids.filter((id) => id !== model.id);
    return listed ? [...others, model.id] : others;
  });
}

export const visibleModelGroups = (): ModelGroup[] =>
  modelGroupsWithCustom()
    .map(({ group, models }) => ({ group, models: models.filter(isModelVisible) }))
    .filter(({ models }) => models.length > 0);

/** Called after every change of the catalog, the user's own models or what is shown. */
export function onModelsChange(listener: () => void): () => void {
  // Listeners are called without arguments, whatever the stores pass on.
  const removers = [remoteCatalogStore, customModelStore, disabled, pinned].map((store) =>
    store.subscribe(() => listener()),
  );
  return () => {
    for (const remove of removers) remove();
  };
}
