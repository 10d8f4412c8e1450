/** Skills at hand above the follow-up composer, the same ones in every conversation. */
import { createLocalStore } from "../../../services/localStore.ts";

const MAX_PINNED = 8;
const DEFAULT_PINNED = ["babysit", "split-prs"];

const pinned = createLocalStore<string[]>({
  key: "tarnwick.pinnedSkills",
  read: (stored) =>
    Array.isArray(stored)
      ? stored.filter((name): name is string => typeof name === "string").slice(0, MAX_PINNED)
      : DEFAULT_PINNED,
});

export const loadPinnedSkills = (): string[] => pinned.get();
export const onPinnedSkillsChanged = pinned.subscribe;

/** Answers the new list. A ninth skill is not added. */
export function togglePinnedSkill(name: string): string[] {
  pinned.set((names) =>
    names.includes(name) ? names.filter((other) => other !== name) : [...names, name].slice(0, MAX_PINNED),
  );
  return pinned.get();
}
