/** What an environment gives to a run. */
import { existsSync } from "node:fs";
import type { CloudEnvironment, EnvironmentSpec } from "../../src/lib/cloudRuns/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { githubAccess } from "../github/access.ts";
import type { Services } from "../group.ts";
import { accessForRun } from "../hosted-git/transfer/runAccess.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { RunEnvironment } from "../workplace/workspace.ts";
import { type Build, findPreparation, folderOfBuild } from "./buildRecords.ts";
import { findDefaultEnvironment, readSpec, requireEnvironment } from "./records.ts";
import { secretsForCommands } from "./rights.ts";

type EnvironmentServices = Pick<Services, "db" | "vault" | "settings" | "ownAddress">;

/** For a new run. `id` null: the workspace's default environment, if it has one. */
export function chooseEnvironment(
  db: Database,
  account: Account,
  id: string | null,
): CloudEnvironment | null {
  const environment = id ? requireEnvironment(db, account, id) : findDefaultEnvironment(db, account);
  if (environment?.archived)
    throw failure(409, `The environment “${environment.name}” is archived. Choose another one.`);
  return environment;
}

interface RunOrigin {
  environmentId?: string | undefined;
  environmentVersion?: number | undefined;
  repoUrl: string;
}

/** The environment as it was when the run began, but with today's credentials. */
export async function environmentForRun(
  services: EnvironmentServices,
  account: Account,
  { environmentId, environmentVersion, repoUrl }: RunOrigin,
): Promise<RunEnvironment | null> {
  if (!environmentId) return null;
  const { db } = services;
  const { id, name, version: newest, spec: newestSpec } = requireEnvironment(db, account, environmentId);
  const version = environmentVersion ?? newest;
  const spec = version === newest ? newestSpec : readSpec(db, id, version);
  const chosen = { id, name, version, spec };
  const secrets = await secretsForCommands(services, account, chosen, repoUrl);
  return {
    id,
    name,
    spec,
    secrets: secrets ?? [],
    // The setup may have written them into its files.
    snapshot: secrets ? snapshotFor(services, account, { id, spec }) : null,
    withheld: !secrets,
  };
}

/** Whether it was cloned with access that is the account's own, at GitHub. */
export async function isClonedPersonally(
  services: Services,
  account: Account,
  { repos }: EnvironmentSpec,
): Promise<boolean> {
  const accesses = await Promise.all(repos.map(({ url }) => githubAccess(services, account, url)));
  return accesses.some((access) => access?.isPersonal);
}

/** Whether the run can start from the build, which holds all repositories. Fails for whoever may not read one of them. */
export function isBuildFor(
  services: Pick<Services, "db" | "vault" | "ownAddress">,
  account: Account,
  build: Pick<Build, "isPersonal" | "accountId">,
  { repos }: EnvironmentSpec,
): boolean {
  if (build.isPersonal && build.accountId !== account.id) return false;
  for (const { url } of repos) accessForRun(services, account, url);
  return true;
}

function snapshotFor(
  services: EnvironmentServices,
  account: Account,
  { id, spec }: Pick<CloudEnvironment, "id" | "spec">,
): string | null {
  const build = findPreparation(services.db, id, spec);
  if (!build || !isBuildFor(services, account, build, spec)) return null;
  const folder = folderOfBuild(services.settings, build.id);
  return existsSync(folder) ? folder : null;
}
