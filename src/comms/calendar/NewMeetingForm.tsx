/*
 * Shows the form for planning a meeting and sends it to the calendar. What is typed lives in two
 * drafts, one for the fields and one for a time the user picked, so it outlasts the form being
 * closed and opened again. On each render the start, end and invitees are worked out anew from
 * those drafts, and both the submit and the availability check use these derived values. Drafts
 * are emptied only after a successful create or on Cancel.
 */
import { useMemo, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import { createCalendarEvent, getFreeBusy, type Recurrence } from "./client.ts";
import { busyPeople, localDateText, localTimeText, readLocalDateTime, weekStart } from "./times.ts";
import "./meetingForm.css";

const LENGTHS = [
  [15, "15 min"],
  [30, "30 min"],
  [45, "45 min"],
  [60, "1 h"],
  [90, "1.5 h"],
  [120, "2 h"],
] as const;
const REPEATS = [
  ["", "Doesn't repeat"],
  ["daily", "Every day"],
  ["weekly", "Every week"],
  ["monthly", "Every month"],
] as const;

/**
 * The cast widens `repeat` from the bare literal, so that the draft can also hold a frequency.
 * `minutes` is text because the dropdown works with text values.
 */
const EMPTY = {
  title: "",
  minutes: "30",
  repeat: "" as "" | Recurrence["freq"],
  invitees: "",
  location: "",
  notes: "",
};

interface NewMeetingFormProps {
  /** The beginning of the one on the screen. */
  week: Date;
  /** Undefined: not known yet. */
  sendsMail: boolean | undefined;
  onDone(): void;
}

export function NewMeetingForm({ week, sendsMail, onDone }: NewMeetingFormProps) {
  const [fields, setFields, sendOnce] = useDraft("new meeting", EMPTY);
  // Merges into the newest state rather than the rendered one, so two changes in quick succession
  // don't undo each other.
  const set = (change: Partial<typeof fields>) => setFields((now) => ({ ...now, ...change }));
  // A Date is compared by identity in a dependency list. The number keeps the suggestion steady
  // when the parent passes a new Date for the same week.
  const weekTime = week.getTime();
  // Whoever comes back to the form tomorrow finds the next hour of then, unless another was chosen.
  const nextHour = useMemo(() => nextTime(new Date(weekTime)), [weekTime]);
  const [chosen, setChosen] = useDraft<typeof nextHour | null>("time of a new meeting", null);
  // Editing either field stores both in `chosen`, and from then on the suggestion is ignored.
  // `date` has the form YYYY-MM-DD, so `date.slice(8)` is the day: "2025-01-31" gives 31, which is
  // above 28 and brings up the hint for monthly meetings.
  const { date, time } = chosen ?? nextHour;
  // Serves both Cancel and a finished create. Both drafts have to be emptied, or the next meeting
  // would open with the old time.
  const end = () => {
    setFields(EMPTY);
    setChosen(null);
    onDone();
  };
  // The submit and the availability check share this one action, and so the same `busy` and
  // `error`.
  const { busy, error, run } = useAction();

  // Null for a time that can't be read or doesn't exist, such as one skipped when the clocks go
  // forward.
  const start = readLocalDateTime(`${date} ${time}`);
  // With "30" this adds 1,800,000 ms to the start. Without a start it counts from 1970, a
  // meaningless value that goes nowhere, since `create` and `check` both stop when `start` is
  // null.
  const until = new Date((start?.getTime() ?? 0) + Number(fields.minutes) * 60_000);
  const invitees = addressesIn(fields.invitees);
  const availability = useAvailability(invitees, start, until);

  const create = async () => {
    if (!start) throw new Error("Choose a day and a time that exist.");
    await createCalendarEvent({
      title: fields.title.trim(),
      starts_at: start.toISOString(),
      ends_at: until.toISOString(),
      location: fields.location,
      description: fields.notes,
      attendees: invitees,
      recurrence: fields.repeat ? { freq: fields.repeat, interval: 1 } : null,
    });
    // Reached only when the request succeeded. After a failure the fields keep what was typed.
    end();
  };

  return (
    <form
      className="calendar-panel"
      aria-label="New meeting"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void run(() => sendOnce(create));
      }}
    >
      <TextField
        aria-label="Meeting title"
        placeholder="Meeting title"
        required
        maxLength={200}
        spellCheck
        autoFocus
        value={fields.title}
        onChange={(event) => set({ title: event.target.value })}
      />
      <div className="meeting-when">
        <TextField
          type="date"
          aria-label="Date"
          value={date}
          onChange={(event) => setChosen({ date: event.target.value, time })}
        />
        <TextField
          type="time"
          aria-label="Time"
          value={time}
          onChange={(event) => setChosen({ date, time: event.target.value })}
        />
        <Dropdown
          className="is-framed"
          label="Length"
          value={fields.minutes}
          groups={toOptions(LENGTHS)}
          onChange={(minutes) => set({ minutes })}
        />
        <Dropdown
          className="is-framed"
          label="Repeat"
          value={fields.repeat}
          groups={toOptions(REPEATS)}
          onChange={(repeat) => set({ repeat: repeat as typeof fields.repeat })}
        />
      </div>
      {fields.repeat === "monthly" && Number(date.slice(8)) > 28 && (
        <p className="suite-hint">Months without a day {Number(date.slice(8))} are left out.</p>
      )}
      <div className="meeting-invite">
        <TextField
          aria-label="Invite people (emails)"
          placeholder="Invite people (emails)"
          hint={
            sendsMail === false &&
            invitees.length > 0 &&
            "Only people of this workspace will be told: no mail account is set up for it."
          }
          value={fields.invitees}
          onChange={(event) => set({ invitees: event.target.value })}
        />
        <Button onClick={() => void run(availability.check)}>Check availability</Button>
      </div>
      {availability.text && <p role="status">{availability.text}</p>}
      <TextField
        aria-label="Location or link"
        placeholder="Location or link"
        maxLength={300}
        value={fields.location}
        onChange={(event) => set({ location: event.target.value })}
      />
      <TextArea
        aria-label="Notes"
        placeholder="Notes"
        rows={2}
        value={fields.notes}
        onChange={(event) => set({ notes: event.target.value })}
      />
      {error && (
        <p className="calendar-error selectable" role="alert">
          {error}
        </p>
      )}
      <div className="meeting-buttons">
        <Button type="submit" variant="primary" busy={busy} disabled={!fields.title.trim()}>
          Create
        </Button>
        <Button variant="quiet" onClick={end}>
          Cancel
        </Button>
      </div>
    </form>
  );
}

