/** What people made or brought along: pictures, sounds, models. Each one is a file, and what is known about it. */
import type { DesignAsset, Visibility } from "../../../src/lib/design/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";

/**
 * The second step first gives shared assets of people who have left to the tenant's owner, then
 * sets the owner of each asset's file to that of the asset. The other way round, the files would
 * keep their former owners.
 */
export const assetMigrations: Migrations = {
  group: "design-assets",
  steps: [
    `CREATE TABLE design_assets (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       owner_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       file_id TEXT NOT NULL UNIQUE REFERENCES files (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       prompt TEXT NOT NULL,
       tool TEXT NOT NULL,
       model TEXT NOT NULL,
       served_by TEXT NOT NULL,
       parent_id TEXT,
       license TEXT NOT NULL DEFAULT 'internal',
       visibility TEXT NOT NULL DEFAULT 'private',
       size TEXT NOT NULL,
       -- Its owner doesn't want it any more, but a board or flow may still show it.
       is_deleted INTEGER NOT NULL DEFAULT 0
     );
     CREATE INDEX design_assets_by_owner ON design_assets (owner_id);
     CREATE INDEX design_assets_by_visibility ON design_assets (tenant_id, visibility);`,
    `-- Of somebody who has left: nobody else could close or delete them
     UPDATE design_assets SET owner_id =
       (SELECT id FROM accounts WHERE tenant_id = design_assets.tenant_id AND role = 'owner')
       WHERE visibility = 'workspace' AND owner_id IN (SELECT id FROM accounts WHERE ended_at IS NOT NULL);
     UPDATE files SET owner_id = a.owner_id FROM design_assets a WHERE a.file_id = files.id;`,
  ],
};

const FIELDS = `a.id, a.kind, a.prompt, a.file_id, f.status, a.tool, a.model, a.served_by, a.parent_id,
  a.license, a.visibility, a.size`;
const FROM = "FROM design_assets a JOIN files f ON f.id = a.file_id";
/**
 * Deleted assets aren't left out here, because a board or flow may still show them. Queries that
 * should skip them add is_deleted = 0 themselves.
 */
const ASSET = `SELECT ${FIELDS} ${FROM}`;

/**
 * A file and its size are enough; addAsset fills in the rest.
 */
export type NewAsset = Pick<DesignAsset, "file_id" | "size"> &
  Partial<Pick<DesignAsset, "kind" | "prompt" | "tool" | "model" | "served_by" | "parent_id">>;

