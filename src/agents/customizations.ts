/** Hooks, rules, skills and the like that the user has switched off. */
import { createLocalStore } from "../services/localStore.ts";

export interface Customization {
  kind: string;
  id: string;
}

const disabled = createLocalStore<string[]>({
  key: "tarnwick.customizations.disabled",
  read: (stored) => (Array.isArray(stored) ? stored.filter((key) => typeof key === "string") : []),
});
export const subscribeCustomizations = disabled.subscribe;

/** Project items carry their folder, so that switching one off leaves its namesakes elsewhere alone. */
export const customizationKey = (kind: string, id: string, root?: string) =>
  root && kind !== "plugin" ? `${kind}:${id}@${root}` : `${kind}:${id}`;

export const isCustomizationEnabled = ({ kind, id }: Customization, root?: string) =>
  !disabled.get().includes(customizationKey(kind, id, root));

export function setCustomizationEnabled({ kind, id }: Customization, on: boolean, root?: string): void {
  const key = customizationKey(kind, id, root);
  disabled.set((keys) => (on ? keys.filter((other) => other !== key) : [...new Set([...keys, key])]));
}
