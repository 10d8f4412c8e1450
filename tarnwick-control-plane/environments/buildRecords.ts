/** Preparations of environments: the rows, and which of them runs start from. */
import { tmpdir, userInfo } from "node:os";
import path from "node:path";
import type { CloudEnvironment, EnvironmentSpec } from "../../src/lib/cloudRuns/records.ts";
import type { Settings } from "../settings.ts";
import type { Database } from "../shared/database.ts";

export interface Build {
  id: string;
  environmentId: string;
  kind: "image" | "snapshot";
  state: "queued" | "building" | "succeeded" | "failed";
  version: number;
  accountId: string;
  /** Of the first repository. */
  commit: string | null;
  error: string | null;
  createdAt: string;
  finishedAt: string | null;
  isPersonal: number;
  isOutdated: number;
}

const BUILD = `SELECT id, environment_id AS environmentId, kind, state, version, account_id AS accountId,
  commit_sha AS "commit", error, created_at AS createdAt, finished_at AS finishedAt, is_personal AS isPersonal,
  is_outdated AS isOutdated
  FROM environment_builds`;

/** Newest first. */
export const listBuilds = (db: Database, environmentId: string, limit = 50): Build[] =>
  db.all<Build>(
    `${BUILD} WHERE environment_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    environmentId,
    limit,
  );

/** What the environment's first repository was at when it was cloned last. */
export const newestBuiltCommit = (db: Database, environmentId: string): string | undefined =>
  db.get<Build>(
    `${BUILD} WHERE environment_id = ? AND commit_sha IS NOT NULL ORDER BY created_at DESC, rowid DESC`,
    environmentId,
  )?.commit ?? undefined;

export const findBuild = (db: Database, id: string): Build | undefined =>
  db.get<Build>(`${BUILD} WHERE id = ?`, id);

export const isUnderWay = ({ state }: Build): boolean => state === "queued" || state === "building";

/** Holds the sandbox's own folders as the setup commands have left them. */
export const folderOfBuild = ({ dataFolder }: Pick<Settings, "dataFolder">, id: string): string =>
  path.join(dataFolder ?? path.join(tmpdir(), `tarnwick-${userInfo().uid}`), "environments", id);

/** What decides how a prepared folder looks. */
const setupOf = ({ repos, setup_commands, env }: EnvironmentSpec) =>
  JSON.stringify([repos, setup_commands, env]);

/** For changed credentials: no run starts from files into which a setup may have written the former ones. */
export const outdateBuilds = (db: Database, environmentId: string) =>
  db.run("UPDATE environment_builds SET is_outdated = 1 WHERE environment_id = ?", environmentId);

/** The newest one that succeeded, unless the environment is set up in another way by now. */
export function findPreparation(db: Database, environmentId: string, spec: EnvironmentSpec): Build | null {
  const built = db.get<Build>(
    `${BUILD} WHERE environment_id = ? AND state = 'succeeded' ORDER BY created_at DESC, rowid DESC`,
    environmentId,
  );
  const version =
    built &&
    db.get<{ spec: string }>(
      "SELECT spec FROM environment_versions WHERE environment_id = ? AND version = ?",
      environmentId,
      built.version,
    );
  return built && !built.isOutdated && version && setupOf(JSON.parse(version.spec)) === setupOf(spec)
    ? built
    : null;
}

export function readiness(
  db: Database,
  environmentId: string,
  spec: EnvironmentSpec,
): Pick<CloudEnvironment, "build_state" | "built_version" | "snapshot_at"> {
  const [last] = listBuilds(db, environmentId, 1);
  if (!last) return {};
  const prepared = findPreparation(db, environmentId, spec);
  const ended = prepared ? "succeeded" : last.state === "failed" ? "failed" : null;
  const state = isUnderWay(last) ? "building" : ended;
  return {
    ...(state && { build_state: state }),
    ...(prepared && { built_version: prepared.version }),
    ...(prepared?.kind === "snapshot" && prepared.finishedAt && { snapshot_at: prepared.finishedAt }),
  };
}
