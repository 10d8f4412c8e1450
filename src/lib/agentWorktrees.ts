/** Where agents have copies of a project of their own, below its root. They go when the agents are done. */
export const AGENT_WORKTREES = ".tarnwick/worktrees";

const placeIn = (path: string) => path.indexOf(`/${AGENT_WORKTREES}/`);

export const isAgentWorktree = (path: string): boolean => placeIn(path) >= 0;

/** The copy that a folder lies in, or is. */
export const agentWorktreeOf = (path: string): string | undefined =>
  /^.*\/\.tarnwick\/worktrees\/[^/]+/s.exec(path)?.[0];

/** The project that such a copy belongs to; any other folder itself. */
export const projectOf = (path: string): string =>
  isAgentWorktree(path) ? path.slice(0, placeIn(path)) : path;

/**
 * Where a project's settings are looked for, the first that has one counting: an agent's own copy has what is
 * committed, and until then the project's own file holds there, too.
 */
export const settingPlaces = (root: string): string[] => [...new Set([root, projectOf(root)])];
