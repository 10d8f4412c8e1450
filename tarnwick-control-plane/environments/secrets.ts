/*
 * Keeps the credentials of environments, sealed by the vault before they reach the database and
 * opened again only on reading. Saving and removing both look up the environment for the account
 * first, then write, mark the builds outdated and note the activity by name, without the value.
 */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import type { RunSecret } from "../workplace/secrets.ts";
import { outdateBuilds } from "./buildRecords.ts";
import { noteActivity, requireEnvironment } from "./records.ts";

/** Of a short value, even its end would give away too much. */
const hintOf = (value: string) => (value.length >= 20 ? value.slice(-4) : "");

export function saveSecret(
  { db, vault }: Pick<Services, "db" | "vault">,
  account: Account,
  id: string,
  { name, value, buildOnly }: RunSecret,
): void {
  const environment = requireEnvironment(db, account, id);
  db.run(
    `INSERT OR REPLACE INTO environment_secrets (environment_id, name, value, hint, build_only)
     VALUES (?, ?, ?, ?, ?)`,
    id,
    name,
    vault.seal(value),
    hintOf(value),
    Number(buildOnly),
  );
  outdateBuilds(db, id);
  noteActivity(db, account, environment, `saved the credential ${name}`);
}

export function removeSecret({ db }: Pick<Services, "db">, account: Account, id: string, name: string): void {
  const environment = requireEnvironment(db, account, id);
  const removed = db.run("DELETE FROM environment_secrets WHERE environment_id = ? AND name = ?", id, name);
  // Thrown before the builds are outdated, so a mistyped name costs no rebuild and leaves no
  // activity.
  if (!removed) throw failure(404, "This environment has no such credential.");
  outdateBuilds(db, id);
  noteActivity(db, account, environment, `removed the credential ${name}`);
}

/**
 * Takes no account and checks no rights: the caller has to decide beforehand who may have the
 * values, as findProblems does with keepsEnvironment.
 */
export const openSecrets = ({ db, vault }: Pick<Services, "db" | "vault">, id: string): RunSecret[] =>
  db
    .all<{ name: string; value: string; build_only: number }>(
      "SELECT name, value, build_only FROM environment_secrets WHERE environment_id = ? ORDER BY name",
      id,
    )
    .map(({ name, value, build_only }) => ({
      name,
      value: vault.open(value),
      buildOnly: build_only === 1,
    }));
