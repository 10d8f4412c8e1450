import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { opensGithub, type RunSecret } from "../workplace/secrets.ts";
import { outdateBuilds } from "./buildRecords.ts";
import { noteActivity, requireEnvironment } from "./records.ts";

/** Of a short value, even its end would give away too much. */
const hintOf = (value: string) => (value.length >= 20 ? value.slice(-4) : "");

/** What opens a repository to a run is a secret whatever anybody says. */
function requireSetting(name: string): void {
  if (opensGithub(name))
    throw failure(422, `${name} opens the repositories at GitHub, so it is always secret.`);
}

export function saveSecret(
  { db, vault }: Pick<Services, "db" | "vault">,
  account: Account,
  id: string,
  { name, value, buildOnly, notSecret = false }: RunSecret,
): void {
  const environment = requireEnvironment(db, account, id);
  if (notSecret) requireSetting(name);
  db.run(
    `INSERT OR REPLACE INTO environment_secrets (environment_id, name, value, hint, build_only, not_secret)
     VALUES (?, ?, ?, ?, ?, ?)`,
    id,
    name,
    vault.seal(value),
    hintOf(value),
    Number(buildOnly),
    Number(notSecret),
  );
  outdateBuilds(db, id);
  noteActivity(db, account, environment, `saved the credential ${name}`);
}

/** The value stays as it is: nobody has to know it for this. */
export function markSecret(
  { db }: Pick<Services, "db">,
  account: Account,
  id: string,
  { name, notSecret }: Pick<RunSecret, "name" | "notSecret">,
): void {
  const environment = requireEnvironment(db, account, id);
  if (notSecret) requireSetting(name);
  const marked = db.run(
    "UPDATE environment_secrets SET not_secret = ? WHERE environment_id = ? AND name = ?",
    Number(notSecret),
    id,
    name,
  );
  if (!marked) throw unknownSecret();
  noteActivity(db, account, environment, `marked ${name} as ${notSecret ? "no secret" : "a secret"}`);
}

const unknownSecret = () => failure(404, "This environment has no such credential.");

export function removeSecret({ db }: Pick<Services, "db">, account: Account, id: string, name: string): void {
  const environment = requireEnvironment(db, account, id);
  const removed = db.run("DELETE FROM environment_secrets WHERE environment_id = ? AND name = ?", id, name);
  if (!removed) throw unknownSecret();
  outdateBuilds(db, id);
  noteActivity(db, account, environment, `removed the credential ${name}`);
}

export const openSecrets = ({ db, vault }: Pick<Services, "db" | "vault">, id: string): RunSecret[] =>
  db
    .all<{ name: string; value: string; build_only: number; not_secret: number }>(
      "SELECT name, value, build_only, not_secret FROM environment_secrets WHERE environment_id = ? ORDER BY name",
      id,
    )
    .map(({ name, value, build_only, not_secret }) => ({
      name,
      value: vault.open(value),
      buildOnly: build_only === 1,
      notSecret: not_secret === 1,
    }));
