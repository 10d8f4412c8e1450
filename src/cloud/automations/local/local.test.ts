/*
 * Checks the local automations: how schedule words are read, what the store keeps, and how saves
 * and schedules start agents. Time is faked throughout and begins on the same Wednesday morning
 * for each test, so the expected times are exact. The fleet is replaced by a launch function that
 * starts no real agent, and the triggers are driven by advancing the clock.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { agreeOnPlace } from "../../../agents/fleet/startPlace.ts";
import type { AgentFleet, AgentSession } from "../../../agents/types.ts";
import { setToolShown } from "../../../services/modules/index.ts";
import { notifyFileSaved } from "../../../services/workspace/index.ts";
import { nextScheduledTime } from "./schedule.ts";
import {
  automationStats,
  createLocalAutomation,
  listLocalAutomations,
  type NewAutomation,
  recordLocalAutomationRun,
  saveLocalAutomations,
} from "./store.ts";
import { dueAutomations, followSaves, followSchedules } from "./triggers.ts";

const DAY = 24 * 60 * 60_000;
/**
 * The blank name and the padded prompt are deliberate defaults: later tests expect them back as
 * "Untitled automation" and "Lint".
 */
const create = (fields: Partial<NewAutomation> = {}) =>
  createLocalAutomation({ name: " ", prompt: " Lint ", trigger: "manual", root: "/work/shop", ...fields });

beforeEach(() => {
  // Built from local date parts (month 0 is January), so the results are the same in every time
  // zone that the tests run in.
  vi.useFakeTimers({ now: new Date(2026, 0, 7, 8, 30) });
  // The store outlives a single test, so it is emptied before each one.
  saveLocalAutomations([]);
  setToolShown("automations", true);
});
afterEach(() => void vi.useRealTimers());

// A Wednesday, half past eight.
test.each([
  ["every day at 9am", "7 9:00"],
  ["Every weekday at 8", "8 8:00"],
  ["daily at 8:15 and 18:45", "7 18:45"],
  ["thursday at 9.30 pm", "8 21:30"],
  ["Mondays and Thursdays at 9:30 p.m.", "8 21:30"],
  ["weekends at noon", "10 12:00"],
  ["wednesday at 7 and friday at 14", "9 14:00"],
  ["at 14 on friday and at 7 on wednesday", "9 14:00"],
  ["thursday at 14 and wednesday", "7 14:00"],
  ["every sunday", "11 9:00"],
  ["at 12am", "8 0:00"],
  ["every 2 hours", "7 10:00"],
  ["every 15 minutes", "7 8:45"],
  ["hourly", "7 9:00"],
  ["0 6 * * 1", "12 6:00"],
  ["every 7 minutes", null],
  ["every 3 days", null],
  ["3 days", null],
  ["at 9 on 3 mondays", null],
  ["9 weekdays", "7 9:00"],
  ["3 days", null],
  ["at 9 on 3 mondays", null],
  ["at 25:00", null],
  ["at 13pm", null],
  ["when the moon is full", null],
  ["", null],
])("“%s” comes next on %s", (schedule, expected) => {
  const next = nextScheduledTime(schedule, new Date());
  // Only day, hour and minute are compared: "8 0:00" is midnight at the start of Thursday the 8th.
  // A null result stays null.
  const shown = next && `${next.getDate()} ${next.getHours()}:${String(next.getMinutes()).padStart(2, "0")}`;
  expect(shown).toBe(expected);
});

test("a schedule that was missed many times is due once, and none from before it was made", () => {
  const automation = create({ trigger: "schedule", schedule: "every hour" });
  const now = Date.now();
  // The window reaches a day back, but the automation was made at 8:30 and its first full hour is
  // 9:00, after the window's end at 8:31.
  expect(dueAutomations([automation], now - DAY, now + 60_000)).toEqual([]);
  // Five days hold 120 full hours, and still the automation is listed once.
  expect(dueAutomations([automation], now, now + 5 * DAY)).toEqual([automation]);
});

