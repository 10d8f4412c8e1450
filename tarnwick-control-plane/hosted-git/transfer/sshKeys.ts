import { createHash } from "node:crypto";
import type { ParsedKey } from "ssh2";
import type { CoreSshKey } from "../../../src/lib/hostedGit/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import { changeWhole } from "../../shared/answerOnce.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";

export const sshKeyMigrations: Migrations = {
  group: "git-ssh-keys",
  steps: [
    `CREATE TABLE git_ssh_keys (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       key_type TEXT NOT NULL,
       -- A key says who comes: nobody else can have the same one
       fingerprint TEXT NOT NULL UNIQUE,
       public_key TEXT NOT NULL,
       created_at TEXT NOT NULL,
       last_used_at TEXT
     );`,
  ],
};

const KEY = "SELECT id, name, key_type, fingerprint, created_at, last_used_at FROM git_ssh_keys";

export const listSshKeys = (db: Database, account: Account): CoreSshKey[] =>
  db.all<CoreSshKey>(`${KEY} WHERE account_id = ? ORDER BY created_at, rowid`, account.id);

/** The fingerprint that `ssh-keygen -l` prints. */
const fingerprintOf = (key: Buffer) =>
  `SHA256:${createHash("sha256").update(key).digest("base64").replace(/=+$/, "")}`;

/** Of security keys, and one that is broken. */
const OTHER_TYPES = /^(sk-\S+|ssh-dss) /;

async function readPublicKey(text: string): Promise<ParsedKey> {
  if (/PRIVATE KEY/.test(text)) {
    throw failure(
      422,
      "This is the private half of a key. Keep it to yourself, and add the file that ends with .pub.",
    );
  }
  const [, otherType] = OTHER_TYPES.exec(text) ?? [];
  if (otherType) {
    throw failure(422, `Keys of the type ${otherType} aren't taken. Use an ed25519, ECDSA or RSA key.`);
  }
  const { default: ssh2 } = await import("ssh2");
  const key = text.includes("\n") ? null : ssh2.utils.parseKey(text);
  if (!key || key instanceof Error) {
    throw failure(
      422,
      "This isn't a public SSH key. It is one line, such as “ssh-ed25519 AAAA… you@laptop”.",
    );
  }
  return key;
}

export async function addSshKey(
  db: Database,
  account: Account,
  name: string,
  publicKey: string,
): Promise<CoreSshKey> {
  const key = await readPublicKey(publicKey);
  const blob = key.getPublicSSH();
  const fingerprint = fingerprintOf(blob);
  const added = changeWhole(db, () =>
    db.run(
      "INSERT INTO git_ssh_keys VALUES (?, ?, ?, ?, ?, ?, ?, NULL) ON CONFLICT DO NOTHING",
      newId("key"),
      account.id,
      name,
      key.type,
      fingerprint,
      blob.toString("base64"),
      new Date().toISOString(),
    ),
  );
  if (added === 0) throw failure(409, "This key is already registered.");
  return db.get<CoreSshKey>(`${KEY} WHERE fingerprint = ?`, fingerprint) as CoreSshKey;
}

export function removeSshKey(db: Database, account: Account, id: string): void {
  if (db.run("DELETE FROM git_ssh_keys WHERE id = ? AND account_id = ?", id, account.id) === 0) {
    throw failure(404, "There is no such key.");
  }
}

export const removeSshKeysOf = (db: Database, accountId: string) =>
  db.run("DELETE FROM git_ssh_keys WHERE account_id = ?", accountId);

/** Whose key it is. */
export const findKeyOwner = (db: Database, key: Buffer) =>
  db.get<{ id: string; accountId: string }>(
    "SELECT id, account_id AS accountId FROM git_ssh_keys WHERE fingerprint = ? AND public_key = ?",
    fingerprintOf(key),
    key.toString("base64"),
  );

export const noteKeyUse = (db: Database, key: Buffer) =>
  db.run(
    "UPDATE git_ssh_keys SET last_used_at = ? WHERE fingerprint = ?",
    new Date().toISOString(),
    fingerprintOf(key),
  );
