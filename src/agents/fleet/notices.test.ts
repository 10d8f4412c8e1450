// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { tempFolder } from "../../../system/testing/tempFolder.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { installTestShell, type TestShell } from "../testing/testShell.ts";
import type { AgentSession } from "../types.ts";
import { SessionNotices, showSessionNotification } from "./notices.ts";

let shell: TestShell;
/**
 * The mock reads this at each call, so a test can change the focus midway.
 */
let hasFocus = false;
beforeEach(() => {
  shell = installTestShell(tempFolder());
  // With sounds on, the silent field tells requests from finishes.
  saveSettings({ ...DEFAULT_SETTINGS, completionSound: true });
  hasFocus = false;
  vi.spyOn(document, "hasFocus").mockImplementation(() => hasFocus);
});
afterEach(() => {
  shell.remove();
  vi.restoreAllMocks();
});

/**
 * Takes any fields without a type check, so a test names only those it needs.
 */
const event = (type: SessionEvent["type"], id: string, fields: object) =>
  ({
    type,
    id,
    session_id: "s",
    agent_id: null,
    at: new Date().toISOString(),
    ...fields,
  }) as unknown as SessionEvent;
const session = (fields: Partial<AgentSession>): AgentSession => ({
  id: "a",
  title: "Build: mend it",
  goal: "",
  sessionId: "s",
  status: "running",
  events: [],
  lanes: {},
  createdAt: 1,
  ...fields,
});

test("an agent that does nothing for long is told to those who want to know", async () => {
  // Only the timers are faked; Date keeps the real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const notices = new SessionNotices();
  const call = event("tool_call", "t", { tool: "shell", args: {} });
  notices.check([session({ id: "c" })]);
  vi.advanceTimersByTime(4 * 60_000);
  // One event more than before starts the five minutes anew. The old timer would have fired after
  // one more minute.
  notices.check([session({ id: "c", events: [call] })]);
  vi.advanceTimersByTime(4 * 60_000);
  saveSettings({ ...DEFAULT_SETTINGS, warningNotifications: true });
  // The same count leaves the timer alone: 4 minutes have passed since the call, and the next one
  // makes 5. The setting was turned on only after the timer began, as it is read when the warning
  // is due.
  notices.check([session({ id: "c", events: [call] })]);
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await vi.waitFor(() =>
    expect(shell.notices.map(({ body }) => body)).toEqual([expect.stringContaining("5 minutes")]),
  );
});

test("each request and each finish is announced once", async () => {
  const notices = new SessionNotices();
  const question = event("question", "q", { prompts: [{ question: " Which\n one? ", options: [] }] });
  const waiting = session({ events: [question] });
  notices.check([waiting]);
  // The same request id was handled a moment ago, so this adds nothing.
  notices.check([waiting]);
  const done = [question, event("agent_completed", "c", { summary: "Mended." })];
  notices.check([session({ status: "completed", finishedAt: Date.now(), events: done })]);
  // One second past the limit of 60, so this finish is too old to be told.
  notices.check([session({ id: "old", status: "completed", finishedAt: Date.now() - 61_000, events: done })]);
  // With a blank name, no title and no error event, the fallback texts appear.
  notices.check([session({ id: "b", name: " ", title: "", status: "failed", finishedAt: Date.now() })]);
  await vi.waitFor(() => expect(shell.notices).toHaveLength(3));
  expect(shell.notices).toEqual([
    { title: "mend it", body: "Which one?", silent: true },
    { title: "mend it", body: "Mended.", silent: false },
    { title: "Agent", body: "The run failed.", silent: false },
  ]);
});

test("what ends or asks again in the same words is announced again", async () => {
  const notices = new SessionNotices();
  const question = (id: string) => event("question", id, { prompts: [{ question: "Go on?", options: [] }] });
  const answered = event("question_answered", "q1", { answers: [] });
  const done = event("agent_completed", "c", { summary: "Done." });
  const now = Date.now();
  // The two questions differ only by id and the two finishes only by finishedAt. The fourth step,
  // running with no open question, tells nothing itself but stands for the new turn between the
  // finishes.
  for (const turn of [
    { events: [question("q1")] },
    { events: [question("q1"), answered, question("q2")] },
    { status: "completed", finishedAt: now - 1000, events: [done] },
    { events: [done] },
    { status: "completed", finishedAt: now, events: [done] },
  ] as const)
    notices.check([session({ id: "again", ...turn, events: [...turn.events] })]);
  const told = () => shell.notices.map(({ body }) => body);
  await vi.waitFor(() => expect(told()).toEqual(["Go on?", "Go on?", "Done.", "Done."]));
});

test("nothing is announced to a user who is looking, then or later", async () => {
  const notices = new SessionNotices();
  const finished = [session({ id: "c", status: "completed", finishedAt: Date.now() })];
  hasFocus = true;
  // The finish counts as handled although nothing is shown, so the second check, without focus,
  // stays quiet too.
  notices.check(finished);
  hasFocus = false;
  notices.check(finished);
  saveSettings({ ...DEFAULT_SETTINGS, systemNotifications: false });
  // Called directly, past the list of handled keys, so that only the setting can hold it back.
  expect(await showSessionNotification({ kind: "completed", title: "T", body: "B" })).toBe(false);
  expect(shell.notices).toEqual([]);
});
