import { createState } from "../../lib/createState.ts";

/** An agent's own checkout, shown in place of the open folder until the user goes back; "" for none. */
export const shownWorktree = createState<{ root: string; wantsDiff: boolean }>({
  root: "",
  wantsDiff: false,
});

/** For a look at what an agent has done: the first file shows its changes. */
export const reviewChanges = (worktree: string): void =>
  shownWorktree.set({ root: worktree, wantsDiff: true });
