import { Button } from "../../../app/controls/Button.tsx";
import { NoteForm } from "../../../app/suite/NoteForm.tsx";
import { SuiteDrawer } from "../../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { OutsideText } from "../../../conversation/answer/OutsideText.tsx";
import type { Incident } from "../../../lib/manage/observability.ts";
import {
  acknowledgeIncident,
  addIncidentNote,
  fileIncidentIssue,
  getIncident,
  resolveIncident,
  triageIncident,
} from "../client.ts";
import { formatObsDateTime, roundForDisplay } from "../texts.ts";

interface IncidentDrawerProps {
  incident: Incident;
  busy: boolean;
  /** Why the last action failed. */
  error: string | null;
  /** Shows what the action makes of the incident; answers whether it worked. */
  run(action: () => Promise<Incident>): Promise<boolean>;
  onClose(): void;
}

export function IncidentDrawer({ incident, busy, error, run, onClose }: IncidentDrawerProps) {
  const { id, title, severity, status, value, summary, it_issue_id, timeline } = incident;
  const fileIssue = async () => {
    await fileIncidentIssue(id);
    return getIncident(id);
  };
  return (
    <SuiteDrawer title={title} label={`Incident ${title}`} onClose={onClose}>
      <p className="suite-hint">
        {severity} · {status} · assigned to {assigneeOf(incident)}
        {value !== null && ` · value ${roundForDisplay(value, 3)}`}
      </p>
      <div className="suite-bar">
        {status === "triggered" && (
          <Button disabled={busy} onClick={() => void run(() => acknowledgeIncident(id))}>
            Acknowledge
          </Button>
        )}
        {status !== "resolved" && (
          <Button disabled={busy} onClick={() => void run(() => resolveIncident(id))}>
            Resolve
          </Button>
        )}
        <Button icon="sparkles" disabled={busy} onClick={() => void run(() => triageIncident(id))}>
          AI triage
        </Button>
        {!it_issue_id && (
          <Button disabled={busy} onClick={() => void run(fileIssue)}>
            File IT issue
          </Button>
        )}
      </div>
      <SuiteError text={error} />
      {summary && (
        <div className="selectable">
          <OutsideText text={summary} />
        </div>
      )}
      <NoteForm
        label="Add a note to the timeline"
        about={`incident ${id}`}
        action="Add"
        onSend={(text) => run(() => addIncidentNote(id, text))}
      />
      <ul className="suite-activity selectable">
        {timeline.toReversed().map((entry, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: counted from the oldest, which stays
          <li key={timeline.length - index}>
            {formatObsDateTime(entry.at)} — {authorOf(incident, entry)}
            {entry.text}
          </li>
        ))}
      </ul>
    </SuiteDrawer>
  );
}

const assigneeOf = ({ assignee_user_id, names }: Incident) =>
  assignee_user_id ? (names[assignee_user_id] ?? "—") : "nobody";

function authorOf({ names }: Incident, { kind, by }: Incident["timeline"][number]): string {
  if (kind !== "note") return "";
  return `${by ? (names[by] ?? "someone") : "the alert"}: `;
}
