/** Members that are agents, their work and their workflows, as the window and the control plane exchange them. */

export interface TeamMember {
  id: string;
  name: string;
  /** What it was hired as. */
  role_slug: string;
  /** What it should know about the business. */
  instructions: string;
  /** null: no limit. */
  monthly_budget_usd: number | null;
  spent_this_month_usd: number;
  /** A manager looks at its work before that counts as done. */
  review_required: boolean;
  review_sla_hours: number;
  /** Another member, which may leave parts of its work to it. */
  reports_to: string | null;
  /** "owner/repo" that it may change through a cloud agent. */
  build_repos: string[];
  status: "active" | "archived";
  /** Where people of the workspace can send it work. */
  email?: string;
}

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
  /** Of one that has failed: what was asked for. */
  instructions?: string;
  /** The task has failed, and whoever looks at it may hand it off once more. */
  can_repeat?: boolean;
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
  /** A message that is sent again has the same. */
  draft_id?: string | null;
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
  /** Whether the workflow's schedule or web address may start it. */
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

interface StepBase {
  /** "<type>_<n>"; never changes. */
  id: string;
  name?: string;
}
export type AgentStep = StepBase & { type: "agent"; agent_id: string; title: string; instructions: string };
export type ApprovalStep = StepBase & { type: "approval"; message: string; timeout_hours: number };
export type WaitStep = StepBase & { type: "wait"; minutes: number };
export const CONDITION_OPERATORS = ["contains", "not_contains", "equals", "is_empty", "not_empty"] as const;
export type ConditionStep = StepBase & {
  type: "condition";
  /** Id of the step whose result is looked at. */
  source: string;
  op: (typeof CONDITION_OPERATORS)[number];
  value: string;
  /** Id of a step, or "end". */
  then: string;
  else: string;
};
export type WorkflowStep = AgentStep | ApprovalStep | WaitStep | ConditionStep;
export type StepType = WorkflowStep["type"];

export const WORKFLOW_TRIGGERS = ["manual", "schedule", "webhook"] as const;
export interface WorkflowDefinition {
  trigger: { kind: (typeof WORKFLOW_TRIGGERS)[number]; cron?: string };
  steps: WorkflowStep[];
}

export interface WorkflowContent {
  name: string;
  description?: string;
  definition: WorkflowDefinition;
}

export interface Connectors {
  connectors: RunConnector[];
  /** False: the control plane has no address that a chat app could call. */
  reachable: boolean;
}

export interface NewConnector {
  kind: ConnectorKind;
  credentials: Record<string, string>;
  allowed_senders: string[];
}

export const REVIEW_DECISIONS = ["approve", "changes", "reject"] as const;
export type ReviewDecision = (typeof REVIEW_DECISIONS)[number];
