/*
 * Checks the clock against a fresh database for each test, with an action of kind "note" that
 * writes every run into done. Most tests call runDue with a chosen end instead of waiting, so
 * hours pass at once; only the one about the computer's clock starts the timer, under fake time.
 * The last cases check nextTime alone.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Database, openDatabase } from "../shared/database.ts";
import { type Clock, clockMigrations, createClock, nextTime } from "./clock.ts";

let db: Database;
let clock: Clock;
let done: [key: string, dueAt: string, payload: unknown][];
const record = (started: Clock) =>
  started.define("note", ({ key, dueAt, payload }) => {
    done.push([key, dueAt.toISOString(), payload]);
  });
beforeEach(() => {
  db = openDatabase(null, [clockMigrations]);
  clock = createClock(db);
  done = [];
  record(clock);
});
afterEach(() => db.close());

const HOUR = 3600_000;
const inHours = (hours: number) => new Date(Date.now() + hours * HOUR);

test("what was missed runs once, whatever the application sets again at its start", async () => {
  const missed = new Date("2026-01-05T09:00:00Z");
  clock.at("note", "reminder", missed, { text: "call" });
  clock.every("note", "report", "0 * * * *");
  // The schedule has just been set to a coming hour; moving its row back makes it look missed.
  db.run("UPDATE due_times SET due_at = ? WHERE key = 'report'", missed.getTime());
  const restarted = createClock(db);
  record(restarted);
  // The same schedule keeps the stored due_at, so the missed run survives being set again.
  restarted.every("note", "report", "0 * * * *");
  await restarted.runDue();
  await restarted.runDue();
  expect(done.sort()).toEqual([
    ["reminder", missed.toISOString(), { text: "call" }],
    ["report", missed.toISOString(), null],
  ]);
  await restarted.runDue(inHours(1));
  expect(done.length, "the report goes on by the hour").toBe(3);
});

test("what runs each minute goes on when the computer's clock, an hour ahead, is put right", async () => {
  vi.useFakeTimers({ now: new Date("2026-01-05T10:00:30Z") });
  onTestFinished(() => void vi.useRealTimers());
  clock.every("note", "look", "* * * * *");
  clock.begin();
  onTestFinished(() => clock.pause());
  vi.setSystemTime(new Date("2026-01-05T11:00:30Z"));
  await vi.advanceTimersByTimeAsync(2000);
  // The run at 11:00:31 set the next time to 11:01. The first look after the clock goes back sees
  // an earlier time than the last one and mends that to 10:01, which is why 10:01 comes twice.
  vi.setSystemTime(new Date("2026-01-05T10:00:40Z"));
  await vi.advanceTimersByTimeAsync(121_000);
  expect(done.map(([, dueAt]) => dueAt.slice(11, 16))).toEqual(["10:01", "10:01", "10:02"]);
});

test("a time that is set again, moved or canceled counts as it was said last", async () => {
  clock.at("note", "a", inHours(1), 1);
  // Without a schedule cron is NULL, which equals nothing in SQL, so the new time replaces the
  // old.
  clock.at("note", "a", inHours(3), 2);
  clock.at("note", "b", inHours(1));
  clock.cancel("note", "b");
  await clock.runDue(inHours(2));
  expect(done).toEqual([]);
  // The row now has another due_at than the one being done, so finish doesn't delete it.
  clock.define("chain", ({ key }) => clock.at("chain", key, inHours(9)));
  clock.at("chain", "next", inHours(1));
  await clock.runDue(inHours(4));
  expect(done.map(([, , payload]) => payload)).toEqual([2]);
  expect(db.all("SELECT key FROM due_times"), "an action may set its own next time").toEqual([
    { key: "next" },
  ]);
});

test("what an action changed before it failed is taken back, and others run all the same", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  clock.define("broken", () => {
    // Time 0 is long past: were this row kept, the second runDue would run it and "never" would
    // appear in done.
    clock.at("note", "never", new Date(0));
    throw new Error("no");
  });
  clock.at("broken", "x", new Date(1));
  clock.at("note", "fine", new Date(2));
  await clock.runDue();
  await clock.runDue();
  expect(done.map(([key]) => key)).toEqual(["fine"]);
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test.each([
  ["0 9 * * 1", "2026-03-30T09:00:00.000Z"],
  // The night in which many clocks leave out an hour.
  ["30 2 * * *", "2026-03-29T02:30:00.000Z"],
  ["x", /isn't a schedule/],
  ["0 0 0 1 1 *", /isn't a schedule/],
  ["0 0 30 2 *", /never comes/],
])("the next time of %s", (cron, expected) => {
  // The start is a Sunday, so Monday at 9 is the next day. Six fields are refused because only
  // five are read.
  const next = () => nextTime(cron, new Date("2026-03-29T00:30:00Z")).toISOString();
  if (typeof expected === "string") expect(next()).toBe(expected);
  else expect(next).toThrow(expected);
});
