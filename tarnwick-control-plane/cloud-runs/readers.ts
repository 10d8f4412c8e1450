/**
 * Who else sees a run. The agent may have read out of all its repositories: of those hosted here the rights are known;
 * of others it is asked whether everybody may read them, else whether the person who looks may.
 */
import type { Account } from "../accounts/accounts.ts";
import { githubRepository, isForWorkspace } from "../github/access.ts";
import { findGithubPerson } from "../github/people.ts";
import { nullIfSignedOut, requestGithub } from "../github/request.ts";
import type { Services } from "../group.ts";
import { findHosted } from "../hosted-git/repositories.ts";
import { isOpenToAll } from "../workplace/source.ts";

type ReaderServices = Pick<Services, "db" | "vault" | "settings">;

/** One name for all ways to write an address. */
const nameOf = (services: ReaderServices, address: string): string => {
  const github = githubRepository(services, address);
  return github ? `${github.owner}/${github.name}`.toLowerCase() : address;
};

/** The repositories that are hosted elsewhere: closed until it is known who may read them. */
export const namesOutside = (services: ReaderServices, addresses: readonly string[]): string[] =>
  addresses.filter((url) => !findHosted(services.db, url)).map((url) => nameOf(services, url));

export async function noteReaders(
  services: ReaderServices,
  account: Account,
  runId: string,
  addresses: readonly string[],
): Promise<void> {
  const { db } = services;
  const isClosed = async (url: string) =>
    !(await isForWorkspace(services, account, url)) && !(await isOpenToAll(services, url));
  const outside = addresses.filter((url) => !findHosted(db, url));
  const answers = await Promise.all(outside.map(isClosed));
  const closed = outside.filter((_, index) => answers[index]).map((url) => nameOf(services, url));
  db.run("UPDATE agent_runs SET closed_repositories = ? WHERE id = ?", JSON.stringify(closed), runId);
}

const KNOWN_MS = 10 * 60_000;
const PAUSE_MS = 30_000;

/** Asks GitHub, for somebody who looks at the workspace's runs, which of their repositories they may read there. */
export async function learnReadable(services: ReaderServices, account: Account): Promise<void> {
  const { db, settings } = services;
  const person = findGithubPerson(services, account);
  if (!person) return;
  const unknown = db.all<{ name: string }>(
    `SELECT DISTINCT value AS name FROM agent_runs, json_each(closed_repositories)
     WHERE tenant_id = ?1 AND account_id <> ?2 AND value NOT IN
       (SELECT repository FROM agent_run_readers WHERE account_id = ?2 AND until > ?3)`,
    account.tenantId,
    account.id,
    Date.now(),
  );
  await Promise.all(
    unknown.map(async ({ name }) => {
      // Older runs hold the whole address.
      const github = githubRepository({ settings }, name);
      const path = `/repos/${github?.owner}/${github?.name}`;
      const ask = () => requestGithub(settings, person.token, path).catch(nullIfSignedOut);
      // Nobody waits for a GitHub that is busy each time that they look.
      const reply = github && (await ask().catch(() => "busy" as const));
      db.run(
        "INSERT OR REPLACE INTO agent_run_readers VALUES (?, ?, ?, ?)",
        account.id,
        name,
        Number(reply !== "busy" && (reply?.ok ?? false)),
        Date.now() + (reply === "busy" ? PAUSE_MS : KNOWN_MS),
      );
    }),
  );
}
