/** What is known of the runs of cloud agents: one row a run, and its steps. */

import {
  ACTIVE_RUN_STATES,
  type CloudRunChanges,
  type CloudRunRecord,
  type CloudRunState,
  type CloudRunStep,
} from "../../src/lib/cloudRuns/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { Work } from "./delivery.ts";

export const runMigrations: Migrations = {
  group: "agent-runs",
  steps: [
    `CREATE TABLE agent_runs (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       state TEXT NOT NULL,
       -- What was asked for, as JSON
       request TEXT NOT NULL,
       -- Of a repository hosted here: whoever may not read it doesn't see its runs
       repository_id TEXT,
       -- Once it was pushed
       branch TEXT,
       pr_url TEXT,
       cost_usd REAL NOT NULL DEFAULT 0,
       artifacts TEXT NOT NULL DEFAULT '{}',
       -- How far the work has come, as JSON
       progress TEXT NOT NULL DEFAULT '{}',
       -- Of the files, as JSON, when they were looked at last
       changes TEXT,
       job_id TEXT,
       -- The first step since the run was set going last
       active_from INTEGER NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL,
       finished_at TEXT
     );
     CREATE INDEX agent_runs_by_tenant ON agent_runs (tenant_id, created_at);
     CREATE TABLE agent_run_steps (
       run_id TEXT NOT NULL REFERENCES agent_runs (id) ON DELETE CASCADE,
       number INTEGER NOT NULL,
       step TEXT NOT NULL,
       content TEXT,
       payload TEXT NOT NULL,
       at TEXT NOT NULL,
       PRIMARY KEY (run_id, number)
     ) WITHOUT ROWID;
     -- Follow-ups that no agent has heard yet
     CREATE TABLE agent_run_messages (
       id INTEGER PRIMARY KEY,
       run_id TEXT NOT NULL REFERENCES agent_runs (id) ON DELETE CASCADE,
       text TEXT NOT NULL
     );
     CREATE INDEX agent_run_messages_by_run ON agent_run_messages (run_id);
     CREATE TABLE agent_run_spending (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       month TEXT NOT NULL,
       used_usd REAL NOT NULL,
       PRIMARY KEY (tenant_id, month)
     );`,
    `CREATE TABLE agent_run_canvases (
       id TEXT PRIMARY KEY,
       run_id TEXT NOT NULL REFERENCES agent_runs (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       kind TEXT NOT NULL,
       code TEXT NOT NULL,
       -- In the public address, while there is one
       share_secret TEXT UNIQUE
     );
     CREATE INDEX agent_run_canvases_by_run ON agent_run_canvases (run_id);`,
    `-- Further ones that are hosted here and lie beside the first, as a list
     ALTER TABLE agent_runs ADD COLUMN other_repositories TEXT NOT NULL DEFAULT '[]';`,
    `-- Hosted elsewhere, and not for everybody in the workspace, as a list
     ALTER TABLE agent_runs ADD COLUMN closed_repositories TEXT NOT NULL DEFAULT '[]';
     UPDATE agent_runs SET closed_repositories = json_array(request ->> 'repoUrl') WHERE repository_id IS NULL;
     -- Whom their own access lets read them
     CREATE TABLE agent_run_readers (
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       repository TEXT NOT NULL,
       may_read INTEGER NOT NULL,
       until INTEGER NOT NULL,
       PRIMARY KEY (account_id, repository)
     ) WITHOUT ROWID;`,
    `-- They hold messages of channels that may be private
     UPDATE agent_runs SET request = json_set(request, '$.isClosed', json('true'))
       WHERE request ->> 'source' = 'slack' AND request ->> '$.cause.kind' = 'automation';
     -- Who said it; null: the control plane itself
     ALTER TABLE agent_run_messages ADD COLUMN account_id TEXT;`,
    `-- Those that worked in a repository which is closed to their starter now
     CREATE VIEW closed_agent_runs AS SELECT r.id FROM agent_runs r
       JOIN git_repositories g ON g.id = r.repository_id OR instr(r.other_repositories, g.id) > 0
       WHERE g.visibility = 'private' AND g.owner_id <> r.account_id;
     UPDATE agent_run_canvases SET share_secret = NULL WHERE run_id IN (SELECT id FROM closed_agent_runs);
     -- Their public addresses don't open again with the repository
     CREATE TRIGGER agent_run_closed AFTER UPDATE OF visibility ON git_repositories BEGIN
       UPDATE agent_run_canvases SET share_secret = NULL
         WHERE share_secret IS NOT NULL AND run_id IN (SELECT id FROM closed_agent_runs);
     END;`,
  ],
};

