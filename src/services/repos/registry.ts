/** The folders and `github://` roots that the user added to the list of repositories, or took off it. */
import { createLocalStore } from "../localStore.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { selectRepo } from "./selection.ts";

const createRootList = (key: string) =>
  createLocalStore<string[]>({
    key,
    read: (stored) => (Array.isArray(stored) ? stored.filter((root) => typeof root === "string") : []),
  });
const manual = createRootList("tarnwick.repos");
const dismissed = createRootList("tarnwick.repos.dismissed");

const without = (root: string) => (roots: string[]) => roots.filter((other) => other !== root);
const withLast = (root: string) => (roots: string[]) => [...new Set([...roots, root])];

export const getManualRepos = (): string[] => manual.get();
export const getDismissedRepos = (): string[] => dismissed.get();

export function addRepo(root: string): void {
  const trimmed = root.trim();
  if (!trimmed) return;
  dismissed.set(without(trimmed));
  manual.set(withLast(trimmed));
}

export function removeRepo(root: string): void {
  manual.set(without(root));
  if (getWorkspaceRoot() === root) selectRepo(null);
}

/** Takes the repository off the list, also one that would be listed by itself, such as the active checkout. */
export function dismissRepo(root: string): void {
  dismissed.set(withLast(root));
  removeRepo(root);
}