test("schedules start one agent each time, whichever window looks, and nothing is written while none is due", async () => {
  const turns: (() => Promise<void>)[] = [];
  // Plays the browser's lock between two windows. A request only queues its work; the test decides
  // when each holder gets its turn, and the request's promise resolves when that work has ended.
  vi.stubGlobal("navigator", {
    locks: {
      request: (_name: string, _options: object, work: () => Promise<void>) =>
        new Promise<void>((resolve) => turns.push(() => work().then(resolve))),
    },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const launch = vi.fn(async () => "a1");
  const fleet = () => ({ agents: [], launch });
  create({ trigger: "schedule", schedule: "every hour" });
  const stops = [followSchedules(fleet), followSchedules(fleet)];
  // Set after the automation was created, because creating it writes to storage too.
  const writing = vi.spyOn(Storage.prototype, "setItem");
  const [first, second] = turns;
  // Kept, not awaited: this work goes on until its follower is stopped, so waiting here would hang
  // the test.
  const ended = first?.();
  // Moves the clock to 8:50, before the first full hour. The next step reaches 9:10 and passes
  // 9:00.
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  expect(writing).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  expect(launch).toHaveBeenCalledTimes(1);
  stops[0]?.();
  await ended;
  // The second window takes over at 9:10. By 9:30 it must not have started the 9:00 run again; an
  // hour later 10:00 has passed and brings the second launch.
  void second?.();
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  expect(launch).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(launch).toHaveBeenCalledTimes(2);
  stops[1]?.();
});

test("automations belong to a folder or to all; their runs are counted for a week and end at twenty", () => {
  const everywhere = create({ root: "" });
  // One millisecond gives the two different creation times; the newest-first order rests on that.
  vi.advanceTimersByTime(1);
  const own = create();
  expect(listLocalAutomations("/work/shop").map(({ id }) => id)).toEqual([own.id, everywhere.id]);
  // Folders match exactly: the parent "/work" sees only the automation that has no folder.
  expect(listLocalAutomations("/work")).toMatchObject([{ name: "Untitled automation", prompt: "Lint" }]);
  for (let run = 0; run < 20; run++) recordLocalAutomationRun(own.id, { status: "ok" });
  // The 21st entry pushes out the oldest, which leaves 19 "ok" and this failure. Being eight days
  // old, it counts in totalRuns but not in fail7d.
  recordLocalAutomationRun(own.id, { status: "fail", at: Date.now() - 8 * DAY });
  const stats = automationStats(listLocalAutomations("/work/shop"));
  expect(stats).toEqual({ total: 2, ok7d: 19, fail7d: 0, totalRuns: 20 });
});

test("many saves start one agent, and the next one when that is done", async () => {
  // The second folder is a prefix of the saved one, so it shows that paths aren't compared by
  // their beginnings.
  const [own] = [
    create({ trigger: "onSave" }),
    create({ trigger: "onSave", root: "/work/sh" }),
    create({ trigger: "manual" }),
  ];
  const agents: AgentSession[] = [];
  const launch = vi.fn(async () => {
    agents.push({ id: "a1", status: "running" } as AgentSession);
    return "a1";
  });
  const stop = followSaves(() => ({ agents, launch }), 1000);
  for (const path of ["src/a.ts", "src/b.ts"]) {
    notifyFileSaved({ root: "/work/shop", path });
    await vi.advanceTimersByTimeAsync(600);
  }
  // 1200 ms after the first save but only 600 ms after the second: each save starts the 1000 ms
  // wait anew. The 500 ms that follow complete it.
  expect(launch).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(500);
  expect(launch.mock.calls).toEqual([
    ["Lint", { title: "Automation: Untitled automation", workspaceRoot: "/work/shop", unattended: true }],
  ]);
  expect(listLocalAutomations("/work/shop").find(({ id }) => id === own?.id)?.runs).toMatchObject([
    { status: "ok", summary: "Launched agent" },
    { status: "running" },
  ]);

  // The agent still runs, so this save starts nothing yet. It isn't lost: once the agent is
  // completed, the launch follows without another save.
  notifyFileSaved({ root: "/work/shop", path: "src/a.ts" });
  await vi.advanceTimersByTimeAsync(5000);
  expect(launch).toHaveBeenCalledTimes(1);
  agents[0] = { ...agents[0], status: "completed" } as AgentSession;
  await vi.advanceTimersByTimeAsync(5000);
  expect(launch).toHaveBeenCalledTimes(2);
  stop();
});

test("an automation for all folders starts no agent where the user doesn't want any, and doesn't stay there", async () => {
  create({ trigger: "onSave", root: "" });
  const started = vi.fn();
  const launch: AgentFleet["launch"] = async (_goal, options) => {
    await agreeOnPlace(options ?? {});
    started();
    return "a1";
  };
  const stop = followSaves(() => ({ agents: [], launch }), 1000);
  notifyFileSaved({ root: "/downloads/stranger", path: "a.ts" });
  await vi.advanceTimersByTimeAsync(1500);
  // The refusal comes from agreeOnPlace inside launch and is recorded as a failed run. That the
  // automation still shows under another folder proves that it wasn't bound to the refused one.
  await vi.waitFor(() =>
    expect(listLocalAutomations("/work/shop")[0]?.runs).toMatchObject([
      { status: "fail", summary: expect.stringContaining("trusted") },
      {},
    ]),
  );
  expect(started).not.toHaveBeenCalled();
  stop();
});
