// @vitest-environment jsdom
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { dice } from "../../../system/testing/dice.ts";
import { tempFolder } from "../../../system/testing/tempFolder.ts";
import { createThreadModel } from "../../conversation/thread/threadModel.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { joinTokens } from "../session/events.ts";
import { sessionDisplayTitle } from "../session/record.ts";
import { installTestShell, type TestShell } from "../testing/testShell.ts";
import type { AgentSession, ListedSession } from "../types.ts";
import { loadStoredSessions } from "./browserSessions.ts";
import { normalizeStoredSessions } from "./storedRecord.ts";

/**
 * Ids count from 0 and times from the epoch in milliseconds, so the order of the list can be told
 * from either. All come from one agent and stand side by side, which lets joinTokens make one
 * event of them.
 */
const tokens = (count: number, size = 1) =>
  Array.from(
    { length: count },
    (_, i): SessionEvent => ({
      id: `${i}`,
      session_id: "s",
      agent_id: "main",
      at: new Date(i).toISOString(),
      type: "token",
      text: "x".repeat(size),
    }),
  );
/**
 * Completed unless a test says otherwise, so a save writes the file whole and the next start finds
 * only a head. Tests about a growing log must pass the status "running".
 */
const session = (id: string, fields: Partial<AgentSession> = {}): AgentSession => ({
  id,
  title: id,
  goal: id,
  sessionId: null,
  status: "completed",
  events: [],
  lanes: {},
  createdAt: 1,
  ...fields,
});

let shell: TestShell | undefined;
// The browser's storage outlives a module reset, so it is emptied apart: what is left there would
// be moved into the next test's files.
beforeEach(() => {
  localStorage.clear();
  // The module as a window that has just started has it.
  vi.resetModules();
});
afterEach(async () => {
  // Real timers come back first, or a wait below could hang on a clock that nobody moves on.
  vi.useRealTimers();
  // What is still written would fail without its folder, and be tried again in the middle of the next test.
  await shell?.settled();
  shell?.remove();
  shell = undefined;
});
/**
 * The import gives fresh maps of what was written only after vi.resetModules; without it the same
 * module comes back and remembers everything. Loading is awaited, since it replaces the stored
 * list when it ends.
 */
const start = async () => {
  const storage = await import("./sessionFiles.ts");
  await storage.loadSessionsFromBridge();
  return storage;
};
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id);
const filesOf = ({ userData }: TestShell) => readdirSync(path.join(userData, "sessions")).sort();
/**
 * A short finished session fits into one text and has no pieces of words, so each whole save of it
 * adds one entry here.
 */
const writes = ({ calls }: TestShell) => calls.filter((call) => call.startsWith("sessions:write"));

test("sessions kept in the browser move into files, and stay away once deleted", async () => {
  localStorage.setItem(
    "tarnwick.sessions",
    JSON.stringify([session("old", { createdAt: 5 }), { title: "no id" }, null]),
  );
  shell = installTestShell(tempFolder());
  writeFiles(shell.userData, {
    "sessions/new.json": JSON.stringify(session("new", { createdAt: 9 })),
    "sessions/torn.json": '{"id":"to',
    "sessions/odd.json": '{"id":"odd","events":[null],"followUps":5}',
  });
  const storage = await start();
  // Newest first: 9, then 5, then the odd one, which names no time. The record without an id and
  // the null are dropped.
  expect(ids(storage.listSessions())).toEqual(["new", "old", "odd"]);
  const { toasts } = await import("../../app/notices/notices.ts");
  // The lists must be equally long, so this also holds that nothing but the torn file raises a
  // notice.
  expect(toasts.get()).toMatchObject([
    { text: expect.stringMatching(/^A conversation is damaged.*torn\.json/) },
  ]);
  await storage.deleteSessionFile("old");

  // If the first start had left its copy in the browser's storage, "old" would be found in no file
  // now and be moved in again.
  vi.resetModules();
  expect(ids((await start()).listSessions())).toEqual(["new", "odd"]);
});

test("whatever a session's file holds, its thread can be shown", async () => {
  const at = new Date(0).toISOString();
  const event = (fields: object) => ({ id: "e", session_id: "s", agent_id: "main", at, ...fields });
  // Each record spoils one member of an otherwise good session. The bad events come behind two
  // good tokens, to show that one bad entry doesn't cost its neighbours.
  const odd: Record<string, unknown>[] = [
    ...["queued", "title", "followUps", "lanes", "usage"].map((name) => ({ [name]: { a: 1 } })),
    ...["title", "name", "workspaceRoot", "goal", "events", "promptImages", "checkpoints"].map((name) => ({
      [name]: 5,
    })),
    ...[
      null,
      event({ type: "diff", unified: "+a" }),
      event({ type: "tool_call", tool: null, args: {} }),
      event({ type: "tool_result", tool: "shell", ok: true, output: { a: 1 } }),
      event({ type: "terminal", command: "ls", chunk: 5 }),
      event({ type: "todos", items: "all" }),
    ].map((entry) => ({ events: [...tokens(2), entry] })),
  ];
  const sessions = normalizeStoredSessions(odd.map((fields, i) => ({ ...session(`${i}`), ...fields })));
  // A spoilt member must not cost the whole session: as many come out as went in.
  expect(sessions).toHaveLength(odd.length);
  for (const stored of sessions) {
    expect(sessionDisplayTitle(stored)).toEqual(expect.any(String));
    expect(createThreadModel()(stored).turns).not.toHaveLength(0);
    expect(stored.events.every(({ type }) => type === "token")).toBe(true);
  }
});

