/** Team members that are agents, their work and their workflows, which the cloud keeps and runs. */
import { type ModuleSentences, moduleRequest } from "../../services/controlPlane/client.ts";
import { streamModuleAnswer } from "../../services/controlPlane/moduleAnswer.ts";
import type { TeamMember } from "../../services/controlPlane/teamMembers.ts";
import type { WorkflowDefinition } from "./workflows/steps.ts";

export { listTeamMembers, type TeamMember } from "../../services/controlPlane/teamMembers.ts";

export interface RunRole {
  slug: string;
  name: string;
  description: string;
  /** The department. */
  category: string;
  /** "general" for a role that exists everywhere. */
  industry?: string;
}

export interface TaskProgressEntry {
  at: string;
  /** A key of `TASK_STAGE_LABELS`, or any other text. */
  stage: string;
  note?: string;
}

export interface RunTask {
  id: string;
  agent_id: string;
  /** The task that it is a part of. */
  parent_task_id?: string | null;
  title: string;
  status: "queued" | "running" | "delegated" | "building" | "in_review" | "done" | "failed" | "rejected";
  /** "synthesis": the parts that others did are being combined. */
  phase?: string | null;
  progress: TaskProgressEntry[];
  result?: string | null;
  /** What is written so far. */
  partial_result?: string | null;
  error?: string | null;
  review_note?: string | null;
  review_due_at?: string | null;
  /** The review is overdue, and managers were told. */
  escalated: boolean;
  revisions: number;
  cost_usd: number;
  /** With the parts that others did. */
  team_cost_usd?: number;
}

export interface MemberVersion {
  version: number;
  snapshot: Pick<TeamMember, "name" | "instructions">;
  author?: string | null;
  created_at?: string;
  note?: string;
}

export interface MemberMessage {
  id: number;
  author: "user" | "agent";
  content: string;
  created_at: string;
}

export interface RunSettings {
  /** For all members together; null: no cap. */
  monthly_budget_usd: number | null;
  hourly_rate_usd: number;
  minutes_per_task: number;
  replaced_tools: { name: string; monthly_usd: number | null }[];
  can_edit: boolean;
}

export interface RunMetrics {
  savings?: {
    net_usd: number;
    time_value_usd: number;
    replaced_tools_usd: number;
    ai_spend_usd: number;
    roi: number | null;
    hourly_rate_usd: number;
  };
  budget?: { monthly_usd: number | null; spent_this_month_usd: number };
  tasks: { done: number; total: number; failed: number; success_rate: number | null; in_review: number };
  time_saved: { hours: number; minutes_per_task: number };
  spend_usd: { total: number; tasks: number; chat: number };
  reviews: { on_time_rate: number | null; reviewed: number; escalated: number };
  workflows: { runs: number; succeeded: number; failed: number };
  daily: { date: string; done: number; failed: number; spend_usd: number }[];
  agents: {
    agent_id: string;
    name: string;
    done: number;
    failed: number;
    in_progress: number;
    spend_usd: number;
  }[];
}

export interface Workflow {
  id: string;
  name: string;
  description?: string | null;
  status: "active" | "archived";
  /** Its schedule or web address may start it. */
  enabled: boolean;
  definition: WorkflowDefinition;
  /** None while there is only a draft. */
  published_version?: number;
  /** What starts the published version; the draft may say otherwise. */
  live_trigger?: WorkflowDefinition["trigger"]["kind"];
  next_fire_at?: string;
  /** Only in the answer to the publishing that made the address. */
  hook_url?: string;
}

export interface WorkflowRunStep {
  id: string;
  name: string;
  type: string;
  status: string;
  /** Until when it waits. */
  due_at?: string;
  output?: string;
  /** What the approver should check. */
  message?: string;
}

export interface WorkflowRun {
  id: string;
  /** "waiting", "succeeded", "failed", "canceled", or a word for being at work. */
  status: string;
  /** Id of the step that it stands at. */
  current_step: string;
  trigger: string;
  created_at: string;
  cost_usd: number;
  error?: string | null;
  steps: WorkflowRunStep[];
}

export type ConnectorKind = "slack" | "telegram" | "sms";

export interface RunConnector {
  id: string;
  kind: ConnectorKind;
  label: string;
  enabled: boolean;
  last_error?: string;
  /** What is left to do, in the answer to the connecting only. */
  setup?: string[];
  webhook_url?: string;
}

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
export const runRequest = moduleRequest("/v1/run", sentences);
const part = encodeURIComponent;
const agent = (id: string) => `/agents/${part(id)}`;
const post = <T = void>(path: string, body?: unknown) => runRequest<T>(path, { method: "POST", body });

export const listRunRoles = async () => (await runRequest<{ roles: RunRole[] }>("/roles")).roles;

export const listArchivedMembers = async () =>
  (await runRequest<{ agents: TeamMember[] }>("/agents?include_archived=true")).agents.filter(
    ({ status }) => status === "archived",
  );

