/*
 * Offers the editable fields of an issue as choice lists and reports each pick to the caller as a
 * change of that one field. It keeps no state: the shown values come from the issue, so a pick
 * shows once the caller passes an updated one. Handing the issue to an agent is reported
 * separately from the field changes.
 */
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { capitalize } from "../../lib/format/capitalize.ts";
import {
  type AgentWork,
  ISSUE_STATUS_COLUMNS,
  type IssueChange,
  type IssuePriority,
  type IssueStatus,
  type ItIssueDetails,
  PRIORITY_SYMBOLS,
  type Sprint,
} from "../../lib/manage/it.ts";
import type { Colleagues } from "../useColleagues.ts";

interface IssueFieldsProps {
  issue: ItIssueDetails;
  colleagues: Colleagues;
  sprints: readonly Sprint[];
  onChange(change: IssueChange): void;
  onHandOff(agentId: string): void;
}

/**
 * The Record type makes the compiler ask for a label when a state is added.
 */
const WORK_LABELS: Record<AgentWork["state"], string> = {
  working: "Working",
  in_review: "In review",
  done: "Done",
  failed: "Failed",
};

/**
 * Cancelled is added to the statuses that have a board column, so an issue can be cancelled from
 * here.
 */
const STATUSES = [...ISSUE_STATUS_COLUMNS, ["cancelled", "Cancelled"]] as const;

export function IssueFields({ issue, colleagues, sprints, onChange, onHandOff }: IssueFieldsProps) {
  const { people, agents, nameOf } = colleagues;
  // Closed sprints are left out, except the one the issue is in, whose name would otherwise be
  // missing from the list.
  const offered = sprints.filter(({ id, state }) => state !== "closed" || id === issue.sprint_id);
  // May be absent even if the issue has an agent; the label then reads "Working".
  const work = issue.agent_work;
  const worker = nameOf(null, issue.agent_id);
  // An empty choice stands for nobody or for the backlog. It is sent as unassign or to_backlog,
  // not as an empty id. The agent list keeps an empty value, and its placeholder tells who has the
  // issue and how far the work is.
  return (
    <div className="suite-drawer-fields">
      <ChoiceField
        label="Status"
        value={issue.status}
        choices={STATUSES}
        onChange={(status) => onChange({ status: status as IssueStatus })}
      />
      <ChoiceField
        label="Priority"
        value={issue.priority}
        choices={Object.keys(PRIORITY_SYMBOLS).map((priority) => [priority, capitalize(priority)])}
        onChange={(priority) => onChange({ priority: priority as IssuePriority })}
      />
      <ChoiceField
        label="Assignee"
        value={issue.assignee_user_id ?? ""}
        placeholder={nameOf(issue.assignee_user_id)}
        choices={[["", "Unassigned"], ...people.map(({ id, name }) => [id, name] as const)]}
        onChange={(id) => onChange(id ? { assignee_user_id: id } : { unassign: true })}
      />
      <ChoiceField
        label="Sprint"
        value={issue.sprint_id ?? ""}
        choices={[
          ["", "Backlog"],
          ...offered.map(
            ({ id, name, state }) =>
              [id, state === "active" ? `${name} (running)` : name, state === "closed"] as const,
          ),
        ]}
        onChange={(id) => onChange(id ? { sprint_id: id } : { to_backlog: true })}
      />
      {agents.length > 0 && (
        <ChoiceField
          label="Hand to an AI agent"
          value=""
          placeholder={issue.agent_id ? `${WORK_LABELS[work?.state ?? "working"]}: ${worker}` : "Choose…"}
          choices={agents.map(({ id, name }) => [id, name])}
          onChange={onHandOff}
        />
      )}
      {agents.length === 0 && (
        <p className="suite-hint">Hire a team member in Run, and you can hand it this issue.</p>
      )}
      {work?.state === "failed" && (
        <p className="suite-hint selectable" role="status">
          {worker} couldn't finish this{work.reason ? `: ${work.reason}` : "."}
        </p>
      )}
    </div>
  );
}