/** Reads addresses as people type them, or copy them from a mail: "ada@x.org bob@x.org", "Ada <ada@x.org>; bob@x.org". */
export const addressesIn = (text: string): string[] =>
  text
    .split(/[,;\n]/)
    .flatMap((part) => /<([^<>]*)>/.exec(part)?.[1] ?? part.split(/\s+/))
    .filter(Boolean);

/** A time that is still to come, in the week that is shown. */
function nextTime(week: Date): { date: string; time: string } {
  const next = new Date();
  // An hour past 23 rolls over into the next day: at 23:40 this gives 00:00 tomorrow, which on a
  // Sunday already belongs to the next week.
  next.setHours(next.getHours() + 1, 0, 0, 0);
  // Holds when the week shown is the current one or a past one. A later week gets its first day at
  // 09:00 instead.
  if (weekStart(next) >= week) return { date: localDateText(next), time: localTimeText(next) };
  return { date: localDateText(week), time: "09:00" };
}

/** Who has time then. An answer counts only as long as nobody changes the people or the time. */
function useAvailability(invitees: string[], start: Date | null, end: Date) {
  // Puts people, start and end into one string that can be compared by value, as the array and the
  // dates are new on each render.
  const question = JSON.stringify([invitees, start, end]);
  const [answer, setAnswer] = useState({ question: "", text: "" });
  const check = async () => {
    if (invitees.length === 0 || !start) return;
    const busy = await getFreeBusy(invitees, start, end);
    const occupied = busyPeople(busy, start, end);
    // The server leaves out people it doesn't know, so a missing key means unknown and an empty
    // list means free.
    const unknown = invitees.filter((email) => !(email in busy));
    const free = invitees.filter((email) => email in busy && !occupied.includes(email));
    // One busy, one free and one unknown person give "Busy then: a · Free: b · Not known here: c".
    // Groups without anybody are false and get filtered out.
    const text =
      occupied.length + unknown.length === 0
        ? "Everyone is free."
        : [
            occupied.length > 0 && `Busy then: ${occupied.join(", ")}`,
            free.length > 0 && `Free: ${free.join(", ")}`,
            unknown.length > 0 && `Not known here: ${unknown.join(", ")}`,
          ]
            .filter(Boolean)
            .join(" · ");
    // Stores the question as it was when the check began. If the form changed while the request
    // ran, the two no longer match and the late answer stays hidden.
    setAnswer({ question, text });
  };
  return { check, text: answer.question === question ? answer.text : "" };
}
