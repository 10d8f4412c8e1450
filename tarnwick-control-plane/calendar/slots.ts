/*
 * Turns weekly opening hours into bookable times. freeSlots walks the calendar days of the offer's
 * time zone, cuts each opening into back-to-back slots and drops those that are too soon, out of
 * range or overlap a busy period.
 */
import { Temporal } from "temporal-polyfill";
import { BOOKING_DAYS, type BookingDay } from "../../src/lib/calendar/records.ts";
import { zoned } from "../shared/timeZones.ts";
import { overlaps, type Period } from "./occurrences.ts";

export interface Offer {
  /** Of the weekly hours. */
  timeZone: string;
  /** From and to, such as "09:00"; a day that is missing is closed. */
  hours: Partial<Record<BookingDay, [string, string][]>>;
  durationMin: number;
  minNoticeMin: number;
}

const MINUTE_MS = 60_000;

/** What can be booked within the range, earliest first. */
export function freeSlots(offer: Offer, busy: readonly Period[], range: Period, now = Date.now()): Period[] {
  const { timeZone, hours, durationMin, minNoticeMin } = offer;
  const earliest = Math.max(range.startsAt, now + minNoticeMin * MINUTE_MS);
  // Keyed by start, so opening hours that overlap offer the same time once.
  const slots = new Map<number, Period>();
  const lastDay = zoned(range.endsAt, timeZone).toPlainDate();
  let day = zoned(earliest, timeZone).toPlainDate();
  for (; Temporal.PlainDate.compare(day, lastDay) <= 0; day = day.add({ days: 1 })) {
    const at = (time: string) => day.toZonedDateTime({ timeZone, plainTime: time }).epochMilliseconds;
    for (const [from, to] of hours[BOOKING_DAYS[day.dayOfWeek - 1] ?? "mon"] ?? []) {
      const closesAt = at(to);
      let startsAt = at(from);
      // From 09:00 to 10:00 with 25 minutes gives 09:00 and 09:25; 09:50 would end after closing.
      // A busy period removes slots without shifting later ones. durationMin must be above zero,
      // or the loop never advances.
      for (let endsAt: number; startsAt < closesAt; startsAt = endsAt) {
        endsAt = startsAt + durationMin * MINUTE_MS;
        const slot = { startsAt, endsAt };
        const isOpen = startsAt >= earliest && startsAt < range.endsAt && endsAt <= closesAt;
        if (isOpen && !busy.some((period) => overlaps(period, slot))) slots.set(startsAt, slot);
      }
    }
  }
  return [...slots.values()].sort((one, other) => one.startsAt - other.startsAt);
}
