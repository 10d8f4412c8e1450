/** Words that the local service puts into agents' conversations, for whoever reads these as a program. */

/** Said for the agent where the user's side would otherwise speak twice in a row, or right after a tool's result. */
export const MORE_FOLLOWS = "(There is more to come.)";

/** Ends what an agent did before its service or the user stopped it. */
export const INTERRUPTED = "(This was interrupted before it was finished.)";

/** Encloses what has changed of the instructions, in front of the user's words. */
export const CHANGES_TAG = "changed_instructions";
