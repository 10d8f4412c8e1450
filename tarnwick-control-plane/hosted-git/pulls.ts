/** Pull requests: what is known about them. What git says of them is in `comparison.ts`. */
import type { CorePullComment, CorePullRequest } from "../../src/lib/hostedGit/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import type { Comparison } from "./comparison.ts";
import type { Repository } from "./repositories.ts";

/**
 * Numbers are unique within a repository, not across them, which is why other tables refer to
 * `id`. The index covers open pull requests only, the ones that are looked up by state again and
 * again.
 */
export const pullMigrations: Migrations = {
  group: "git-pulls",
  steps: [
    `CREATE TABLE git_pulls (
       id TEXT PRIMARY KEY,
       repository_id TEXT NOT NULL REFERENCES git_repositories (id) ON DELETE CASCADE,
       number INTEGER NOT NULL,
       author_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       body TEXT NOT NULL,
       -- 'open', 'merged', 'closed'
       state TEXT NOT NULL DEFAULT 'open',
       source_branch TEXT NOT NULL,
       target_branch TEXT NOT NULL,
       -- Between which commits it was compared last; they stay when it is merged or closed
       base_commit TEXT,
       source_commit TEXT,
       target_commit TEXT,
       additions INTEGER NOT NULL DEFAULT 0,
       deletions INTEGER NOT NULL DEFAULT 0,
       changed_files INTEGER NOT NULL DEFAULT 0,
       -- Null: a branch is gone
       mergeable INTEGER,
       merge_commit TEXT,
       created_at TEXT NOT NULL,
       UNIQUE (repository_id, number)
     );
     CREATE TABLE git_pull_comments (
       id INTEGER PRIMARY KEY,
       pull_id TEXT NOT NULL REFERENCES git_pulls (id) ON DELETE CASCADE,
       author_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       author_kind TEXT NOT NULL,
       body TEXT NOT NULL,
       path TEXT,
       line INTEGER,
       created_at TEXT NOT NULL
     );
     CREATE INDEX git_pull_comments_by_pull ON git_pull_comments (pull_id);`,
    "CREATE INDEX git_pulls_open ON git_pulls (repository_id) WHERE state = 'open';",
  ],
};

export type PullState = CorePullRequest["state"];

/**
 * `base_commit` and `target_commit` are null from `addPull` until the first `saveComparison`.
 */
export interface Pull extends CorePullRequest {
  repository_id: string;
  author_id: string;
  base_commit: string | null;
  target_commit: string | null;
}

/**
 * As SQLite returns it: it has no booleans, so `mergeable` is 1, 0 or null.
 */
type Row = Omit<Pull, "mergeable"> & { mergeable: number | null };

/**
 * Keeps null apart from false. Null means not compared yet or a branch is gone, and makes
 * `bringUpToDate` compare again; false is a finding that stands until a branch moves.
 */
const toPull = (row: Row): Pull => ({
  ...row,
  mergeable: row.mergeable === null ? null : row.mergeable === 1,
});

/** Newest first. */
export const listPulls = (db: Database, repositoryId: string, state: PullState | "all"): Pull[] =>
  db
    .all<Row>(
      "SELECT * FROM git_pulls WHERE repository_id = ?1 AND ?2 IN (state, 'all') ORDER BY number DESC",
      repositoryId,
      state,
    )
    .map(toPull);

/**
 * Looks within the given repository only, so number 1 of another one is never found. It doesn't
 * ask whether the account may read the repository: that has to be settled when the repository is
 * fetched.
 */
export function requirePull(db: Database, { id }: Repository, number: number): Pull {
  const row = db.get<Row>("SELECT * FROM git_pulls WHERE repository_id = ? AND number = ?", id, number);
  if (!row) throw failure(404, "There is no such pull request in this repository.");
  return toPull(row);
}

export interface NewPull {
  title: string;
  body: string;
  source_branch: string;
  target_branch: string;
}

/**
 * Finding the number and inserting share one transaction, otherwise two authors could be given the
 * same number and the second insert would break the UNIQUE rule.
 */
