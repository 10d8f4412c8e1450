/*
 * Exercises the calendar's HTTP routes end to end: meetings are created through the API, then read
 * back as event lists, free/busy times, notifications and .ics files. One team serves the whole
 * run, so meetings of earlier tests stay in the calendars; later tests either filter by id or pick
 * ranges that the older meetings don't touch. Files are parsed with ical.js, and the times it
 * finds are compared with those in the list, so that both ways of working out a series have to
 * agree.
 */
import ICAL from "ical.js";
import { expect, test } from "vitest";
import { cpuTime } from "../../system/testing/cpuTime.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

interface Event {
  id: string;
  title: string;
  occurrence_start: string;
  occurrence_end: string;
  /**
   * The list route leaves this out for an occurrence without a key. It names the regular day and
   * stays the same after a move: the meeting of 2025-03-24 keeps that key on April 1.
   */
  occurrence_key?: string;
  response: string | null;
  organizer: boolean;
  moved: boolean;
}

/**
 * The defaults come before the fields, so a test can override the zone and the title, as the one
 * in UTC does.
 */
const create = (fields: object, who = ada) =>
  who.json<{ id: string }>("/v1/calendar/events", { tz: "Europe/Berlin", title: "Plan", ...fields });
/**
 * Without an id, everything in the range comes back, including what earlier tests have left there.
 */
const list = async (who: TestAccount, start: string, end: string, id?: string) => {
  const { events } = await who.json<{ events: Event[] }>(`/v1/calendar/events?start=${start}&end=${end}`);
  return events.filter((event) => !id || event.id === id);
};
/**
 * The Swedish format is year-month-day with a 24-hour clock, so 2025-03-03T08:00:00Z in Berlin
 * becomes "2025-03-03 09:00" once the seconds are cut off.
 */
const clock = (time: string | Date, timeZone: string) =>
  new Date(time).toLocaleString("sv-SE", { timeZone }).slice(0, 16);
const titles = async (who: TestAccount) => {
  const { items } = await who.json<{ items: { title: string }[] }>("/v1/notifications");
  return items.map(({ title }) => title);
};

/** What another calendar program makes of the file. */
function readFile(text: string, count: number) {
  const calendar = new ICAL.Component(ICAL.parse(text));
  // The zones have to be known before the event is read, so that its local times become instants
  // by the rules that the file itself carries.
  for (const zone of calendar.getAllSubcomponents("vtimezone")) ICAL.TimezoneService.register(zone);
  // Relies on calendarFile writing the series first and each moved occurrence after it.
  const [main, ...exceptions] = calendar.getAllSubcomponents("vevent");
  const event = new ICAL.Event(main, { exceptions });
  const iterator = event.iterator();
  // The series has no end, so the count limits it. If the rule yields fewer times, the empty
  // results are dropped and the comparison fails by length.
  const times = Array.from({ length: count }, () => iterator.next())
    .filter(Boolean)
    .map((time) => event.getOccurrenceDetails(time))
    .map(({ startDate, endDate }) =>
      [startDate.toJSDate(), endDate.toJSDate()].map((at) => at.toISOString()),
    );
  return { event, times };
}

