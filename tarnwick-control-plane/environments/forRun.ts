/** What an environment gives to a run. */
import { existsSync } from "node:fs";
import type { CloudEnvironment, EnvironmentSpec } from "../../src/lib/cloudRuns/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { accessForRun } from "../hosted-git/transfer/runAccess.ts";
import { failure } from "../shared/errors.ts";
import type { Services } from "../shared/group.ts";
import { type Build, findPreparation, folderOfBuild } from "./buildRecords.ts";
import { findDefaultEnvironment, requireEnvironment } from "./records.ts";
import { openSecrets, type RunSecret } from "./secrets.ts";

export interface RunEnvironment {
  id: string;
  name: string;
  /** To be kept with the run: a later change of the environment doesn't change what the run was given. */
  version: number;
  spec: EnvironmentSpec;
  secrets: RunSecret[];
  /**
   * The folder of a sandbox in which the repositories are cloned and the setup commands have run: copy it and bring
   * the clones up to date, in place of cloning and setting up. Null: not prepared.
   */
  snapshot: string | null;
}

/** `id` null: the workspace's default environment, if it has one. */
export function environmentForRun(
  services: Pick<Services, "db" | "vault" | "settings" | "address">,
  account: Account,
  id: string | null,
): RunEnvironment | null {
  const { db } = services;
  const environment = id ? requireEnvironment(db, account, id) : findDefaultEnvironment(db, account);
  if (!environment) return null;
  const { name, version, spec } = environment;
  if (environment.archived) throw failure(409, `The environment “${name}” is archived. Choose another one.`);
  const secrets = openSecrets(services, environment.id);
  const snapshot = snapshotFor(services, account, environment);
  return { id: environment.id, name, version, spec, secrets, snapshot };
}

/** It holds what is in every repository. Fails for whoever may not read one of them. */
export function isBuildFor(
  services: Pick<Services, "db" | "vault" | "address">,
  account: Account,
  build: Build,
  { repos }: EnvironmentSpec,
): boolean {
  if (build.isPersonal && build.accountId !== account.id) return false;
  for (const { url } of repos) accessForRun(services, account, url);
  return true;
}

function snapshotFor(
  services: Pick<Services, "db" | "vault" | "settings" | "address">,
  account: Account,
  { id, spec }: CloudEnvironment,
): string | null {
  const build = findPreparation(services.db, id, spec);
  if (!build || !isBuildFor(services, account, build, spec)) return null;
  const folder = folderOfBuild(services.settings, build.id);
  return existsSync(folder) ? folder : null;
}
