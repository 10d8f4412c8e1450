/*
 * Shows one issue beside the board: its text, fields, attachments, comments and latest activity,
 * with a form for a new comment. The issue is read again at an interval while the drawer is open.
 * Edits, hand-offs and comments go through one wrapper that also tells the board to reload, while
 * opening an attachment uses act directly, since it changes nothing the board shows.
 */
import { changeFields } from "../../app/changeFields.ts";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { LogEntry } from "../../app/suite/LogEntry.tsx";
import { SuiteDrawer } from "../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { OutsideText } from "../../conversation/answer/OutsideText.tsx";
import type { IssueChange, ItIssueDetails, Sprint } from "../../lib/manage/it.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import type { Colleagues } from "../useColleagues.ts";
import {
  assignIssueToAgent,
  commentOnItIssue,
  getIssueFileUrl,
  getItIssue,
  updateItIssue,
} from "./client.ts";
import { formatSlaTime, SlaBadge } from "./desk/SlaBadge.tsx";
import { IssueCommentForm } from "./IssueCommentForm.tsx";
import { IssueFields } from "./IssueFields.tsx";
import "./issueDrawer.css";

interface IssueDrawerProps {
  id: string;
  colleagues: Colleagues;
  sprints: readonly Sprint[];
  onClose(): void;
  /** The issue isn't any more as the board shows it. */
  onChange(): void;
}

/**
 * Counted from the end of the list: of 12 entries, the 5th to the 12th are shown.
 */
const SHOWN_ACTIVITY = 8;
const REFRESH_MS = 5000;
/**
 * Used for public comments alone. One without an email state yet is worded as waiting.
 */
const EMAIL_WORDS = { sent: "emailed", failed: "emailed (failed)", waiting: "email on its way" };

/**
 * Sends a change together with the values the person saw when making it. Those four fields go to
 * changeFields, and the inner read hides the outer one on purpose of scope: what reaches
 * updateItIssue is whatever changeFields passes to its callback.
 */
function changeIssue({ id, ...issue }: ItIssueDetails, change: IssueChange) {
  const { status, priority, assignee_user_id, sprint_id } = issue;
  const read = { status, priority, assignee_user_id, sprint_id };
  return changeFields(id, change, read, (read) => updateItIssue(id, change, read));
}

/**
 * The id is part of the query key, so each issue has its own answer. Until that arrives the title
 * is blank, and a loading hint stands in unless there is an error.
 */
export function IssueDrawer({ id, colleagues, sprints, onClose, onChange }: IssueDrawerProps) {
  const {
    data: issue,
    error,
    act,
  } = useCloudQuery(["it-issue", id], () => getItIssue(id), {
    // What an agent or a colleague writes meanwhile.
    refreshEvery: REFRESH_MS,
  });
  const { nameOf } = colleagues;
  // Returns what act returns, which the comment form receives as the result of its onSend.
  const change = (work: () => Promise<unknown>) =>
    act(async () => {
      // The board is told only after the work has succeeded; if it rejects, onChange isn't
      // reached.
      await work();
      onChange();
    });
  // Comments by an agent are drawn with OutsideText, those by people or from mail with LinkedText.
  // In the activity, field names are made readable: "assignee_user_id" becomes "assignee user id"
  // and then "assignee". An entry without a new value, as when a field was emptied, leaves out the
  // "to" part.
  return (
    <SuiteDrawer title={issue?.key ?? ""} label={`Issue ${issue?.key ?? ""}`} onClose={onClose}>
      {issue && <IssueText issue={issue} />}
      {!issue && !error && <p className="suite-hint">Loading…</p>}
      <SuiteError text={error} />
      {issue && (
        <>
          <IssueFields
            issue={issue}
            colleagues={colleagues}
            sprints={sprints}
            onChange={(fields) => void change(() => changeIssue(issue, fields))}
            onHandOff={(agentId) => void change(() => assignIssueToAgent(id, agentId))}
          />
          {issue.files.length > 0 && (
            <IssueFiles
              files={issue.files}
              onOpen={(fileId) => void act(async () => openExternalUrl(await getIssueFileUrl(id, fileId)))}
            />
          )}
          {issue.comments.map((comment) => (
            <LogEntry
              key={comment.id}
              by={nameOf(comment.author_user_id, comment.agent_id)}
              at={comment.created_at}
              notes={[
                comment.source === "email" && "by email",
                comment.public && EMAIL_WORDS[comment.email_state ?? "waiting"],
              ]}
            >
              {comment.agent_id ? (
                <OutsideText text={comment.body} />
              ) : (
                <LinkedText own text={comment.body} />
              )}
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
          <IssueCommentForm
            issueId={id}
            requester={issue.requester_email}
            onSend={(text, isPublic) => change(() => commentOnItIssue(id, text, isPublic))}
          />
        </>
      )}
    </SuiteDrawer>
  );
}

/**
 * Requester, description and SLA are each optional and leave no empty line behind. The answered
 * mark depends on responded_at, and the resolve time is shown either way.
 */
function IssueText({ issue }: { issue: ItIssueDetails }) {
  const { title, requester_email, description, sla } = issue;
  return (
    <>
      <h3 className="selectable">{title}</h3>
      {requester_email && <p className="suite-hint">Requested by {requester_email} by email</p>}
      {description && (
        <p className="suite-text selectable">
          <LinkedText own text={description} />
        </p>
      )}
      {sla && (
        <p className="suite-hint">
          SLA · respond by {formatSlaTime(sla.respond_by)}
          {sla.responded_at && " (answered)"} · resolve by {formatSlaTime(sla.resolve_by)}{" "}
          <SlaBadge issue={issue} />
        </p>
      )}
    </>
  );
}

interface IssueFilesProps {
  files: ItIssueDetails["files"];
  onOpen(id: string): void;
}

/**
 * A button with aria-disabled still receives clicks, so the handler has to check the status
 * itself. A file with any status but "clean" shows that status after its name.
 */
const IssueFiles = ({ files, onOpen }: IssueFilesProps) => (
  <div>
    <h4>Attachments</h4>
    {files.map(({ id, name, status }) => (
      <button
        key={id}
        type="button"
        className="issue-file"
        // Not "disabled": the tooltip says why it can't be opened.
        aria-disabled={status !== "clean"}
        data-tip={fileTip(name, status)}
        onClick={() => status === "clean" && onOpen(id)}
      >
        {name}
        {status !== "clean" && ` (${status})`}
      </button>
    ))}
  </div>
);

/**
 * Every status other than "clean" and "scanning" gets the last text, including one added later.
 */
function fileTip(name: string, status: string): string {
  if (status === "clean") return `Download ${name}`;
  return status === "scanning" ? "Checking for viruses…" : "Not available: it failed the virus check";
}