test("a weekly meeting keeps its time of day over both clock changes, here, elsewhere and in other programs", async () => {
  // The title holds the characters that a calendar file has to escape, and umlauts that take two
  // bytes each. The long description forces folded lines, and its line break has to survive as
  // well.
  const { id } = await create({
    title: "Größe; Plan, \\ und\nmehr".replace("\n", " "),
    description: `${"Zeile ".repeat(30)}\nzwei; drei, vier`,
    starts_at: "2025-03-03T08:00:00Z",
    ends_at: "2025-03-03T08:30:00Z",
    attendees: ["Bob@Example.com"],
    recurrence: { freq: "weekly", interval: 1 },
  });
  const change = (occurrence: string, to: object) =>
    ada.json(`/v1/calendar/events/${id}/occurrence`, { occurrence, ...to });
  // Across the change to summer time, and past the following regular one.
  await change("2025-03-24", { starts_at: "2025-04-01T12:00:00Z", ends_at: "2025-04-01T13:00:00Z" });
  await change("2025-05-05", { cancel: true });
  // Cancelled and then reset, this day must come back as if nothing had happened.
  await change("2025-06-02", { cancel: true });
  await change("2025-06-02", { reset: true });

  const events = await list(bob, "2025-03-01T00:00:00Z", "2025-12-01T00:00:00Z", id);
  // There are 39 Mondays from March 3 to November 24; the one cancelled on May 5 leaves 38.
  // December 1 is outside, because the range ends at midnight and the meeting starts at 08:00Z.
  expect(events).toHaveLength(38);
  const moved = events.filter((event) => event.moved);
  expect(moved.map(({ occurrence_start, occurrence_key }) => [occurrence_start, occurrence_key])).toEqual([
    ["2025-04-01T12:00:00.000Z", "2025-03-24"],
  ]);
  const regular = events.filter((event) => !event.moved);
  const days = regular.map(({ occurrence_start }) => clock(occurrence_start, "Europe/Berlin"));
  expect(days.every((day) => day.endsWith("09:00"))).toBe(true);
  expect(days).not.toContain("2025-05-05 09:00");
  expect(days).toContain("2025-06-02 09:00");
  // New York changes its clocks three weeks earlier in spring and one week later in autumn.
  const inNewYork = regular.map(({ occurrence_start }) => clock(occurrence_start, "America/New_York"));
  // Berlin's 09:00 is usually 03:00 in New York. March 24 would also be at 04:00, but it was moved
  // and isn't among the regular ones.
  expect(inNewYork.filter((time) => !time.endsWith("03:00"))).toEqual([
    "2025-03-10 04:00",
    "2025-03-17 04:00",
    "2025-10-27 04:00",
  ]);

  const text = await (await bob.request(`/v1/calendar/events/${id}/ics`)).text();
  // The limit for a line counts bytes, not characters, so a text with umlauts must be folded
  // earlier than its length suggests.
  expect(text.split("\r\n").every((line) => Buffer.byteLength(line) <= 75)).toBe(true);
  const { event, times } = readFile(text, 38);
  expect(event.summary).toBe("Größe; Plan, \\ und mehr");
  expect(event.description).toContain("\nzwei; drei, vier");
  // The file yields the moved occurrence at its regular place in the series, before March 31,
  // although it now takes place on April 1. Sorting the ISO times puts both lists into the same
  // order.
  expect(times.sort()).toEqual(events.map((one) => [one.occurrence_start, one.occurrence_end]));
});

test("a meeting at a time that one day leaves out takes place an hour later on that day", async () => {
  await create({
    title: "Night",
    starts_at: "2027-03-26T01:30:00Z",
    ends_at: "2027-03-26T02:00:00Z",
    recurrence: { freq: "daily", interval: 1 },
  });
  // On March 28 the clocks jump from 02:00 to 03:00, so 02:30 doesn't exist. No id is given here:
  // the range ends at 06:00Z on Monday the 29th, before the weekly meeting of the first test
  // begins at 07:00Z.
  const days = await list(ada, "2027-03-27T00:00:00Z", "2027-03-29T06:00:00Z");
  expect(days.map(({ occurrence_start }) => clock(occurrence_start, "Europe/Berlin")).sort()).toEqual([
    "2027-03-27 02:30",
    "2027-03-28 03:30",
    "2027-03-29 02:30",
  ]);
});

test("a meeting on the 31st skips shorter months, and a day that was never one can't be changed", async () => {
  const { id } = await create({
    starts_at: "2025-01-31T09:00:00Z",
    ends_at: "2025-01-31T10:00:00Z",
    recurrence: { freq: "monthly", interval: 1 },
  });
  const events = await list(ada, "2025-01-01T00:00:00Z", "2025-06-30T00:00:00Z", id);
  expect(events.map(({ occurrence_key }) => occurrence_key)).toEqual([
    "2025-01-31",
    "2025-03-31",
    "2025-05-31",
  ]);
  const text = await (await ada.request(`/v1/calendar/events/${id}/ics`)).text();
  expect(text).toMatch(/^RRULE:FREQ=MONTHLY;.*BYMONTHDAY=31\r$/m);
  expect(readFile(text, 3).times).toEqual(events.map((one) => [one.occurrence_start, one.occurrence_end]));
  // The first is a real date without an occurrence, the second isn't a date in any year, and the
  // third isn't a date at all.
  for (const occurrence of ["2025-02-28", "2025-02-31", "soon"]) {
    const reply = await ada.request(`/v1/calendar/events/${id}/occurrence`, { occurrence, cancel: true });
    expect(reply.status, occurrence).toBe(422);
  }
});