export function addPull(db: Database, repository: Repository, author: Account, fields: NewPull): Pull {
  return db.transaction(() => {
    // `max` over no rows still returns one row, holding null: the first pull request gets 0 + 1 =
    // 1, and after number 7 comes 8.
    const last = db.get<{ number: number }>(
      "SELECT max(number) AS number FROM git_pulls WHERE repository_id = ?",
      repository.id,
    );
    const number = (last?.number ?? 0) + 1;
    db.run(
      `INSERT INTO git_pulls
         (id, repository_id, number, author_id, title, body, source_branch, target_branch, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      newId("pull"),
      repository.id,
      number,
      author.id,
      fields.title,
      fields.body,
      fields.source_branch,
      fields.target_branch,
      new Date().toISOString(),
    );
    // Read back for the defaults of the table: state “open”, counts of 0, and no commits yet.
    return requirePull(db, repository, number);
  });
}

/**
 * Comparing takes time in git, and the pull request may be merged or closed meanwhile. The
 * condition on the state then makes this a no-op, so the commits it ended with aren't overwritten.
 */
export const saveComparison = (db: Database, id: string, comparison: Comparison) =>
  db.run(
    `UPDATE git_pulls SET base_commit = ?, source_commit = ?, target_commit = ?, additions = ?, deletions = ?,
       changed_files = ?, mergeable = ?
     WHERE id = ? AND state = 'open'`,
    comparison.base_commit,
    comparison.source_commit,
    comparison.target_commit,
    comparison.additions,
    comparison.deletions,
    comparison.changed_files,
    Number(comparison.mergeable),
    id,
  );

/**
 * Leaves the commits and counts of the last comparison in place. Should the branch come back at
 * the same commit, the null alone is enough for a new comparison.
 */
export const saveMissingBranch = (db: Database, id: string) =>
  db.run("UPDATE git_pulls SET mergeable = NULL WHERE id = ? AND state = 'open'", id);

/** All that is proposed for one branch goes to another. */
export const retargetPulls = (db: Database, repositoryId: string, from: string, to: string) =>
  db.run(
    `UPDATE git_pulls SET target_branch = ? WHERE repository_id = ? AND state = 'open' AND target_branch = ?`,
    to,
    repositoryId,
    from,
  );

/**
 * Sets the state whatever it was before, so callers must rule out forbidden steps, as
 * `setPullState` does for merged ones. Leaving out `mergeCommit` writes null.
 */
export const savePullState = (
  db: Database,
  id: string,
  state: PullState,
  mergeCommit: string | null = null,
) => db.run("UPDATE git_pulls SET state = ?, merge_commit = ? WHERE id = ?", state, mergeCommit, id);

/**
 * The id is a number in the table and text in the records.
 */
const COMMENT = `SELECT CAST(id AS TEXT) AS id, body, path, line, created_at, author_kind FROM git_pull_comments`;

/**
 * Sorted by the column with its table's name, because a bare `id` would mean the text alias, where
 * “10” comes before “9”. The order is that of writing, and `assignPullAgent` counts on it to find
 * the latest wish.
 */
export const listPullComments = (db: Database, { id }: Pull): CorePullComment[] =>
  db.all<CorePullComment>(`${COMMENT} WHERE pull_id = ? ORDER BY git_pull_comments.id`, id);

/** By the comment's id. */
export const pullCommentAuthors = (db: Database, { id }: Pull): Map<string, string> =>
  new Map(
    db
      .all<{ comment: string; author: string }>(
        "SELECT CAST(id AS TEXT) AS comment, author_id AS author FROM git_pull_comments WHERE pull_id = ?",
        id,
      )
      .map(({ comment, author }) => [comment, author]),
  );

type NewComment = Pick<CorePullComment, "body" | "path" | "line" | "author_kind">;

/**
 * For an agent's comment too, `author` is an account, the one that assigned it; `author_kind`
 * alone tells them apart. That person hence counts among `pullCommentAuthors`.
 */
export function addPullComment(
  db: Database,
  pull: Pick<Pull, "id">,
  author: Account,
  comment: NewComment,
): CorePullComment {
  // RETURNING gives the same columns as `COMMENT`, so a new comment looks just like a listed one.
  // Keep the two lists alike.
  const added = db.get<CorePullComment>(
    `INSERT INTO git_pull_comments (pull_id, author_id, author_kind, body, path, line, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     RETURNING CAST(id AS TEXT) AS id, body, path, line, created_at, author_kind`,
    pull.id,
    author.id,
    comment.author_kind,
    comment.body,
    comment.path,
    comment.line,
    new Date().toISOString(),
  );
  // An insert that succeeds returns its row, and one that fails throws, so undefined isn't
  // expected here.
  return added as CorePullComment;
}
