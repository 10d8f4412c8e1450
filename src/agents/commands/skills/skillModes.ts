/** A skill that is put in front of every message to a session. */
import { recordOf } from "../../../lib/isRecord.ts";
import { createLocalStore } from "../../../services/localStore.ts";
import { parseCommandText } from "../commandText.ts";

type SkillModes = Record<string, string>;

/** Skill name by session. */
const modes = createLocalStore<SkillModes>({
  key: "tarnwick.skillModes",
  read: (stored) => recordOf(stored) as SkillModes,
});

export function getSkillMode(sessionId: string): string | null {
  const skill = Object.hasOwn(modes.get(), sessionId) ? modes.get()[sessionId] : null;
  return typeof skill === "string" && skill ? skill : null;
}

export function setSkillMode(sessionId: string, skill: string | null): void {
  modes.set(({ [sessionId]: _, ...rest }) => (skill ? { ...rest, [sessionId]: skill } : rest));
}

/** The listener also gets the present modes, at once. */
export function subscribeSkillModes(listener: (modes: SkillModes) => void): () => void {
  listener(modes.get());
  return modes.subscribe(listener);
}

/** A message that is a command itself goes out as typed. */
export const applySkillMode = (prompt: string, skill: string | null): string =>
  !skill || prompt.startsWith("/") ? prompt : `/${skill} ${prompt}`;

/** Whether there is such a skill is for the caller to see. */
export function parseSkillInvocation(text: string): { skill: string; rest: string } | null {
  const typed = parseCommandText(text);
  if (!typed || typed.name.includes("?")) return null;
  return { skill: typed.name, rest: typed.args.trim() };
}
