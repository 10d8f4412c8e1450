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
