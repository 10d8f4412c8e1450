/** IT projects, issues and sprints, as the application and the control plane exchange them. */

import type { EarlierCards } from "../newest.ts";

/** The columns of the board; the drawer offers "cancelled" as well. */
export const ISSUE_STATUS_COLUMNS = [
  ["todo", "To do"],
  ["in_progress", "In progress"],
  ["in_review", "In review"],
  ["done", "Done"],
] as const;
export type IssueStatus = (typeof ISSUE_STATUS_COLUMNS)[number][0] | "cancelled";

export const PRIORITIES = ["low", "medium", "high", "urgent"] as const;
export type IssuePriority = (typeof PRIORITIES)[number];
export const PRIORITY_SYMBOLS: Readonly<Record<IssuePriority, string>> = {
  low: "▽",
  medium: "◇",
  high: "△",
  urgent: "‼",
};

export interface ItIssue {
  id: string;
  /** "OPS-12" */
  key: string;
  title: string;
  description: string;
  status: IssueStatus;
  priority: IssuePriority;
  /** "task" or another kind. */
  type: string;
  rank: number;
  assignee_user_id: string | null;
  agent_id: string | null;
  /** Null: the backlog. */
  sprint_id: string | null;
  /** Of somebody who asked by mail. */
  requester_email: string | null;
  sla: IssueSla | null;
}

/** By when somebody who waits is to be answered and helped. */
export interface IssueSla {
  respond_by: string;
  resolve_by: string;
  responded_at: string | null;
  response_breached: boolean;
  resolution_breached: boolean;
}

export interface ItComment {
  id: string;
  author_user_id: string | null;
  agent_id: string | null;
  created_at: string;
  body: string;
  /** "email" for one that came by mail. */
  source: "app" | "email";
  /** A public comment is also mailed to whoever asked. */
  public: boolean;
  /** What became of that mail; null while the mail server has yet to take it, and for a comment that isn't public. */
  email_state: "sent" | "failed" | null;
}

/** What has become of an issue that an agent was given. */
export interface AgentWork {
  state: "working" | "in_review" | "done" | "failed";
  /** Why it failed. */
  reason?: string;
}

export interface ItIssueDetails extends ItIssue {
  /** Null: nobody has handed it to an agent. */
  agent_work: AgentWork | null;
  /** Only a "clean" one can be opened; any word but "scanning" ends the check. */
  files: { id: string; name: string; status: string }[];
  comments: ItComment[];
  /** Oldest first. */
  activity: { user_id: string | null; field: string; new?: string | null }[];
}

export interface Sprint {
  id: string;
  name: string;
  goal: string;
  state: "planned" | "active" | "closed";
  issues: number;
  done: number;
  ends_on: string | null;
}

export interface BoardColumn {
  status: IssueStatus;
  issues: ItIssue[];
  /** Only the newest of what is done come at first. */
  earlier?: EarlierCards;
}

/** One member at a time. */
export type IssueChange =
  | { status: IssueStatus }
  | { priority: IssuePriority }
  | { assignee_user_id: string }
  | { unassign: true }
  | { sprint_id: string }
  | { to_backlog: true };

/** What it was based on. */
export type IssueRead = Pick<ItIssueDetails, "status" | "priority" | "assignee_user_id" | "sprint_id">;

export interface ItProject {
  id: string;
  /** "OPS", with which the keys of its issues begin. */
  key: string;
  name: string;
  archived: boolean;
}

export interface NewItIssue {
  project_id: string;
  title: string;
  description?: string;
  /** The message in Spaces that it is made of. */
  from_message_id?: number;
  /** What the user has written of it, where it quotes others: nothing else can have an agent change code. */
  own_words?: string;
}
