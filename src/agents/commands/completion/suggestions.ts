/** What a composer offers while "/" or "@" is typed. */
import { CUT_LIST_TEXT, isCutList } from "../../../services/search/filesOf.ts";
import { rankPaths } from "../../../services/search/rankPaths.ts";
import type { SkillRecord } from "../../rules/index.ts";
import { RULE_COMMANDS } from "../authoring/ruleCommands.ts";
import type { CustomCommand } from "../customCommands.ts";
import { mcpPromptCommands, SLASH_COMMANDS } from "../registry.ts";
import { SKILL_COMMANDS } from "../skills/skillCommands.ts";
import type { CompletionToken } from "./completionToken.ts";

export interface Suggestion {
  /** As it is inserted. */
  text: string;
  /** What it does, in a few words. */
  hint?: string | undefined;
}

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

export interface CompletionSources {
  /** Files of the workspace, by their paths. */
  paths: string[];
  customCommands: CustomCommand[];
  /** From the project's and the user's folders. */
  skills: SkillRecord[];
}
/** What a field carries out when it is typed behind "/". */
export type FieldCommands = (sources: CompletionSources) => readonly Suggestion[];
export const NO_SOURCES: CompletionSources = { paths: [], customCommands: [], skills: [] };

const suggest = (name: string, hint?: string): Suggestion => ({ text: `/${name}`, hint });
const skillCommands = (kind: "prompt" | "action") =>
  SKILL_COMMANDS.filter((skill) => skill.kind === kind).map(({ name, description }) =>
    suggest(name, description),
  );

/** Commands that become a longer text for the agent. Every field in which agents are spoken to has them. */
export const expandedCommands = ({ customCommands, skills }: CompletionSources): Suggestion[] => [
  ...skillCommands("prompt"),
  ...customCommands.map(({ name, description }) => suggest(name, description)),
  ...skills.map(({ name, description }) => suggest(name.replace(/\s+/g, "-").toLowerCase(), description)),
];

/** See `runMemoryCommand`. */
export const memoryCommands = (): Suggestion[] => [
  suggest("remember", "Keep a note in the project's memories"),
  suggest("forget", "Take a note out of them"),
];

/** What the field for a new agent carries out; elsewhere most of it would go to the model as a prompt. */
export const newAgentCommands: FieldCommands = (sources) => [
  suggest("shell", "Run a command in the open folder"),
  suggest("in-cloud", "Let a cloud agent do it"),
  ...[...SLASH_COMMANDS, ...mcpPromptCommands.values()].map(({ name, summary }) => suggest(name, summary)),
  ...skillCommands("action"),
  ...memoryCommands(),
  ...RULE_COMMANDS.map(({ name, description }) => suggest(name, description)),
  ...expandedCommands(sources),
];

function commandSuggestions(typed: string, candidates: readonly Suggestion[]): Suggestion[] {
  const found = candidates.filter(
    ({ text }, index) =>
      text.toLowerCase().includes(typed) && candidates.findIndex((other) => other.text === text) === index,
  );
  // Who types "/hel" means "/help", not "/shell".
  const begins = ({ text }: Suggestion) => text.toLowerCase().startsWith(`/${typed}`);
  return [...found.filter(begins), ...found.filter((candidate) => !begins(candidate))];
}

function mentionSuggestions(typed: string, { paths }: CompletionSources): Suggestion[] {
  // "@file:" waits for a path; offering itself again would only be in the way.
  const prefixes = MENTION_PREFIXES.filter(
    (prefix) => prefix.includes(`@${typed}`) && !(typed.endsWith(":") && prefix === `@${typed}`),
  );
  const wanted = typed.replace(/^file:/, "");
  const holding = paths.filter((path) => path.toLowerCase().includes(wanted));
  const files = rankPaths(wanted, holding.length > 0 ? holding : paths, String).slice(0, MAX_SHOWN_FILES);
  return [...prefixes, ...files.map((path) => `@${path}`)].map((text) => ({ text }));
}

/** How to get at files that the suggestions leave out; "" when there are none. */
export function noteOnFiles(
  { kind }: CompletionToken,
  { paths }: CompletionSources,
  suggestions: readonly Suggestion[],
): string {
  if (kind !== "at") return "";
  if (suggestions.filter(({ text }) => !MENTION_PREFIXES.includes(text)).length >= MAX_SHOWN_FILES)
    return "Type more of the name for other files";
  return isCutList(paths) ? `${CUT_LIST_TEXT} Others can be named by their whole path.` : "";
}

export function suggestionsFor(
  { kind, token }: CompletionToken,
  sources: CompletionSources,
  commands: FieldCommands,
): Suggestion[] {
  const typed = token.slice(1).toLowerCase();
  if (kind === "slash") return commandSuggestions(typed, commands(sources));
  return kind === "at" ? mentionSuggestions(typed, sources) : [];
}
