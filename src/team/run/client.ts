/** Team members that are agents, their work and their workflows, which the cloud keeps and runs. */
import type {
  Connectors,
  MemberMessage,
  MemberVersion,
  NewConnector,
  ReviewDecision,
  RunConnector,
  RunMetrics,
  RunRole,
  RunSettings,
  RunTask,
  TeamMember,
  Workflow,
  WorkflowContent,
  WorkflowRun,
} from "../../lib/agentTeam/records.ts";
import { type ModuleSentences, moduleRequest } from "../../services/controlPlane/client.ts";
import { streamModuleAnswer } from "../../services/controlPlane/moduleAnswer.ts";

export { listTeamMembers } from "../../services/controlPlane/teamMembers.ts";

/**
 * Used by `runRequest` and by the chat stream, so a failed chat and a failed request are worded
 * alike. The texts are keyed by HTTP status, in two groups that the request code tells apart.
 */
const sentences: ModuleSentences = {
  always: { 401: "Sign in again to use Run.", 404: "That agent or role no longer exists." },
  otherwise: {
    402: "This agent has used its monthly budget.",
    403: "You don't have access to Run.",
    409: "This agent is archived. Restore it to chat.",
    413: "That input is too large.",
    429: "Too many runs are in progress. Try again shortly.",
    503: "The role library is unavailable. Try again shortly.",
  },
};
/**
 * Carries the "/v1/run" base, so the paths below leave it out.
 */
export const runRequest = moduleRequest("/v1/run", sentences);
/**
 * Every id that goes into a path or query here passes through this, so that "a/b" becomes "a%2Fb"
 * and stays a single value.
 */
const part = encodeURIComponent;
const agent = (id: string) => `/agents/${part(id)}`;
/**
 * The answer's type defaults to `void`, so a caller that reads the answer has to name its type.
 * Without a body, `body` is undefined.
 */
const post = <T = void>(path: string, body?: unknown) => runRequest<T>(path, { method: "POST", body });

/**
 * The list comes wrapped in an object, and callers get the bare array. The other list calls here
 * unwrap theirs the same way.
 */
export const listRunRoles = async () => (await runRequest<{ roles: RunRole[] }>("/roles")).roles;

/**
 * The query asks for archived members to be included, not for them alone, so the others are
 * filtered out here.
 */
export const listArchivedMembers = async () =>
  (await runRequest<{ agents: TeamMember[] }>("/agents?include_archived=true")).agents.filter(
    ({ status }) => status === "archived",
  );

/**
 * What has to be given when hiring. Picking from `TeamMember` keeps the types in step with the
 * record.
 */
export type NewMember = Pick<
  TeamMember,
  "role_slug" | "name" | "instructions" | "monthly_budget_usd" | "review_required" | "review_sla_hours"
>;
export const hireTeamMember = (member: NewMember) => post<TeamMember>("/agents", member);
/**
 * Just these four fields can be changed through `updateTeamMember`, each on its own or together.
 * Archiving and restoring are changes of `status` too.
 */
export type MemberChange = Partial<
  Pick<TeamMember, "reports_to" | "build_repos" | "review_required" | "status">
>;
/** `read`: the changed fields as they were before. */
export const updateTeamMember = (id: string, change: MemberChange, read?: MemberChange) =>
  runRequest<TeamMember>(agent(id), { method: "PATCH", body: { ...change, read } });
export const listMemberHistory = async (id: string) =>
  (await runRequest<{ versions: MemberVersion[] }>(`${agent(id)}/history`)).versions;
/**
 * The version goes into the path as a whole number: 3.7 is sent as 3. It is a number and not an
 * id, so it needs no encoding.
 */
export const restoreMemberVersion = (id: string, version: number) =>
  post<TeamMember>(`${agent(id)}/history/${Math.floor(version)}/restore`);
export const listMemberMessages = async (id: string) =>
  (await runRequest<{ messages: MemberMessage[] }>(`${agent(id)}/messages`)).messages;

/**
 * Goes past `runRequest` because the answer is streamed, so the path has to contain "/v1/run"
 * itself. The caller owns `signal` and can use it to end the stream.
 */
export const streamAgentChat = (id: string, message: string, draft_id: string, signal: AbortSignal) =>
  streamModuleAnswer(`/v1/run${agent(id)}/chat`, {
    body: { message, draft_id },
    signal,
    sentences,
    // The text for a reply that breaks off, which no HTTP status in `sentences` covers.
    brokenText: () => "The agent couldn't finish that reply. Try again.",
  });

/**
 * The task is created under the member that is to do it; repeating and reviewing then need the
 * task's id alone.
 */
export const handOffTask = (id: string, title: string, instructions: string) =>
  post<RunTask>(`${agent(id)}/tasks`, { title, instructions });
