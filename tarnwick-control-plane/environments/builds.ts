/** Prepares environments ahead of their runs: cloned, with the setup commands done, in a folder that runs copy. */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import type { CloudEnvironment } from "../../src/lib/cloudRuns/records.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { removeFolder } from "../sandbox/removeFolder.ts";
import { canClose } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { newestCommit, openSource } from "../workplace/source.ts";
import { fetchRepositories, inWorkplace, placeOf, runSetup, type Tell } from "../workplace/workspace.ts";
import {
  type Build,
  findBuild,
  folderOfBuild,
  isUnderWay,
  listBuilds,
  newestBuiltCommit,
  outdateBuilds,
} from "./buildRecords.ts";
import { isClonedPersonally } from "./forRun.ts";
import { noteActivity, readSpec, requireEnvironment } from "./records.ts";
import { secretsForCommands, withheldFrom } from "./rights.ts";
import { openSecrets } from "./secrets.ts";

const KIND = "environment-build";
/** Each installs a project's dependencies. */
const AT_ONCE = 2;
/** A run may be copying the one before the newest. */
const KEPT_FOLDERS = 2;
/**
 * Counted in characters, as SQLite's substr does with text.
 */
const LONGEST_LOG = 1024 * 1024;

/** `asked`: null for what the control plane does by itself, with the account's access. */
export function startBuild(
  { db, jobs }: Services,
  account: Account,
  environment: CloudEnvironment,
  kind: Build["kind"],
  asked: Account | null,
): string {
  // Where every run's folder has a name of its own inside as well, what was installed in another doesn't work.
  if (!canClose())
    throw failure(
      409,
      "Only a computer with bubblewrap can prepare environments. Here, each run sets itself up.",
    );
  if (environment.archived) throw failure(409, "This environment is archived.");
  const [last] = listBuilds(db, environment.id, 1);
  // While a build is under way, asking again gives its id instead of a second one, whichever kind
  // was asked for.
  if (last && isUnderWay(last)) return last.id;
  // If the job can't be started, the row has to go as well. Left behind as queued, it would count
  // as under way and keep later builds of this environment from starting.
  return db.transaction(() => {
    const id = newId("build");
    db.run(
      `INSERT INTO environment_builds (id, environment_id, kind, state, version, account_id, created_at)
       VALUES (?, ?, ?, 'queued', ?, ?, ?)`,
      id,
      environment.id,
      kind,
      environment.version,
      account.id,
      new Date().toISOString(),
    );
    jobs.start(KIND, { accountId: account.id, tenantId: account.tenantId, input: id });
    const what = kind === "snapshot" ? "the warm workspace" : "the environment";
    noteActivity(db, asked, environment, `started to prepare ${what}`);
    return id;
  });
}

export function defineBuilds(services: Services): void {
  const { db, jobs } = services;
  // Both ways out of a build come through here: the job calls it after a success, and onFailure
  // with the reason.
  const end = (id: string, state: Build["state"], error: string | null) => {
    const build = findBuild(db, id);
    if (!build) return;
    db.run(
      "UPDATE environment_builds SET state = ?, error = ?, finished_at = ? WHERE id = ?",
      state,
      error,
      new Date().toISOString(),
      id,
    );
    const name =
      db.get<{ name: string }>("SELECT name FROM environments WHERE id = ?", build.environmentId)?.name ?? "";
    noteActivity(
      db,
      null,
      { id: build.environmentId, name },
      state === "failed" ? "preparation failed" : "prepared",
    );
  };
  jobs.define<string>(
    KIND,
    async ({ input: id, accountId, signal, save }) => {
      const account = findAccount(db, accountId);
      const build = findBuild(db, id);
      if (!account || !build) return;
      // The insert sets no log, and in SQL, NULL joined with text stays NULL. The empty string
      // makes appending work, and clears what an earlier attempt has written.
      db.run("UPDATE environment_builds SET state = 'building', log = '' WHERE id = ?", id);
      try {
        await prepare(services, account, build, signal);
      } catch (error) {
        // No run may start from a half-prepared folder. The error is thrown on, so that the job
        // fails and onFailure notes the reason.
        await removeFolder(folderOfBuild(services.settings, id));
        throw error;
      }
      // In one transaction, so that the job can't be saved as done while its build still counts as
      // under way.
      db.transaction(() => {
        save(null);
        end(id, "succeeded", null);
      });
      // Comes after the build is marked as succeeded: before that it wouldn't be among the folders
      // to keep, and one more old folder would stay.
      await removeOldFolders(services, build.environmentId);
    },
    {
      atOnce: AT_ONCE,
      endsWithAccess: true,
      onFailure: (id, reason) => end(id as string, "failed", reason),
    },
  );
}

