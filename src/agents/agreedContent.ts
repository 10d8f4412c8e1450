/**
 * What a project's files have run without a question: hooks, allowed commands, tasks of new worktrees. With a folder the
 * user trusts what lies there. A pull or somebody's branch may bring more, which waits for the user's word.
 */
import { askAboutCommands } from "../app/folderTrust/askForTrust.tsx";
import { projectOf } from "../lib/agentWorktrees.ts";
import { recordOf } from "../lib/isRecord.ts";
import { createLocalStore } from "../services/localStore.ts";

type ContentKind = "hook" | "rule" | "task";

const INTRODUCTIONS: Record<ContentKind, string> = {
  hook: "At",
  rule: "Allowed to agents:",
  task: "In each new worktree:",
};

/** By kind and project, the texts that the user has agreed to. */
const agreed = createLocalStore<Record<string, string[]>>({
  key: "tarnwick.agreedContent",
  read: (stored) => recordOf(stored) as Record<string, string[]>,
});
const keyOf = (kind: ContentKind, root: string) => `${kind} ${projectOf(root)}`;

export const onAgreedContentChanged = agreed.subscribe;

/** The user has written the texts, or seen them. */
export function agreeTo(kind: ContentKind, root: string, texts: readonly string[]): void {
  const key = keyOf(kind, root);
  const known = agreed.get()[key];
  // Whatever is there at the first look counts.
  if (known) agreed.set((all) => ({ ...all, [key]: [...new Set([...known, ...texts])] }));
}

export const isAgreed = (kind: ContentKind, root: string, text: string): boolean =>
  agreed.get()[keyOf(kind, root)]?.includes(text) ?? true;

/** Those of a trusted folder's entries that may act. The user is asked about the others. */
export function agreedAmong<T>(
  kind: ContentKind,
  root: string,
  entries: readonly T[],
  textOf: (entry: T) => string,
): T[] {
  const key = keyOf(kind, root);
  if (!agreed.get()[key]) agreed.set((all) => ({ ...all, [key]: entries.map(textOf) }));
  const isKnown = (entry: T) => isAgreed(kind, root, textOf(entry));
  for (const entry of entries)
    if (!isKnown(entry)) askAbout({ kind, root: projectOf(root), text: textOf(entry) });
  return entries.filter(isKnown);
}

interface News {
  kind: ContentKind;
  root: string;
  text: string;
}

const GATHER_MS = 1000;
/** Once until the next start: somebody's branch may be looked at for long. */
const asked = new Set<string>();
let waiting: News[] = [];

function askAbout(news: News): void {
  const name = JSON.stringify(news);
  if (asked.has(name)) return;
  asked.add(name);
  waiting.push(news);
  if (waiting.length === 1) setTimeout(() => void askAboutWaiting(), GATHER_MS);
}

async function askAboutWaiting(): Promise<void> {
  // The user may just have saved the file.
  const open = waiting.filter(({ kind, root, text }) => !isAgreed(kind, root, text));
  const byRoot = Map.groupBy(open, ({ root }) => root);
  waiting = [];
  for (const [root, news] of byRoot) {
    const lines = news.map(({ kind, text }) => `${INTRODUCTIONS[kind]} ${text}`);
    if (await askAboutCommands(root, lines)) for (const { kind, text } of news) agreeTo(kind, root, [text]);
  }
}
