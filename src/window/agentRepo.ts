import type { SessionHead } from "../agents/index.ts";

/** The listed repository that an agent works in: its own root, else the nearest one around it. */
export function repoOfAgent<T extends { path: string }>(
  session: Pick<SessionHead, "workspaceRoot" | "worktree">,
  repos: readonly T[],
): T | undefined {
  const root = session.workspaceRoot || session.worktree;
  if (!root || root.startsWith("github://")) return undefined;
  return repos
    .filter(({ path }) => path === root || root.startsWith(`${path.replace(/\/$/, "")}/`))
    .reduce<T | undefined>(
      (nearest, repo) => (repo.path.length > (nearest?.path.length ?? -1) ? repo : nearest),
      undefined,
    );
}
