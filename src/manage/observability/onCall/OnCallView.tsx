/*
 * Lists the on-call rotations with who is on call, and lets those who may configure them add and
 * delete some. The parent owns the query of schedules and passes it in, so changes run through
 * that query's act. Creating, deleting and restoring share run, which tells the parent after a
 * success. The coming shifts of a rotation have a query of their own in its row.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { type CloudQuery, useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { NewRotation, OnCallSchedule } from "../../../lib/manage/alerts.ts";
import {
  createOnCallSchedule,
  deleteOnCallSchedule,
  listShifts,
  restoreOnCallSchedule,
} from "../setupClient.ts";
import { formatObsDateTime, formatShiftLength } from "../texts.ts";
import { RotationForm } from "./RotationForm.tsx";

interface Member {
  id: string;
  name: string;
}

interface OnCallViewProps {
  canConfigure: boolean;
  /**
   * The whole query rather than its data, since this view needs its error and act as well.
   */
  schedules: CloudQuery<OnCallSchedule[]>;
  members: readonly Member[];
  onChange(): void;
}

export function OnCallView({ canConfigure, schedules, members, onChange }: OnCallViewProps) {
  const { data, error, act } = schedules;
  const run = async (action: () => Promise<unknown>) => {
    const isDone = await act(action);
    // Only a success is reported. The answer also goes back to the form, which keeps its fields on
    // false, and to remove, which then offers no undo.
    if (isDone) onChange();
    return isDone;
  };
  // The undo appears only once the deletion has worked. Restoring goes through run again, so the
  // parent hears of that too.
  const remove = async ({ id, name }: OnCallSchedule) => {
    if (await run(() => deleteOnCallSchedule(id)))
      showUndo(`“${name}” deleted`, () => void run(() => restoreOnCallSchedule(id)));
  };
  return (
    <>
      <SuiteError text={error} />
      {data?.length === 0 && <p className="suite-hint">No on-call schedules yet.</p>}
      <ul className="suite-rows">
        {data?.map((schedule) => (
          <Rotation
            key={schedule.id}
            schedule={schedule}
            members={members}
            onDelete={canConfigure ? () => void remove(schedule) : undefined}
          />
        ))}
      </ul>
      {canConfigure && (
        <RotationForm
          members={members}
          onCreate={(rotation: NewRotation) => run(() => createOnCallSchedule(rotation))}
        />
      )}
    </>
  );
}

interface RotationProps {
  schedule: OnCallSchedule;
  members: readonly Member[];
  /**
   * Absent when the user may not configure; the row then has no Delete button.
   */
  onDelete?(): void;
}

function Rotation({ schedule, members, onDelete }: RotationProps) {
  const { name, names, on_call, rotation_hours, escalate_after_minutes } = schedule;
  const [isOpen, setOpen] = useState(false);
  // The schedule's own names come first, then the members, then "someone". A person who is no
  // longer among the members can thus still be named if the schedule knows them.
  const nameOf = (id: string) => names[id] ?? members.find((member) => member.id === id)?.name ?? "someone";
  return (
    <li>
      <div className="suite-row">
        <span>
          <strong>{name}</strong> On call: {on_call ? nameOf(on_call) : "nobody"}
          <br />
          <small>
            {formatShiftLength(rotation_hours)} shifts · escalates after {escalate_after_minutes} min
          </small>
        </span>
        <Button variant="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          Next 2 weeks
        </Button>
        {onDelete && (
          <Button variant="quiet" onClick={onDelete}>
            Delete
          </Button>
        )}
      </div>
      {isOpen && <Shifts id={schedule.id} nameOf={nameOf} />}
    </li>
  );
}

/**
 * Mounted only while the row is open, so no shifts are asked for before that. It passes no number
 * of days: the button's "Next 2 weeks" rests on the default of 14 in listShifts, and the two must
 * change together. Shifts are keyed by their start, which has to be unique within a schedule.
 */
function Shifts({ id, nameOf }: { id: string; nameOf(userId: string): string }) {
  const { data, error } = useCloudQuery(["obs-shifts", id], () => listShifts(id));
  return (
    <>
      <SuiteError text={error} />
      <ul className="suite-activity">
        {data?.map(({ starts_at, user_id }) => (
          <li key={starts_at}>
            {formatObsDateTime(starts_at)} — {nameOf(user_id)}
          </li>
        ))}
      </ul>
    </>
  );
}
