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

const GUIDANCE_KINDS = ["agent", "skill", "instruction"];

/** Files with guidance that agents in the folder do without; the user's own begin with "~/". */
export const disabledGuidance = (root: string): string[] =>
  disabled.get().flatMap((key) => {
    const [kind = "", ...rest] = key.split(":");
    const id = rest.join(":");
    if (!GUIDANCE_KINDS.includes(kind)) return [];
    if (id.startsWith("~/")) return [id];
    return root && id.endsWith(`@${root}`) ? [id.slice(0, -root.length - 1)] : [];
  });

export function setCustomizationEnabled({ kind, id }: Customization, on: boolean, root?: string): void {
  const key = customizationKey(kind, id, root);
  disabled.set((keys) => (on ? keys.filter((other) => other !== key) : [...new Set([...keys, key])]));
}
