/** A meeting as a file (.ics) that any calendar program opens. */
import ical, {
  ICalAttendeeStatus,
  type ICalCalendarMethod,
  type ICalEventRepeatingFreq,
  ICalEventStatus,
} from "ical-generator";
import type { EventResponse } from "../../src/lib/calendar/records.ts";
import { timeZoneBlock, zoned } from "../shared/timeZones.ts";
import type { Meeting } from "./meetings.ts";
import { regularStart } from "./occurrences.ts";

/** "request" invites or brings up to date, "cancel" takes back; "publish" asks for nothing. */
export type Method = "publish" | "request" | "cancel";

/** Headers of a reply. */
export const CALENDAR_FILE = { "content-type": "text/calendar; charset=utf-8" };

const STATUS: Record<EventResponse, ICalAttendeeStatus> = {
  accepted: ICalAttendeeStatus.ACCEPTED,
  tentative: ICalAttendeeStatus.TENTATIVE,
  declined: ICalAttendeeStatus.DECLINED,
};

export function calendarFile(meeting: Meeting, method: Method = "publish"): string {
  const { timeZone, recurrence } = meeting;
  const calendar = ical({
    prodId: "//Tarnwick//Calendar//EN",
    method: method.toUpperCase() as ICalCalendarMethod,
    timezone: { name: null, generator: timeZoneBlock },
  });
  const shared = {
    id: `${meeting.id}@tarnwick`,
    sequence: meeting.revision + (method === "cancel" ? 1 : 0),
    timezone: timeZone,
    summary: meeting.title,
    location: meeting.location || null,
    description: meeting.description || null,
    organizer: meeting.organizer,
    attendees: meeting.guests.map(({ email, response }) => ({
      email,
      rsvp: true,
      status: response ? STATUS[response] : ICalAttendeeStatus.NEEDSACTION,
    })),
    status: method === "cancel" ? ICalEventStatus.CANCELLED : null,
  };
  const changes = Object.entries(meeting.changes).flatMap(([key, period]) => {
    const regular = regularStart(meeting, key);
    return regular ? [{ regular, period }] : [];
  });
  const cancelled = changes.flatMap(({ regular, period }) => (period ? [] : [regular]));
  calendar.createEvent({
    ...shared,
    start: zoned(meeting.startsAt, timeZone),
    end: zoned(meeting.endsAt, timeZone),
    repeating: recurrence && {
      freq: recurrence.freq.toUpperCase() as ICalEventRepeatingFreq,
      interval: recurrence.interval,
      // Without the day, some programs go on from the end of the first short month: the 28th instead of the 31st.
      ...(recurrence.freq === "monthly" && { byMonthDay: zoned(meeting.startsAt, timeZone).day }),
      // An empty list would become a line without a date, which readers take for a broken file.
      ...(cancelled.length > 0 && { exclude: cancelled }),
    },
  });
  for (const { regular, period } of changes) {
    if (!period) continue;
    calendar.createEvent({
      ...shared,
      recurrenceId: regular,
      start: zoned(period.startsAt, timeZone),
      end: zoned(period.endsAt, timeZone),
    });
  }
  return calendar.toString();
}
