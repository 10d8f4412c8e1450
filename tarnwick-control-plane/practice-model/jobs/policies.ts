/*
 * Stands in for a model in three decisions about agent hooks: whether a command only reads,
 * whether a written policy forbids an event, and which hook a described wish becomes. Each
 * exported function takes text and returns JSON. The policy check works rule by rule and compares
 * the words of a rule with the values in the event.
 */
import { simpleCommands } from "../../../src/lib/commandRules.ts";
import { jsonInText } from "../../../src/lib/modelText.ts";

/**
 * Every alternative is tied to the start of a command. The one for `git branch` is tied to the end
 * too, so `git branch -a` matches and `git branch new` doesn't.
 */
const READ_ONLY =
  /^(?:ls|pwd|cat|head|tail|wc|echo|date|whoami|which|file|stat|du|df|tree|rg|grep|diff|sort|uniq|true|false|test|cd)\b|^git (?:status|diff|log|show|blame|branch(?: -[av]+)?$|rev-parse|remote -v)|^(?:npm|pnpm|yarn) (?:run )?(?:test|lint|typecheck|check)\b|^npx (?:tsc|vitest|biome|eslint)\b|^(?:pytest|cargo (?:test|check)|go (?:test|vet)|make test)\b|^\S+ --version$/;

export function commandSafety(command: string): string {
  // One part that doesn't match makes the whole command unsafe, and so does a command that yields
  // no parts.
  const parts = simpleCommands(command.trim());
  return JSON.stringify({ safe: !!parts?.length && parts.every((part) => READ_ONLY.test(part)) });
}

/**
 * These words say nothing about what a rule is aimed at. They are compared before stemming, so
 * "command" and "commands" both have to be listed.
 */
const IDLE = new Set(
  "deny denies block blocks refuse reject forbid never ask allow the a an any all that which when if or and to of in on for with it is are be do does not don't must should may can commands command prompts prompt files file everything anything user before after first".split(
    " ",
  ),
);
/**
 * Cuts one ending, so that "pushes" and "pushing" both become "push".
 */
const stem = (word: string) => word.replace(/(?:ing|ed|es|s)$/, "");
const words = (text: string) => text.toLowerCase().match(/[\w./-]*\w|-\w+/g) ?? [];

/** A rule of the policy applies when the event holds what it names: its quoted parts, else most of its words. */
function applies(rule: string, event: string): boolean {
  const quoted = [...rule.matchAll(/["'`]([^"'`]+)["'`]/g)].map((match) => match[1] ?? "");
  if (quoted.length) return quoted.some((part) => event.toLowerCase().includes(part.toLowerCase()));
  const named = words(rule)
    .filter((word) => !IDLE.has(word))
    .map(stem);
  const present = new Set(words(event).map(stem));
  const hits = named.filter((word) => present.has(word)).length;
  // Two shared words are enough, however long the rule is. A rule that names a single word needs
  // that one, and a rule that names none doesn't apply.
  return named.length > 0 && hits >= Math.min(2, named.length);
}

export function judgePolicy(prompt: string): string {
  const [, policy = "", payload = "{}"] =
    /Policy:\n([\s\S]*?)\n\nEvent payload:\n([\s\S]*)/.exec(prompt) ?? [];
  // Only the values count. The event's own name is left out so that its words can't match a rule.
  const event = Object.entries((jsonInText(payload) ?? {}) as Record<string, unknown>)
    .filter(([name]) => name !== "hook_event_name")
    .map(([, value]) => (typeof value === "string" ? value : JSON.stringify(value)))
    .join("\n");
  // Words of denial are looked for first, so a rule with both "never" and "ask" denies. A sentence
  // with neither kind is no rule.
  const verdicts = policy.split(/[.\n;]+/).map((rule) => {
    const permission = /\b(den(?:y|ies)|blocks?|refuse|reject|forbid|never|don't allow|not allowed)\b/i.test(
      rule,
    )
      ? "deny"
      : /\bask\b/i.test(rule)
        ? "ask"
        : null;
    return permission && applies(rule, event)
      ? { permission, agentMessage: `Policy: ${rule.trim()}.` }
      : null;
  });
  // A denial wins over a request to ask, wherever the two stand in the policy.
  const verdict = verdicts.find((item) => item?.permission === "deny") ?? verdicts.find(Boolean);
  return JSON.stringify(verdict ?? { permission: "allow", agentMessage: "" });
}

const EVENTS: [RegExp, string][] = [
  [/after .*(edit|chang|sav|writ)|format/i, "afterFileEdit"],
  [/after .*(command|shell|run)/i, "afterShellExecution"],
  [/(session|chat|agent) (starts?|begins?)|at (the )?start/i, "sessionStart"],
  [/finish|stop|end|done/i, "stop"],
  [/read/i, "beforeReadFile"],
  [/prompt|message|submit/i, "beforeSubmitPrompt"],
];

export function writeHook(prompt: string): string {
  const task = prompt.replace(/^Author a hook that will:\s*/, "").trim();
  // The first pattern that fits decides, so the order of the table matters.
  const event = EVENTS.find(([pattern]) => pattern.test(task))?.[1] ?? "beforeShellExecution";
  const command = /\brun `?([^`\n]+?)`?(?: after\b.*| when\b.*| at\b.*)?$/i.exec(task)?.[1];
  // "run `npm test` after every edit" becomes the command `npm test`. An event that comes before
  // something gets the whole task as a prompt instead.
  const hook = command && !event.startsWith("before") ? { command } : { type: "prompt", prompt: task };
  return JSON.stringify({ event, hook });
}
