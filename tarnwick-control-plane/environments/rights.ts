/** Who may change an environment, and whose runs get its credentials. */
import type { CloudEnvironment, EnvironmentSpec } from "../../src/lib/cloudRuns/records.ts";
import { sameValue } from "../../src/lib/sameValue.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import { mayPush, mayRead } from "../github/access.ts";
import type { Services } from "../group.ts";
import { findHosted, hostedNameIn, mayOpen, mayPushTo } from "../hosted-git/repositories.ts";
import { servesOneUser } from "../settings.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { RunSecret } from "../workplace/secrets.ts";
import { isOpenToAll, isSameRepository } from "../workplace/source.ts";
import { requireEnvironment } from "./records.ts";
import { openSecrets } from "./secrets.ts";

/** Whoever made it, and the workspace's owner. */
export const keepsEnvironment = (db: Database, { role, id: accountId }: Account, id: string): boolean =>
  role === "owner" ||
  db.get(
    "SELECT 1 FROM environment_versions WHERE environment_id = ? AND version = 1 AND account_id = ?",
    id,
    accountId,
  ) !== undefined;

/** Whoever changes an environment has commands run in clones of its repositories, with its credentials as variables. */
export function mayChange(
  db: Database,
  account: Account,
  { id, version, spec, secrets }: CloudEnvironment,
  saved = db.get<{ isOpen: number }>(
    "SELECT is_open AS isOpen FROM environment_versions WHERE environment_id = ? AND version = ?",
    id,
    version,
  ),
): boolean {
  if (keepsEnvironment(db, account, id)) return true;
  const hosted = spec.repos.map(({ url }) => findHosted(db, url));
  const isPrivate = hosted.some((repository) =>
    repository ? repository.visibility === "private" : !saved?.isOpen,
  );
  return secrets.length === 0 && !isPrivate;
}

export function requireChangeable(
  { db }: Pick<Services, "db">,
  account: Account,
  id: string,
): CloudEnvironment {
  const environment = requireEnvironment(db, account, id);
  if (mayChange(db, account, environment)) return environment;
  throw refusal();
}

export const refusal = () =>
  failure(
    403,
    "Only the person who made this environment and the workspace's owner can change it. You can copy it, without its credentials.",
  );

/** Whether everybody may read those of its repositories that are hosted elsewhere. */
export async function isSpecOpen(services: Services, { repos }: EnvironmentSpec): Promise<boolean> {
  const outside = repos.filter(({ url }) => !findHosted(services.db, url));
  const answers = await Promise.all(outside.map(({ url }) => isOpenToAll(services, url)));
  return answers.every(Boolean);
}

/**
 * Whether a run gets the environment's credentials: its programs can read them. They are for the repositories that the
 * environment names, and for those who may write to them.
 */
async function mayUseSecrets(
  services: Pick<Services, "db" | "vault" | "settings" | "ownAddress">,
  account: Account,
  { id, spec }: Pick<CloudEnvironment, "id" | "spec">,
  repoUrl: string,
): Promise<boolean> {
  if (!spec.repos.some(({ url }) => isSameRepository(url, repoUrl))) return false;
  if (keepsEnvironment(services.db, account, id)) return true;
  const answers = await Promise.all(spec.repos.map(({ url }) => mayWriteTo(services, account, url)));
  return answers.every(Boolean);
}

/** Undefined for the first environments, of which it isn't known; an account that has ended is null. */
function whoSaved(
  db: Database,
  { id, version }: Pick<CloudEnvironment, "id" | "version">,
): { id: string; account: Account | null } | undefined {
  const savedBy = db.get<{ id: string | null }>(
    "SELECT account_id AS id FROM environment_versions WHERE environment_id = ? AND version = ?",
    id,
    version,
  )?.id;
  return savedBy ? { id: savedBy, account: findAccount(db, savedBy) ?? null } : undefined;
}

/**
 * What everything asks that runs commands in an environment: the credentials for those of one version, which whoever saved that version has chosen, as the hosts that they
 * may reach: so this person must be allowed to use them, too. Null when the account that asks may not.
 */
export async function secretsForCommands(
  services: Pick<Services, "db" | "vault" | "settings" | "ownAddress">,
  account: Account,
  environment: Pick<CloudEnvironment, "id" | "name" | "spec" | "version">,
  repoUrl: string,
): Promise<RunSecret[] | null> {
  await requireTrusted(services, account, environment, repoUrl);
  const secrets = openSecrets(services, environment.id);
  if (secrets.length === 0) return secrets;
  if (!(await mayUseSecrets(services, account, environment, repoUrl))) return null;
  const saved = whoSaved(services.db, environment);
  if (!saved || saved.id === account.id) return secrets;
  if (saved.account && (await mayUseSecrets(services, saved.account, environment, repoUrl))) return secrets;
  throw withheldFrom(saved.account);
}

/**
 * Whoever saves a version answers for its commands, so nobody saves what somebody else has changed meanwhile without
 * having seen it. Those who keep the environment are trusted by everybody.
 */
export function requireSeen(
  db: Database,
  account: Account,
  environment: CloudEnvironment,
  sent: EnvironmentSpec | undefined,
  yours: Pick<CloudEnvironment, "name" | "description" | "spec">,
): void {
  if (!sent || sameValue(sent, yours.spec)) return;
  const saved = whoSaved(db, environment);
  if (!saved || saved.id === account.id) return;
  if (saved.account && keepsEnvironment(db, saved.account, environment.id)) return;
  const { name, description, spec } = environment;
  const detail = `${saved.account?.name ?? "Somebody who has left"} has changed this environment meanwhile. Look at it, then save again.`;
  throw failure(409, { detail, now: { name, description, spec }, yours });
}

export const withheldFrom = (saver: Account | null) =>
  failure(
    403,
    `${saver?.name ?? "Somebody who has left"} has changed this environment last, but may not use its credentials. Save it again.`,
  );

async function mayWriteTo(
  services: Pick<Services, "db" | "vault" | "settings" | "ownAddress">,
  account: Account,
  url: string,
): Promise<boolean> {
  if (hostedNameIn(url)) return mayPushTo(services.db, account, url);
  return (await mayPush(services, account, url)) ?? servesOneUser(services.settings);
}

/**
 * Whoever saved the environment has chosen the commands that run beside the files, and the hosts that these may reach.
 * So a repository that this person may not read isn't worked on in it.
 */
async function requireTrusted(
  services: Pick<Services, "db" | "vault" | "settings" | "ownAddress">,
  account: Account,
  environment: Pick<CloudEnvironment, "id" | "name" | "version" | "spec">,
  repoUrl: string,
): Promise<void> {
  const { db } = services;
  const { name, spec } = environment;
  const { id: savedBy, account: saver } = whoSaved(db, environment) ?? {};
  if (!savedBy || savedBy === account.id || saver?.role === "owner") return;
  const mayKnow = async (url: string) => {
    const hosted = findHosted(db, url);
    if (hosted) return hosted.visibility === "internal" || mayOpen(db, savedBy, hosted.id);
    // What it names of other hosts, only those have changed who keep it.
    if (spec.repos.some((repo) => isSameRepository(repo.url, url))) return true;
    if (saver && (servesOneUser(services.settings) || (await mayRead(services, saver, url)))) return true;
    return isOpenToAll(services, url);
  };
  for (const url of [repoUrl, ...spec.repos.map((repo) => repo.url)]) {
    if (await mayKnow(url)) continue;
    throw failure(
      403,
      `“${name}” was saved by ${saver?.name ?? "somebody who has left"}, who may not read ${url}. Copy the environment, look at its commands, and use your copy.`,
    );
  }
}
