/** What is known about the hosted repositories. Their contents lie in folders, see `contents.ts`. */
import type { CoreRepository, NewCoreRepository } from "../../src/lib/hostedGit/records.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

/**
 * The slug is unique in a workspace, while the name has no such rule in the table:
 * `requireFreeName` looks after names. Former addresses are kept apart from the repositories,
 * since they have to outlast them.
 */
export const repositoryMigrations: Migrations = {
  group: "git-repositories",
  steps: [
    `CREATE TABLE git_repositories (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       owner_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       -- Its name in addresses, which stays when the repository is renamed
       slug TEXT NOT NULL,
       name TEXT NOT NULL,
       description TEXT NOT NULL,
       default_branch TEXT NOT NULL,
       -- 'private': its owner's; 'internal': everybody's in the workspace
       visibility TEXT NOT NULL,
       archived INTEGER NOT NULL DEFAULT 0,
       empty INTEGER NOT NULL DEFAULT 1,
       -- Of all branches and tags when they were looked at last
       refs_hash TEXT NOT NULL DEFAULT '',
       size_bytes INTEGER NOT NULL DEFAULT 0,
       pushed_at TEXT,
       created_at TEXT NOT NULL,
       UNIQUE (tenant_id, slug)
     );`,
    `-- Of somebody who has left: nobody else could close them
     UPDATE git_repositories SET owner_id =
       (SELECT id FROM accounts WHERE tenant_id = git_repositories.tenant_id AND role = 'owner')
       WHERE visibility = 'internal' AND owner_id IN (SELECT id FROM accounts WHERE ended_at IS NOT NULL);`,
    `-- Of deleted repositories: clones, automations and environments with credentials still lead there
     CREATE TABLE git_former_addresses (
       tenant_id TEXT NOT NULL,
       slug TEXT NOT NULL,
       -- Only they can have it again
       owner_id TEXT NOT NULL,
       PRIMARY KEY (tenant_id, slug)
     ) WITHOUT ROWID;`,
  ],
};

export interface Repository extends CoreRepository {
  owner_id: string;
}

/**
 * SQLite keeps the two flags as 0 and 1; `toRepository` turns them into booleans.
 */
interface Row extends Omit<Repository, "archived" | "empty"> {
  archived: number;
  empty: number;
}

/** With the workspace as ?1 and the account as ?2. Every door to a repository asks through this. */
const READABLE = `SELECT r.id, r.tenant_id, r.owner_id, r.slug, r.name, r.description, r.default_branch,
    r.visibility, r.archived, r.empty, r.size_bytes, r.pushed_at,
    (SELECT count(*) FROM git_pulls p WHERE p.repository_id = r.id AND p.state = 'open') AS open_pulls
  FROM git_repositories r
  WHERE r.tenant_id = ?1 AND (r.visibility = 'internal' OR r.owner_id = ?2)`;

const toRepository = (row: Row): Repository => ({
  ...row,
  archived: row.archived === 1,
  empty: row.empty === 1,
});

/** The repositories that the account may read, those that were pushed to last first. */
export const listRepositories = (
  db: Database,
  account: Account,
  { archived }: { archived: boolean },
): Repository[] =>
  db
    .all<Row>(
      `${READABLE} AND r.archived <= ?3 ORDER BY coalesce(r.pushed_at, r.created_at) DESC, r.rowid DESC`,
      account.tenantId,
      account.id,
      Number(archived),
    )
    .map(toRepository);

/**
 * One answer for both cases, so that nobody learns from it that a private repository exists.
 */
const notFound = () => failure(404, "This repository doesn't exist, or it isn't shared with you.");

/** Right now, whatever was true when somebody's request began. */
export function mayOpen(db: Database, accountId: string, id: string): boolean {
  // Looked up anew, so that a changed workspace counts. An account that can't be found may open
  // nothing.
  const account = findAccount(db, accountId);
  return !!account && db.get(`${READABLE} AND r.id = ?3`, account.tenantId, account.id, id) !== undefined;
}