/**
 * Fills the build's folder: checks rights, clones, notes the commit, runs the setup. Whatever goes
 * wrong is thrown, and the caller removes the folder.
 */
async function prepare(
  services: Services,
  account: Account,
  build: Build,
  signal: AbortSignal,
): Promise<void> {
  const { db, settings } = services;
  const { name } = requireEnvironment(db, account, build.environmentId);
  // The version that was current when the build was asked for, even if the environment has been
  // saved again since.
  const spec = readSpec(db, build.environmentId, build.version);
  const chosen = { id: build.environmentId, name, version: build.version, spec };
  const [{ url = "" } = {}] = spec.repos;
  const secrets = await secretsForCommands(services, account, chosen, url);
  // Thrown before anything is cloned, so commands of somebody who may not use the credentials
  // don't run at all.
  if (!secrets) throw withheldFrom(account);
  const environment = { ...chosen, secrets, snapshot: null };
  const folder = folderOfBuild(settings, build.id);
  // An interrupted attempt may have left files under the same id. The new folder can be entered
  // only by the user of this process.
  await removeFolder(folder);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const workplace = { folder, repos: spec.repos, environment };

  // Noted before the first line is logged, because the right to read the log depends on it.
  const isPersonal = await isClonedPersonally(services, account, spec);
  db.run("UPDATE environment_builds SET is_personal = ? WHERE id = ?", Number(isPersonal), build.id);

  const tell = logTo(services, build.id);
  await fetchRepositories(services, account, workplace, tell, signal);
  await inWorkplace(services, account, workplace, signal, async (sandbox) => {
    const [first] = spec.repos;
    if (first) {
      const cwd = placeOf(sandbox, first);
      // Read before the setup for two reasons. A setup may commit something itself, and HEAD would
      // then be a commit the branch never had. And a build whose setup fails must still have its
      // commit, or refreshBuilds would try the same push again. A repository without commits gives
      // null.
      const { code, stdout } = await sandbox.run("git", ["rev-parse", "--verify", "HEAD"], { cwd, signal });
      const commit = code === 0 ? stdout.trim() : null;
      db.run("UPDATE environment_builds SET commit_sha = ? WHERE id = ?", commit, build.id);
    }
    const [failed] = await runSetup(sandbox, workplace, tell, signal);
    if (failed) throw failure(422, failed);
  });
  for (const part of ["repositories", "tmp"]) await removeFolder(path.join(folder, part));
}

/**
 * Steps without an entry here leave no line in the log.
 */
const LINES: Record<string, (payload: Record<string, unknown>) => string> = {
  cloned: ({ repo }) => `Cloned ${repo}`,
  clone_failed: ({ repo, error }) => `${repo} can't be cloned: ${error}`,
  no_git_credential: () => "Without access to private repositories",
  setup_start: ({ command }) => `$ ${command}`,
  // Output "x" with code 2 becomes "x", then "(ended with 2)" on a line of its own; with 0 the
  // output stands alone.
  setup_result: ({ output, rc }) => `${output}${rc === 0 ? "" : `\n(ended with ${rc})`}`,
};

const logTo =
  ({ db }: Services, id: string): Tell =>
  (step, payload = {}) => {
    // The negative start makes substr keep the last 1048576 characters, so a log that grows too
    // long loses its beginning and keeps the part that tells why it failed.
    const line = LINES[step]?.(payload as Record<string, unknown>);
    if (line)
      db.run(
        "UPDATE environment_builds SET log = substr(log || ? || char(10), ?) WHERE id = ?",
        line,
        -LONGEST_LOG,
        id,
      );
  };

