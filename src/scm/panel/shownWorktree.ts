import { createState } from "../../lib/createState.ts";
import { getWorkspaceFolders } from "../../services/workspace/index.ts";

/** Another folder in which an agent works, shown in place of the open folder until the user goes back; "" for none. */
export const shownWorktree = createState<{ root: string; wantsDiff: boolean }>({
  root: "",
  wantsDiff: false,
});

/** For a look at what an agent has done: the first file shows its changes. */
export function reviewChanges(folder: string): void {
  const isOpen = getWorkspaceFolders().some(({ root }) => root === folder);
  shownWorktree.set({ root: isOpen ? "" : folder, wantsDiff: true });
}
