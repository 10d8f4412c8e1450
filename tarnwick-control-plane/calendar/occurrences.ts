/** When a meeting takes place: once, or again and again at the same time of day in its time zone. */
import { RRuleTemporal } from "rrule-temporal";
import { Temporal } from "temporal-polyfill";
import type { Recurrence } from "../../src/lib/calendar/records.ts";
import { zoned } from "../shared/timeZones.ts";

export interface Series {
  timeZone: string;
  /** Of the first time, in milliseconds as everywhere here. */
  startsAt: number;
  endsAt: number;
  recurrence: Recurrence | null;
  /** By the key of the occurrence; null: it is skipped. */
  changes: Record<string, Period | null>;
}

export interface Period {
  startsAt: number;
  endsAt: number;
}

export interface Occurrence extends Period {
  /** The day of the regular time, which stays when the occurrence is moved. Null for a single meeting. */
  key: string | null;
  isMoved: boolean;
}

export const overlaps = (one: Period, other: Period): boolean =>
  one.startsAt < other.endsAt && one.endsAt > other.startsAt;

/** In no order. */
export function occurrencesIn(series: Series, range: Period): Occurrence[] {
  const { startsAt, endsAt, changes } = series;
  if (!series.recurrence) {
    return overlaps(series, range) ? [{ startsAt, endsAt, key: null, isMoved: false }] : [];
  }
  const regular = regularStarts(series, { ...range, startsAt: range.startsAt - (endsAt - startsAt) })
    .map((start) => ({ ...regularPeriod(series, start), key: keyOf(start), isMoved: false }))
    .filter(({ key }) => !(key in changes));
  const moved = Object.entries(changes).flatMap(([key, period]) =>
    period ? { ...period, key, isMoved: true } : [],
  );
  return [...regular, ...moved].filter((occurrence) => overlaps(occurrence, range));
}

/** When the occurrence would be if it hadn't been changed; undefined when the meeting never takes place on that day. */
export function regularStart(series: Series, key: string): Temporal.ZonedDateTime | undefined {
  if (!/^\d{4}-\d\d-\d\d$/.test(key)) return undefined;
  try {
    const day = Temporal.PlainDate.from(key).toZonedDateTime(series.timeZone);
    const range = { startsAt: day.epochMilliseconds, endsAt: day.add({ days: 1 }).epochMilliseconds };
    return regularStarts(series, range).find((start) => keyOf(start) === key);
  } catch {
    return undefined;
  }
}

export const regularPeriod = ({ startsAt, endsAt }: Period, start: Temporal.ZonedDateTime): Period => ({
  startsAt: start.epochMilliseconds,
  endsAt: start.epochMilliseconds + endsAt - startsAt,
});

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * The rule runs over the times on the clock, without a zone: a time that a day leaves out when the clocks go forward
 * is then an hour later on that day, as in other calendars.
 */
function regularStarts({ timeZone, startsAt, recurrence }: Series, range: Period): Temporal.ZonedDateTime[] {
  if (!recurrence) return [];
  const onClock = (time: number) => zoned(time, timeZone).toPlainDateTime().toZonedDateTime("UTC");
  const rule = new RRuleTemporal({
    freq: recurrence.freq.toUpperCase() as "DAILY" | "WEEKLY" | "MONTHLY",
    interval: recurrence.interval,
    dtstart: onClock(startsAt),
    temporal: Temporal,
  });
  const [from, to] = [onClock(range.startsAt), onClock(range.endsAt)].map((time) => time.epochMilliseconds);
  return rule
    .between(new Date(Number(from) - DAY_MS), new Date(Number(to) + DAY_MS), true)
    .map((time) => time.toPlainDateTime().toZonedDateTime(timeZone))
    .filter(({ epochMilliseconds: time }) => time >= range.startsAt && time <= range.endsAt);
}

/** No meeting repeats within a day. */
const keyOf = (start: Temporal.ZonedDateTime): string => start.toPlainDate().toString();
