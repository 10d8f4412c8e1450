import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { LogEntry } from "../../app/suite/LogEntry.tsx";
import { NoteForm } from "../../app/suite/NoteForm.tsx";
import { SuiteDrawer } from "../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { personName } from "../../lib/format/person.ts";
import type { WorkspacePerson } from "../../services/cloud/people.ts";
import {
  commentOnItIssue,
  getItIssue,
  ISSUE_STATUS_COLUMNS,
  type IssueChange,
  type IssuePriority,
  type IssueStatus,
  type ItIssueDetails,
  PRIORITY_SYMBOLS,
  type Sprint,
  updateItIssue,
} from "./client.ts";

interface IssueDrawerProps {
  id: string;
  people: readonly WorkspacePerson[];
  sprints: readonly Sprint[];
  onClose(): void;
  /** The issue isn't any more as the board shows it. */
  onChange(): void;
}

const SHOWN_ACTIVITY = 8;

export function IssueDrawer({ id, people, sprints, onClose, onChange }: IssueDrawerProps) {
  const { data: issue, error, act } = useCloudQuery(["it-issue", id], () => getItIssue(id));
  const change = (work: () => Promise<unknown>) =>
    act(async () => {
      await work();
      onChange();
    });
  const nameOf = (userId: string | null) => personName(people.find((person) => person.id === userId));
  return (
    <SuiteDrawer title={issue?.key ?? ""} label={`Issue ${issue?.key ?? ""}`} onClose={onClose}>
      {issue && (
        <>
          <h3 className="selectable">{issue.title}</h3>
          {issue.requester_email && (
            <p className="suite-hint">Requested by {issue.requester_email} by email</p>
          )}
          {issue.description && <p className="suite-text selectable">{issue.description}</p>}
        </>
      )}
      {!issue && !error && <p className="suite-hint">Loading…</p>}
      <SuiteError text={error} />
      {issue && (
        <>
          <IssueFields
            issue={issue}
            people={people}
            sprints={sprints}
            onChange={(fields) => void change(() => updateItIssue(id, fields))}
          />
          {issue.comments.map((comment) => (
            <LogEntry key={comment.id} by={nameOf(comment.author_user_id)} at={comment.created_at}>
              {comment.body}
            </LogEntry>
          ))}
          <ul className="suite-activity">
            {issue.activity.slice(-SHOWN_ACTIVITY).map((entry, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: records without an id, which never change
              <li key={index}>
                {nameOf(entry.user_id)} changed {entry.field.replaceAll("_", " ").replace(" user id", "")}
                {entry.new && ` to ${entry.new}`}
              </li>
            ))}
          </ul>
          <NoteForm label="Add a comment" onSend={(text) => change(() => commentOnItIssue(id, text))} />
        </>
      )}
    </SuiteDrawer>
  );
}

interface IssueFieldsProps {
  issue: ItIssueDetails;
  people: readonly WorkspacePerson[];
  sprints: readonly Sprint[];
  onChange(change: IssueChange): void;
}

const STATUSES = [...ISSUE_STATUS_COLUMNS, ["cancelled", "Cancelled"]] as const;

function IssueFields({ issue, people, sprints, onChange }: IssueFieldsProps) {
  const offered = sprints.filter(({ id, state }) => state !== "closed" || id === issue.sprint_id);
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
        choices={Object.keys(PRIORITY_SYMBOLS).map((priority) => [priority, priority])}
        onChange={(priority) => onChange({ priority: priority as IssuePriority })}
      />
      <ChoiceField
        label="Assignee"
        value={issue.assignee_user_id ?? ""}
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
    </div>
  );
}
