/** When an automation is due, from what the user wrote: "every weekday at 9am", "every 2 hours", "0 9 * * 1". */
import { Cron } from "croner";

/** Where only days are named. */
const USUAL_HOUR = 9;
const DAYS = ["sun", "mon", "tue", "wed", "thu", "fri", "sat"];
const DAY_GROUPS: Record<string, string> = {
  day: "*",
  days: "*",
  daily: "*",
  weekday: "1-5",
  weekdays: "1-5",
  weekend: "0,6",
  weekends: "0,6",
};
const FILLERS = new Set(["every", "each", "on", "at", "and", "the"]);
const NAMED_HOURS: Record<string, string> = { noon: "12:00", midnight: "0:00" };

/** The next time after `after`, by the computer's clock; null when the words aren't understood. */
export function nextScheduledTime(schedule: string, after: Date): Date | null {
  const times = cronsOf(schedule).flatMap((cron) => {
    try {
      return new Cron(cron, { mode: "5-part" }).nextRun(after) ?? [];
    } catch {
      return [];
    }
  });
  return times.length > 0 ? new Date(Math.min(...times.map(Number))) : null;
}

function cronsOf(schedule: string): string[] {
  const text = schedule.trim().toLowerCase();
  if (/^[\d*][\d*/,-]*(?: [\w*/,-]+){4}$/.test(text)) return [text];
  return intervalCron(text) ?? dailyCrons(text);
}

/** Only steps that divide the hour or the day come at even distances. */
function intervalCron(text: string): string[] | null {
  if (text === "hourly") return ["0 * * * *"];
  const [, count = "1", unit] = /^every(?: (\d+))? (minute|hour)s?$/.exec(text) ?? [];
  if (!unit) return null;
  const [step, whole] = [Number(count), unit === "minute" ? 60 : 24];
  if (step < 1 || whole % step !== 0) return [];
  if (step === whole) return [unit === "minute" ? "0 * * * *" : "0 0 * * *"];
  return [unit === "minute" ? `*/${step} * * * *` : `0 */${step} * * *`];
}

interface Group {
  days: string[];
  times: string[];
}
const isWhole = ({ days, times }: Group) => days.length > 0 && times.length > 0;

function dailyCrons(text: string): string[] {
  return readGroups(text).flatMap(({ days, times }) => {
    const on = days.length === 0 || days.includes("*") ? "*" : days.join(",");
    return (times.length > 0 ? times : [`0 ${USUAL_HOUR}`]).map((time) => `${time} * * ${on}`);
  });
}

/** "monday at 9 and friday at 14" are two: each time belongs to the days that it is named with. */
function readGroups(text: string): Group[] {
  const groups: Group[] = [];
  let first: keyof Group | undefined;
  const spaced = text.replace(/(\d) ?([ap])\.?m\b\.?/g, "$1$2m").replace(/[\s,]+/g, " ");
  // "every 3", "3 days" and "on 2 mondays" count; an hour stands behind a day, or behind "at".
  if (/\b(?:every|each) \d+(?: |$)|(?:^|\bon )\d+ (?!week)\w*days\b/.test(spaced)) return [];
  for (const word of spaced.split(" ")) {
    if (FILLERS.has(word) || !word) continue;
    const day = DAY_GROUPS[word] ?? dayNumber(word);
    const named = day ?? readTime(NAMED_HOURS[word] ?? word);
    if (!named) return [];
    const kind = day ? "days" : "times";
    first ??= kind;
    let group = groups.at(-1);
    if (!group || (kind === first && isWhole(group))) {
      group = { days: [], times: [] };
      groups.push(group);
    }
    group[kind].push(named);
  }
  const [last, one] = [groups.at(-1), groups.at(-2)];
  if (!last || !one || isWhole(last)) return groups;
  // "monday at 9 and friday"
  return [
    ...groups.slice(0, -2),
    { days: [...one.days, ...last.days], times: [...one.times, ...last.times] },
  ];
}

function dayNumber(word: string): string | null {
  const isDay = /^(?:sun|mon|tues?|wed(?:nes)?|thu(?:rs?)?|fri|sat(?:ur)?)(?:days?)?$/.test(word);
  return isDay ? String(DAYS.indexOf(word.slice(0, 3))) : null;
}

/** The time as cron writes it: "30 8". */
function readTime(word: string): string | null {
  const [, hour, minute = "0", half] = /^(\d{1,2})(?:[:.](\d{2}))?([ap]m)?$/.exec(word) ?? [];
  if (!hour || Number(minute) > 59) return null;
  const given = Number(hour);
  if (half ? given < 1 || given > 12 : given > 23) return null;
  return `${Number(minute)} ${half ? (given % 12) + (half === "pm" ? 12 : 0) : given}`;
}