test("only what changed is written, the newest state of it, and nothing that was deleted", async () => {
  shell = installTestShell(tempFolder());
  const { persistSessions, deleteSessionFile } = await start();
  const list = ["a", "b", "c"].map((id) => session(id));
  persistSessions(list);
  await shell.settled();
  shell.calls.length = 0;

  const renamed = session("b", { name: "New" });
  // This call starts writing "b" before it returns, because the loop runs up to its first wait.
  // "a" is the same object as the one last written and is passed over.
  persistSessions([list[0] as AgentSession, renamed, session("c", { name: "Gone" })]);
  // The loop is still busy with "b", so this only replaces the list. When it looks for the next
  // session, the changed "c" is no longer there to be written.
  persistSessions([list[0] as AgentSession, renamed]);
  await deleteSessionFile("c");
  await shell.settled();
  expect(filesOf(shell)).toEqual(["a.json", "b.json"]);
  expect(writes(shell)).toEqual(["sessions:write b"]);
  expect(readFileSync(path.join(shell.userData, "sessions/b.json"), "utf8")).toContain('"New"');
});

test("a new session or queued message is saved at once, one that never stops changing now and then, and a closing page loses nothing", async () => {
  shell = installTestShell(tempFolder());
  await start();
  const { SessionSaver } = await import("./saver.ts");
  const saver = new SessionSaver();
  saver.schedule([session("a")]);
  expect(writes(shell)).toHaveLength(1);
  await shell.settled();
  saver.schedule([session("a", { queued: ["next"] })]);
  expect(writes(shell)).toHaveLength(2);
  await shell.settled();

  // Date has to be faked along with the timers, because the saver works out from Date.now() when a
  // save is due.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  for (let i = 0; i < 25; i++) {
    saver.schedule([session("a", { name: `${i}`, queued: ["next"] })]);
    vi.advanceTimersByTime(100);
  }
  // Changes come every 100 ms, so the delay of 250 ms never runs out. The first unsaved change at
  // 0 forces a save at 2000, and the next would be due at 2650 at the earliest, after the loop has
  // ended at 2500.
  expect(writes(shell)).toHaveLength(3);
  saver.schedule(["a", "b", "c"].map((id) => session(id)));
  window.dispatchEvent(new Event("beforeunload"));
  // The third write is still under way, so the loop could take none of these yet. Leaving sends
  // all three in one go; "a" goes whole too, as nobody knows what became of its write.
  expect(writes(shell).slice(-3)).toEqual(["sessions:write a", "sessions:write b", "sessions:write c"]);
  saver.dispose();
  await shell.settled();
  expect(filesOf(shell)).toHaveLength(3);
});

/** As another window, or an earlier version, finds it. */
const readFileOf = (id: string) =>
  JSON.parse(
    readFileSync(path.join((shell as TestShell).userData, `sessions/${id}.json`), "utf8"),
  ) as AgentSession;

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  "a running session grows by what is new, and is all there whenever the window goes (seed %i)",
  async (seed) => {
    // The same seed plays the same rounds again, so a failure can be repeated by its number.
    const random = dice(seed).next;
    const running = installTestShell(tempFolder());
    shell = running;
    // A window that is gone tries nothing again; here its timers would outlive it.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    let storage = await start();
    let number = 0;
    let now = session("a", { status: "running", goal: "Go" });
    const events = (count: number) =>
      Array.from({ length: count }, (): SessionEvent => {
        // The number runs on through all rounds and is the text of the tokens, so one that is
        // lost, doubled or misplaced shows in the comparison.
        number += 1;
        const common = {
          id: `${number}`,
          session_id: "s",
          agent_id: "main",
          at: new Date(number).toISOString(),
        };
        return random() < 0.9
          ? { ...common, type: "token", text: `${number} ` }
          : { ...common, type: "intent", text: "x".repeat(random() * 2000) };
      });
    for (let round = 0; round < 30; round++) {
      // Imported in each round, since a restart resets the modules and the fold should come from
      // the same set as the storage.
      const { applySessionEvents } = await import("../session/fold.ts");
      // Array.from drops the fraction of the count, so a batch may be empty. Some 900 of 9000
      // events are intents of about 1000 letters, which is several times PIECE_LENGTH.
      now = applySessionEvents(now, events(random() * (random() < 0.1 ? 9000 : 40)));
      if (random() < 0.2) now = { ...now, name: `${round}`, queued: [...(now.queued ?? []), "more"] };
      // The log can only add events, so a list that got shorter than the written one has to be
      // written whole.
      if (random() < 0.1) now = { ...now, events: now.events.slice(0, -1) };
      if (random() < 0.1) now = { ...now, status: now.status === "running" ? "completed" : "running" };
      storage.persistSessions([now]);
      // In about half of the rounds the next save meets one that is still under way.
      if (random() < 0.5) await running.settled();
      if (random() < 0.8) continue;
      storage.persistSessionsAtOnce([now]);
      await running.settled();
      vi.resetModules();
      storage = await start();
      const [listed] = storage.listSessions() as [ListedSession];
      // A session at work is listed with its events; one that rests has only its head, and must be
      // woken with what its file holds.
      const found = listed.events ? listed : storage.wake(listed, await storage.readEvents("a"));
      // A finished session is stored with its tokens joined, so both sides are joined before they
      // are compared.
      expect({ ...found, events: joinTokens(found.events) }).toEqual({
        ...now,
        events: joinTokens(now.events),
      });
      // The storage knows records by identity. Going on with the old object would make it look
      // unsaved.
      now = found;
    }
    storage.persistSessions([{ ...now, status: "running" }]);
    storage.persistSessions([{ ...now, status: "completed" }]);
    await running.settled();
    // Only the whole text is read here, not the log beside it: the end of a turn must have brought
    // everything into it.
    expect(readFileOf("a").events).toEqual(joinTokens(now.events));
  },
);