export type NewMember = Pick<
  TeamMember,
  "role_slug" | "name" | "instructions" | "monthly_budget_usd" | "review_required" | "review_sla_hours"
>;
export const hireTeamMember = (member: NewMember) => post<TeamMember>("/agents", member);
export type MemberChange = Partial<
  Pick<TeamMember, "reports_to" | "build_repos" | "review_required" | "status">
>;
export const updateTeamMember = (id: string, body: MemberChange) =>
  runRequest<TeamMember>(agent(id), { method: "PATCH", body });
export const listMemberHistory = async (id: string) =>
  (await runRequest<{ versions: MemberVersion[] }>(`${agent(id)}/history`)).versions;
export const restoreMemberVersion = (id: string, version: number) =>
  post<TeamMember>(`${agent(id)}/history/${Math.floor(version)}/restore`);
export const listMemberMessages = async (id: string) =>
  (await runRequest<{ messages: MemberMessage[] }>(`${agent(id)}/messages`)).messages;

export const streamAgentChat = (id: string, message: string, signal: AbortSignal) =>
  streamModuleAnswer(`/v1/run${agent(id)}/chat`, {
    body: { message },
    signal,
    sentences,
    brokenText: () => "The agent couldn't finish that reply. Try again.",
  });

export const handOffTask = (id: string, title: string, instructions: string) =>
  post<RunTask>(`${agent(id)}/tasks`, { title, instructions });
const listTasks = async (query: string) => (await runRequest<{ tasks: RunTask[] }>(`/tasks${query}`)).tasks;
export const listRunTasks = (agentId?: string) => listTasks(agentId ? `?agent_id=${part(agentId)}` : "");
export const listSubtasks = (parentId: string) => listTasks(`?parent_task_id=${part(parentId)}`);
export type ReviewDecision = "approve" | "changes" | "reject";
export const reviewTask = (id: string, decision: ReviewDecision, note = "") =>
  post<RunTask>(`/tasks/${part(id)}/review`, { decision, note });

export const getRunMetrics = (days = 30) => runRequest<RunMetrics>(`/metrics?days=${Math.round(days)}`);
export const getRunSettings = () => runRequest<RunSettings>("/settings");
export const saveRunSettings = ({ can_edit: _mayEdit, ...body }: RunSettings) =>
  runRequest<RunSettings>("/settings", { method: "PUT", body });

export const listWorkflows = async () =>
  (await runRequest<{ workflows: Workflow[] }>("/workflows")).workflows;
export interface WorkflowContent {
  name: string;
  description?: string;
  definition: WorkflowDefinition;
}
/** `id` null: a new one. */
export const saveWorkflow = (id: string | null, body: WorkflowContent) =>
  id === null
    ? post<Workflow>("/workflows", body)
    : runRequest<Workflow>(`/workflows/${part(id)}`, { method: "PATCH", body });
export const patchWorkflow = (id: string, body: { enabled: boolean } | { status: "archived" }) =>
  runRequest<Workflow>(`/workflows/${part(id)}`, { method: "PATCH", body });
export const publishWorkflow = (id: string) => post<Workflow>(`/workflows/${part(id)}/publish`);
/** Makes a new address; the one before it stops working. */
export const renewWorkflowHook = async (id: string) =>
  (await post<{ hook_url: string }>(`/workflows/${part(id)}/hook`)).hook_url;
export const startWorkflowRun = (id: string, input: object = {}, test = false) =>
  post<WorkflowRun>(`/workflows/${part(id)}/runs`, { input, test });
export const listWorkflowRuns = async (id: string) =>
  (await runRequest<{ runs: WorkflowRun[] }>(`/workflow-runs?workflow_id=${part(id)}`)).runs;
/** `stepId`: the step that the person saw, so that nothing is approved unread. */
export const decideWorkflowApproval = (
  runId: string,
  stepId: string,
  decision: "approve" | "reject",
  note = "",
) => post<WorkflowRun>(`/workflow-runs/${part(runId)}/approve`, { decision, note, step_id: stepId });
export const cancelWorkflowRun = (runId: string) => post<WorkflowRun>(`/workflow-runs/${part(runId)}/cancel`);

export interface Connectors {
  connectors: RunConnector[];
  /** False: the control plane has no address that a chat app could call. */
  reachable: boolean;
}
export const listConnectors = (id: string) => runRequest<Connectors>(`${agent(id)}/connectors`);
export interface NewConnector {
  kind: ConnectorKind;
  credentials: Record<string, string>;
  allowed_senders: string[];
}
export const addConnector = (id: string, connector: NewConnector) =>
  post<RunConnector>(`${agent(id)}/connectors`, connector);
export const updateConnector = (id: string, enabled: boolean) =>
  runRequest(`/connectors/${part(id)}`, { method: "PATCH", body: { enabled } });
export const removeConnector = (id: string) => runRequest(`/connectors/${part(id)}`, { method: "DELETE" });
