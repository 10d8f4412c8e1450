/*
 * Serves the calendar over HTTP: listing, creating, answering, changing and cancelling meetings,
 * the .ics download and free/busy times. Requests are validated and their times turned into epoch
 * milliseconds; the handlers then load the meeting through a function that also checks access, and
 * leave storage to the meeting functions. Whatever guests must hear about is written and told in
 * one transaction.
 */
import { z } from "zod";
import { type CalendarEvent, FREQUENCIES, RESPONSES } from "../../src/lib/calendar/records.ts";
import { findMember } from "../accounts/accounts.ts";
import type { App, Services } from "../group.ts";
import { notify } from "../notifications/notifications.ts";
import { failure } from "../shared/errors.ts";
import { formatPeriod, timeZone } from "../shared/timeZones.ts";
import { valid } from "../shared/validation.ts";
import { CALENDAR_FILE, calendarFile } from "./calendarFile.ts";
import { eventTarget, type TellGuests } from "./invitations.ts";
import {
  busyTimes,
  changeOccurrence,
  createMeeting,
  deleteMeeting,
  findMeeting,
  findOwnMeeting,
  getMeeting,
  listMeetingTimes,
  mayChange,
  respond,
  responseOf,
} from "./meetings.ts";
import { type Period, regularPeriod, regularStart } from "./occurrences.ts";

/**
 * Needs a "Z" or an offset, since a bare local time would be ambiguous. 2025-03-03T09:00:00+01:00
 * and 2025-03-03T08:00:00Z give the same number.
 */
const time = z.iso.datetime({ offset: true }).transform((text) => Date.parse(text));
const END_FIRST = "The end must be after the start.";
/**
 * 400 days, so that a whole calendar year fits with room to spare. The same limit holds for the
 * range of a query and the length of one meeting.
 */
const LONGEST_RANGE_MS = 400 * 24 * 3600_000;
const rangeFields = z.object({ start: time, end: time });
const toRange = ({ start, end }: z.output<typeof rangeFields>): Period => {
  if (start >= end) throw failure(422, END_FIRST);
  if (end - start > LONGEST_RANGE_MS) throw failure(422, "Ask for a year at most.");
  return { startsAt: start, endsAt: end };
};

const periodFields = { starts_at: time, ends_at: time };
/**
 * Strict, so a meeting that ends the moment it starts is refused as well.
 */
const isPeriod = ({ starts_at, ends_at }: { starts_at: number; ends_at: number }) => starts_at < ends_at;

const address = z.string().trim().max(200).pipe(z.email("Invite people by their email addresses."));
const newMeeting = z
  .object({
    ...periodFields,
    tz: timeZone,
    title: z.string().trim().min(1, "Give the meeting a title.").max(200),
    location: z.string().trim().max(300).default(""),
    description: z.string().trim().max(20_000).default(""),
    attendees: z.array(address).max(200).default([]),
    recurrence: z
      .object({ freq: z.enum(FREQUENCIES), interval: z.int().min(1).max(100) })
      .nullable()
      .default(null),
  })
  .refine(isPeriod, END_FIRST)
  // One that repeats takes place as often at once as it begins while it lasts.
  .refine(
    ({ starts_at, ends_at }) => ends_at - starts_at <= LONGEST_RANGE_MS,
    "A meeting takes a year at most.",
  );

/**
 * The first form that fits wins and drops unknown fields: a body with both cancel and new times
 * counts as a cancellation. The handler can therefore tell the forms apart by which field is
 * present.
 */
const occurrenceChange = z.union([
  z.object({ occurrence: z.string(), cancel: z.literal(true) }),
  z.object({ occurrence: z.string(), reset: z.literal(true) }),
  z.object({ occurrence: z.string(), ...periodFields }).refine(isPeriod, END_FIRST),
]);

