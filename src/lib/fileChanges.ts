/** What the local service tells of agents' changes to files, and does with them. Paths are relative to a root. */

/** One change, as its event told it: by the names of the states before and after, or by a diff of earlier versions. */
export type KnownChange =
  | {
      before: string | null;
      after: string | null;
      wasCommitted?: boolean;
      isAside?: boolean;
      isUndo?: boolean;
    }
  | { unified: string };

export interface ChangesOfFile {
  path: string;
  changes: KnownChange[];
  /** Where the agent has moved it from, the latest place first, each with all that it did to the file since then. */
  origins?: ChangesOfFile[];
}

/** The way of a file without the changes of one agent. */
export interface WayBack {
  path: string;
  /** Names of states; null for no file. */
  from: string | null;
  /** undefined: nobody can tell how the file was. */
  to?: string | null;
  /** Others have changed the same lines, or it can't be told whose they are: their changes aren't in `to`. */
  clashes: boolean;
  /** The agent has removed the file: how it was then, with those changes. */
  removed?: string;
}

export interface StepResult {
  path: string;
  /** "" when it is done. */
  problem: string;
}

/** Whether a file belongs into the commit of an agent's work: whole, or not at all. */
export interface OwnPart {
  path: string;
  /** "none": it is as committed, or nobody can tell what others have done there. */
  part: "all" | "none";
  /** The agent has changed it since the last commit. */
  isOwn: boolean;
  /** Others had changed it before the agent did, or may have. */
  isBegun: boolean;
  /** Others have changed it since. */
  isEdited: boolean;
  /** SHA-256 of the file. */
  hash?: string;
  /** Against the last commit. */
  unified: string;
}