/**
 * The usual way from an id to a repository: what it returns has passed `READABLE` for this
 * account. `changeWhole` blocks in `review.ts` call it again, as rights may have changed while git
 * was at work.
 */
export function requireRepository(db: Database, account: Account, id: string): Repository {
  const row = db.get<Row>(`${READABLE} AND r.id = ?3`, account.tenantId, account.id, id);
  if (!row) throw notFound();
  return toRepository(row);
}

/** By the names in an address: "<workspace>/<slug>". */
export function requireAddressed(db: Database, account: Account, tenantId: string, slug: string): Repository {
  // `READABLE` searches the account's own workspace only. Without this comparison, an address in
  // another workspace would lead to the account's own repository of the same slug.
  const row =
    tenantId === account.tenantId &&
    db.get<Row>(`${READABLE} AND r.slug = ?3`, account.tenantId, account.id, slug);
  if (!row) throw notFound();
  return toRepository(row);
}

/** The workspace and the slug in an address of a repository that is hosted here, however it is written. */
export function hostedNameIn(address: string): readonly [tenantId: string, slug: string] | null {
  // Works from the end of the address: “…/git/ws_a1/lamp.git/” gives “ws_a1” and “lamp”. The slug
  // is matched lazily so that “.git” stays out of it. Without a match the list is empty, both
  // names are undefined, and the answer is null.
  const [, tenantId, slug] = /[/:](ws_[\w-]+)\/([\w.-]+?)(?:\.git)?\/?$/.exec(address.trim()) ?? [];
  return tenantId && slug ? [tenantId, slug] : null;
}

/** Without a look at anybody's rights. */
export function findHosted(db: Database, address: string): Pick<Repository, "id" | "visibility"> | undefined {
  // Null for an address that isn't of the hosted form; the end of the expression turns it into
  // undefined, like a repository that isn't there.
  const name = hostedNameIn(address);
  return (
    (name &&
      db.get("SELECT id, visibility FROM git_repositories WHERE tenant_id = ? AND slug = ?", ...name)) ??
    undefined
  );
}

/**
 * `findHosted` asks nobody's rights, so what it finds goes through `READABLE` once more, this time
 * without archived repositories. Whoever may read one that isn't archived may push to it.
 */
export function mayPushTo(db: Database, account: Account, address: string): boolean {
  const { id = "" } = findHosted(db, address) ?? {};
  return (
    db.get(`${READABLE} AND r.id = ?3 AND r.archived = 0`, account.tenantId, account.id, id) !== undefined
  );
}

/** What everybody else relies on is up to whoever made the repository, and to the workspace's owner. */
export function requireKeeper(repository: Repository, account: Account): void {
  // Tells nothing about reading: the workspace's owner passes here even for somebody's private
  // repository, which `requireRepository` wouldn't give them.
  if (repository.owner_id === account.id || account.role === "owner") return;
  throw failure(403, "Only the person who made this repository and the workspace's owner can change this.");
}

/**
 * The caller chooses the id. Checking the name, finding the slug and inserting happen in one
 * transaction, so no other repository can take either in between.
 */