export function mountMeetings(app: App, { db, mail }: Services, tellGuests: TellGuests): void {
  app.get("/v1/calendar/events", valid("query", rangeFields), (c) => {
    const { account } = c.var;
    const times = listMeetingTimes(db, account, toRange(c.req.valid("query")));
    const events = times.map(
      ({ meeting, startsAt, endsAt, key, isMoved }): CalendarEvent => ({
        id: meeting.id,
        title: meeting.title,
        location: meeting.location,
        description: meeting.description,
        all_day: false,
        occurrence_start: new Date(startsAt).toISOString(),
        occurrence_end: new Date(endsAt).toISOString(),
        ...(key && { occurrence_key: key }),
        recurrence: meeting.recurrence,
        organizer: meeting.accountId === account.id,
        can_change: mayChange(db, account, meeting),
        response: responseOf(meeting, account),
        moved: isMoved,
      }),
    );
    return c.json({ events, sends_mail: mail.ready });
  });

  app.post("/v1/calendar/events", valid("json", newMeeting), (c) => {
    const { account } = c.var;
    const { tz, starts_at, ends_at, attendees, ...fields } = c.req.valid("json");
    const times = { timeZone: tz, startsAt: starts_at, endsAt: ends_at };
    const title = `${account.name} invited you to “${fields.title}”`;
    // If telling the guests throws, the meeting isn't kept either, so nobody organizes a meeting
    // that its guests never heard of.
    const id = db.transaction(() => {
      const meeting = createMeeting(db, account, { ...fields, ...times }, attendees);
      tellGuests(meeting, { title, method: "request" });
      return meeting.id;
    });
    return c.json({ id }, 201);
  });

  app.post(
    "/v1/calendar/events/:id/respond",
    valid("json", z.object({ response: z.enum(RESPONSES) })),
    (c) => {
      const { account } = c.var;
      const { response } = c.req.valid("json");
      const meeting = findMeeting(db, account, c.req.param("id"));
      // The organizer has no row among the guests where an answer could be stored.
      if (meeting.accountId === account.id) throw failure(403, "You organize this meeting.");
      // Compared with the answer loaded before the update. Sending the same answer twice stores it
      // again but tells the organizer only once.
      const isNew = responseOf(meeting, account) !== response;
      respond(db, meeting, account, response);
      if (isNew)
        notify(db, meeting.accountId, {
          title: `${account.name} ${ANSWERED[response]} “${meeting.title}”`,
          target: eventTarget(meeting.id),
        });
      return c.json({ response });
    },
  );

  app.delete("/v1/calendar/events/:id", (c) => {
    const { account } = c.var;
    const meeting = findOwnMeeting(db, account, c.req.param("id"));
    db.transaction(() => {
      deleteMeeting(db, meeting);
      // The meeting in memory outlives its rows, so the guests can still be told. A single meeting
      // that is over disappears quietly; a repeating one has no end, so its guests are always
      // told.
      if (meeting.recurrence || meeting.endsAt > Date.now())
        tellGuests(meeting, { title: `${account.name} cancelled “${meeting.title}”`, method: "cancel" });
    });
    return c.body(null, 204);
  });

  app.post("/v1/calendar/events/:id/occurrence", valid("json", occurrenceChange), (c) => {
    const { account } = c.var;
    const change = c.req.valid("json");
    const meeting = findOwnMeeting(db, account, c.req.param("id"));
    // Turns the key, such as "2025-03-24", into the regular start on that day. A day outside the
    // series stops here, before anything is written, even when it is only to be reset.
    const regular = regularStart(meeting, change.occurrence);
    if (!regular) throw failure(422, "The meeting doesn't take place on this day.");
    const usual = regularPeriod(meeting, regular);
    // False for a cancellation or a reset, which bring no times of their own.
    const to = "starts_at" in change && { startsAt: change.starts_at, endsAt: change.ends_at };
    const text = ({ startsAt, endsAt }: Period) => formatPeriod(startsAt, endsAt, meeting.timeZone);
    db.transaction(() => {
      changeOccurrence(db, meeting, change.occurrence, to || ("cancel" in change ? "skipped" : "regular"));
      // Read again, because the calendar file needs the new change and the raised revision, which
      // the meeting loaded above doesn't have.
      tellGuests(getMeeting(db, meeting.id) ?? meeting, {
        title: `${account.name} ${"cancel" in change ? "skips" : "moved"} “${meeting.title}” once`,
        body: to ? `${text(to)}, instead of ${text(usual)}` : text(usual),
        method: "request",
      });
    });
    return c.json({ occurrence: change.occurrence });
  });

  app.get("/v1/calendar/events/:id/ics", (c) => {
    // Whoever takes part may download the file, not only the organizer.
    const meeting = findMeeting(db, c.var.account, c.req.param("id"));
    return c.body(calendarFile(meeting), 200, CALENDAR_FILE);
  });

  /** An address that is missing in the reply isn't known here: nobody may take that for free time. */
  app.get(
    "/v1/calendar/freebusy",
    valid("query", rangeFields.extend({ emails: z.string().max(10_000) })),
    (c) => {
      const { emails, ...rest } = c.req.valid("query");
      const range = toRange(rest);
      // Hundreds of spellings of one address are one look into the calendar.
      const known = new Map<string, Date[][]>();
      const busy = emails.split(",").flatMap((email) => {
        const member = findMember(db, c.var.account.tenantId, email.trim());
        if (!member) return [];
        const times = known.get(member.id) ?? busyTimes(db, member, range).map(toPair);
        known.set(member.id, times);
        return [[email, times]];
      });
      // Exact repetitions of an address fall together here, as they share one key. The dates
      // become ISO strings in the JSON.
      return c.json({ busy: Object.fromEntries(busy) });
    },
  );
}

const ANSWERED = { accepted: "comes to", tentative: "may come to", declined: "doesn't come to" };
const toPair = ({ startsAt, endsAt }: Period) => [new Date(startsAt), new Date(endsAt)];
