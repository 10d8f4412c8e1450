/*
 * Describes when a desk is open and counts working time along those openings. The schema checks
 * the hours; the clock then walks from day to day, skips closed ones and uses up the duration
 * until it fits into an opening.
 */
import { Temporal } from "temporal-polyfill";
import { z } from "zod";
import { timeOfDay, timeZone, zoned } from "../../../shared/timeZones.ts";

export const workingHours = z
  .object({
    tz: timeZone,
    /** From 0, Monday, to 6. */
    days: z.array(z.int().min(0).max(6)).min(1, "The desk has to be open on one day at least."),
    start: timeOfDay,
    end: timeOfDay,
    holidays: z.array(z.iso.date("Write holidays such as 2026-12-25.")).max(1000),
  })
  .refine(({ start, end }) => start < end, "The desk has to close after it opens.");
export type WorkingHours = z.infer<typeof workingHours>;

const FIRST_DAY = Temporal.PlainDate.from("1970-01-01");

interface Opening {
  startsAt: number;
  endsAt: number;
}

/** Answers a function that adds milliseconds of working time to a time; without hours the clock runs on. */
export function workingClock(hours: WorkingHours | null): (from: number, duration: number) => number {
  if (!hours) return (from, duration) => from + duration;
  const holidays = new Set(hours.holidays);
  const read = (day: number): Opening | null => {
    const date = FIRST_DAY.add({ days: day });
    // Temporal counts weekdays from 1, Monday, to 7, while `days` begins at 0. Holidays match by
    // their ISO date.
    if (!hours.days.includes(date.dayOfWeek - 1) || holidays.has(date.toString())) return null;
    // Converted for each date, since the offset of a zone can change between two days.
    const at = (plainTime: string) =>
      date.toZonedDateTime({ timeZone: hours.tz, plainTime }).epochMilliseconds;
    return { startsAt: at(hours.start), endsAt: at(hours.end) };
  };
  // A board asks for the same days for each of its issues.
  const known = new Map<number, Opening | null>();
  const openingOn = (day: number) => {
    let opening = known.get(day);
    // Undefined means not worked out yet; null is a known closed day and is kept too.
    if (opening === undefined) {
      opening = read(day);
      known.set(day, opening);
    }
    return opening;
  };
  return (from, duration) => {
    let left = duration;
    // Starts on the date that `from` has in the desk's zone, which may differ from the date in
    // UTC. The loop has no limit of its own: it ends because one weekday at least is open and the
    // list of holidays is finite.
    for (let day = FIRST_DAY.until(zoned(from, hours.tz).toPlainDate()).days; ; day++) {
      const opening = openingOn(day);
      if (!opening || opening.endsAt <= from) continue;
      const begin = Math.max(from, opening.startsAt);
      // Time that runs out exactly at closing ends there, not at the next opening: 8 hours from
      // 09:00 give 17:00.
      if (begin + left <= opening.endsAt) return begin + left;
      left -= opening.endsAt - begin;
    }
  };
}
