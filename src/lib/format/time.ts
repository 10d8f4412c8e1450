/** Ages and times as people read them. */

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const UNITS = [
  ["w", 7 * DAY],
  ["d", DAY],
  ["h", HOUR],
  ["m", MINUTE],
] as const;

/** In whole units, the largest that fits: "45s", "5m", "3h", "2d", "6w". */
export function formatAge(ms: number, largest: "w" | "d" = "w"): string {
  const units = largest === "d" ? UNITS.slice(1) : UNITS;
  const [unit, size] = units.find(([, size]) => ms >= size) ?? ["s", SECOND];
  return `${Math.max(0, Math.floor(ms / size))}${unit}`;
}

/** "just now", "5m", "3h", "2d". */
export function formatShortAge(time: string | number, now = Date.now()): string {
  const age = now - new Date(time).getTime();
  return age < MINUTE ? "just now" : formatAge(age, "d");
}

type Time = string | number | null | undefined;

/** "just now", "5m ago", "3h ago", "2d ago"; after a month the date; "" for no time. */
export function formatRelativeTime(time: Time, now = Date.now()): string {
  const date = readTime(time);
  if (!date) return "";
  const age = now - date.getTime();
  if (age < MINUTE) return "just now";
  return age < 30 * DAY ? `${formatAge(age, "d")} ago` : formatDate(time);
}

const dateOnly = new Intl.DateTimeFormat([], { dateStyle: "medium" });

/** The user's local date, "Dec 25, 2026"; "" for no time. */
export function formatDate(time: Time): string {
  const date = readTime(time);
  return date ? dateOnly.format(date) : "";
}

/** "Dec 25, 2026" for the day "2026-12-25", which is the same day in every time zone. */
export function formatDay(day: string, locale?: string): string {
  const date = readTime(day);
  return date ? date.toLocaleDateString(locale, { dateStyle: "medium", timeZone: "UTC" }) : day;
}

const dateAndTime = new Intl.DateTimeFormat([], { dateStyle: "medium", timeStyle: "short" });

/** The user's local date and time; "" for no time. */
export function formatDateTime(time: Time): string {
  const date = readTime(time);
  return date ? dateAndTime.format(date) : "";
}

function readTime(time: Time): Date | null {
  const date = new Date(time ?? "");
  return Number.isNaN(date.getTime()) ? null : date;
}
