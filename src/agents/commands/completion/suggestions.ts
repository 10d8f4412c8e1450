/** What a composer offers while "/" or "@" is typed. */
import { listRuleCommandNames } from "../authoring/ruleCommands.ts";
import type { CustomCommand } from "../customCommands.ts";
import { ALL_SLASH_COMMAND_NAMES, listMcpPromptCommandNames } from "../registry.ts";
import { listSkillCommandNames } from "../skills/skillCommands.ts";
import type { CompletionToken } from "./completionToken.ts";

export const MENTION_PREFIXES = [
  "@file:",
  "@folder:",
  "@docs:",
  "@codebase",
  "@symbol:",
  "@git",
  "@branch",
  "@chats:",
  "@web",
  "@browser",
];

const MAX_SHOWN_FILES = 20;

/** Handled by the composers themselves. */
const COMPOSER_COMMANDS = ["/shell", "/side", "/btw", "/in-cloud"];

export interface CompletionSources {
  /** Files of the workspace, by their paths. */
  paths: string[];
  customCommands: CustomCommand[];
  /** Names of the skills in the project's and the user's folders. */
  skills: string[];
}
export const NO_SOURCES: CompletionSources = { paths: [], customCommands: [], skills: [] };

function commandSuggestions(typed: string, { customCommands, skills }: CompletionSources): string[] {
  const candidates = [
    ...COMPOSER_COMMANDS,
    ...ALL_SLASH_COMMAND_NAMES(),
    ...listMcpPromptCommandNames(),
    ...listSkillCommandNames().map((name) => `/${name}`),
    ...listRuleCommandNames().map((name) => `/${name}`),
    ...customCommands.map(({ name }) => `/${name}`),
    ...skills.map((name) => `/${name.replace(/\s+/g, "-").toLowerCase()}`),
  ];
  const found = [...new Set(candidates)].filter((candidate) => candidate.toLowerCase().includes(typed));
  // Who types "/hel" means "/help", not "/shell".
  const begins = (candidate: string) => candidate.toLowerCase().startsWith(`/${typed}`);
  return [...found.filter(begins), ...found.filter((candidate) => !begins(candidate))];
}

function mentionSuggestions(typed: string, { paths }: CompletionSources): string[] {
  // "@file:" waits for a path; offering itself again would only be in the way.
  const prefixes = MENTION_PREFIXES.filter(
    (prefix) => prefix.includes(`@${typed}`) && !(typed.endsWith(":") && prefix === `@${typed}`),
  );
  const wanted = typed.replace(/^file:/, "");
  const files = paths.filter((path) => path.toLowerCase().includes(wanted)).slice(0, MAX_SHOWN_FILES);
  return [...prefixes, ...files.map((path) => `@${path}`)];
}

export function suggestionsFor({ kind, token }: CompletionToken, sources: CompletionSources): string[] {
  const typed = token.slice(1).toLowerCase();
  if (kind === "slash") return commandSuggestions(typed, sources);
  return kind === "at" ? mentionSuggestions(typed, sources) : [];
}
