/** Modes that the user has defined: instructions under a name. */
import { createLocalStore } from "../../services/localStore.ts";

export interface CustomMode {
  /** "custom:" and the time of its making. */
  id: string;
  label: string;
  hint: string;
  instructions: string;
  /** 1 to 5 agents at once. */
  maxConcurrency: number;
}
export type CustomModeDraft = Partial<CustomMode>;

const MAX_CONCURRENCY = 5;
const PREFIX = "custom:";

function isCustomMode(entry: Partial<CustomMode> | null): entry is CustomMode {
  return [entry?.id, entry?.label, entry?.instructions].every((field) => typeof field === "string");
}

function concurrency(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return 1;
  return Math.min(MAX_CONCURRENCY, Math.max(1, Math.round(value)));
}

const store = createLocalStore<CustomMode[]>({
  key: "tarnwick.customModes.v1",
  read: (stored) => (Array.isArray(stored) ? stored.filter(isCustomMode) : []),
});

export const isCustomModeId = (id: string): boolean => id.startsWith(PREFIX);
export const listCustomModes = (): CustomMode[] => store.get();
export const findCustomMode = (id: string): CustomMode | undefined =>
  listCustomModes().find((mode) => mode.id === id);

/** The listener also gets the present list, at once. */
export function subscribeCustomModes(listener: (modes: CustomMode[]) => void): () => void {
  listener(listCustomModes());
  return store.subscribe(listener);
}

/** Adds a mode, or replaces the one with the draft's id where it stands. */
export function saveCustomMode(draft: CustomModeDraft): CustomMode {
  const mode: CustomMode = {
    id: draft.id || PREFIX + Date.now().toString(36),
    label: draft.label?.trim() || "Custom",
    hint: draft.hint?.trim() || "Custom mode",
    instructions: draft.instructions?.trim() ?? "",
    maxConcurrency: concurrency(draft.maxConcurrency),
  };
  store.set((modes) =>
    modes.some(({ id }) => id === mode.id)
      ? modes.map((other) => (other.id === mode.id ? mode : other))
      : [...modes, mode],
  );
  return mode;
}

export const deleteCustomMode = (id: string): void =>
  store.set((modes) => modes.filter((mode) => mode.id !== id));
