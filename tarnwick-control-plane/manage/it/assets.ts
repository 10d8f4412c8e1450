/** Devices and systems: who holds them, and what fails when one of them does. */
import type { ItAsset, ItAssetDetails } from "../../../src/lib/manage/assets.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import { can } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { holdsAll } from "../../shared/searchWords.ts";

/**
 * Tags are compared without regard to ASCII case, so "PC-1" and "pc-1" can't both exist in one
 * workspace. Deleting an asset deletes its links at either end.
 */
export const assetMigrations: Migrations = {
  group: "it-assets",
  steps: [
    `CREATE TABLE it_assets (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       tag TEXT NOT NULL COLLATE NOCASE,
       name TEXT NOT NULL,
       serial TEXT NOT NULL DEFAULT '',
       status TEXT NOT NULL DEFAULT 'in_stock',
       assigned_user_id TEXT,
       UNIQUE (tenant_id, tag)
     );
     CREATE TABLE it_asset_links (
       id TEXT PRIMARY KEY,
       from_id TEXT NOT NULL REFERENCES it_assets (id) ON DELETE CASCADE,
       to_id TEXT NOT NULL REFERENCES it_assets (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       UNIQUE (from_id, to_id, kind)
     );
     CREATE INDEX it_asset_links_by_target ON it_asset_links (to_id);`,
  ],
};

/** With their names as seen from the other end. */
export const ASSET_RELATIONS = {
  depends_on: "needed_by",
  runs_on: "hosts",
  installed_on: "has_installed",
  part_of: "contains",
  connects_to: "connects_to",
} as const;
/**
 * Only these keys are stored as `kind`; the words for the other end are derived when links are
 * listed.
 */
export type AssetRelation = keyof typeof ASSET_RELATIONS;

/**
 * Ends within its WHERE clause: callers append further conditions with AND and pass the
 * workspace's id as the first parameter.
 */
const ASSET = "SELECT id, tag, name, serial, status, assigned_user_id FROM it_assets WHERE tenant_id = ?";

/** The assets; people who don't look after them see only what they hold themselves. */
export const listAssets = (db: Database, account: Account, search = ""): ItAsset[] =>
  db
    .all<ItAsset>(
      `${ASSET} AND (? OR assigned_user_id = ?) ORDER BY tag`,
      account.tenantId,
      can(db, account, "manager") ? 1 : 0,
      account.id,
    )
    .filter(({ tag, name, serial }) => holdsAll(`${tag}\n${name}\n${serial}`, search));

export function requireAsset(db: Database, { tenantId }: Account, id: string): ItAsset {
  const asset = db.get<ItAsset>(`${ASSET} AND id = ?`, tenantId, id);
  if (!asset) throw failure(404, "This asset doesn't exist any more.");
  return asset;
}

export function createAsset(db: Database, { tenantId }: Account, tag: string, name: string): void {
  const added = db.run(
    "INSERT INTO it_assets (id, tenant_id, tag, name) VALUES (?, ?, ?, ?) ON CONFLICT (tenant_id, tag) DO NOTHING",
    newId("asset"),
    tenantId,
    tag,
    name,
  );
  // A tag already in use makes the insert do nothing, and the count of 0 is how that shows. There
  // is no separate query beforehand that another request could overtake.
  if (added === 0) throw failure(409, `There is already an asset with the tag ${tag}.`);
}

/** Null: nobody holds it. */
export type AssetChanges = Partial<Pick<ItAsset, "status" | "assigned_user_id" | "serial">>;

export function changeAsset(db: Database, account: Account, id: string, changes: AssetChanges): void {
  const before = requireAsset(db, account, id);
  // What `changes` leaves out keeps its old value, while null for `assigned_user_id` leaves the
  // asset without a holder.
  const asset = { ...before, ...changes };
  const holder = asset.assigned_user_id;
  // Whoever has left may still hold it.
  const isNew = holder !== before.assigned_user_id;
  // Only a new holder is checked. Otherwise changing the status of an asset still held by somebody
  // who has left would fail. An unknown id gives the same 404 as a person of another workspace.
  if (holder && isNew && findAccount(db, holder)?.tenantId !== account.tenantId) {
    throw failure(404, "This person isn't in your workspace.");
  }
  db.run(
    "UPDATE it_assets SET status = ?, assigned_user_id = ?, serial = ? WHERE id = ?",
    asset.status,
    holder,
    asset.serial,
    id,
  );
}

/** From both ends, each in the words of this asset. */
export function listLinks(db: Database, assetId: string): ItAssetDetails["links"] {
  // `?1` is one parameter used several times. `iif` picks the end that isn't this asset, so tag
  // and name are those of the other one.
  const links = db.all<{ id: string; kind: AssetRelation; is_from: number; tag: string; name: string }>(
    `SELECT l.id, l.kind, l.from_id = ?1 AS is_from, a.tag, a.name
     FROM it_asset_links l JOIN it_assets a ON a.id = iif(l.from_id = ?1, l.to_id, l.from_id)
     WHERE ?1 IN (l.from_id, l.to_id) ORDER BY a.tag, l.rowid`,
    assetId,
  );
  // A link from a laptop to a server with `depends_on` reads "depends_on" at the laptop and
  // "needed_by" at the server.
  return links.map(({ id, kind, is_from, tag, name }) => ({
    id,
    kind: is_from ? kind : ASSET_RELATIONS[kind],
    asset: { tag, name },
  }));
}

/** What fails when the asset does, however far away. */
export const listImpact = (db: Database, assetId: string): Pick<ItAsset, "tag">[] =>
  db.all(
    `WITH RECURSIVE affected (id) AS (
       SELECT ?1 UNION
       SELECT l.from_id FROM it_asset_links l JOIN affected a ON l.to_id = a.id WHERE l.kind <> 'connects_to'
     )
     SELECT tag FROM it_assets WHERE id IN affected AND id <> ?1 ORDER BY tag`,
    assetId,
  );

/**
 * The direction matters: `from` is the one that depends on `to`. If an app `runs_on` a server,
 * `listImpact` names the app for the server, but not the server for the app. It doesn't follow
 * `connects_to`, and its UNION drops assets already found, so links that form a circle still come
 * to an end.
 */
export function linkAssets(db: Database, from: ItAsset, to: ItAsset, kind: AssetRelation): void {
  if (from.id === to.id) throw failure(422, "An asset can't be related to itself.");
  const id = newId("link");
  // Linking the same two assets in the same way again changes nothing and isn't an error, unlike a
  // tag that is taken.
  db.run(
    "INSERT INTO it_asset_links VALUES (?, ?, ?, ?) ON CONFLICT (from_id, to_id, kind) DO NOTHING",
    id,
    from.id,
    to.id,
    kind,
  );
}

export function unlinkAssets(db: Database, { id }: ItAsset, linkId: string): void {
  // The link can be removed from either end. Naming the asset as well keeps a link of other assets
  // out of reach, even if its id is known.
  const removed = db.run("DELETE FROM it_asset_links WHERE id = ? AND ? IN (from_id, to_id)", linkId, id);
  if (removed === 0) throw failure(404, "This relationship doesn't exist any more.");
}
