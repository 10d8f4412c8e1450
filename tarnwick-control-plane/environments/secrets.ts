import type { Account } from "../accounts/accounts.ts";
import { failure } from "../shared/errors.ts";
import type { Services } from "../shared/group.ts";
import { noteActivity, requireEnvironment } from "./records.ts";

/** A credential with its value: for a run's programs only, never for a reply, a log or a step. */
export interface RunSecret {
  name: string;
  value: string;
  /** Taken away before the agent starts. */
  buildOnly: boolean;
}

/** What an environment itself carries for GitHub, under the names that GitHub's own programs read. */
export const githubTokenIn = (secrets: readonly RunSecret[] = []): string | undefined =>
  secrets.find(({ name }) => name === "GITHUB_TOKEN" || name === "GH_TOKEN")?.value;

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
    "INSERT OR REPLACE INTO environment_secrets VALUES (?, ?, ?, ?, ?)",
    id,
    name,
    vault.seal(value),
    hintOf(value),
    Number(buildOnly),
  );
  noteActivity(db, account, environment, `saved the credential ${name}`);
}

export function removeSecret({ db }: Pick<Services, "db">, account: Account, id: string, name: string): void {
  const environment = requireEnvironment(db, account, id);
  const removed = db.run("DELETE FROM environment_secrets WHERE environment_id = ? AND name = ?", id, name);
  if (!removed) throw failure(404, "This environment has no such credential.");
  noteActivity(db, account, environment, `removed the credential ${name}`);
}

export const openSecrets = ({ db, vault }: Pick<Services, "db" | "vault">, id: string): RunSecret[] =>
  db
    .all<{ name: string; value: string; build_only: number }>(
      "SELECT name, value, build_only FROM environment_secrets WHERE environment_id = ? ORDER BY name",
      id,
    )
    .map(({ name, value, build_only }) => ({ name, value: vault.open(value), buildOnly: build_only === 1 }));

/** Shorter ones would also cut words that have nothing to do with them: "1", "test". */
const SHORTEST_HIDDEN = 6;

/** What a program printed, without the secrets that it was given. */
export function hideSecrets(text: string, secrets: readonly Pick<RunSecret, "value">[]): string {
  const values = secrets
    // A value of several lines, such as a key, is printed line by line.
    .flatMap(({ value }) => [value, ...value.split("\n")])
    .map((value) => value.trim())
    .filter((value) => value.length >= SHORTEST_HIDDEN)
    .flatMap((value) => [value, Buffer.from(value).toString("base64"), encodeURIComponent(value)])
    .sort((a, b) => b.length - a.length);
  return values.reduce((shown, value) => shown.replaceAll(value, "••••"), text);
}
