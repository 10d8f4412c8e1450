/*
 * Edits the business hours of a service desk, where null means that targets run around the clock.
 * No field stores anything itself: each hands onSave a function that is applied to the hours as
 * they are at that time, so changes to different fields don't overwrite each other. Fields with
 * typed text also hand over a second function that puts back the value they started from.
 */
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { SavedField } from "../../../app/controls/SavedField.tsx";
import type { BusinessHours } from "../../../lib/manage/desk.ts";
import { splitList } from "./client.ts";

/**
 * The position is the day number that is stored: 0 is Monday and 6 is Sunday, unlike getDay of a
 * Date, where 0 is Sunday.
 */
const WEEKDAY_LABELS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];

type Update = (hours: BusinessHours | null) => BusinessHours | null;

interface BusinessHoursFieldsProps {
  projectId: string;
  hours: BusinessHours | null;
  disabled: boolean;
  /** Gets the hours as they are then: another field may have changed meanwhile. */
  onSave(update: Update, began?: Update): void;
}

/**
 * What ticking the box starts with: Monday to Friday in the time zone of the user's own device.
 * Unticking stores null, so ticking again begins with these values and not with the earlier ones.
 */
const officeHours = (): BusinessHours => ({
  tz: Intl.DateTimeFormat().resolvedOptions().timeZone,
  days: [0, 1, 2, 3, 4],
  start: "09:00",
  end: "17:00",
  holidays: [],
});

export function BusinessHoursFields({ projectId, hours, disabled, onSave }: BusinessHoursFieldsProps) {
  // Both functions leave null as null, so a late save of one field can't switch business hours on
  // again. With start changed from "09:00" to "08:00", the first gives the present hours with
  // "08:00", the second the same hours with "09:00".
  const set = (change: Partial<BusinessHours>, began: Partial<BusinessHours>) =>
    onSave(
      (now) => now && { ...now, ...change },
      (now) => now && { ...now, ...began },
    );
  // Decides by the days at the time of saving, not by those that were rendered. An added day goes
  // to the end: [0, 1, 2] without 1 is [0, 2], and with it again [0, 2, 1].
  const toggleDay = (day: number) =>
    onSave(
      (now) =>
        now && {
          ...now,
          days: now.days.includes(day) ? now.days.filter((other) => other !== day) : [...now.days, day],
        },
    );
  return (
    <>
      <CheckField
        checked={hours !== null}
        disabled={disabled}
        onChange={(on) => onSave(() => (on ? officeHours() : null))}
      >
        Count targets in business hours only (otherwise around the clock)
      </CheckField>
      {hours && (
        <div className="desk-hours">
          <div className="suite-bar">
            {WEEKDAY_LABELS.map((label, day) => {
              // The last open day can't be unticked, as hours without a day would never count any
              // time.
              const isOpen = hours.days.includes(day);
              return (
                <CheckField
                  key={label}
                  checked={isOpen}
                  disabled={disabled || (isOpen && hours.days.length === 1)}
                  onChange={() => toggleDay(day)}
                >
                  {label}
                </CheckField>
              );
            })}
          </div>
          <div className="suite-bar">
            <SavedField
              of={`opening of ${projectId}`}
              type="time"
              aria-label="Opens at"
              disabled={disabled}
              value={hours.start}
              onSave={(start, read) => (start ? set({ start }, { start: read }) : "Enter a time.")}
            />
            to
            <SavedField
              of={`closing of ${projectId}`}
              type="time"
              aria-label="Closes at"
              disabled={disabled}
              value={hours.end}
              onSave={(end, read) => (end ? set({ end }, { end: read }) : "Enter a time.")}
            />
            <SavedField
              of={`time zone of ${projectId}`}
              aria-label="Time zone"
              disabled={disabled}
              value={hours.tz}
              onSave={(tz, read) => set({ tz: tz.trim() }, { tz: read })}
            />
          </div>
          <SavedField
            of={`holidays of ${projectId}`}
            label="Holidays (YYYY-MM-DD, comma separated)"
            placeholder="2026-12-25, 2027-01-01"
            disabled={disabled}
            value={hours.holidays.join(", ")}
            onSave={(text, read) => {
              // Lists are compared as comma-joined text, so only a real difference is saved.
              // Typing "2026-12-25,2027-01-01" without the space splits into the same two dates
              // and sends nothing.
              const holidays = splitList(text);
              if (String(holidays) !== String(hours.holidays))
                set({ holidays }, { holidays: splitList(read) });
            }}
          />
        </div>
      )}
    </>
  );
}
