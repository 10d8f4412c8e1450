/** How runs and automations reach GitHub: by what the workspace connected, else by what the person connected. */

import { escapeRegExp } from "../../src/lib/escapeRegExp.ts";
import { githubOrigin } from "../../src/lib/githubAddresses.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { forgetToken } from "./app.ts";
import { whySuspended, workspaceToken } from "./installations.ts";
import { findGithubPerson } from "./people.ts";
import { nullIfSignedOut, RefusedSignIn, requestGithub } from "./request.ts";

type GithubServices = Pick<Services, "db" | "vault" | "settings">;

export interface GithubRepository {
  owner: string;
  name: string;
}

/**
 * From any way to write its address: "owner/name", "github.com/owner/name", for the browser, for git, and for git behind
 * a firewall, where "ssh.github.com" listens as a web server does.
 */
export function githubRepository(
  { settings }: Pick<Services, "settings">,
  address: string,
): GithubRepository | null {
  const host = escapeRegExp(settings.github.host);
  const pattern = new RegExp(
    `^(?:(?:\\w+://)?(?:[^@/\\s]+@)?(?:ssh\\.)?${host}(?::443)?[:/])?([\\w-]+)/([\\w.-]+?)(?:\\.git)?/?$`,
    "i",
  );
  const [, owner, name] = pattern.exec(address.trim()) ?? [];
  return owner && name && !/^\.+$/.test(name) ? { owner, name } : null;
}

export interface GithubAccess extends GithubRepository {
  /** To clone from and to push to, without a secret in it. */
  url: string;
  /** For the environment of git's client, which then signs in by itself, at GitHub only. */
  environment: Record<string, string>;
  /** False: nothing but reading a public repository is possible. */
  canPush: boolean;
  /** By what one person connected: what it opens is for them alone. */
  isPersonal: boolean;
}

/** git asks for it by the address that it has come to. A header would go along to wherever a server sends it on. */
const signInAt = (origin: string, token: string): Record<string, string> => ({
  GIT_CONFIG_COUNT: "1",
  GIT_CONFIG_KEY_0: `credential.${origin}.helper`,
  GIT_CONFIG_VALUE_0: `!f() { echo username=x-access-token; echo "password=$TARNWICK_GITHUB_TOKEN"; }; f`,
  TARNWICK_GITHUB_TOKEN: token,
});

/**
 * Access to the repository that a run works on; null when the address isn't one on GitHub. Ask again before each
 * clone and push: a run may take longer than an access lives. `ownToken` is what the run's environment carries.
 */
export async function githubAccess(
  services: GithubServices,
  account: Account,
  repositoryAddress: string,
  ownToken?: string,
): Promise<GithubAccess | null> {
  const repository = githubRepository(services, repositoryAddress);
  if (!repository) return null;
  const origin = githubOrigin(services.settings.github.host);
  const found = await accessTo(services, account, repository);
  const token = found?.token ?? ownToken;
  return {
    ...repository,
    url: `${origin}/${repository.owner}/${repository.name}.git`,
    environment: token ? signInAt(origin, token) : {},
    canPush: Boolean(token),
    isPersonal: found?.isPersonal ?? false,
  };
}

/** A request to GitHub's API; `path` begins with a slash. Under "/repos/<owner>/<name>" with the access to that one. */
export async function githubFetch(
  services: GithubServices,
  account: Account,
  path: string,
  init?: RequestInit,
  ownToken?: string,
): Promise<Response> {
  const [, owner, name] = /^\/repos\/([^/]+)\/([^/?]+)/.exec(path) ?? [];
  const own = ownToken && { token: ownToken, signIn: "the token that the environment carries" };
  const repository = owner && name ? { owner, name } : null;
  const findAccess = async () => (await accessTo(services, account, repository)) ?? own;
  const ask = async (access: Awaited<ReturnType<typeof findAccess>>) => {
    if (!access) {
      const reason = repository && (await whySuspended(services, account, repository));
      throw failure(409, reason ?? "Connect GitHub for cloud runs first: Settings, Cloud Agents.");
    }
    return requestGithub(services.settings, access.token, path, init, access.signIn);
  };
  const access = await findAccess();
  return ask(access).catch(async (error: unknown) => {
    // The app may have been taken away since, or installed anew.
    if (!(error instanceof RefusedSignIn && access && forgetToken(access.token))) throw error;
    return ask(await findAccess());
  });
}

