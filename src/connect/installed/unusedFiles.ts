/** What people have written for agents where it isn't read: without a word it would seem to be in force. */
import { findSkillCommand, findSlashCommand } from "../../agents/commands/index.ts";
import { listFaultyHookFiles } from "../../agents/hooks/hooksFile.ts";
import { listFilesBelow, loadRootRules, readGuidance, SUBAGENTS_FOLDER } from "../../agents/rules/index.ts";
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
  type ConfigFile,
  listUserFolder,
  readConfigFiles,
  readProjectFiles,
  readUserFiles,
} from "../../services/configFiles.ts";
import { listOwnFiles } from "../../services/workspace/files.ts";
import type { InstalledFilter } from "./kinds.ts";

export interface UnusedFiles {
  kind: InstalledFilter;
  /** The files, or the folder that holds them. */
  path: string;
  /** What to do about it. */
  advice: string;
}

/**
 * A file is reported when isOne says that it was meant as this kind and isRead says that agents
 * don't look where it lies. No expression used here has the g flag, so test() keeps no position
 * from one path to the next.
 */
interface Subject {
  kind: InstalledFilter;
  isOne: RegExp;
  isRead: RegExp;
  advice: string;
}

/**
 * Escapes the dots of the folders but leaves other pattern signs in force, which the skill folders
 * need for their (/[^/]+)*. The caller gives names as a finished pattern. For .cursor/rules and
 * names that end in .mdc, it takes .cursor/rules/deep/A.MDC but not
 * packages/web/.cursor/rules/web.mdc, as it is tied to the start of the path.
 */
const below = (folders: readonly string[], names: string) =>
  new RegExp(`^(${folders.join("|").replaceAll(".", "\\.")})/${names}$`, "i");

const COMMAND_FOLDERS = [".tarnwick", ".cursor"].flatMap((tool) => [
  `${tool}/commands`,
  `~/${tool}/commands`,
]);

/**
 * isOne also takes .md, so that .cursor/rules/a.md is noticed as a rule with the wrong ending.
 */
const RULES: Subject = {
  kind: "instruction",
  isOne: /\.mdc?$/i,
  isRead: below(RULE_DIRS, ".+\\.mdc"),
  advice: `Rules are read from the project's ${RULE_DIRS[0]}, from files that end in .mdc.`,
};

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
    isRead: below(
      [
        ...PROJECT_SKILL_DIRS.map((folder) => `${folder}(/[^/]+)*`),
        ...USER_SKILL_DIRS.map((folder) => `~/${folder}/[^/]+`),
      ],
      "SKILL\\.md",
    ),
    advice: `Your own skills are read from folders right inside ~/${USER_SKILL_DIRS.join(" and ~/")}.`,
  },
  commands: {
    kind: "instruction",
    isOne: /\.md$/,
    isRead: below(COMMAND_FOLDERS, "[^/]+"),
    advice: "Commands are read from right inside .tarnwick/commands.",
  },
  rules: RULES,
  instructions: RULES,
};
const TOOLS = [".tarnwick", ...OTHER_TOOLS];
/**
 * Searched below the home folder and below the project, and looked for in packages, so a new key
 * in SUBJECTS widens all three.
 */
const SUBJECT_FOLDERS = [
  ...TOOLS.flatMap((tool) => Object.keys(SUBJECTS).map((name) => `${tool}/${name}`)),
  ...[".github/instructions", ".windsurf/rules"],
];

/** In a package of a larger project, where some tools look for them. */
const IN_SUBJECT_FOLDER = new RegExp(`/(${SUBJECT_FOLDERS.join("|").replaceAll(".", "\\.")})/`);

/** One entry for each folder of which something isn't read. */
export function unreadAmong(paths: readonly string[]): UnusedFiles[] {
  const found = new Map<string, UnusedFiles>();
  for (const path of paths) {
    // Takes the shortest start that ends in a dot folder and its subfolder:
    // packages/web/.cursor/rules/web.mdc gives packages/web/.cursor/rules as folder and rules as
    // name. Without a match both are empty, no subject is found and the path is passed over.
    const [, folder = "", name = ""] = /^((?:.+?\/)??\.[^/]+\/([^/]+))\//.exec(path) ?? [];
    const subject = SUBJECTS[name];
    if (!subject?.isOne.test(path) || subject.isRead.test(path)) continue;
    const isAlone = !found.has(folder);
    // The first file stands under its own path, and a second in the same folder replaces it with
    // the folder: ~/.claude/skills/a/SKILL.md turns into ~/.claude/skills/… once b comes.
    found.set(folder, { kind: subject.kind, path: isAlone ? path : `${folder}/…`, advice: subject.advice });
  }
  return [...found.values()];
}

