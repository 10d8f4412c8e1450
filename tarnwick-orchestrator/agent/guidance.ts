import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { settingPlaces } from "../../src/lib/agentWorktrees.ts";
import { parseFrontMatter } from "../../src/lib/frontMatter.ts";
import { namedIn, readRuleText, readSkillText } from "../../src/lib/guidance.ts";
import {
  PROJECT_SKILL_DIRS,
  ROOT_RULE_FILES,
  RULE_DIRS,
  USER_SKILL_DIRS,
} from "../../src/lib/guidanceFiles.ts";
import { listFolder } from "../workspace/files.ts";
import { isInside, isReallyInside, realPlace } from "../workspace/roots.ts";

const TEXT_LIMIT = 20_000;
const SUBAGENTS = ".tarnwick/agents";
const SKILL_FILE = /(^|\/)SKILL\.md$/i;

export interface Subagent {
  name: string;
  description: string;
  prompt: string;
  /** The subagent may change and run nothing. */
  onlyLooks: boolean;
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

const entriesOf = (folder: string, shown = "") => listFolder(folder, shown).catch(() => []);

/** By their paths below the folder. Links may lead in a circle, or out of the project and through the whole disk. */
async function filesBelow(
  folder: string,
  project: string,
  shown = "",
  seen = new Set<string>(),
): Promise<string[]> {
  const real = realPlace(folder);
  if (seen.has(real) || !isInside(realPlace(project), real)) return [];
  seen.add(real);
  const files = (await entriesOf(folder, shown)).map(({ name, path: place, is_dir }) =>
    is_dir ? filesBelow(path.join(folder, name), project, place, seen) : [place],
  );
  return (await Promise.all(files)).flat();
}

interface FoundFile {
  /** Where it lies in the root, or would lie: the user switches it off by that. */
  place: string;
  file: string;
}

/** A project's files are links out of it at most by ill will: their text would go to the model unasked. */
async function listProjectFiles(
  root: string,
  folder: string,
  pattern: RegExp,
  places = settingPlaces(root),
): Promise<FoundFile[]> {
  const found = new Map<string, string>();
  for (const project of places) {
    for (const entry of await filesBelow(path.join(project, folder), project)) {
      const file = path.join(project, folder, entry);
      if (pattern.test(entry) && !found.has(entry) && isReallyInside(project, file)) found.set(entry, file);
    }
  }
  return [...found.entries()]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([entry, file]) => ({ place: path.join(root, folder, entry), file }));
}

async function readProjectFile(root: string, name: string): Promise<string> {
  for (const project of settingPlaces(root)) {
    const file = path.join(project, name);
    const text = isReallyInside(project, file) ? (await read(file)).trim() : "";
    if (text) return text;
  }
  return "";
}

/**
 * Right inside their folder, where the UI looks for them, too. The user's own may be links: installers keep a skill in one
 * place for several tools.
 */
async function listUserSkills(): Promise<FoundFile[]> {
  const folders = USER_SKILL_DIRS.map(async (name) => {
    const folder = path.join(homedir(), name);
    const skills = (await entriesOf(folder)).filter(({ is_dir }) => is_dir);
    const files = await Promise.all(
      skills.map((skill) => entriesOf(path.join(folder, skill.name), skill.path)),
    );
    return files
      .flat()
      .filter((entry) => entry.name === "SKILL.md")
      .map((entry) => path.join(folder, entry.path))
      .sort();
  });
  return (await Promise.all(folders)).flat().map((file) => ({ place: file, file }));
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
    for (const { place, file } of await listProjectFiles(root, folder, /\.mdc$/i)) {
      if (isOff(place)) continue;
      const shown = isInside(root, file) ? path.relative(root, file) : file;
      const rule = readRuleText(await read(file));
      const name = path.basename(file, path.extname(file));
      if (rule.mode === "always" || isNamed(name))
        guidance.rules.push({ name, text: ruleText(rule.body, shown) });
      else if (rule.mode !== "manual") {
        guidance.references.push({
          kind: "rule",
          name,
          file: shown,
          description: withPlaces(rule.description, rule.globs),
        });
      }
    }
  }
  for (const name of ROOT_RULE_FILES) {
    const text = await readProjectFile(root, name);
    if (!text) continue;
    if (!isOff(path.join(root, name))) guidance.rules.push({ name, text: ruleText(text, name) });
    break;
  }
}

async function readSkills(root: string, guidance: Guidance, { isOff, isNamed }: Wishes): Promise<void> {
  const projects = PROJECT_SKILL_DIRS.map((folder) => listProjectFiles(root, folder, SKILL_FILE));
  const skills = new Map<string, Guidance["references"][number]>();
  for (const { place, file } of (await Promise.all([listUserSkills(), ...projects])).flat()) {
    if (isOff(place)) continue;
    const skill = readSkillText(await read(file), path.basename(path.dirname(file)));
    const { name, paths } = skill;
    const description = withPlaces(skill.description, paths);
    if (skill.modelInvocable || isNamed(name))
      skills.set(name.toLowerCase(), { kind: "skill", name, file, description });
  }
  guidance.references.push(...skills.values());
}

/**
 * Whether they only look is what the user says now, not what an agent's own copy of the project had committed. Files for
 * other programs may name tools that nothing here has: the agent gets the head of its file as text.
 */
async function readSubagents(root: string, guidance: Guidance, { isOff }: Wishes): Promise<void> {
  const places = settingPlaces(root).reverse();
  for (const { place, file } of await listProjectFiles(root, SUBAGENTS, /^[^/\\]+\.md$/, places)) {
    if (isOff(place)) continue;
    const text = await read(file);
    const { data } = parseFrontMatter(text);
    const name = path.basename(file, ".md");
    const onlyLooks = data.readonly?.toLowerCase() === "true" || data.permissionMode === "plan";
    const description = data.description || data.name || name;
    guidance.subagents.push({ name, description, prompt: text, onlyLooks });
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
