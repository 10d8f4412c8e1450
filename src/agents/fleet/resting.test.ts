// @vitest-environment jsdom
import { rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { act, cleanup, render } from "@testing-library/react";
import { createElement, memo, useSyncExternalStore } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { tempFolder } from "../../../system/testing/tempFolder.ts";
import { toasts } from "../../app/notices/notices.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { setOrchestratorOverride } from "../../services/orchestrator/index.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { listSessions, loadSessionsFromBridge, persistSessions } from "../storage/sessionFiles.ts";
import { installTestShell, type TestShell } from "../testing/testShell.ts";
import type { AgentSession, ListedSession } from "../types.ts";
import { createFleet } from "./fleet.ts";

const MINUTE = 60_000;
/**
 * The text doubles as the id, and the time is fixed, so two calls with the same text give equal
 * events.
 */
const said = (text: string): SessionEvent => {
  const common = { id: text, session_id: "s", agent_id: "main", at: new Date(0).toISOString() };
  return { ...common, type: "token", text };
};
const session = (id: string, fields: Partial<AgentSession> = {}): AgentSession => ({
  ...{ id, title: id, goal: id, sessionId: null, status: "completed", lanes: {}, createdAt: 1 },
  events: [said(id)],
  ...fields,
});

let shell: TestShell;
let fleet: ReturnType<typeof createFleet>;
// The clock is faked before the fleet exists, so that its interval runs on it. `setTimeout` stays
// real for the awaited work.
beforeEach(async () => {
  shell = installTestShell(tempFolder());
  persistSessions([session("a"), session("b"), session("busy", { status: "running" })]);
  await shell.settled();
  await loadSessionsFromBridge();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  fleet = createFleet(listSessions());
  // Each change goes to the disk, since a conversation may only rest once it is saved.
  fleet.sessions.subscribe(() => persistSessions(fleet.sessions.getAll()));
});
// The fleet is disposed of while the clock is still fake: the real `clearInterval` wouldn't know
// its timer.
afterEach(async () => {
  cleanup();
  fleet.dispose();
  vi.useRealTimers();
  await shell.settled();
  shell.remove();
});
const open = () => {
  const ids = fleet.sessions.getAll().flatMap(({ id, events }) => (events ? [id] : []));
  return ids.sort();
};

test("a conversation is open while it is shown or at work, and rests some minutes later", async () => {
  expect(open()).toEqual(["busy"]);
  const first = fleet.show("a");
  const second = fleet.show("a");
  expect((await first.opened)?.events).toEqual([said("a")]);
  expect((await fleet.open("b"))?.events).toEqual([said("b")]);
  await shell.settled();
  first.hide();
  // Hiding twice through one handle counts once. Otherwise the count would fall from 2 to 0, and
  // "a" would rest while the second view still shows it.
  first.hide();
  vi.advanceTimersByTime(30 * MINUTE);
  expect(open()).toEqual(["a", "busy"]);
  second.hide();
  // Hidden at minute 30, "a" has waited 3 minutes at minute 33 and stays; the look at minute 35
  // finds the full 5 and lays it to rest.
  vi.advanceTimersByTime(3 * MINUTE);
  expect(open()).toEqual(["a", "busy"]);
  vi.advanceTimersByTime(3 * MINUTE);
  expect(open()).toEqual(["busy"]);
  expect((await fleet.open("a"))?.events).toEqual([said("a")]);
  // Resting forgot the old time of use, so the next look starts a new count. With minute 30 still
  // noted, "a" would rest again at once.
  vi.advanceTimersByTime(3 * MINUTE);
  expect(open()).toEqual(["a", "busy"]);
});

test("what the disk hasn't taken stays here", async () => {
  await fleet.open("a");
  const folder = path.join(shell.userData, "sessions");
  // A plain file in the folder's place makes the save after the renaming fail, so memory holds the
  // only copy of the new state.
  rmSync(folder, { recursive: true });
  writeFileSync(folder, "");
  fleet.rename("a", "New");
  await shell.settled();
  vi.advanceTimersByTime(30 * MINUTE);
  expect(open()).toEqual(["a", "busy"]);
});

test("a change of what rests waits for its events", async () => {
  // "a" has no events in memory yet, so the change can't show at once: they are read first, and it
  // is then applied to them.
  fleet.sessions.updateOpen("a", (one) => ({ ...one, events: [...one.events, said("more")] }));
  const copy = (await fleet.fork("b")) as string;
  await vi.waitFor(() => expect(fleet.sessions.getOpen("a")?.events).toEqual([said("a"), said("more")]));
  expect(fleet.sessions.getOpen(copy)?.events).toEqual([said("b")]);
  expect(await fleet.open("gone")).toBeNull();
});

test("a deleted conversation that rested comes back to the disk", async () => {
  await fleet.remove("a");
  await shell.settled();
  await loadSessionsFromBridge();
  expect(listSessions().map(({ id }) => id)).not.toContain("a");
  toasts.get().at(-1)?.action?.run();
  await shell.settled();
  await loadSessionsFromBridge();
  // A second fleet, made from what was read back, shows that the events come from the disk and not
  // from the first one's memory.
  const next = createFleet(listSessions());
  expect((await next.open("a"))?.events).toEqual([said("a")]);
  next.dispose();
});

/**
 * Takes the whole record though it draws only the title, so that React holds on to records as a
 * real list would.
 */
const Row = memo(function Row({ session }: { session: ListedSession }) {
  return session.title;
});
function List() {
  const sessions = useSyncExternalStore(fleet.sessions.subscribe, fleet.sessions.getAll);
  return sessions.map((session) => createElement(Row, { key: session.id, session }));
}

test("nothing holds on to the events of what rests: not the list, nor the turn that it was in", async () => {
  render(createElement(List));
  // Only the weak reference leaves this function; a variable with the events would itself keep
  // them alive.
  const lookAt = async (id: string) => new WeakRef(((await fleet.open(id)) as AgentSession).events);
  const opened = await act(() => Promise.all([lookAt("a"), lookAt("b")]));
  // The failing answer ends the turn of "b" as failed, so it no longer counts as at work and may
  // rest.
  const service = await startTestServer((_, response) => void response.writeHead(500).end());
  setOrchestratorOverride(service.url);
  await act(() => fleet.followUp("b", "go on"));
  setOrchestratorOverride(null);
  await service.close();
  expect(fleet.sessions.get("b")?.status).toBe("failed");
  await shell.settled();
  // Each minute gets its own `act`, so React draws between the looks. The first look notes the
  // use, the one at minute 6 lays to rest, and the one at minute 7 renews the record; a single
  // jump would draw just once.
  for (let minute = 0; minute < 10; minute++) await act(async () => vi.advanceTimersByTime(MINUTE));
  expect(open()).toEqual(["busy"]);
  await shell.settled();
  setFlagsFromString("--expose-gc");
  // `gc` is a global only of contexts made after the flag was set, hence the new one.
  const collectGarbage = runInNewContext("gc") as () => void;
  // `deref` keeps its target alive until the present job ends, so a look that comes too early has
  // to be repeated in a later one.
  await vi.waitFor(() => {
    collectGarbage();
    expect(opened.map((events) => events.deref())).toEqual([undefined, undefined]);
  });
});
