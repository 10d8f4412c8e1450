/** Installations of the GitHub App that give a workspace's runs access to repositories. */
import type { GitHubAppInstallation } from "../../src/lib/cloudRuns/environments.ts";
import { githubAppPage } from "../../src/lib/githubAddresses.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import { audit } from "../shared/audit.ts";
import type { Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { requireOwnWay, wayBack } from "../shared/wayBack.ts";
import { forgetToken, installationToken, refusedApp, requestAsApp } from "./app.ts";
import { findGithubPerson, type GithubPerson } from "./people.ts";
import { nullIfSignedOut, requestGithub } from "./request.ts";

export const installationMigrations: Migrations = {
  group: "github-installations",
  steps: [
    `CREATE TABLE github_installations (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       installation_id INTEGER NOT NULL,
       -- The user or organization at GitHub
       account_login TEXT NOT NULL COLLATE NOCASE,
       PRIMARY KEY (tenant_id, installation_id)
     );`,
  ],
};

interface Repository {
  owner: string;
  name: string;
}

/** What is known of names that open nothing, so that it isn't asked each time. */
const unknown = new Map<string, number>();
const UNKNOWN_MS = 5 * 60_000;

/** Opens a repository to the runs of the whole workspace; null where none of its installations reaches there. */
export async function workspaceToken(
  services: Pick<Services, "db" | "settings">,
  account: Account,
  repository: Repository,
): Promise<string | null> {
  const { db, settings } = services;
  if (!settings.github.app) return null;
  const linked = db.all<{ id: number; isOwners: number }>(
    "SELECT installation_id AS id, account_login = ?2 AS isOwners FROM github_installations WHERE tenant_id = ?1",
    account.tenantId,
    repository.owner,
  );
  const known = linked.find(({ isOwners }) => isOwners);
  const token = known && (await installationToken(settings, known.id, repository.name));
  if (token || linked.length === 0) return token ?? null;
  const key = [settings.github.host, account.tenantId, repository.owner, repository.name].join(" ");
  if ((unknown.get(key) ?? 0) > Date.now()) return null;
  const found = await findRenamed(services, account, repository);
  if (!found) unknown.set(key, Date.now() + UNKNOWN_MS);
  return found;
}

/** GitHub still finds it by its old names, and by the new name of its owner. */
async function findRenamed(
  services: Pick<Services, "db" | "settings">,
  account: Account,
  { owner, name }: Repository,
): Promise<string | null> {
  const { settings } = services;
  const place = `/repos/${owner}/${name}`;
  const installed = await requestAsApp(settings, `${place}/installation`);
  const { id } = installed.ok ? ((await installed.json()) as AppInstallation) : { id: 0 };
  if (!hasInstallation(services, account, id)) return null;
  const ask = async () => {
    const whole = await installationToken(settings, id);
    const reply = whole && (await requestGithub(settings, whole, place).catch(nullIfSignedOut));
    // Suspended or installed anew since it was given out.
    if (whole && !reply) forgetToken(whole);
    return reply || null;
  };
  const reply = (await ask()) ?? (await ask());
  const { name: present } = reply?.ok ? ((await reply.json()) as { name?: string }) : {};
  return present ? installationToken(settings, id, present) : null;
}

/** Why the workspace's installation doesn't open it; null when nothing is known to speak against it. */
export async function whySuspended(
  { db, settings }: Pick<Services, "db" | "settings">,
  account: Account,
  { owner }: Repository,
): Promise<string | null> {
  const linked = db.get<{ id: number }>(
    "SELECT installation_id AS id FROM github_installations WHERE tenant_id = ? AND account_login = ?",
    account.tenantId,
    owner,
  );
  const isSuspended = linked && (await readInstallation(settings, linked.id))?.suspended_at;
  if (!isSuspended) return null;
  return `The app that opens ${owner}'s repositories is suspended at GitHub. Whoever administers ${owner} there can let it in again: Settings, GitHub Apps.`;
}

/** By its number: organizations change their names. */
export const hasInstallation = ({ db }: Pick<Services, "db">, account: Account, id: number): boolean =>
  db.get(
    "SELECT 1 FROM github_installations WHERE tenant_id = ? AND installation_id = ?",
    account.tenantId,
    id,
  ) !== undefined;

/** GitHub's own record, of what counts here. */
interface AppInstallation {
  id: number;
  account: { id: number; login: string; type: string };
  suspended_at: string | null;
  repository_selection: string;
}

const PURPOSE = "github-installation";

/** GitHub sends the browser on to the app's setup address, with the state that is given here. */
export function installAddress(services: Services, account: Account): string {
  const { host, app } = services.settings.github;
  if (!app) return "";
  const state = encodeURIComponent(wayBack(services, account, PURPOSE));
  return `${githubAppPage(host, app.slug)}?state=${state}`;
}

/** For who comes back from GitHub. */
export function linkNewInstallation(
  services: Services,
  account: Account,
  id: number,
  state: string,
): Promise<void> {
  requireOwnWay(services, account, PURPOSE, state);
  return linkInstallation(services, account, id);
}

async function readInstallation(settings: Services["settings"], id: number): Promise<AppInstallation | null> {
  const reply = await requestAsApp(settings, `/app/installations/${id}`);
  if (reply.status === 404) return null;
  if (!reply.ok) throw refusedApp(settings, reply.status);
  return (await reply.json()) as AppInstallation;
}

export async function listInstallations(
  services: Services,
  account: Account,
): Promise<GitHubAppInstallation[]> {
  const { db, settings } = services;
  const linked = db.all<{ id: number }>(
    "SELECT installation_id AS id FROM github_installations WHERE tenant_id = ? ORDER BY account_login",
    account.tenantId,
  );
  const found = await Promise.all(
    linked.map(async ({ id }) => {
      const installation = await readInstallation(settings, id);
      if (!installation) {
        db.run("DELETE FROM github_installations WHERE installation_id = ?", id);
        return [];
      }
      const { login } = installation.account;
      db.run("UPDATE github_installations SET account_login = ? WHERE installation_id = ?", login, id);
      const suspended = installation.suspended_at !== null;
      const { repository_selection } = installation;
      const isWhole = suspended || repository_selection === "all";
      const repositories = isWhole ? [] : await listSelected(settings, id);
      return [{ installation_id: id, account_login: login, suspended, repository_selection, repositories }];
    }),
  );
  return found.flat();
}

const PAGE_SIZE = 100;

async function listSelected(settings: Services["settings"], id: number): Promise<string[]> {
  const token = await installationToken(settings, id);
  const names: string[] = [];
  for (let page = 1; token; page++) {
    const reply = await requestGithub(
      settings,
      token,
      `/installation/repositories?per_page=${PAGE_SIZE}&page=${page}`,
    );
    const { repositories = [] } = reply.ok
      ? ((await reply.json()) as { repositories?: { full_name: string }[] })
      : {};
    names.push(...repositories.map(({ full_name }) => full_name));
    if (repositories.length < PAGE_SIZE) break;
  }
  return names;
}

/** A number is all that the user gives, and anybody can guess one: GitHub has to say that it is theirs. */
export async function linkInstallation(services: Services, account: Account, id: number): Promise<void> {
  const { db, settings } = services;
  const person = findGithubPerson(services, account);
  if (!person) {
    throw failure(
      409,
      "Connect your GitHub account first: it shows that you may administer this installation.",
    );
  }
  const installation = await readInstallation(settings, id);
  if (!installation || !(await mayAdminister(services, person, installation))) {
    throw failure(
      403,
      `${person.login} doesn't administer an installation with this number. Ask an owner of the organization to connect it.`,
    );
  }
  const { login } = installation.account;
  changeWhole(db, () => {
    db.run("INSERT OR REPLACE INTO github_installations VALUES (?, ?, ?)", account.tenantId, id, login);
    audit(db, account, "connected", `the repositories of ${login} on GitHub for cloud runs`);
  });
}

async function mayAdminister(
  { settings }: Services,
  person: GithubPerson,
  { id, account }: AppInstallation,
): Promise<boolean> {
  const user = (await (await requestGithub(settings, person.token, "/user")).json()) as {
    id?: number;
    login?: string;
  };
  if (account.type !== "Organization") return user.id === account.id;
  if (!user.login) return false;
  // Not every person's access may ask for memberships, nor every app.
  const place = `/user/memberships/orgs/${account.login}`;
  const own = await requestGithub(settings, person.token, place).catch(nullIfSignedOut);
  if (own?.ok) return isAdmin(own);
  const token = await installationToken(settings, id);
  if (!token) return false;
  const path = `/orgs/${account.login}/memberships/${user.login}`;
  const asked = await requestGithub(settings, token, path);
  return asked.ok && isAdmin(asked);
}

async function isAdmin(reply: Response): Promise<boolean> {
  const { role, state } = (await reply.json()) as { role?: string; state?: string };
  return role === "admin" && state === "active";
}

export function unlinkInstallation({ db }: Services, account: Account, id: number): void {
  const known = db.get<{ login: string }>(
    "SELECT account_login AS login FROM github_installations WHERE tenant_id = ? AND installation_id = ?",
    account.tenantId,
    id,
  );
  if (!known) throw failure(404, "This installation isn't connected.");
  db.run(
    "DELETE FROM github_installations WHERE tenant_id = ? AND installation_id = ?",
    account.tenantId,
    id,
  );
  audit(db, account, "disconnected", `the repositories of ${known.login} on GitHub from cloud runs`);
}
