import type { Account } from "../accounts/accounts.ts";
import type { StoredFile } from "../files/records.ts";
import type { Services } from "../group.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { tellChange } from "./liveSpaces.ts";
import { noteChange } from "./writing.ts";

/** Whoever reads a conversation may open its files, and learns when their check has ended. */
export function defineAttachments(services: Services): void {
  const { db, files } = services;
  files.allowReading("spaces", (account, fileId) =>
    Boolean(
      db.get(
        `SELECT 1 FROM spaces_files f JOIN spaces_messages m ON m.id = f.message_id
         WHERE f.file_id = ?3 AND m.channel_id IN ${READABLE_CHANNELS}`,
        account.tenantId,
        account.id,
        fileId,
      ),
    ),
  );
  files.onChecked((file) => {
    const message = db.get<{ id: number; channel_id: string }>(
      `SELECT m.id, m.channel_id FROM spaces_messages m JOIN spaces_files f ON f.message_id = m.id
       WHERE f.file_id = ?`,
      file.id,
    );
    if (!message) return;
    noteChange(db, message.id);
    tellChange(services, file.tenantId, message.channel_id);
  });
}

export const SPACES_FILES = "spaces";

export const isSent = (db: Database, fileId: string) =>
  db.get("SELECT 1 FROM spaces_files WHERE file_id = ?", fileId) !== undefined;

/** Uploaded for Spaces by this account: files of other modules have owners and readers of their own. */
function findUpload(
  { files }: Pick<Services, "files">,
  account: Account,
  id: string,
): StoredFile | undefined {
  const file = files.find(id);
  return file?.ownerId === account.id && file.module === SPACES_FILES ? file : undefined;
}

/** A file that no message shows yet, for an import to use up. */
export const findUnsent = (services: Services, account: Account, id: string): StoredFile | undefined =>
  isSent(services.db, id) ? undefined : findUpload(services, account, id);

/** A file goes out with one message, sent by whoever uploaded it. */
export function requireAttachable(services: Services, account: Account, fileIds: readonly string[]): void {
  for (const id of fileIds) {
    const file = findUpload(services, account, id);
    if (!file) throw failure(422, "An attached file isn't there any more. Attach it again.");
    if (file.status === "pending") throw failure(409, `“${file.name}” hasn't arrived yet.`);
    if (isSent(services.db, id)) {
      throw failure(409, `“${file.name}” was sent already.`);
    }
  }
}
