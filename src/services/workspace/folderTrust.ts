/** Folders in which the user lets agents, and the configuration that lies there, act. */
import { createLocalStore } from "../localStore.ts";
import { notifyWorkspaceChanged } from "./changes.ts";

const withoutSlashes = (path: string) => path.replace(/\/+$/, "");

const trusted = createLocalStore<string[]>({
  key: "tarnwick.trustedRoots",
  read: (stored) =>
    Array.isArray(stored)
      ? stored.filter((entry): entry is string => typeof entry === "string" && entry !== "")
      : [],
});

export const loadTrustedRoots = (): string[] => trusted.get();
export const onTrustedRootsChanged = trusted.subscribe;

export function isTrustedRoot(folder: string): boolean {
  if (!folder) return false;
  const path = withoutSlashes(folder);
  return loadTrustedRoots()
    .map(withoutSlashes)
    .some((entry) => entry !== "" && (path === entry || path.startsWith(`${entry}/`)));
}

export function trustRoot(folder: string): void {
  if (!folder) return;
  trusted.set((roots) => [...new Set([...roots, withoutSlashes(folder)])]);
  // What waited for it, git among it, works now.
  notifyWorkspaceChanged();
}
