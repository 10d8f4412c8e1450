/** How agents that run on the control plane reach the hosted repositories: without anybody's password. */
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import type { Database } from "../../shared/database.ts";
import { signInGit } from "../../shared/signInGit.ts";
import type { Vault } from "../../shared/vault.ts";
import { hostedNameIn, type Repository, requireAddressed } from "../repositories.ts";

const LIFETIME_MS = 3600_000;
const KIND = "twrun";

export interface RunAccess {
  repository: Repository;
  /** To clone from and to push to, without a secret in it. */
  url: string;
  /** For the environment of git's client, which then signs in by itself. Opens this repository only, for an hour. */
  environment: Record<string, string>;
}

/**
 * Access to the repository that a run works on, with the rights of who started it; null when the address isn't one
 * of a repository here. Ask again before each clone and push: a run may take longer than an access lives.
 */
export function accessForRun(
  { db, vault, ownAddress }: Pick<Services, "db" | "vault" | "ownAddress">,
  account: Account,
  repositoryAddress: string,
): RunAccess | null {
  const name = hostedNameIn(repositoryAddress);
  if (!name) return null;
  const [tenantId, slug] = name;
  const repository = requireAddressed(db, account, tenantId, slug);
  const url = `${ownAddress()}/v1/core/git/${tenantId}/${slug}.git`;
  const claims = [account.id, repository.id, Date.now() + LIFETIME_MS].join(".");
  const secret = [KIND, claims, vault.sign(`${KIND} ${claims}`)].join(".");
  return {
    repository,
    url,
    environment: signInGit(url, `Bearer ${secret}`),
  };
}

export function openRunAccess(
  db: Database,
  vault: Vault,
  secret: string,
): { account: Account; repositoryId: string } | null {
  const [kind, accountId = "", repositoryId = "", until, signature = ""] = secret.split(".");
  const claims = [accountId, repositoryId, until].join(".");
  if (kind !== KIND || !vault.isSigned(`${KIND} ${claims}`, signature) || Number(until) < Date.now())
    return null;
  const account = findAccount(db, accountId);
  return account ? { account, repositoryId } : null;
}
