/** Cloud runs as entries of the session list. */
import type { AgentSession, AgentStatus } from "../../agents/types.ts";
import type { CloudRunRecord } from "../../lib/cloudRuns/records.ts";
import { pathTail } from "../../lib/paths.ts";
import { isRunFailed, normalizeCloudStep, taskWithoutConversation } from "../../services/cloudRuns/index.ts";
import { hostedRepoName } from "../../services/git/remoteUrls.ts";
import type { CloudRunMarks } from "./marks.ts";

const PREFIX = "cloud:";

export const toCloudSessionId = (runId: string): string => PREFIX + runId;
export const isCloudSessionId = (id: string | null | undefined): id is string =>
  Boolean(id?.startsWith(PREFIX));
/**
 * Cuts by length without looking at the prefix, so test the id with isCloudSessionId first:
 * "cloud:r" gives "r".
 */
export const cloudRunIdOf = (id: string): string => id.slice(PREFIX.length);

function statusOf(run: CloudRunRecord): AgentStatus {
  if (run.state === "queued" || run.state === "starting") return "starting";
  if (run.state === "running") return "running";
  // Any state not named above counts as ended, so an unfamiliar one shows as completed unless
  // isRunFailed says otherwise.
  return isRunFailed(run) ? "failed" : "completed";
}

function headlineOf({ title, steps }: CloudRunRecord): string {
  if (title) return title;
  const text = steps?.[0] && normalizeCloudStep(steps[0]).text;
  return taskWithoutConversation(text ?? "").trim() || "Untitled run";
}

/** "owner/repo", from whatever was given as the repository's address. */
export function repoPathFromUrl(url = ""): string {
  const hosted = hostedRepoName(url);
  if (hosted) return hosted;
  const address = url
    .trim()
    .replace(/^git@([^:]+):/, "https://$1/")
    .replace(/\.git$/, "");
  const path = /^[a-z][a-z\d+.-]*:\/\//i.test(address) && URL.parse(address)?.pathname.replace(/^\/+/, "");
  return path || pathTail(address, 2);
}

/**
 * The marks are spread last, so they win over the fields made from the run.
 */
export function cloudRunToSession(run: CloudRunRecord, marks: CloudRunMarks = {}): AgentSession {
  const goal = headlineOf(run);
  const root = repoPathFromUrl(run.repo_url);
  // A missing or unreadable date parses to NaN, which is falsy: finishedAt is then left out, while
  // createdAt falls back to the present moment.
  const finishedAt = Date.parse(run.finished_at ?? "");
  return {
    id: toCloudSessionId(run.id),
    title: goal,
    goal,
    displayGoal: goal,
    worktree: toCloudSessionId(run.id),
    ...(root && { workspaceRoot: `cloud://${root}` }),
    sessionId: run.id,
    status: statusOf(run),
    events: [],
    lanes: {},
    createdAt: Date.parse(run.created_at ?? "") || Date.now(),
    ...(finishedAt && { finishedAt }),
    ...(run.mode && { mode: run.mode }),
    ...marks,
  };
}