/** Deep enough for "skills/documents/skills/pdf/SKILL.md", a collection as it is published. */
async function listUserFiles(folder: string, depth = 4): Promise<string[]> {
  const entries = (await listUserFolder(folder)).filter(({ name }) => !name.startsWith("."));
  const files = entries.map(async ({ name, dir }) => {
    const path = `${folder}/${name}`;
    if (!dir) return [`~/${path}`];
    // In that example, depth 4 finds documents, 3 finds skills, 2 finds pdf and 1 finds SKILL.md.
    // Folders met at depth 1 are dropped, which also bounds the search if links run in a circle.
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
    // A file that has mcpServers as well isn't reported, and neither is one that can't be parsed.
    return isRecord(file) && isRecord(file.servers) && !file.mcpServers;
  } catch {
    return false;
  }
}

async function listServerFiles(root: string): Promise<UnusedFiles[]> {
  const misnamed = (await readConfigFiles("mcp.json", root))
    .filter(({ text }) => hasServersUnderOtherName(text))
    .map(({ path }) => ({ path, advice: 'Its servers stand under "servers". Call that "mcpServers".' }));
  const others = (await existing(OTHER_SERVER_FILES, root)).map(({ path }) => ({
    path,
    advice: 'Servers are read from .tarnwick/mcp.json, where they stand under "mcpServers".',
  }));
  return [...misnamed, ...others].map((file) => ({ kind: "mcp", ...file }));
}

/**
 * Blank files count as absent, and without a project there is nothing to read.
 */
const existing = async (paths: string[], root: string): Promise<ConfigFile[]> =>
  root ? (await readProjectFiles(paths, root)).filter(({ text }) => text.trim()) : [];

const UNREADABLE_ADVICE =
  "Agents can't read it. It must lie in the folder itself, not behind a link out of it.";

async function listRootRules(root: string): Promise<UnusedFiles[]> {
  if (!root) return [];
  const counting = await loadRootRules(root);
  const present = await existing([...ROOT_RULE_FILES, ...OTHER_ROOT_RULES], root);
  const advice = counting
    ? `Only one such file counts, which is ${counting.path} here.`
    : `Rules for the whole project are read from ${ROOT_RULE_FILES.join(", ")}.`;
  // When no file counts, the comparison with undefined keeps them all. A link out of the folder
  // gets its own advice, since the general one wouldn't tell why that file can't be read.
  return present
    .filter(({ path }) => path !== counting?.path)
    .map(({ path, leadsOut }) => ({
      kind: "instruction",
      path,
      advice: leadsOut ? UNREADABLE_ADVICE : advice,
    }));
}

/** Of another program, which keeps its hooks among its settings. */
const OTHER_HOOK_FILES = [".claude/settings.json", ".claude/settings.local.json"];

function hasHooksWithin(text: string): boolean {
  try {
    // An empty hooks object counts as having none.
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
  // The home folder is searched even when no project is open.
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

/** Commands aren't among them: the user sends their text. */
async function listUnreadable(paths: readonly string[], root: string): Promise<UnusedFiles[]> {
  const { commands, ...guidance } = SUBJECTS;
  // rules and instructions share one object. The Set keeps it from being gone through twice, which
  // would name each linked rule twice.
  const lists = [...new Set(Object.values(guidance))].map(async ({ kind, isOne, isRead }) => {
    // The opposite of unreadAmong's choice: only paths in the right place, so no path gets both
    // kinds of advice. Whatever readGuidance doesn't give back is taken as unreadable.
    const meant = paths.filter((path) => isOne.test(path) && isRead.test(path));
    const read = new Set((await readGuidance(meant, root)).map(({ path }) => path));
    return meant.filter((path) => !read.has(path)).map((path) => ({ kind, path, advice: UNREADABLE_ADVICE }));
  });
  return (await Promise.all(lists)).flat();
}

const OWN_COMMAND = new RegExp(`^(?:${COMMAND_FOLDERS.join("|").replaceAll(".", "\\.")})/([^/]+)\\.md$`);

/** Whoever types their name gets the built-in one. */
const listHiddenCommands = (paths: readonly string[]): UnusedFiles[] =>
  paths.flatMap((path) => {
    // Takes only files right inside a command folder: ~/.cursor/commands/review.md gives review.
    const [, name = ""] = OWN_COMMAND.exec(path) ?? [];
    if (!findSlashCommand(name) && !findSkillCommand(name)) return [];
    return [{ kind: "instruction", path, advice: `/${name} is built in. Give your command another name.` }];
  });

async function listGuidance(root: string): Promise<UnusedFiles[]> {
  const own = (await Promise.all(SUBJECT_FOLDERS.map((folder) => listUserFiles(folder)))).flat();
  const projects = root ? await listFilesBelow(SUBJECT_FOLDERS, root) : [];
  // IN_SUBJECT_FOLDER wants a slash before the folder, which leaves out those at the project's
  // root: listFilesBelow covers them.
  const packages = root ? (await listOwnFiles(root)).filter((path) => IN_SUBJECT_FOLDER.test(path)) : [];
  const all = [...own, ...projects];
  // A path found twice would look like two files to unreadAmong and be shortened to its folder,
  // hence the Set. Packages needn't go to the other two lists, whose patterns are tied to the
  // start of the path.
  return [
    ...unreadAmong([...new Set([...all, ...packages])]),
    ...listHiddenCommands(all),
    ...(await listUnreadable(projects, root)),
  ];
}

export async function listUnusedFiles(root: string): Promise<UnusedFiles[]> {
  const lists = [listGuidance(root), listRootRules(root), listHookFiles(root), listServerFiles(root)];
  // All four are under way by now. Each catches its own failure, so a broken one adds nothing and
  // the others still show.
  return (await Promise.all(lists.map((list) => list.catch(() => [])))).flat();
}
