/** Access to GitHub that a person gave to the control plane, for their own runs and automations. */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import { audit } from "../shared/audit.ts";
import type { Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { nullIfSignedOut, RefusedSignIn, requestGithub } from "./request.ts";

/**
 * One row per account, since the account is the primary key: a person has one GitHub sign-in at a
 * time, and it goes when their account is deleted.
 */
export const githubPeopleMigrations: Migrations = {
  group: "github-people",
  steps: [
    `CREATE TABLE github_people (
       account_id TEXT PRIMARY KEY REFERENCES accounts (id) ON DELETE CASCADE,
       -- A token is sent to the host that issued it, and to no other
       host TEXT NOT NULL,
       login TEXT NOT NULL,
       token TEXT NOT NULL
     );`,
  ],
};

export interface GithubPerson {
  login: string;
  token: string;
}

/**
 * Only a row of the host that is set now counts. After the setting changes, an older token isn't
 * found, so it is never sent to the new host. The row holds the token sealed; it is opened here,
 * so callers get it ready for use.
 */
export function findGithubPerson(
  { db, vault, settings }: Pick<Services, "db" | "vault" | "settings">,
  account: Account,
): GithubPerson | null {
  const row = db.get<GithubPerson>(
    "SELECT login, token FROM github_people WHERE account_id = ? AND host = ?",
    account.id,
    settings.github.host,
  );
  return row ? { login: row.login, token: vault.open(row.token) } : null;
}

/** Answers the login at GitHub. */
export async function linkGithubPerson(
  { db, vault, settings }: Pick<Services, "db" | "vault" | "settings">,
  account: Account,
  token: string,
): Promise<string> {
  const { host } = settings.github;
  // The token is tried before anything is stored. A refused sign-in becomes null and ends in the
  // 422 below, as does a reply without a login; a `PassingFailure` goes through, as it says
  // nothing about the token.
  const reply = await requestGithub(settings, token, "/user").catch(nullIfSignedOut);
  const { login } = reply?.ok ? ((await reply.json()) as { login?: string }) : {};
  if (!login) throw failure(422, `${host} doesn't accept this access. Connect GitHub again.`);
  changeWhole(db, () => {
    // The values follow the order of the table's columns. Linking again replaces the account's
    // row, even one that belongs to another host.
    db.run(
      "INSERT OR REPLACE INTO github_people VALUES (?, ?, ?, ?)",
      account.id,
      host,
      login,
      vault.seal(token),
    );
    audit(db, account, "connected", `the GitHub account ${login} for cloud runs`);
  });
  return login;
}

/** Why GitHub doesn't let them in any more; null when nothing is known to speak against it. */
export async function whyEnded(
  services: Pick<Services, "db" | "vault" | "settings">,
  account: Account,
): Promise<string | null> {
  const person = findGithubPerson(services, account);
  if (!person) return null;
  try {
    await requestGithub(services.settings, person.token, "/user", {}, `the sign-in of ${person.login}`);
    return null;
  } catch (error) {
    // Only a refused sign-in is a reason. If GitHub is busy or can't be reached, the answer is
    // null, so an outage doesn't look like an ended sign-in.
    return error instanceof RefusedSignIn ? error.message : null;
  }
}

export function unlinkGithubPerson({ db }: Pick<Services, "db">, account: Account): void {
  // Unlike the lookup, this ignores the host, so a row left from an earlier setting goes too.
  const removed = db.run("DELETE FROM github_people WHERE account_id = ?", account.id);
  if (removed) audit(db, account, "disconnected", "their GitHub account from cloud runs");
}