async function removeOldFolders({ db, settings }: Services, environmentId: string): Promise<void> {
  // Builds under way are left out, since their folders are just being filled.
  const ended = listBuilds(db, environmentId).filter((build) => !isUnderWay(build));
  // The list is newest first: of three that succeeded, the two latest stay and the third loses its
  // folder. The rows remain.
  const kept = ended.filter(({ state }) => state === "succeeded").slice(0, KEPT_FOLDERS);
  for (const { id } of ended.filter((build) => !kept.includes(build)))
    await removeFolder(folderOfBuild(settings, id));
}

const LOOK_AT = "*/5 * * * *";
const HOUR_MS = 3600_000;

/** Warm workspaces are renewed when they are old, or when somebody has pushed to their branch. */
export function keepBuildsFresh(services: Services): void {
  services.clock.define("environment-refresh", () => refreshBuilds(services));
  services.clock.every("environment-refresh", "all", LOOK_AT, null);
}

/**
 * Goes by the current version of each environment and acts with the access of whoever saved it,
 * not with that of its creator.
 */
export async function refreshBuilds(services: Services): Promise<void> {
  const { db } = services;
  const kept = db.all<{ id: string; savedBy: string }>(
    `SELECT e.id, v.account_id AS savedBy FROM environments e
     JOIN environment_versions v ON v.environment_id = e.id AND v.version = e.version
     WHERE e.archived = 0 AND v.account_id IS NOT NULL
       AND (v.spec ->> 'rebuild_every_hours' OR v.spec ->> 'rebuild_on_push')`,
  );
  for (const { id, savedBy } of kept) {
    const account = findAccount(db, savedBy);
    // Without the account there is nobody whose rights a build could use, so the environment isn't
    // renewed.
    if (!account) continue;
    // Caught for each environment, so that one with an unreachable host doesn't keep the others
    // from being renewed.
    try {
      const environment = requireEnvironment(db, account, id);
      if (await isStale(services, account, environment))
        startBuild(services, account, environment, "snapshot", null);
    } catch (error) {
      console.error(`[control-plane] ${id} can't be kept fresh:`, error);
    }
  }
}

/**
 * The checks that need only the database come first; the repository's host is asked last.
 */
async function isStale(
  services: Services,
  account: Account,
  { id, spec }: CloudEnvironment,
): Promise<boolean> {
  const [last] = listBuilds(services.db, id, 1);
  const hours = spec.rebuild_every_hours;
  // With an interval the first build is made here. With rebuild_on_push alone there is no commit
  // to compare with until somebody has started one.
  if (!last) return Boolean(hours);
  if (isUnderWay(last)) return false;
  if (last.isOutdated) return true;
  const age = Date.now() - Date.parse(last.createdAt);
  if (hours && age >= hours * HOUR_MS) return true;
  const [first] = spec.repos;
  // Taken from the newest build that got as far as a commit, which may be older than the last one
  // and may have failed.
  const built = newestBuiltCommit(services.db, id);
  if (!spec.rebuild_on_push || !first || !built) return false;
  // Where even the clone failed, the next one soon after would too.
  if (!last.commit && age < HOUR_MS) return false;
  const source = await openSource(services, account, first.url, { secrets: openSecrets(services, id) });
  // A host that doesn't answer would otherwise hold up the environments after it.
  const newest = await newestCommit(source, first.branch, AbortSignal.timeout(60_000));
  return newest !== null && newest !== built;
}

/** For an environment that no run will start from any more. */
export async function removeBuilds({ db, settings }: Services, environmentId: string): Promise<void> {
  // Marked first, so that no run is offered a preparation whose folder is about to go.
  outdateBuilds(db, environmentId);
  for (const { id } of listBuilds(db, environmentId)) await removeFolder(folderOfBuild(settings, id));
}
