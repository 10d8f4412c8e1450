/** What the files of standing guidance say, read alike for questions in the UI and for agents. */
import { listEntry, parseFrontMatter } from "./frontMatter.ts";

/** When a rule accompanies a prompt: always, for matching files, for matching words, or only when named. */
export type RuleMode = "always" | "auto" | "agent" | "manual";

export interface RuleText {
  description: string;
  globs: string[];
  alwaysApply: boolean;
  mode: RuleMode;
  body: string;
}

export function ruleApplyMode(rule: Pick<RuleText, "alwaysApply" | "globs" | "description">): RuleMode {
  if (rule.alwaysApply) return "always";
  if (rule.globs.length > 0) return "auto";
  return rule.description ? "agent" : "manual";
}

export function readRuleText(text: string): RuleText {
  const { data, body } = parseFrontMatter(text);
  const choice = {
    description: data.description ?? "",
    globs: listEntry(data.globs),
    alwaysApply: data.alwaysApply?.toLowerCase() === "true",
  };
  return { ...choice, mode: ruleApplyMode(choice), body };
}

export interface SkillText {
  name: string;
  description: string;
  /** Globs of the files that it is for. */
  paths: string[];
  /** False: sent only when the prompt names it. */
  modelInvocable: boolean;
  body: string;
}

export function readSkillText(text: string, folderName: string): SkillText {
  const { data, body } = parseFrontMatter(text);
  return {
    name: (data.name || folderName).trim(),
    description: data.description ?? "",
    paths: listEntry(data.paths || data.globs),
    modelInvocable: data["disable-model-invocation"] !== "true",
    body,
  };
}

/** Whether a prompt names a rule or skill: "@deploy", or "/deploy" at the beginning of a line, as commands are offered. */
export function namedIn(prompt: string): (name: string) => boolean {
  const names = new Set(
    [...prompt.matchAll(/@([\w-]+)|^\/([\w-]+)(?!\S)/gm)].map(([, mention, command]) =>
      (mention ?? command ?? "").toLowerCase(),
    ),
  );
  return (name) => names.has(name.replace(/\s+/g, "-").toLowerCase());
}
