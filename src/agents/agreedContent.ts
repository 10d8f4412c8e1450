/**
 * What a project's files have run without a question: hooks, allowed commands, tasks of new worktrees. With a folder the
 * user trusts what lies there. A pull may bring more of it, which waits for the user's word.
 */
import { askAboutCommands } from "../app/folderTrust/askForTrust.tsx";
import { projectOf } from "../lib/agentWorktrees.ts";
import { recordOf } from "../lib/isRecord.ts";
import { rememberFor } from "../lib/recentAnswers.ts";
import { readGit } from "../services/git/run.ts";
import { createLocalStore } from "../services/localStore.ts";
import { mayStartOwnPrograms } from "../services/orchestrator/ownPrograms.ts";
import { onWorkspaceChanged } from "../services/workspace/changes.ts";
import { isTrustedRoot } from "../services/workspace/folderTrust.ts";

/** Earlier versions kept allowed commands as "rule": those had come with a folder's trust, or by a button that didn't name all. */
type ContentKind = "hook" | "permission" | "task";

const INTRODUCTIONS: Record<ContentKind, string> = {
  hook: "At",
  permission: "Allowed to agents:",
  task: "In each new worktree:",
};

/** By kind and project, the texts that the user has agreed to. */
const agreed = createLocalStore<Record<string, string[]>>({
  key: "tarnwick.agreedContent",
  read: (stored) => recordOf(stored) as Record<string, string[]>,
});
/** What is there at the first look counts as agreed to; but nobody who trusts a folder has seen what it allows agents. */
const comesWithTrust = (kind: ContentKind) => kind !== "permission";
const keyOf = (kind: ContentKind, root: string) => `${kind} ${projectOf(root)}`;
/** What the user doesn't want to run, by the same and the text. */
const keptOff = new Set<string>();

export const onAgreedContentChanged = agreed.subscribe;

/** The user has written the texts, or seen them. */
export function agreeTo(kind: ContentKind, root: string, texts: readonly string[]): void {
  const key = keyOf(kind, root);
  const known = agreed.get()[key];
  if (!known && comesWithTrust(kind)) return;
  agreed.set((all) => ({ ...all, [key]: [...new Set([...(known ?? []), ...texts])] }));
  for (const text of texts) keptOff.delete(`${key} ${text}`);
}

/** Agrees to what the user has written into a file and saved. Entries that the user keeps off stay off. */
export const agreeToWritten = (kind: ContentKind, root: string, texts: readonly string[]): void =>
  agreeTo(
    kind,
    root,
    texts.filter((text) => !keptOff.has(`${keyOf(kind, root)} ${text}`)),
  );

export const isAgreed = (kind: ContentKind, root: string, text: string): boolean =>
  agreed.get()[keyOf(kind, root)]?.includes(text) ?? true;

/** By project, the branches that were looked at since the start, the present one last. */
const branches = new Map<string, string[]>();
const noteBranch = rememberFor(20_000, async (project) => {
  const branch = (await readGit("branch --show-current", project).catch(() => null)) ?? "";
  const others = (branches.get(project) ?? []).filter((other) => other !== branch);
  branches.set(project, [...others, branch]);
});
onWorkspaceChanged(noteBranch.forget);

/**
 * Those of the folder's entries that may act: none where the user doesn't trust it, else they are asked about the others.
 */
export async function agreedAmong<T>(
  kind: ContentKind,
  root: string,
  entries: readonly T[],
  textOf: (entry: T) => string,
): Promise<T[]> {
  if (!isTrustedRoot(root)) return [];
  await noteBranch.get(projectOf(root));
  const key = keyOf(kind, root);
  if (!agreed.get()[key]) {
    const seen = comesWithTrust(kind) && (await mayStartOwnPrograms(root)) ? entries.map(textOf) : [];
    agreed.set((all) => ({ [key]: seen, ...all }));
  }
  return entries.filter((entry) => {
    const text = textOf(entry);
    const mayRun = isAgreed(kind, root, text);
    if (!mayRun) askAbout({ kind, root: projectOf(root), text });
    return mayRun;
  });
}

interface News {
  kind: ContentKind;
  root: string;
  text: string;
}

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

function askNext(ask: () => Promise<unknown>): void {
  const asking = ask();
  answered = Promise.all([answered, asking]).then(
    () => {},
    () => {},
  );
}

function askAbout(news: News): void {
  const name = JSON.stringify(news);
  const [branch = "", ...others] = (branches.get(news.root) ?? []).toReversed();
  const before = asked.get(name);
  if (before && !before.delete(branch)) return;
  if (!before) asked.set(name, new Set(others));
  waiting.push(news);
  if (waiting.length > 1) return;
  askNext(() => new Promise((resolve) => setTimeout(resolve, GATHER_MS)).then(askAboutWaiting));
}

async function askAboutWaiting(): Promise<void> {
  // The user may just have saved the file.
  const open = waiting.filter(({ kind, root, text }) => !isAgreed(kind, root, text));
  const byRoot = Map.groupBy(open, ({ root }) => root);
  waiting = [];
  for (const [root, news] of byRoot) {
    const lines = news.map(({ kind, text }) => `${INTRODUCTIONS[kind]} ${text}`);
    const mayRun = await askAboutCommands(root, lines);
    for (const { kind, text } of news)
      if (mayRun) agreeTo(kind, root, [text]);
      else keptOff.add(`${keyOf(kind, root)} ${text}`);
  }
}
