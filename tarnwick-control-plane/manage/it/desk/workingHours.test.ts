/*
 * Checks the working clock against fixed times around weekends, holidays, time zones and the
 * change of the clocks. Each row changes some of the Berlin office hours, or passes null for no
 * hours at all.
 */
import { expect, test } from "vitest";
import { type WorkingHours, workingClock } from "./workingHours.ts";

const HOUR = 3600_000;
const office: WorkingHours = {
  tz: "Europe/Berlin",
  days: [0, 1, 2, 3, 4],
  start: "09:00",
  end: "17:00",
  holidays: [],
};

// Over the weekend, Friday 15:00 to 17:00 uses 2 of the 4 hours, and the other 2 end on Monday at
// 11:00. On the day of 23 hours, 01:00 to 04:00 lasts only 2 hours, so the third falls on the next
// Sunday.
test.each<[what: string, hours: Partial<WorkingHours> | null, from: string, hours: number, until: string]>([
  ["over a weekend", {}, "2025-03-07T15:00+01:00", 4, "2025-03-10T11:00+01:00"],
  ["to the minute of closing", {}, "2025-03-07T09:00+01:00", 8, "2025-03-07T17:00+01:00"],
  ["from before opening", {}, "2025-03-10T03:00+01:00", 1, "2025-03-10T10:00+01:00"],
  ["over a holiday", { holidays: ["2025-03-10"] }, "2025-03-07T16:30+01:00", 1, "2025-03-11T09:30+01:00"],
  ["through the change of the clocks", {}, "2025-03-28T16:00+01:00", 2, "2025-03-31T10:00+02:00"],
  [
    "on a day of 23 hours",
    { days: [6], start: "01:00", end: "04:00" },
    "2025-03-30T00:00+01:00",
    3,
    "2025-04-06T02:00+02:00",
  ],
  ["where the day is another one", { tz: "Asia/Tokyo" }, "2025-03-09T23:00Z", 2, "2025-03-10T02:00Z"],
  ["around the clock", null, "2025-03-07T15:00+01:00", 24, "2025-03-08T15:00+01:00"],
])("working time %s", (_what, hours, from, duration, until) => {
  const add = workingClock(hours && { ...office, ...hours });
  expect(new Date(add(Date.parse(from), duration * HOUR))).toEqual(new Date(until));
});
