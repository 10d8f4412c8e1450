/** What people have written for agents where it isn't read: without a word it would seem to be in force. */
import { listFaultyHookFiles } from "../../agents/hooks/hooksFile.ts";
import { listFilesBelow, SUBAGENTS_FOLDER } from "../../agents/rules/index.ts";
import {
  OTHER_TOOLS,
  PROJECT_SKILL_DIRS,
  ROOT_RULE_FILES,
  RULE_DIRS,
  USER_SKILL_DIRS,
} from "../../lib/guidanceFiles.ts";
import { isRecord, recordOf } from "../../lib/isRecord.ts";
import { parseJsonc } from "../../lib/jsonc.ts";
import {
  listUserFolder,
  readConfigFiles,
  readProjectFiles,
  readUserFiles,
} from "../../services/configFiles.ts";
import { readFileIfExists } from "../../services/orchestrator/index.ts";
import { rootRulesFile } from "../install/folder.ts";
import type { InstalledFilter } from "./kinds.ts";

export interface UnusedFiles {
  kind: InstalledFilter;
  /** The files, or the folder that holds them. */
  path: string;
  /** What to do about it. */
  advice: string;
}

interface Subject {
  kind: InstalledFilter;
  isOne: RegExp;
  isRead: RegExp;
  advice: string;
}

const below = (folders: readonly string[], names: string) =>
  new RegExp(`^(${folders.join("|").replaceAll(".", "\\.")})/${names}$`, "i");

const COMMAND_FOLDERS = [".tarnwick", ".cursor"].flatMap((tool) => [
  `${tool}/commands`,
  `~/${tool}/commands`,
]);

/** By the name that their folder has in every tool's. */
const SUBJECTS: Record<string, Subject> = {
  agents: {
    kind: "agent",
    isOne: /\.md$/,
    isRead: below([SUBAGENTS_FOLDER], "[^/]+"),
    advice: `Subagents are read from right inside the project's ${SUBAGENTS_FOLDER}.`,
  },
  skills: {
    kind: "skill",
    isOne: /\/SKILL\.md$/i,
    isRead: below([...PROJECT_SKILL_DIRS, ...USER_SKILL_DIRS.map((folder) => `~/${folder}`)], ".+"),
    advice: `Your own skills are read from ~/${USER_SKILL_DIRS.join(" and ~/")}.`,
  },
  commands: {
    kind: "instruction",
    isOne: /\.md$/,
    isRead: below(COMMAND_FOLDERS, "[^/]+"),
    advice: "Commands are read from right inside .tarnwick/commands.",
  },
  rules: {
    kind: "instruction",
    isOne: /\.mdc?$/i,
    isRead: below(RULE_DIRS, ".+\\.mdc"),
    advice: `Rules are read from the project's ${RULE_DIRS[0]}, from files that end in .mdc.`,
  },
};
const TOOLS = [".tarnwick", ...OTHER_TOOLS];
const SUBJECT_FOLDERS = TOOLS.flatMap((tool) => Object.keys(SUBJECTS).map((name) => `${tool}/${name}`));

/** One entry for each folder of which something isn't read. */
export function unreadAmong(paths: readonly string[]): UnusedFiles[] {
  const found = new Map<string, UnusedFiles>();
  for (const path of paths) {
    const [, folder = "", name = ""] = /^((?:~\/)?[^/]+\/([^/]+))\//.exec(path) ?? [];
    const subject = SUBJECTS[name];
    if (!subject?.isOne.test(path) || subject.isRead.test(path)) continue;
    const isAlone = !found.has(folder);
    found.set(folder, { kind: subject.kind, path: isAlone ? path : `${folder}/…`, advice: subject.advice });
  }
  return [...found.values()];
}

/** Deep enough for "skills/pdf/SKILL.md". */
async function listUserFiles(folder: string, depth = 2): Promise<string[]> {
  const files = (await listUserFolder(folder)).map(async ({ name, dir }) => {
    const path = `${folder}/${name}`;
    if (!dir) return [`~/${path}`];
    return depth > 1 ? listUserFiles(path, depth - 1) : [];
  });
  return (await Promise.all(files)).flat();
}

/** Of other programs, in the project's own folder. */
const OTHER_SERVER_FILES = [".mcp.json", ".vscode/mcp.json"];
const OTHER_ROOT_RULES = ["CLAUDE.md", "GEMINI.md", ".github/copilot-instructions.md"];

function hasServersUnderOtherName(text: string): boolean {
  try {
    const file = parseJsonc(text);
    return isRecord(file) && isRecord(file.servers) && !file.mcpServers;
  } catch {
    return false;
  }
}

async function listServerFiles(root: string): Promise<UnusedFiles[]> {
  const misnamed = (await readConfigFiles("mcp.json", root))
    .filter(({ text }) => hasServersUnderOtherName(text))
    .map(({ path }) => ({ path, advice: 'Its servers stand under "servers". Call that "mcpServers".' }));
  const others = (await existing(OTHER_SERVER_FILES, root)).map((path) => ({
    path,
    advice: 'Servers are read from .tarnwick/mcp.json, where they stand under "mcpServers".',
  }));
  return [...misnamed, ...others].map((file) => ({ kind: "mcp", ...file }));
}

async function existing(paths: readonly string[], root: string): Promise<string[]> {
  if (!root) return [];
  const texts = await Promise.all(paths.map((path) => readFileIfExists(path, root).catch(() => null)));
  return paths.filter((_, at) => texts[at]?.trim());
}

async function listRootRules(root: string): Promise<UnusedFiles[]> {
  if (!root) return [];
  const { path: counting, text } = await rootRulesFile(root);
  const present = await existing([...ROOT_RULE_FILES, ...OTHER_ROOT_RULES], root);
  const advice = text.trim()
    ? `Only one such file counts, which is ${counting} here.`
    : `Rules for the whole project are read from ${ROOT_RULE_FILES.join(", ")}.`;
  return present.filter((path) => path !== counting).map((path) => ({ kind: "instruction", path, advice }));
}

/** Of another program, which keeps its hooks among its settings. */
const OTHER_HOOK_FILES = [".claude/settings.json", ".claude/settings.local.json"];

function hasHooksWithin(text: string): boolean {
  try {
    return Object.keys(recordOf(recordOf(parseJsonc(text)).hooks)).length > 0;
  } catch {
    return false;
  }
}

async function listHookFiles(root: string): Promise<UnusedFiles[]> {
  const faulty = (await listFaultyHookFiles(root)).map(({ path, fault }) => ({
    path,
    advice: `Hooks in it don't run: ${fault}.`,
  }));
  const others = await Promise.all([
    readUserFiles(OTHER_HOOK_FILES),
    root ? readProjectFiles(OTHER_HOOK_FILES, root) : [],
  ]);
  const unread = others
    .flat()
    .filter(({ text }) => hasHooksWithin(text))
    .map(({ path }) => ({ path, advice: "Hooks in it don't run: they are read from .tarnwick/hooks.json." }));
  return [...faulty, ...unread].map((file) => ({ kind: "hook", ...file }));
}

export async function listUnusedFiles(root: string): Promise<UnusedFiles[]> {
  const guidance = async () =>
    unreadAmong([
      ...(await Promise.all(SUBJECT_FOLDERS.map((folder) => listUserFiles(folder)))).flat(),
      ...(root ? await listFilesBelow(SUBJECT_FOLDERS, root) : []),
    ]);
  const lists = [guidance(), listRootRules(root), listHookFiles(root), listServerFiles(root)];
  return (await Promise.all(lists.map((list) => list.catch(() => [])))).flat();
}