export interface RunRequest {
  prompt: string;
  /** For lists, where the prompt would say little. */
  title?: string | undefined;
  /** Without one, the first of the environment. */
  repoUrl?: string | undefined;
  /** To start from; without one, the repository's default branch. */
  branch?: string | undefined;
  /** Without one, the default serves runs that name no repository either. */
  environmentId?: string | undefined;
  /** What it held then. */
  environmentVersion?: number | undefined;
  modelClass?: string | undefined;
  modelOverride?: string | undefined;
  /** Take pictures of the project's page after the change. */
  record?: boolean | undefined;
  /** Go on when the pull request gets comments or its checks fail. */
  subscribe?: boolean | undefined;
  /** Where it was asked for: "desktop", "slack", … */
  source: string;
  /** "ask" only answers and changes nothing. */
  mode?: "agent" | "ask" | undefined;
  /** Whether it may run programs for its answer. */
  mayRun?: boolean | undefined;
  /** False: commits go onto `branch` itself, as for a pull request that is there already. */
  ownBranch?: boolean | undefined;
  /** The address of that pull request. */
  pullUrl?: string | undefined;
  /** The prompt comes from a conversation that isn't everybody's: only the owner sees the run. */
  isClosed?: boolean | undefined;
  /** What had it started, for whoever waits for its end. */
  cause?: { kind: string; id: string } | undefined;
}

export interface PullTexts {
  title: string;
  body: string;
  source: string;
  target: string;
}

export interface Progress {
  /** The sandbox's folder holds everything that the agent needs. */
  isPrepared?: boolean;
  /** What the agent should know of setup commands that failed, and of submodules that aren't there. */
  setupFailures?: string[];
  /** Names of credentials for the setup that its files hold. */
  leftBySetup?: string[];
  /** Where its work goes, and what of it others have. */
  work?: Work;
  /** Files that hold another version beside the agent's, until it has made one of them. */
  conflicts?: string[];
  /** All credentials that it was ever given, sealed. */
  given?: string;
  /** Folders of further repositories, of which nothing is pushed. */
  others?: string[];
  /** What was left where nothing is pushed from, as far as agent or user know of it. */
  told?: string[];
  /** Why no pull request was opened for its commits. `texts`: it comes as soon as the host has time. */
  unproposed?: { reason: string; texts?: PullTexts };
  /** The agent's conversation. */
  session?: string | null;
  /** What the agent was told last, when it wasn't the prompt. */
  task?: string;
  /** The agent has not answered its task yet: what else it is told comes on top, also when it is interrupted. */
  isAtTask?: boolean;
  /** How often the pull request set it going since somebody wrote to it, and what of that it has seen. */
  watch?: { fixes: number; seen: string[] };
  /** Why it hears nothing of its pull request, or of the checks there, as its user was told. */
  unheard?: string | null;
  /** A teammate has sent it a follow-up. */
  heardTeammates?: true;
}

/** The module of their files. */
export const ARTIFACTS = "agent-runs";

/** Ids of files. */
export interface Artifacts {
  video?: string;
  screenshots?: string[];
}

export interface Run {
  id: string;
  tenantId: string;
  accountId: string;
  state: CloudRunState;
  request: RunRequest & { repoUrl: string };
  repositoryId: string | null;
  branch: string | null;
  prUrl: string | null;
  costUsd: number;
  artifacts: Artifacts;
  progress: Progress;
  changes: CloudRunChanges | null;
  jobId: string | null;
  activeFrom: number;
  createdAt: string;
  finishedAt: string | null;
}