test("a window that stays after all has nothing twice", async () => {
  shell = installTestShell(tempFolder());
  const { persistSessions, persistSessionsAtOnce } = await start();
  const { applySessionEvents } = await import("../session/fold.ts");
  const [first, second, third, last] = tokens(4) as [SessionEvent, SessionEvent, SessionEvent, SessionEvent];
  const running = session("a", { status: "running" });
  const begun = applySessionEvents(running, [first]);
  persistSessions([begun]);
  await shell.settled();
  const writing = applySessionEvents(begun, [second]);
  persistSessions([writing]);
  const ended: AgentSession = { ...applySessionEvents(writing, [third]), status: "completed" };
  // The second event's append is still in flight and the last known record is the one before it. A
  // change made from that would carry the second event again, so the whole text is sent.
  persistSessionsAtOnce([ended]);
  await shell.settled();
  persistSessions([applySessionEvents({ ...ended, status: "running" }, [last])]);
  await shell.settled();
  vi.resetModules();
  const found = (await start()).listSessions()[0]?.events ?? [];
  // One letter for each of the four events: a fifth would be an event stored twice, and a missing
  // one an event lost.
  expect(joinTokens(found)).toMatchObject([{ text: "xxxx" }]);
});

test("a log that was cut off, or that belongs to an earlier text, does no harm", async () => {
  shell = installTestShell(tempFolder());
  const { persistSessions } = await start();
  const { applySessionEvents } = await import("../session/fold.ts");
  let now = session("a", { status: "running" });
  // The first round writes the empty session whole, the next two append one event each. The third
  // event is never saved, so the log holds two changes.
  for (const event of tokens(3)) {
    persistSessions([now]);
    await shell.settled();
    now = applySessionEvents(now, [event]);
  }
  const log = path.join(shell.userData, "sessions/a.log");
  const text = readFileSync(log, "utf8");
  // The cut spoils the second change only, so the first event still counts.
  writeFileSync(log, text.slice(0, -9));
  vi.resetModules();
  expect((await start()).listSessions()[0]?.events).toHaveLength(1);
  // The log is complete again but for its first character, which is sure to differ. Both changes
  // are then left out, not just one.
  writeFileSync(
    log,
    text.replace(/^./, (letter) => (letter === "0" ? "1" : "0")),
  );
  vi.resetModules();
  expect((await start()).listSessions()[0]?.events).toHaveLength(0);
});

test("a disk that takes nothing is told, and tried again until it does", async () => {
  shell = installTestShell(tempFolder());
  const { persistSessions, onSaveTrouble } = await start();
  const blocked = path.join(shell.userData, "sessions");
  // A plain file where the folder should be makes every write fail until it is removed.
  writeFileSync(blocked, "");
  const told: boolean[] = [];
  onSaveTrouble((isWaiting) => told.push(isWaiting));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  persistSessions([session("a")]);
  await vi.waitFor(() => expect(told).toEqual([true]));
  rmSync(blocked);
  // As long as RETRY_MS. The refused record is still in the stored list and counts as due again in
  // the new run, without another call to save it.
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(told.at(-1)).toBe(false));
  expect(filesOf(shell)).toEqual(["a.json"]);
});

test("without a shell, long sessions are cut until they fit into the browser's storage", async () => {
  const { persistSessions } = await start();
  // The text alone comes to 20 × 3000 × 100 = 6,000,000 letters.
  const list = Array.from({ length: 20 }, (_, i) => session(`${i}`, { events: tokens(3000, 100) }));
  persistSessions(list);
  const stored = loadStoredSessions();
  expect(stored).toHaveLength(20);
  // Each session gives up events alike, and none is dropped to make room for the others.
  expect(stored.map(({ events }) => events.length)).toEqual(Array(20).fill(800));
});