/** Answers the new task. */
export const repeatTask = (id: string) => post<RunTask>(`/tasks/${part(id)}/repeat`);
/**
 * `query` brings its own question mark, or is empty for a list without a filter.
 */
const listTasks = async (query: string) => (await runRequest<{ tasks: RunTask[] }>(`/tasks${query}`)).tasks;
/**
 * With "a1" this asks for "/tasks?agent_id=a1". No id, or an empty one, lists tasks without the
 * agent filter.
 */
export const listRunTasks = (agentId?: string) => listTasks(agentId ? `?agent_id=${part(agentId)}` : "");
/**
 * The parent's id is required here, so this can't fall back to the unfiltered list.
 */
export const listSubtasks = (parentId: string) => listTasks(`?parent_task_id=${part(parentId)}`);
/**
 * The note is optional for the caller but is sent in each case, as an empty string if there is
 * none.
 */
export const reviewTask = (id: string, decision: ReviewDecision, note = "") =>
  post<RunTask>(`/tasks/${part(id)}/review`, { decision, note });

/**
 * The period is rounded to whole days, so 7.5 asks for 8. Without an argument it is 30.
 */
export const getRunMetrics = (days = 30) => runRequest<RunMetrics>(`/metrics?days=${Math.round(days)}`);
export const getRunSettings = () => runRequest<RunSettings>("/settings");
/**
 * Sends the complete settings with PUT, together with the ones that the person started from.
 * `can_edit` comes with the answer but is left out of both, as it is not a setting to save.
 */
export const saveRunSettings = (
  settings: Omit<RunSettings, "can_edit">,
  read: Omit<RunSettings, "can_edit">,
) => runRequest<RunSettings>("/settings", { method: "PUT", body: { ...settings, read } });

/**
 * Answers the full workflows, whose `id` is what the calls below take.
 */
export const listWorkflows = async () =>
  (await runRequest<{ workflows: Workflow[] }>("/workflows")).workflows;
/** `id` null: a new one. */
export const saveWorkflow = (id: string | null, body: WorkflowContent, read?: WorkflowContent) =>
  id === null
    ? post<Workflow>("/workflows", body)
    : runRequest<Workflow>(`/workflows/${part(id)}`, { method: "PATCH", body: { ...body, read } });
/**
 * Changes either the switch or the status without touching the content, so unlike `saveWorkflow`
 * it sends no `read`.
 */
export const patchWorkflow = (id: string, body: { enabled: boolean } | Pick<Workflow, "status">) =>
  runRequest<Workflow>(`/workflows/${part(id)}`, { method: "PATCH", body });
/**
 * A separate step from saving: `saveWorkflow` sends the content, and this call sends the id alone.
 */
export const publishWorkflow = (id: string) => post<Workflow>(`/workflows/${part(id)}/publish`);
/** Makes a new address; the one before it stops working. */
export const renewWorkflowHook = async (id: string) =>
  (await post<{ hook_url: string }>(`/workflows/${part(id)}/hook`)).hook_url;
/**
 * Without further arguments this starts a real run with an empty input; a trial has to be asked
 * for with `test`.
 */
export const startWorkflowRun = (id: string, input: object = {}, test = false) =>
  post<WorkflowRun>(`/workflows/${part(id)}/runs`, { input, test });
/**
 * Takes the workflow's id, whereas approving and cancelling take the id of a run from this list.
 */
export const listWorkflowRuns = async (id: string) =>
  (await runRequest<{ runs: WorkflowRun[] }>(`/workflow-runs?workflow_id=${part(id)}`)).runs;
/** `stepId`: the step that the person saw, so that nothing is approved unread. */
export const decideWorkflowApproval = (
  runId: string,
  stepId: string,
  decision: "approve" | "reject",
  note = "",
) => post<WorkflowRun>(`/workflow-runs/${part(runId)}/approve`, { decision, note, step_id: stepId });
/**
 * Answers the run as it is afterwards, so the caller can replace the one it holds.
 */
export const cancelWorkflowRun = (runId: string) => post<WorkflowRun>(`/workflow-runs/${part(runId)}/cancel`);

/**
 * Unlike the lists above, the answer is passed on whole, as `Connectors` and not as an array.
 */
export const listConnectors = (id: string) => runRequest<Connectors>(`${agent(id)}/connectors`);
/**
 * Here `id` is the member's, because the connector has none yet.
 */
export const addConnector = (id: string, connector: NewConnector) =>
  post<RunConnector>(`${agent(id)}/connectors`, connector);
/**
 * From here on `id` is the connector's own and the member isn't named. Switching off keeps the
 * connector, so it can be enabled again, which `removeConnector` doesn't offer.
 */
export const updateConnector = (id: string, enabled: boolean) =>
  runRequest(`/connectors/${part(id)}`, { method: "PATCH", body: { enabled } });
export const removeConnector = (id: string) => runRequest(`/connectors/${part(id)}`, { method: "DELETE" });