test("guests of the workspace see the meeting, answer it and are told when it is off", async () => {
  // Far in the future, because cancelling a single meeting that is already over tells nobody.
  const at = { starts_at: "2125-06-01T09:00:00Z", ends_at: "2125-06-01T10:00:00Z" };
  const range = ["2125-06-01T00:00:00Z", "2125-06-02T00:00:00Z"] as const;
  const eve = await cloud.signUp("Eve");
  const { id } = await create({ ...at, title: "Review", attendees: ["bob@example.com", "eve@example.com"] });
  // Eve is invited by address but belongs to another workspace, and the list only looks into her
  // own.
  expect(await list(eve, ...range)).toEqual([]);
  expect(await list(bob, ...range)).toMatchObject([{ id, organizer: false, response: null }]);
  expect((await titles(bob))[0]).toBe("Ada invited you to “Review”");

  const busy = async (email: string) => {
    const query = `emails=${encodeURIComponent(`${email},eve@example.com,no@example.com`)}`;
    return (await ada.json(`/v1/calendar/freebusy?${query}&start=${range[0]}&end=${range[1]}`)).busy;
  };
  const hour = ["2125-06-01T09:00:00.000Z", "2125-06-01T10:00:00.000Z"];
  // The reply uses the address as it was asked for, capitals included, and leaves out the two that
  // aren't members of this workspace.
  expect(await busy("BOB@example.com")).toEqual({ "BOB@example.com": [hour] });
  await bob.json(`/v1/calendar/events/${id}/respond`, { response: "declined" });
  // An empty list says that Bob is known and free, unlike a missing entry. His own list still
  // shows the declined meeting.
  expect(await busy("bob@example.com")).toEqual({ "bob@example.com": [] });
  expect(await list(bob, ...range)).toMatchObject([{ response: "declined" }]);
  expect((await titles(ada))[0]).toBe("Bob doesn't come to “Review”");

  expect((await bob.request(`/v1/calendar/events/${id}`, undefined, "DELETE")).status).toBe(403);
  await ada.json(`/v1/calendar/events/${id}`, undefined, "DELETE");
  expect(await list(bob, ...range)).toEqual([]);
  expect((await titles(bob))[0]).toBe("Ada cancelled “Review”");
});

test("nobody's calendar breaks by an invitation to a meeting that lasts for centuries", async () => {
  const time = { starts_at: "1900-01-01T09:00:00Z", ends_at: "2100-01-01T09:00:00Z" };
  const meeting = { ...time, tz: "UTC", title: "Long", recurrence: { freq: "daily", interval: 1 } };
  const reply = await ada.request("/v1/calendar/events", { ...meeting, attendees: [bob.account.email] });
  expect(reply.status).toBe(422);
  // This day is a Thursday, so the weekly Monday meeting with Bob doesn't show up in it.
  expect(await list(bob, "2026-01-01T00:00:00Z", "2026-01-02T00:00:00Z")).toEqual([]);
});

test("one address that is asked for hundreds of times is looked up once", async () => {
  const time = { starts_at: "2030-01-01T09:00:00Z", ends_at: "2030-01-01T10:00:00Z", tz: "UTC" };
  await create({ ...time, recurrence: { freq: "daily", interval: 1 } });
  // Every second address gets a leading space, which makes two spellings of one account. The whole
  // list has to stay within the 10,000 characters that the route accepts.
  const emails = Array.from({ length: 500 }, (_, index) => " ".repeat(index % 2) + ada.account.email).join();
  const range = "start=2030-01-01T00:00:00Z&end=2031-01-01T00:00:00Z";
  let busy: Record<string, unknown[]> = {};
  const tookMs = await cpuTime(async () => {
    ({ busy } = await ada.json<{ busy: typeof busy }>(
      `/v1/calendar/freebusy?${range}&emails=${encodeURIComponent(emails)}`,
    ));
  });
  expect(tookMs).toBeLessThan(2000);
  const [one, other] = Object.values(busy);
  // The daily meeting alone gives 365 times in 2030; Ada's other series may add more.
  expect(one?.length).toBeGreaterThan(364);
  expect(other).toEqual(one);
});
