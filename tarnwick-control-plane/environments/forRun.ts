/** What an environment gives to a run. */
import type { EnvironmentSpec } from "../../src/lib/cloudRuns/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { failure } from "../shared/errors.ts";
import type { Services } from "../shared/group.ts";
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
  services: Pick<Services, "db" | "vault" | "settings">,
  account: Account,
  id: string | null,
): RunEnvironment | null {
  const { db } = services;
  const environment = id ? requireEnvironment(db, account, id) : findDefaultEnvironment(db, account);
  if (!environment) return null;
  const { name, version, spec } = environment;
  if (environment.archived) throw failure(409, `The environment “${name}” is archived. Choose another one.`);
  return {
    id: environment.id,
    name,
    version,
    spec,
    secrets: openSecrets(services, environment.id),
    snapshot: null,
  };
}
