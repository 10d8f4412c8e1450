import { Temporal } from "temporal-polyfill";
import { tzlib_get_ical_block, tzlib_get_timezones } from "timezones-ical-library";
import { z } from "zod";

/** A browser may report an older or a newer name of a zone than this computer would. */
const names = new Set([...tzlib_get_timezones()].filter((name) => !/^[CEMP]T$/.test(name)));

export const timeZone = z.string().refine((name) => names.has(name), "This time zone isn't known.");

export const zoned = (time: number, timeZone: string): Temporal.ZonedDateTime =>
  Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(timeZone);

export const timeOfDay = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/, "Write a time such as 09:00.");

/** What calendar programs need to know about a zone: its VTIMEZONE under the name that is asked for. */
export const timeZoneBlock = (name: string): string =>
  String(tzlib_get_ical_block(name)[0]).replace(/^TZID:.*$/m, `TZID:${name}`);

/** "Monday, March 3, 2025 at 9:00 – 9:30 AM GMT+1" */
export const formatPeriod = (startsAt: number, endsAt: number, timeZone: string): string =>
  new Intl.DateTimeFormat("en-US", {
    weekday: "long",
    year: "numeric",
    month: "long",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
    timeZoneName: "short",
    timeZone,
  }).formatRange(startsAt, endsAt);
