/*
 * Shows one incident in a drawer, with the actions that fit its status, a form for notes and its
 * timeline. Every change takes the same path: a button or the form calls run, which hands the
 * request to the query's act and then tells the parent. The details are mounted only once the
 * incident is loaded, so they can count on having one, while the drawer with its title and error
 * is there from the start.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { NoteForm } from "../../../app/suite/NoteForm.tsx";
import { SuiteDrawer } from "../../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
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
  id: string;
  /** The list shows it too. */
  onChange(): void;
  onClose(): void;
}

export function IncidentDrawer({ id, onChange, onClose }: IncidentDrawerProps) {
  const { data, error, busy, act } = useCloudQuery(["obs-incident", id], () => getIncident(id));
  const run = async (action: () => Promise<unknown>) => {
    const isDone = await act(action);
    // Called after a failure too, so the list behind the drawer is reloaded either way.
    onChange();
    return isDone;
  };
  const title = data?.title ?? "Incident";
  return (
    <SuiteDrawer title={title} label={`Incident ${title}`} onClose={onClose}>
      <SuiteError text={error} />
      {data && <IncidentDetails incident={data} busy={busy} run={run} />}
    </SuiteDrawer>
  );
}

interface IncidentDetailsProps {
  incident: Incident;
  busy: boolean;
  /** Answers whether it worked. */
  run(action: () => Promise<unknown>): Promise<boolean>;
}

/**
 * The buttons follow the incident: "triggered" can be acknowledged or resolved, any other status
 * short of "resolved" can only be resolved. Triage is offered in every status, and filing an issue
 * only while none is linked.
 */
function IncidentDetails({ incident, busy, run }: IncidentDetailsProps) {
  const { id, severity, status, value, summary, it_issue_id, timeline } = incident;
  // The value is compared with null, so that a measured 0 is still shown. The timeline is turned
  // round on a copy, which leaves the query's data as it is. Keys count from the far end: of three
  // entries the top one has key 3, and a fourth gets key 4 while the others keep theirs.
  return (
    <>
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
          <Button disabled={busy} onClick={() => void run(() => fileIncidentIssue(id))}>
            File IT issue
          </Button>
        )}
      </div>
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
    </>
  );
}

/**
 * Tells two cases apart: "nobody" when no one is assigned, and a dash when someone is but the
 * incident brings no name for that id.
 */
const assigneeOf = ({ assignee_user_id, names }: Incident) =>
  assignee_user_id ? (names[assignee_user_id] ?? "—") : "nobody";

/**
 * Only notes name an author; other kinds give an empty text, so no stray colon stands before them.
 * A note without an author id counts as the alert's, and one with an id that has no name as by
 * "someone".
 */
function authorOf({ names }: Incident, { kind, by }: Incident["timeline"][number]): string {
  if (kind !== "note") return "";
  return `${by ? (names[by] ?? "someone") : "the alert"}: `;
}