/** The file must be the account's own. */
export function addAsset(db: Database, { id: ownerId, tenantId }: Account, asset: NewAsset): DesignAsset {
  const id = newId("asset");
  // These defaults apply to fields that are left out. License, visibility and is_deleted aren't
  // inserted at all, so the table makes a new asset internal, private and not deleted.
  const { kind = "image", prompt = "", tool = "", model = "", served_by = "", parent_id = null } = asset;
  // Since file_id is unique, adding a second asset for the same file fails.
  db.run(
    `INSERT INTO design_assets
       (id, tenant_id, owner_id, file_id, kind, prompt, tool, model, served_by, parent_id, size)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    tenantId,
    ownerId,
    asset.file_id,
    kind,
    prompt,
    tool,
    model,
    served_by,
    parent_id,
    asset.size,
  );
  // Reading it back adds what the insert didn't have: the defaults of the table and the status,
  // which lies in files.
  return db.get<DesignAsset>(`${ASSET} WHERE a.id = ?`, id) as DesignAsset;
}

/** Fails as if there were no such asset when the account may not see it. */
export function findAsset({ db, files }: Services, account: Account, id: string): DesignAsset {
  const asset = db.get<DesignAsset>(`${ASSET} WHERE a.id = ?`, id);
  if (!asset) throw failure(404, "This picture doesn't exist any more, or isn't shared with you.");
  // Access is decided by the file, not by the asset's own visibility or owner, so a picture that
  // somebody was shown in a flow can be found this way too.
  files.requireReadable(account, asset.file_id);
  return asset;
}

/** The assets among these that the account may see. */
export const findAssets = (
  { db, files }: Services,
  account: Account,
  ids: readonly string[],
): DesignAsset[] =>
  db
    .all<DesignAsset>(`${ASSET} WHERE a.id IN (SELECT value FROM json_each(?))`, JSON.stringify(ids))
    .filter(({ file_id }) => files.isReadable(account, file_id));

/** The files of those that exist, whoever may see them. */
export const filesOfAssets = (db: Database, ids: readonly string[]): string[] =>
  db
    .all<{ id: string }>(
      "SELECT file_id AS id FROM design_assets WHERE id IN (SELECT value FROM json_each(?))",
      JSON.stringify(ids),
    )
    .map(({ id }) => id);

/**
 * No account is asked for, so whether somebody may see the result is up to the caller. A deleted
 * asset counts as none, unlike in findAsset.
 */
export const findAssetOfFile = (db: Database, fileId: string): DesignAsset | undefined =>
  db.get<DesignAsset>(`${ASSET} WHERE a.file_id = ? AND a.is_deleted = 0`, fileId);

/** The newest first. */
export function listAssets(
  db: Database,
  { id, tenantId }: Account,
  scope: "mine" | "workspace",
): DesignAsset[] {
  // Each condition is paired with the one value it needs, which keeps the number of parameters the
  // same for both scopes.
  const [listed, whose] =
    scope === "mine" ? ["a.owner_id = ?", id] : ["a.tenant_id = ? AND a.visibility = 'workspace'", tenantId];
  // The first placeholder is the one in is_own, so the account's id is bound before the value of
  // the scope. SQLite returns that comparison as 0 or 1, which is turned into a boolean at the
  // end.
  return db
    .all<Omit<DesignAsset, "is_own"> & { is_own: number }>(
      `SELECT ${FIELDS}, a.owner_id = ? AS is_own ${FROM}
       WHERE ${listed} AND a.is_deleted = 0 ORDER BY a.rowid DESC`,
      id,
      whose,
    )
    .map((asset) => ({ ...asset, is_own: asset.is_own === 1 }));
}

/** Only who made it decides about it. */
export function requireOwnAsset(db: Database, account: Account, id: string): void {
  // An asset of another tenant isn't found at all, even if it is shared in its own workspace.
  const found = db.get<{ ownerId: string; visibility: Visibility }>(
    `SELECT owner_id AS ownerId, visibility FROM design_assets
     WHERE id = ? AND tenant_id = ? AND is_deleted = 0`,
    id,
    account.tenantId,
  );
  if (found?.ownerId === account.id) return;
  // A teammate can see a shared asset, so the refusal may say that it exists. For somebody's
  // private asset the answer is the same 404 as for an unknown id.
  if (found?.visibility === "workspace") throw failure(403, "Only whoever made this can change it.");
  throw failure(404, "This picture doesn't exist any more, or isn't shared with you.");
}

export function changeAsset(
  db: Database,
  id: string,
  { visibility, license }: Partial<Pick<DesignAsset, "visibility" | "license">>,
): void {
  // A field that is left out arrives as null, and coalesce then keeps the stored value: {
  // visibility: "private" } leaves the license alone. Rights aren't checked here, so
  // requireOwnAsset belongs before the call.
  db.run(
    "UPDATE design_assets SET visibility = coalesce(?, visibility), license = coalesce(?, license) WHERE id = ?",
    visibility ?? null,
    license ?? null,
    id,
  );
}

export function deleteAsset(services: Services, id: string): void {
  // Setting it to private is needed as well: isInLibrary looks at the visibility and not at
  // is_deleted, so a deleted asset would otherwise still count as part of the library.
  services.db.run("UPDATE design_assets SET is_deleted = 1, visibility = 'private' WHERE id = ?", id);
  // An asset that is still shown survives this call with its mark and goes in a later sweep, once
  // nothing shows it.
  removeUnshown(services);
}

/** Deleted assets go once no board or flow shows them. */
export function removeUnshown({ db, files }: Services): void {
  // This looks at all deleted assets, not just the latest. One open row in design_shown_files is
  // enough to keep a file, while rows with closed_by set don't count.
  const unshown = db.all<{ file_id: string }>(
    `SELECT file_id FROM design_assets
     WHERE is_deleted = 1 AND file_id NOT IN (SELECT file_id FROM design_shown_files WHERE closed_by IS NULL)`,
  );
  // The asset's row needs no DELETE of its own, because it references files with ON DELETE
  // CASCADE.
  for (const { file_id } of unshown) files.remove(file_id, "design");
}

/** What lies in the workspace's library is there for everybody in it. */
export const isInLibrary = (db: Database, { tenantId }: Account, fileId: string): boolean =>
  db.get(
    "SELECT 1 FROM design_assets WHERE file_id = ? AND tenant_id = ? AND visibility = 'workspace'",
    fileId,
    tenantId,
  ) !== undefined;

/** With their files: closed, a picture is open to whoever owns both. */
export function inheritAssets(db: Database, personId: string, heir: Account): void {
  // Private assets don't match, so they aren't handed to the heir.
  const theirs = "owner_id = ? AND visibility = 'workspace'";
  // Files have to come first: they are found through the assets' former owner, and after the
  // second update this subquery would find none.
  db.run(
    `UPDATE files SET owner_id = ? WHERE id IN (SELECT file_id FROM design_assets WHERE ${theirs})`,
    heir.id,
    personId,
  );
  db.run(`UPDATE design_assets SET owner_id = ? WHERE ${theirs}`, heir.id, personId);
}
