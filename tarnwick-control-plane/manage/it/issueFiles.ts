/** What came with the mail of somebody who asked for help. */
import type { Account } from "../../accounts/accounts.ts";
import type { StoredFile } from "../../files/records.ts";
import type { Services } from "../../group.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";

/**
 * The key allows a file once per issue, and the link goes when either the issue or the file is
 * deleted.
 */
export const issueFileMigrations: Migrations = {
  group: "it-issue-files",
  steps: [
    `CREATE TABLE it_issue_files (
       issue_id TEXT NOT NULL REFERENCES it_issues (id) ON DELETE CASCADE,
       file_id TEXT NOT NULL REFERENCES files (id) ON DELETE CASCADE,
       PRIMARY KEY (issue_id, file_id)
     );`,
  ],
};

/**
 * Adding the same pair a second time fails on the primary key.
 */
export const addIssueFile = (db: Database, issueId: string, fileId: string) =>
  db.run("INSERT INTO it_issue_files VALUES (?, ?)", issueId, fileId);

/**
 * Sorting by rowid gives the files in the order in which they were added. An issue without files
 * gives an empty list.
 */
export const listIssueFiles = (db: Database, issueId: string) =>
  db.all<Pick<StoredFile, "id" | "name" | "status">>(
    `SELECT f.id, f.name, f.status FROM it_issue_files i JOIN files f ON f.id = i.file_id
     WHERE i.issue_id = ? ORDER BY i.rowid`,
    issueId,
  );

/**
 * The caller has to check first that the account may see this issue: here only the link between
 * issue and file is tested, before the file store is asked for the URL.
 */
export function issueFileUrl({ db, files }: Services, account: Account, issueId: string, fileId: string) {
  if (!listIssueFiles(db, issueId).some(({ id }) => id === fileId)) {
    throw failure(404, "This file doesn't belong to the issue.");
  }
  return files.requireDownloadUrl(account, fileId);
}
