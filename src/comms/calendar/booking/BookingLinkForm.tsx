/*
 * Shows the form for a new booking link and creates the page from it. The fields are kept in a
 * draft, and the numeric choices stay text until they are sent. One time range is entered and
 * applied to each ticked day. A successful create and Cancel both go through the same closing
 * step, which empties the draft before telling the parent.
 */
import type { FormEvent } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import type { CloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { BOOKING_DAYS, type BookingDay, createBookingPage } from "../client.ts";
import { userTimeZone } from "../times.ts";

const BOOKING_DURATIONS = [15, 20, 30, 45, 60, 90, 120] as const;
/**
 * Minutes paired with their labels: 240 is 4 × 60, and 1440 is 24 × 60.
 */
const NOTICES = [
  [0, "No notice"],
  [60, "1 h notice"],
  [240, "4 h notice"],
  [1440, "1 day notice"],
] as const;

/**
 * The first five booking days are Monday to Friday. The cast to a readonly list lets the draft
 * hold any selection of days, not just this slice.
 */
const FIRST = {
  title: "Meeting",
  minutes: "30",
  days: BOOKING_DAYS.slice(0, 5) as readonly BookingDay[],
  from: "09:00",
  to: "17:00",
  notice: "240",
  location: "",
};

interface BookingLinkFormProps {
  /** Makes a change and loads the links again. */
  act: CloudQuery<unknown>["act"];
  onClose(): void;
}

export function BookingLinkForm({ act, onClose }: BookingLinkFormProps) {
  const [fields, setFields, sendOnce] = useDraft("new booking link", FIRST);
  const set = (change: Partial<typeof fields>) => setFields((now) => ({ ...now, ...change }));
  // The submit button compares `from` and `to` as text, which works because time fields give
  // zero-padded HH:MM: "09:00" comes before "17:00", while "17:00" to "17:00" is refused as an
  // empty range.
  const { days, from, to } = fields;
  // A day ticked again goes to the end of the list. The order doesn't matter, because `hours` is
  // keyed by day and the checkboxes follow `BOOKING_DAYS`.
  const toggleDay = (day: BookingDay) =>
    set({ days: days.includes(day) ? days.filter((other) => other !== day) : [...days, day] });

  const close = () => {
    setFields(FIRST);
    onClose();
  };

  const create = async (event: FormEvent) => {
    event.preventDefault();
    // Each day maps to a list of ranges, here with just one: Monday and Tuesday from 09:00 to
    // 17:00 become `mon: [["09:00", "17:00"]]` and the same for `tue`. The time zone goes along
    // because these clock times mean nothing without it.
    const isCreated = await sendOnce(() =>
      act(() =>
        createBookingPage({
          title: fields.title.trim(),
          duration_min: Number(fields.minutes),
          hours: Object.fromEntries(days.map((day) => [day, [[from, to]]])),
          min_notice_min: Number(fields.notice),
          location: fields.location.trim(),
          tz: userTimeZone(),
        }),
      ),
    );
    // Closing empties the draft, so it has to wait for a truthy result. Otherwise the form stays
    // open with its fields.
    if (isCreated) close();
  };

  return (
    <form className="calendar-panel" aria-label="New link" onSubmit={create}>
      <TextField
        label="Link title"
        autoFocus
        spellCheck
        maxLength={200}
        value={fields.title}
        onChange={(event) => set({ title: event.target.value })}
      />
      <div className="meeting-when">
        <Dropdown
          className="is-framed"
          label="Length"
          value={fields.minutes}
          groups={toOptions(BOOKING_DURATIONS.map((minutes) => [minutes, `${minutes} min`]))}
          onChange={(minutes) => set({ minutes })}
        />
        <TextField
          type="time"
          label="From"
          value={from}
          onChange={(event) => set({ from: event.target.value })}
        />
        <TextField type="time" label="To" value={to} onChange={(event) => set({ to: event.target.value })} />
        <Dropdown
          className="is-framed"
          label="Notice"
          value={fields.notice}
          groups={toOptions(NOTICES)}
          onChange={(notice) => set({ notice })}
        />
      </div>
      <div className="booking-days">
        {BOOKING_DAYS.map((day) => (
          <label key={day}>
            <input type="checkbox" checked={days.includes(day)} onChange={() => toggleDay(day)} />
            {day.charAt(0).toUpperCase() + day.slice(1)}
          </label>
        ))}
      </div>
      <TextField
        label="Where"
        placeholder="Where (video link, phone, address)"
        maxLength={300}
        hint={`Times are in ${userTimeZone()}. Busy time on your calendar is never offered.`}
        value={fields.location}
        onChange={(event) => set({ location: event.target.value })}
      />
      <div className="meeting-buttons">
        <Button
          type="submit"
          variant="primary"
          disabled={!fields.title.trim() || days.length === 0 || !(from < to)}
        >
          Create link
        </Button>
        <Button variant="quiet" onClick={close}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
