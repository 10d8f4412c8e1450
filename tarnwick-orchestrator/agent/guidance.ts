import { readdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { parseFrontMatter } from "../../src/lib/frontMatter.ts";
import { namedIn, readRuleText, readSkillText } from "../../src/lib/guidance.ts";
import {
  PROJECT_SKILL_DIRS,
  ROOT_RULE_FILES,
  RULE_DIRS,
  USER_SKILL_DIRS,
} from "../../src/lib/guidanceFiles.ts";
import { isReallyInside } from "../workspace/roots.ts";
import { readToolLimits, type ToolLimits } from "./toolLimits.ts";

const TEXT_LIMIT = 20_000;
const SUBAGENTS = ".tarnwick/agents";

export interface Subagent {
  name: string;
  description: string;
  prompt: string;
  limits: ToolLimits;
}

export interface Guidance {
  /** Texts that hold for everything the agent does here. */
  rules: { name: string; text: string }[];
  /** Texts to read when they fit the task. */
  references: { kind: "rule" | "skill"; name: string; file: string; description: string }[];
  subagents: Subagent[];
}

/** The agent reads the rest of a very long text itself. */
const ruleText = (text: string, file: string): string =>
  text.length <= TEXT_LIMIT ? text : `${text.slice(0, TEXT_LIMIT)}\n(cut; read the rest in ${file})`;

const read = (file: string): Promise<string> => readFile(file, "utf8").catch(() => "");

/** A project's files are links out of it at most by ill will: their text would go to the model unasked. */
async function listFiles(folder: string, pattern: RegExp, project?: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true }).catch(() => []);
  return entries
    .filter((entry) => pattern.test(entry))
    .filter((entry) => !project || isReallyInside(project, path.join(folder, entry)))
    .sort();
}

interface Wishes {
  /** Whether the user wants a file, by its absolute path, to be left out. */
  isOff(file: string): boolean;
  /** Whether the prompt names a rule or skill. */
  isNamed(name: string): boolean;
}

/** Agents look into what is meant for the files that they work on, also when nothing else tells that it fits. */
const withPlaces = (description: string, globs: readonly string[]): string =>
  [description, globs.length > 0 && `for ${globs.join(", ")}`].filter(Boolean).join(", ");

async function readRules(root: string, guidance: Guidance, { isOff, isNamed }: Wishes): Promise<void> {
  for (const folder of RULE_DIRS) {
    for (const entry of await listFiles(path.join(root, folder), /\.mdc$/i, root)) {
      const file = path.join(folder, entry);
      if (isOff(path.join(root, file))) continue;
      const rule = readRuleText(await read(path.join(root, file)));
      const name = path.basename(entry, path.extname(entry));
      if (rule.mode === "always" || isNamed(name))
        guidance.rules.push({ name, text: ruleText(rule.body, file) });
      else if (rule.mode !== "manual") {
        guidance.references.push({
          kind: "rule",
          name,
          file,
          description: withPlaces(rule.description, rule.globs),
        });
      }
    }
  }
  for (const name of ROOT_RULE_FILES) {
    const text = (await read(path.join(root, name))).trim();
    if (!text || !isReallyInside(root, path.join(root, name))) continue;
    if (!isOff(path.join(root, name))) guidance.rules.push({ name, text: ruleText(text, name) });
    break;
  }
}

async function readSkills(root: string, guidance: Guidance, { isOff, isNamed }: Wishes): Promise<void> {
  const folders: [folder: string, project?: string][] = [
    ...USER_SKILL_DIRS.map((folder): [string] => [path.join(homedir(), folder)]),
    ...PROJECT_SKILL_DIRS.map((folder): [string, string] => [path.join(root, folder), root]),
  ];
  const skills = new Map<string, Guidance["references"][number]>();
  for (const [folder, project] of folders) {
    for (const entry of await listFiles(folder, /(^|[/\\])SKILL\.md$/i, project)) {
      const file = path.join(folder, entry);
      if (isOff(file)) continue;
      const skill = readSkillText(await read(file), path.basename(path.dirname(file)));
      const { name, paths } = skill;
      const description = withPlaces(skill.description, paths);
      if (skill.modelInvocable || isNamed(name))
        skills.set(name.toLowerCase(), { kind: "skill", name, file, description });
    }
  }
  guidance.references.push(...skills.values());
}

async function readSubagents(root: string, guidance: Guidance, { isOff }: Wishes): Promise<void> {
  for (const entry of await listFiles(path.join(root, SUBAGENTS), /^[^/\\]+\.md$/, root)) {
    const file = path.join(root, SUBAGENTS, entry);
    if (isOff(file)) continue;
    const text = await read(file);
    const { data, body } = parseFrontMatter(text);
    const name = path.basename(entry, ".md");
    const description = data.description || data.name || name;
    guidance.subagents.push({ name, description, prompt: body, limits: readToolLimits(text) });
  }
}

/** The standing instructions of the user and the project, read anew for every turn. */
export async function loadGuidance(
  root: string,
  prompt: string,
  without: readonly string[] = [],
): Promise<Guidance> {
  const off = new Set(without.map((file) => path.resolve(root, file.replace(/^~(?=\/)/, homedir()))));
  const isOff = (file: string): boolean =>
    off.has(file) || (path.dirname(file) !== file && isOff(path.dirname(file)));
  const wishes = { isOff: (file: string) => isOff(path.resolve(file)), isNamed: namedIn(prompt) };
  const guidance: Guidance = { rules: [], references: [], subagents: [] };
  await readRules(root, guidance, wishes);
  await readSkills(root, guidance, wishes);
  await readSubagents(root, guidance, wishes);
  return guidance;
}
