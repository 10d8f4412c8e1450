/** Commits in a project's branch that were neither made here nor come from the project's own remotes. */
export interface ForeignCommits {
  /** The present commit, whose history holds them. */
  tip: string;
  /** "" where none is checked out. */
  branch: string;
  count: number;
  authors: string[];
  /** A remote that was added since, where they lie. */
  remote?: string;
}

const MOST_NAMED = 3;

export const nameAuthors = ({ authors }: ForeignCommits): string =>
  authors.length > MOST_NAMED
    ? `${authors.slice(0, MOST_NAMED).join(", ")} and others`
    : new Intl.ListFormat("en").format(authors);

/** They may be a colleague's whose branch was never fetched. `program`: what may be another one than the user thinks. */
export const foreignWarning = (foreign: ForeignCommits, program: string): string =>
  `This branch holds commits by ${nameAuthors(foreign)} that aren't known to be the project's own, and may have changed what ${program} runs.`;