/**
 * The right to write decides whose words move an agent, and whose runs get what is kept for a repository. Null: the
 * account may not write itself, so GitHub doesn't tell.
 */
async function readRight(
  services: GithubServices,
  account: Account,
  repository: string,
  login: string,
  ownToken?: string,
): Promise<boolean | null> {
  const path = `/repos/${repository}/collaborators/${encodeURIComponent(login)}/permission`;
  const reply = await githubFetch(services, account, path, {}, ownToken);
  if (reply.status === 403) return null;
  const { permission = "" } = reply.ok ? ((await reply.json()) as { permission?: string }) : {};
  return ["admin", "write"].includes(permission);
}

/** Fails where GitHub doesn't tell: nobody would hear why nothing happens. */
export async function mayWrite(...asked: Parameters<typeof readRight>): Promise<boolean> {
  const right = await readRight(...asked);
  if (right !== null) return right;
  const [, , repository] = asked;
  throw failure(
    409,
    `GitHub names those who may write to ${repository} only to one of them. Get that right there, or connect an account that has it: Settings, Cloud Agents.`,
  );
}

/** Whether everybody in the workspace has runs read it, by what the workspace has connected. */
export async function isForWorkspace(
  services: GithubServices,
  account: Account,
  address: string,
): Promise<boolean> {
  const repository = githubRepository(services, address);
  const found = repository && (await accessTo(services, account, repository));
  return found ? !found.isPersonal : false;
}

/** Whether what the account has connected at GitHub opens it for reading. */
export async function mayRead(services: GithubServices, account: Account, address: string): Promise<boolean> {
  const repository = githubRepository(services, address);
  const found = repository && (await accessTo(services, account, repository));
  if (!found) return false;
  if (!found.isPersonal) return true;
  const path = `/repos/${repository.owner}/${repository.name}`;
  const reply = await requestGithub(services.settings, found.token, path).catch(nullIfSignedOut);
  return reply?.ok ?? false;
}

/** Why nothing can be pushed there, in words; null when nothing is known to speak against it. */
export async function whyNoPush(
  services: GithubServices,
  account: Account,
  { owner, name }: GithubRepository,
  ownToken?: string,
): Promise<string | null> {
  const found = await accessTo(services, account, { owner, name });
  const token = found?.token ?? ownToken;
  if (!token) return whySuspended(services, account, { owner, name });
  const reply = await githubFetch(services, account, `/repos/${owner}/${name}`, {}, ownToken).catch(
    (error: unknown) => {
      if (error instanceof RefusedSignIn) return error.message;
      throw error;
    },
  );
  if (typeof reply === "string") return reply;
  if (!reply.ok) return null;
  const { archived, permissions } = (await reply.json()) as {
    archived?: boolean;
    permissions?: { push?: boolean };
  };
  if (archived) return `${owner}/${name} is archived at GitHub, so nothing can be pushed to it.`;
  // Of an installation it tells nothing.
  const isReadOnly = (!found || found.isPersonal) && permissions?.push === false;
  return isReadOnly ? `The account that is connected at GitHub may only read ${owner}/${name}.` : null;
}

/** Null: what the account has connected at GitHub doesn't tell. */
export async function mayPush(
  services: GithubServices,
  account: Account,
  address: string,
): Promise<boolean | null> {
  const repository = githubRepository(services, address);
  const found = repository && (await accessTo(services, account, repository));
  if (!found) return null;
  // Everybody in the workspace has runs push by it.
  if (!found.isPersonal) return true;
  const { login } = findGithubPerson(services, account) as { login: string };
  return (await readRight(services, account, `${repository.owner}/${repository.name}`, login)) ?? false;
}

interface Access {
  token: string;
  isPersonal: boolean;
  /** What GitHub would refuse. */
  signIn: string;
}

async function accessTo(
  services: GithubServices,
  account: Account,
  repository: GithubRepository | null,
): Promise<Access | null> {
  const token = repository && (await workspaceToken(services, account, repository));
  if (token) return { token, isPersonal: false, signIn: "the workspace's GitHub App" };
  const person = findGithubPerson(services, account);
  return person && { token: person.token, isPersonal: true, signIn: `the sign-in of ${person.login}` };
}