export function addRepository(
  db: Database,
  account: Account,
  id: string,
  fields: NewCoreRepository,
): Repository {
  return db.transaction(() => {
    requireFreeName(db, account, fields.name);
    db.run(
      `INSERT INTO git_repositories
         (id, tenant_id, owner_id, slug, name, description, default_branch, visibility, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      account.tenantId,
      account.id,
      freeSlug(db, account, fields.name),
      fields.name,
      fields.description,
      fields.default_branch,
      fields.visibility,
      new Date().toISOString(),
    );
    // Found even when private, as the account has just become its owner.
    return requireRepository(db, account, id);
  });
}

/** Whether somebody else has a private one of the name is nobody's business. */
function requireFreeName(db: Database, account: Account, name: string, except = ""): void {
  // Only repositories the account can read count, archived ones included. Two private ones of
  // different people may thus share a name, and `freeSlug` keeps their addresses apart. NOCASE
  // ignores case for ASCII letters only. `except` lets a repository keep its own name in a change.
  const isTaken = db.get(
    `${READABLE} AND r.name = ?3 COLLATE NOCASE AND r.id <> ?4`,
    account.tenantId,
    account.id,
    name,
    except,
  );
  if (isTaken) throw failure(409, `There is already a repository “${name}”.`);
}

/** Finds a name that leads to no repository of others, nor ever did. */
function freeSlug(db: Database, { id, tenantId }: Account, name: string): string {
  // “Café Lamp!” becomes “cafe-lamp”: NFKD splits the accent from its letter, the accent is
  // dropped, other runs of characters turn into one dash, and the dash at the end goes. Accents
  // must go before that replacement, or each would leave a dash. A name of which nothing remains
  // becomes “repository”.
  const wanted =
    name
      .normalize("NFKD")
      .toLowerCase()
      .replace(/\p{M}/gu, "")
      .replace(/[^a-z0-9._]+/g, "-")
      .replace(/^[-.]+|[-.]+$|\.git$/g, "")
      .slice(0, 80) || "repository";
  // Tries “lamp”, then “lamp-2”, “lamp-3”, until one is free.
  for (let number = 1; ; number++) {
    const slug = number === 1 ? wanted : `${wanted}-${number}`;
    // Unlike the check of names, this looks at all repositories of the workspace, since the slug
    // is unique among them whoever may read them. A former address is closed to others but open to
    // the account that owned it.
    const isTaken = db.get(
      `SELECT 1 FROM git_repositories WHERE tenant_id = ?1 AND slug = ?2
       UNION ALL SELECT 1 FROM git_former_addresses WHERE tenant_id = ?1 AND slug = ?2 AND owner_id <> ?3`,
      tenantId,
      slug,
      id,
    );
    if (!isTaken) return slug;
  }
}

export const removeRepository = (db: Database, id: string): void =>
  db.transaction(() => {
    // Must come before the deletion, which takes away the row it copies from. REPLACE is needed
    // when the owner had reused a former address and now deletes that repository too.
    db.run(
      `INSERT OR REPLACE INTO git_former_addresses
       SELECT tenant_id, slug, owner_id FROM git_repositories WHERE id = ?`,
      id,
    );
    // Pull requests are declared to go with their repository, and comments and assigned agents
    // with their pull request.
    db.run("DELETE FROM git_repositories WHERE id = ?", id);
  });

/**
 * A field that is left out stays as it is.
 */
export type RepositoryChanges = Partial<NewCoreRepository & { archived: boolean }>;

/**
 * Doesn't ask who may do this; `requireKeeper` is the check for that. The slug isn't among the
 * changes, so clones still find a renamed repository.
 */
export function changeRepository(
  db: Database,
  account: Account,
  id: string,
  changes: RepositoryChanges,
): void {
  const { name, description, default_branch, visibility, archived } = changes;
  if (name !== undefined) requireFreeName(db, account, name, id);
  // Undefined is passed as null, and `coalesce` then keeps the old value. `archived: false`
  // becomes 0, which isn't null, so a repository can be taken out of the archive again.
  db.run(
    `UPDATE git_repositories SET name = coalesce(?, name), description = coalesce(?, description),
       default_branch = coalesce(?, default_branch), visibility = coalesce(?, visibility),
       archived = coalesce(?, archived)
     WHERE id = ?`,
    name ?? null,
    description ?? null,
    default_branch ?? null,
    visibility ?? null,
    archived === undefined ? null : Number(archived),
    id,
  );
}

/** Gives the heir the repositories that everybody may read: the others were never open to anybody else. */
export const inheritRepositories = (db: Database, personId: string, heir: Account) =>
  db.run(
    "UPDATE git_repositories SET owner_id = ? WHERE owner_id = ? AND visibility = 'internal'",
    heir.id,
    personId,
  );
