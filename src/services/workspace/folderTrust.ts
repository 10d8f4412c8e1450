/** Folders in which the user lets agents, and the configuration that lies there, act. */
import { projectOf } from "../../lib/agentWorktrees.ts";
import { shareRunning } from "../../lib/recentAnswers.ts";
import { createLocalStore } from "../localStore.ts";
import { notifyWorkspaceChanged } from "./changes.ts";
import { getWorkspaceRoot } from "./root.ts";

const withoutSlashes = (path: string) => path.replace(/\/+$/, "");

const trusted = createLocalStore<string[]>({
  key: "tarnwick.trustedRoots",
  read: (stored) =>
    Array.isArray(stored)
      ? stored.filter((entry): entry is string => typeof entry === "string" && entry !== "")
      : [],
});

/** Repositories that Tarnwick made or cloned here, or that the user has published: nobody else wrote their settings. */
const own = createLocalStore<string[]>({
  key: "tarnwick.ownRepositories",
  read: (stored) => (Array.isArray(stored) ? stored.filter((entry) => typeof entry === "string") : []),
});

export function noteOwnRepository(folder: string): void {
  const path = withoutSlashes(folder);
  if (path && !own.get().includes(path)) own.set((paths) => [...paths, path]);
}

export const loadTrustedRoots = (): string[] => trusted.get();
export const onTrustedRootsChanged = trusted.subscribe;

function liesIn(folder: string, entries: readonly string[]): boolean {
  const path = withoutSlashes(folder);
  return (
    folder !== "" &&
    entries
      .map(withoutSlashes)
      .some((entry) => entry !== "" && (path === entry || path.startsWith(`${entry}/`)))
  );
}

const nearestAround = (folder: string, entries: readonly string[]): string =>
  entries
    .filter((entry) => liesIn(folder, [entry]))
    .reduce((nearest, entry) => (entry.length > nearest.length ? entry : nearest), "");

export const isTrustedRoot = (folder: string): boolean => liesIn(folder, loadTrustedRoots());

/** The folder around it that was trusted, perhaps long before this one came there; "" where it was trusted itself. */
export function trustedAbove(folder: string): string {
  const nearest = nearestAround(folder, loadTrustedRoots());
  return nearest === withoutSlashes(folder) ? "" : nearest;
}

/** Whether git may run programs there. The settings of a repository that came into a trusted folder may be a stranger's. */
export const mayRunGitPrograms = (folder: string): boolean =>
  isTrustedRoot(folder) && trustedAbove(folder) === "";

/**
 * Whether a shell may start there by itself: the prompts of many ask git, which starts what a repository's settings name.
 * With the project that is open the user trusts its parts, and the copies of it that agents have.
 */
export const mayAskGit = (folder: string): boolean =>
  liesIn(folder, own.get()) ||
  [folder, projectOf(folder), ...[getWorkspaceRoot()].filter((root) => liesIn(folder, [root]))].some(
    mayRunGitPrograms,
  );

/** Whether git may use the account's and GitHub's sign-in there, and reach the remotes by itself. */
export const mayUseSignIns = (folder: string): boolean => isTrustedRoot(folder) || liesIn(folder, own.get());

/** The nearest folder, itself or around it, that the user trusts or that holds a repository of their own; "" for none. */
export const knownAround = (folder: string): string =>
  nearestAround(folder, [...loadTrustedRoots(), ...own.get()]);

/** Asks the user, and remembers a yes. */
type AskToTrust = (folder: string) => Promise<boolean>;
let ask: AskToTrust | undefined;
/** The window says how it asks when something that the user does needs their trust. */
export function askForTrustBy(way: AskToTrust): void {
  ask = way;
}
const asking = shareRunning(async (folder) => (await ask?.(folder)) ?? false);
export const askToTrust = asking.get;

export function trustRoot(folder: string): void {
  if (!folder) return;
  trusted.set((roots) => [...new Set([...roots, withoutSlashes(folder)])]);
  // What waited for it, git among it, works now.
  notifyWorkspaceChanged();
}