type Row = Omit<Run, "request" | "artifacts" | "progress" | "changes"> & {
  request: string;
  progress: string;
  artifacts: string;
  changes: string | null;
};

const RUN = `SELECT id, tenant_id AS tenantId, account_id AS accountId, state, request,
  repository_id AS repositoryId, branch, pr_url AS prUrl, cost_usd AS costUsd, artifacts, progress, changes, job_id AS jobId,
  active_from AS activeFrom, created_at AS createdAt, finished_at AS finishedAt, rowid AS number FROM agent_runs`;

/** Of those that are hosted here, for the account ?2. */
const HAS_OPEN_REPOSITORIES = `NOT EXISTS (
    SELECT value FROM json_each(json_insert(other_repositories, '$[#]', repository_id)) WHERE value IS NOT NULL
    EXCEPT SELECT id FROM git_repositories WHERE visibility = 'internal' OR owner_id = ?2)`;

/** What GitHub has said is asked again while the application is open. Whoever asks in other ways has it for an hour. */
const BELIEVED_S = 3600;

/** With the workspace as ?1 and the account as ?2. An agent may have read out of all its repositories. */
const READABLE = `${RUN} WHERE tenant_id = ?1 AND (account_id = ?2 OR (
  NOT coalesce(request ->> 'isClosed', 0) AND ${HAS_OPEN_REPOSITORIES}
  AND (EXISTS (SELECT 1 FROM accounts WHERE id = ?2 AND role = 'owner') OR NOT EXISTS (
    SELECT value FROM json_each(closed_repositories)
    EXCEPT SELECT repository FROM agent_run_readers JOIN github_people USING (account_id)
      WHERE account_id = ?2 AND may_read = 1 AND until > (unixepoch() - ${BELIEVED_S}) * 1000))))`;

const toRun = (row: Row): Run => ({
  ...row,
  request: JSON.parse(row.request),
  artifacts: JSON.parse(row.artifacts),
  progress: JSON.parse(row.progress),
  changes: row.changes && JSON.parse(row.changes),
});

export function findRun(db: Database, id: string): Run | undefined {
  const row = db.get<Row>(`${RUN} WHERE id = ?`, id);
  return row && toRun(row);
}

export function findReadableRun(db: Database, account: Account, id: string): Run | undefined {
  const row = db.get<Row>(`${READABLE} AND id = ?3`, account.tenantId, account.id, id);
  return row && toRun(row);
}

/** Whether the agent may still work for this person, such as its starter, on the copies of all that it was given. */
export const hasOpenRepositories = (
  db: Database,
  { id, accountId }: Pick<Run, "id" | "accountId">,
): boolean =>
  db.get(`SELECT 1 FROM agent_runs WHERE id = ?1 AND ${HAS_OPEN_REPOSITORIES}`, id, accountId) !== undefined;

/** Hosted here, and part of the repository that the run works on. */
export const noteOtherRepository = (db: Database, runId: string, repositoryId: string) =>
  db.run(
    "UPDATE agent_runs SET other_repositories = json_insert(other_repositories, '$[#]', ?) WHERE id = ?",
    repositoryId,
    runId,
  );

/** Whether it is a picture or a video of such a run. */
export const mayReadArtifact = (db: Database, account: Account, fileId: string): boolean =>
  db.get(
    `${READABLE} AND EXISTS (SELECT 1 FROM files WHERE id = ?3 AND module = '${ARTIFACTS}')
     AND instr(artifacts, ?3) > 0`,
    account.tenantId,
    account.id,
    fileId,
  ) !== undefined;

export function requireRun(db: Database, account: Account, id: string): Run {
  const run = findReadableRun(db, account, id);
  if (!run) throw failure(404, "This run doesn't exist any more.");
  return run;
}

/** For what only the person who started it may do. */
export function requireOwnRun(db: Database, account: Account, id: string): Run {
  const run = requireRun(db, account, id);
  if (run.accountId !== account.id) throw failure(403, "Only the person who started this run can do this.");
  return run;
}

