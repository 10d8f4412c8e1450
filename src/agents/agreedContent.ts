/**
 * What a project's files have run without a question: hooks, allowed commands, tasks of new worktrees. With a folder the
 * user trusts what lies there. A pull or somebody's branch may bring more, or change the scripts that hooks and tasks
 * start. That waits for the user's word.
 */
import { askAboutCommands } from "../app/folderTrust/askForTrust.tsx";
import { projectOf } from "../lib/agentWorktrees.ts";
import { recordOf } from "../lib/isRecord.ts";
import { changedScripts, type ProjectScript, withScripts } from "../lib/projectScripts.ts";
import { quoteShellArg } from "../lib/quoteShellArg.ts";
import { rememberFor } from "../lib/recentAnswers.ts";
import { readGit, runQuery } from "../services/git/run.ts";
import { createLocalStore } from "../services/localStore.ts";
import { mayStartOwnPrograms } from "../services/orchestrator/ownPrograms.ts";
import { findProjectScripts } from "../services/orchestrator/workspace.ts";
import { onWorkspaceChanged } from "../services/workspace/changes.ts";
import { isTrustedRoot } from "../services/workspace/folderTrust.ts";

type ContentKind = "hook" | "rule" | "task";

const INTRODUCTIONS: Record<ContentKind, string> = {
  hook: "At",
  rule: "Allowed to agents:",
  task: "In each new worktree:",
};

/** By kind and project, the texts that the user has agreed to; by text and project, what its scripts held. */
const agreed = createLocalStore<Record<string, string[]>>({
  key: "tarnwick.agreedContent",
  read: (stored) => recordOf(stored) as Record<string, string[]>,
});
const keyOf = (kind: ContentKind, root: string) => `${kind} ${projectOf(root)}`;
const scriptsKeyOf = (kind: ContentKind, root: string, text: string) =>
  `files of ${keyOf(kind, root)} ${text}`;
/** What came in changed, by the same names: until the user has seen it, the text stays off. */
const held = new Map<string, ProjectScript[]>();
/** By the same names, what the user doesn't want to run. */
const keptOff = new Set<string>();

export const onAgreedContentChanged = agreed.subscribe;

function keepScripts(key: string, scripts: readonly ProjectScript[]): void {
  held.delete(key);
  const known = agreed.get()[key];
  const next = withScripts(known ?? [], scripts);
  if (next !== known) agreed.set((all) => ({ ...all, [key]: [...next] }));
}

/** The user has written the texts, or seen them. */
export function agreeTo(kind: ContentKind, root: string, texts: readonly string[]): void {
  const key = keyOf(kind, root);
  const known = agreed.get()[key];
  // Whatever is there at the first look counts.
  if (!known) return;
  agreed.set((all) => ({ ...all, [key]: [...new Set([...known, ...texts])] }));
  for (const text of texts) {
    const scriptsKey = scriptsKeyOf(kind, root, text);
    keptOff.delete(scriptsKey);
    const seen = held.get(scriptsKey);
    if (seen) keepScripts(scriptsKey, seen);
  }
}

/** The same of a file that the user has saved: what they have kept off isn't theirs, and stays off. */
export const agreeToWritten = (kind: ContentKind, root: string, texts: readonly string[]): void =>
  agreeTo(
    kind,
    root,
    texts.filter((text) => !keptOff.has(scriptsKeyOf(kind, root, text))),
  );

/** Whether it is off for what has come in changed. */
export const isHeld = (kind: ContentKind, root: string, text: string): boolean =>
  held.has(scriptsKeyOf(kind, root, text));

export const isAgreed = (kind: ContentKind, root: string, text: string): boolean =>
  (agreed.get()[keyOf(kind, root)]?.includes(text) ?? true) && !isHeld(kind, root, text);

/** By project, the branches that were looked at since the start, the present one last. */
const branches = new Map<string, string[]>();
const noteBranch = rememberFor(20_000, async (project) => {
  const branch = (await readGit("branch --show-current", project).catch(() => null)) ?? "";
  const others = (branches.get(project) ?? []).filter((other) => other !== branch);
  branches.set(project, [...others, branch]);
});
onWorkspaceChanged(noteBranch.forget);

/** Typing asks whether there are hooks at every key. */
const recent = rememberFor(3000, async (key) => {
  const [root, command] = JSON.parse(key) as [string, string];
  return findProjectScripts(command, root).catch(() => null);
});
onWorkspaceChanged(recent.forget);

/** Where the text was first in force: what the history of that commit holds has come in before. */
const startKeyOf = (scriptsKey: string) => `start of ${scriptsKey}`;

async function noteStart(scriptsKey: string, root: string): Promise<void> {
  const key = startKeyOf(scriptsKey);
  if (agreed.get()[key]) return;
  const commit = await readGit("rev-parse -q --verify HEAD", root).catch(() => null);
  agreed.set((all) => ({ ...all, [key]: commit ? [commit.trim()] : [] }));
}

