import { createState } from "../../lib/createState.ts";

/** An agent's own checkout, shown in place of the open folder until the user goes back; "" for none. */
export const shownWorktree = createState<{ root: string }>({ root: "" });
