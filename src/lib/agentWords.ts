/** Words that the local service puts into agents' conversations, for whoever reads these as a program. */

/** Said for the agent where the user's side would otherwise speak twice in a row, or right after a tool's result. */
export const MORE_FOLLOWS = "(There is more to come.)";

/** Ends what an agent did before its service or the user stopped it. */
export const INTERRUPTED = "(This was interrupted before it was finished.)";

/** Asks for the end of what was interrupted. */
export const TAKEN_OVER =
  "The work on this was cut off, and you take it up again. Go on where it stopped; don't do again what is done.";

/** In place of the results of calls that were cut off, or never begun. */
export const RAN_IN_PART =
  "No result: this was interrupted. It may have run in part or wholly. See what it did before you do it again.";
export const NOT_BEGUN = "This was not begun: the work was interrupted before.";

/** Encloses what has changed of the instructions, in front of the user's words. */
export const CHANGES_TAG = "changed_instructions";

/** The label of an agent of whom there is nothing else to tell. */
export const WORKING = "Working";
