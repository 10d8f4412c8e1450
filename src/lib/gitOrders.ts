/** What a program of the local service does in a repository, in one piece: cut in two it would do harm. */
interface Orders {
  /** Shell text that wants all files as they were committed, run while the user's own changes are put aside. */
  beside: {
    /** These changed files, by their names from the repository's top. */
    names: readonly string[];
    /** What the changes stand beside, as in "a merge". */
    operation: string;
    act: string;
  };
}

export type GitProcedures = { [Name in keyof Orders]: (order: Orders[Name]) => number };
export type GitOrder<Name extends keyof Orders = keyof Orders> = {
  [Each in Name]: { name: Each; order: Orders[Each] };
}[Name];