/** Whether nobody has changed the files since they left that history, as in a branch that has grown old. */
const isOlder = rememberFor(3000, async (key) => {
  const [root = "", start, ...paths] = JSON.parse(key) as string[];
  const files = `-- ${paths.map(quoteShellArg).join(" ")}`;
  const git = "git --literal-pathspecs";
  const query = [
    // The history of a path behind a link, or in another repository, says nothing.
    `git rev-parse ${paths.map((file) => quoteShellArg(`HEAD:./${file}`)).join(" ")} >/dev/null 2>&1`,
    `${git} diff --cached --quiet ${files}`,
    `${git} rev-list -1 HEAD ^${start} ${files}`,
  ].join(" && ");
  return (await runQuery(query, root).catch(() => null)) === "";
});
onWorkspaceChanged(isOlder.forget);

async function areOlder(scriptsKey: string, root: string, scripts: readonly ProjectScript[]) {
  const [start] = agreed.get()[startKeyOf(scriptsKey)] ?? [];
  // What a link leads to may have changed.
  if (!start || scripts.some(({ committed }) => committed === "link")) return false;
  return isOlder.get(JSON.stringify([root, start, ...scripts.map(({ path }) => path)]));
}

/** Those scripts of an agreed text that came in changed. */
async function findChangedScripts(
  kind: ContentKind,
  root: string,
  text: string,
  command: string,
): Promise<ProjectScript[]> {
  const scripts = command && (await recent.get(JSON.stringify([root, command])));
  if (!scripts) return [];
  const key = scriptsKeyOf(kind, root, text);
  const changed = changedScripts(agreed.get()[key], scripts);
  if (changed.length > 0 && !(await areOlder(key, root, changed))) {
    held.set(key, changed);
    return changed;
  }
  keepScripts(key, scripts);
  await noteStart(key, root);
  return [];
}

/**
 * Whether a command that the user knows may run there by itself, also one of their own for all folders: not while files
 * of the project that it runs have come in changed. The user is asked about these.
 */
export async function mayRunThere(
  kind: ContentKind,
  root: string,
  text: string,
  command = text,
): Promise<boolean> {
  if (!isTrustedRoot(root)) return true;
  await noteBranch.get(projectOf(root));
  const scripts = await findChangedScripts(kind, root, text, command);
  if (scripts.length > 0) askAbout({ kind, root: projectOf(root), text, scripts });
  return scripts.length === 0;
}

/**
 * Those of the folder's entries that may act: none where the user doesn't trust it, else they are asked about the others.
 * `commandOf`: what runs by itself; "" for an entry that starts nothing.
 */
export async function agreedAmong<T>(
  kind: ContentKind,
  root: string,
  entries: readonly T[],
  textOf: (entry: T) => string,
  commandOf = textOf,
): Promise<T[]> {
  if (!isTrustedRoot(root)) return [];
  await noteBranch.get(projectOf(root));
  const key = keyOf(kind, root);
  if (!agreed.get()[key]) {
    const seen = (await mayStartOwnPrograms(root)) ? entries.map(textOf) : [];
    agreed.set((all) => ({ [key]: seen, ...all }));
  }
  const judge = async (entry: T): Promise<T[]> => {
    const text = textOf(entry);
    if (agreed.get()[key]?.includes(text))
      return (await mayRunThere(kind, root, text, commandOf(entry))) ? [entry] : [];
    askAbout({ kind, root: projectOf(root), text, scripts: [] });
    return [];
  };
  return (await Promise.all(entries.map(judge))).flat();
}

interface News {
  kind: ContentKind;
  root: string;
  text: string;
  /** That have changed, where the text itself is known. */
  scripts: ProjectScript[];
}

const lineFor = ({ kind, text, scripts }: News): string =>
  [`${INTRODUCTIONS[kind]} ${text}`, ...scripts.map(({ path }) => `    with a changed ${path}`)].join("\n");

const GATHER_MS = 1000;
/**
 * Once until the next start: somebody's branch may be looked at for long. Only when it comes into one of these branches,
 * which the user had before, it has come to stay.
 */
const asked = new Map<string, Set<string>>();
let waiting: News[] = [];
let answered = Promise.resolve();

/** Resolves when the user has decided about all that has come in: for what a guard among it has to see. */
export const newContentDecided = (): Promise<void> => answered;

function askAbout(news: News): void {
  const name = JSON.stringify(news);
  const [branch = "", ...others] = (branches.get(news.root) ?? []).toReversed();
  const before = asked.get(name);
  if (before && !before.delete(branch)) return;
  if (!before) asked.set(name, new Set(others));
  waiting.push(news);
  if (waiting.length > 1) return;
  const gathered = new Promise((resolve) => setTimeout(resolve, GATHER_MS));
  answered = Promise.all([answered, gathered.then(askAboutWaiting)]).then(
    () => {},
    () => {},
  );
}

async function askAboutWaiting(): Promise<void> {
  // The user may just have saved the file.
  const open = waiting.filter(({ kind, root, text }) => !isAgreed(kind, root, text));
  const byRoot = Map.groupBy(open, ({ root }) => root);
  waiting = [];
  for (const [root, news] of byRoot) {
    const mayRun = await askAboutCommands(root, news.map(lineFor));
    for (const { kind, text } of news)
      if (mayRun) agreeTo(kind, root, [text]);
      else keptOff.add(scriptsKeyOf(kind, root, text));
  }
}