/** The newest. What automations make comes besides: an hourly one would soon be all that there is. */
export const listRuns = (db: Database, account: Account, scope: "mine" | "team", limit: number): Run[] =>
  db
    .all<Row>(
      `SELECT * FROM (SELECT *, row_number() OVER (
           PARTITION BY coalesce(request ->> '$.cause.kind', '') = 'automation' ORDER BY createdAt DESC, number DESC
         ) AS place FROM (${READABLE} AND (?3 = 'team' OR account_id = ?2)))
       WHERE place <= ?4 ORDER BY createdAt DESC, number DESC`,
      account.tenantId,
      account.id,
      scope,
      limit,
    )
    .map(toRun);

export const isActive = ({ state }: Pick<Run, "state">): boolean =>
  (ACTIVE_RUN_STATES as readonly string[]).includes(state);

interface StepRow {
  number: number;
  step: string;
  content: string | null;
  payload: string;
  at: string;
}

const toStep = ({ step, content, payload, at }: StepRow): CloudRunStep => ({
  step,
  ...(content !== null && { content }),
  payload: JSON.parse(payload),
  at,
});

export interface NumberedStep {
  number: number;
  step: CloudRunStep;
}

export const listSteps = (db: Database, runId: string, from = 0, limit = -1): NumberedStep[] =>
  db
    .all<StepRow>(
      "SELECT * FROM agent_run_steps WHERE run_id = ? AND number >= ? ORDER BY number LIMIT ?",
      runId,
      from,
      limit,
    )
    .map((row) => ({ number: row.number, step: toStep(row) }));

/** Names of files that its agent has written with its own tools, as it has named them. */
export const listWritten = (db: Database, runId: string): string[] =>
  db
    .all<{ path: string | null }>(
      `SELECT DISTINCT payload ->> '$.call.arguments.path' AS path FROM agent_run_steps
       WHERE run_id = ? AND step = 'tool_call' AND payload ->> '$.call.name' IN ('write_file', 'edit_file')`,
      runId,
    )
    .flatMap(({ path }) => path ?? []);

export const countSteps = (db: Database, runId: string): number =>
  db.get<{ next: number }>(
    "SELECT coalesce(max(number) + 1, 0) AS next FROM agent_run_steps WHERE run_id = ?",
    runId,
  )?.next ?? 0;

export const addStep = (db: Database, runId: string, { step = "", content, payload = {} }: CloudRunStep) =>
  db.run(
    "INSERT INTO agent_run_steps VALUES (?, ?, ?, ?, ?, ?)",
    runId,
    countSteps(db, runId),
    step,
    typeof content === "string" ? content : null,
    JSON.stringify(payload),
    new Date().toISOString(),
  );

/** What its starter has written, as it is shown. */
export const saveTask = (db: Database, runId: string, text: string) =>
  db.run("UPDATE agent_run_steps SET content = ? WHERE run_id = ? AND step = 'user'", text, runId);

/** The run for the application. `steps`: how many steps, from the first on. */
export const toRecord = (
  { db, files, address }: Pick<Services, "db" | "files" | "address">,
  run: Run,
  viewerId: string,
  steps = -1,
): CloudRunRecord => ({
  id: run.id,
  state: run.state,
  ...(run.request.title && { title: run.request.title }),
  mode: "remote",
  created_at: run.createdAt,
  ...(run.finishedAt && { finished_at: run.finishedAt }),
  repo_url: run.request.repoUrl,
  ...(run.branch && { branch: run.branch }),
  // A pull request that is hosted here goes with this control plane's address.
  ...(run.prUrl && {
    pr_url: run.repositoryId ? address() + run.prUrl.slice(run.prUrl.lastIndexOf("/core/")) : run.prUrl,
  }),
  cost_usd: run.costUsd,
  mine: run.accountId === viewerId,
  ...((run.request.cause || run.progress.watch || run.progress.heardTeammates) && { caused: true }),
  steps: listSteps(db, run.id, 0, steps).map(({ step }) => step),
  artifacts: {
    ...(run.artifacts.video && { video_url: files.downloadUrl(run.artifacts.video, viewerId) }),
    screenshots: (run.artifacts.screenshots ?? []).map((id) => files.downloadUrl(id, viewerId)),
    source: run.request.source,
  },
});
