/** Times as the user's own clock shows them. */
import type { BusyTimes } from "./client.ts";

export const userTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";

/** Counted in calendar days: the clocks may change in between. */
export const addDays = (date: Date, days: number): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);

/** Monday, 00:00. */
export const weekStart = (date: Date): Date => addDays(date, -((date.getDay() + 6) % 7));

const twoDigits = (value: number) => String(value).padStart(2, "0");
export const localDateText = (date: Date): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
export const localTimeText = (date: Date): string =>
  `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;

/** "2025-03-10 14:00" */
export const localDateTimeText = (date: Date): string => `${localDateText(date)} ${localTimeText(date)}`;

/** Null for what is no such text, and for a day or time that doesn't exist. Without a time: at `usual`. */
export function readLocalDateTime(text: string, usual = "00:00"): Date | null {
  const [, day, time = usual] = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d))?$/.exec(text.trim()) ?? [];
  const date = new Date(`${day}T${time}`);
  return localDateTimeText(date) === `${day} ${time}` ? date : null;
}

/** Whose time overlaps the period; one that only touches it doesn't count. */
export const busyPeople = (busy: BusyTimes, start: Date, end: Date): string[] =>
  Object.entries(busy)
    .filter(([, times]) => times.some(([from, to]) => new Date(from) < end && new Date(to) > start))
    .map(([email]) => email);
