/** The agent that works on a pull request: on its source branch, with what the reviewers say. */
import type { CorePullAgentStatus } from "../../src/lib/hostedGit/records.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { QuotedText } from "../models/quotedData.ts";
import { withQuotedData } from "../models/quotedData.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import type { Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { pullPagePath } from "./pullPage.ts";
import { addPullComment, listPullComments, type Pull } from "./pulls.ts";
import { bringUpToDate, type OpenRepository } from "./review.ts";

/**
 * With `pull_id` as the primary key, a pull request remembers one run at a time: a new assignment
 * takes the place of the earlier one.
 */
export const pullAgentMigrations: Migrations = {
  group: "git-pull-agents",
  steps: [
    `CREATE TABLE git_pull_agents (
       pull_id TEXT PRIMARY KEY REFERENCES git_pulls (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       run_id TEXT NOT NULL,
       -- Its last words, or why it failed
       summary TEXT
     );`,
  ],
};

/**
 * From the states of a run to the few that a pull request shows. A state without an entry here
 * comes out as null in `pullAgentStatus`, and then counts as nobody being at work.
 */
const STATES: Record<string, CorePullAgentStatus["state"]> = {
  queued: "queued",
  starting: "running",
  running: "running",
  succeeded: "succeeded",
  completed: "succeeded",
  failed: "failed",
  error: "failed",
};

interface Assigned {
  account_id: string;
  run_id: string;
  summary: string | null;
}

const findAssigned = ({ db }: Services, pullId: string) =>
  db.get<Assigned>("SELECT account_id, run_id, summary FROM git_pull_agents WHERE pull_id = ?", pullId);

/**
 * Joins two sources: the row says which run belongs to the pull request, the run itself says how
 * far it is. The state is therefore read afresh each time and not kept in the table.
 */
export function pullAgentStatus(services: Services, { id }: Pull): CorePullAgentStatus {
  const assigned = findAssigned(services, id);
  const run = assigned && services.runs.find(assigned.run_id);
  // Null when there is no row, the run can't be found, or its state isn't in `STATES`. In the last
  // case `session_id` is still given, but the summary is held back.
  const state = (run && STATES[run.state]) ?? null;
  return {
    session_id: run ? run.id : null,
    state,
    started_at: run?.created_at ?? null,
    summary: state === null ? null : (assigned?.summary ?? null),
  };
}

const isAtWork = ({ state }: CorePullAgentStatus) => state === "queued" || state === "running";
/**
 * Put on a run at launch and looked for in `onEnded`, so both places must use the same word.
 */
const CAUSE = "pull-request";

/**
 * Launches a run on the source branch and ties it to the pull request. The text in
 * `wish.instruction` becomes part of the task, while title, description and comments go along as
 * quoted data.
 */
export async function assignPullAgent(
  services: Services,
  account: Account,
  repository: OpenRepository,
  listed: Pull,
  wish: { instruction?: string | null | undefined; model_class?: string | null | undefined },
): Promise<CorePullAgentStatus> {
  const { db, runs } = services;
  if (repository.archived) throw failure(409, "This repository is archived: nothing can be pushed to it.");
  // Comes before the check for “open”: the stored state may be behind git, for instance when
  // somebody merged the branch by hand.
  const pull = await bringUpToDate(db, repository, listed);
  const { id, title, body, source_branch, target_branch, number } = pull;
  if (pull.state !== "open") throw failure(409, "An agent can only work on an open pull request.");
  // Nothing is awaited from here to the insert, so two requests in one process can't both pass
  // this check and launch.
  if (isAtWork(pullAgentStatus(services, pull))) throw failure(409, "An agent is already at work on this.");
  const task = [
    `Work on pull request #${number}, which proposes “${source_branch}” for “${target_branch}”. Make the changes that its reviewers ask for. They read your last message.`,
    wish.instruction,
  ];
  const comments = listPullComments(db, pull);
  const quoted = comments.map(
    ({ body, path, line, author_kind }): QuotedText => ({
      title: `${author_kind === "agent" ? "An agent" : "A reviewer"} on ${path ? `${path}:${line ?? ""}` : "the whole"}`,
      text: body,
    }),
  );
  // Commits and the list of runs carry it: one pull request may have several.
  const asked = comments.findLast(({ author_kind }) => author_kind === "person")?.body;
  // The first line of the first text there is: the instruction, else the latest comment by a
  // person, else the title. Without an instruction, a comment “Dim it\nplease” gives “Dim it”.
  const [subject] = (wish.instruction?.trim() || asked?.trim() || `Changes to “${title}”`).split("\n");
  // Launch and row belong together: `onEnded` ignores a run whose id isn't in the table.
  changeWhole(db, () => {
    const runId = runs.launch(account, {
      title: subject ?? title,
      prompt: withQuotedData(task.filter(Boolean).join("\n\n"), [{ title, text: body }, ...quoted]),
      repoUrl: `${services.address()}/v1/core/git/${account.tenantId}/${repository.slug}.git`,
      branch: source_branch,
      ownBranch: false,
      pullUrl: services.address() + pullPagePath(repository.id, number),
      modelClass: wish.model_class ?? undefined,
      source: "web",
      cause: { kind: CAUSE, id },
    });
    // Replacing the row also clears the last summary, and an earlier run that reports its end
    // later no longer matches.
    db.run("INSERT OR REPLACE INTO git_pull_agents VALUES (?, ?, ?, NULL)", id, account.id, runId);
  });
  return pullAgentStatus(services, pull);
}

/**
 * Does nothing when no agent is at work. The row stays, so the status goes on following the
 * stopped run.
 */
export function stopPullAgent(services: Services, account: Account, pull: Pull): void {
  const assigned = findAssigned(services, pull.id);
  if (assigned && isAtWork(pullAgentStatus(services, pull))) services.runs.stop(account, assigned.run_id);
}

/**
 * Has to be called once for the ends of runs to be noticed; without it, summaries and the agent's
 * comments would never be written.
 */
export function definePullAgent(services: Services): void {
  const { db, runs } = services;
  runs.onEnded(({ id, cause, state, pr_url }, text) => {
    const assigned = cause?.kind === CAUSE ? findAssigned(services, cause.id) : undefined;
    // Lets go of runs with another cause, and of those that a newer assignment has replaced.
    if (!cause || assigned?.run_id !== id) return;
    // It has one of its own where this one was over before it was done.
    const summary =
      pr_url && state === "succeeded" ? `${text}\n\nThis is in a new pull request: ${pr_url}` : text;
    // Kept for failed runs too, where the text tells the reason; only success goes on to become a
    // comment.
    db.run("UPDATE git_pull_agents SET summary = ? WHERE pull_id = ?", summary, cause.id);
    const account = findAccount(db, assigned.account_id);
    if (state !== "succeeded" || !account) return;
    addPullComment(db, { id: cause.id }, account, {
      author_kind: "agent",
      body: summary,
      path: null,
      line: null,
    });
  });
}
