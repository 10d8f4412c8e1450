/*
 * Runs session storage against a test shell with real files and starts it again and again on the
 * same folder, as after a restart. The first test follows one ended and one running session and
 * looks at the calls that reach the shell. The second plays twenty rounds of random changes and
 * damage for each seed, comparing what is listed with a model kept beside it. Writes happen in the
 * background, so `shell.settled()` has to be awaited before files or calls are looked at.
 */
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { dice } from "../../../system/testing/dice.ts";
import { tempFolder } from "../../../system/testing/tempFolder.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { joinTokens } from "../session/events.ts";
import { installTestShell, type TestShell } from "../testing/testShell.ts";
import type { AgentSession, ListedSession } from "../types.ts";

let shell: TestShell;
// Waits first, or writes still under way would meet a shell that is gone.
afterEach(async () => {
  await shell.settled();
  shell.remove();
});

/** The application anew, on what it finds. */
async function start(userData = shell.userData) {
  shell = installTestShell(userData);
  // Without this the import would return the module already loaded, with its state in memory, and
  // nothing would be read from the files.
  vi.resetModules();
  const storage = await import("./sessionFiles.ts");
  await storage.loadSessionsFromBridge();
  return storage;
}

let number = 0;
function event(fields: object): SessionEvent {
  number += 1;
  const common = { id: `${number}`, session_id: "s", agent_id: "main", at: new Date(number).toISOString() };
  return { ...common, ...fields } as SessionEvent;
}
const session = (id: string, events: SessionEvent[] = []): AgentSession => ({
  ...{ id, title: id, goal: id, sessionId: null, status: "completed", lanes: {}, createdAt: 1 },
  events,
});

test("a session that has ended is listed without its events, and keeps them whatever the user notes on it", async () => {
  const events = [event({ type: "diff", path: "a.ts", unified: "@@ -1 +1,2 @@\n-a\n+b\n+c" })];
  (await start(tempFolder())).persistSessions([
    session("done", events),
    { ...session("busy", events), status: "running", createdAt: 2 },
  ]);
  await shell.settled();

  let storage = await start();
  const [busy, done] = storage.listSessions() as [ListedSession, ListedSession];
  // The diff takes away "a" and adds "b" and "c": add 2, del 1. These counts are listed although
  // the events are not.
  expect(done).toMatchObject({ events: null, changes: [["a.ts", { add: 2, del: 1 }]] });
  expect(busy.events).toEqual(events);
  // Forgets the calls so far, so that the next check sees only what the second save causes.
  shell.calls.length = 0;
  storage.persistSessions([busy, { ...done, pinned: true }]);
  await shell.settled();
  // `busy` is handed back unchanged and causes no write. The pin on `done` is appended, without
  // its events being read.
  expect(shell.calls).toEqual(["sessions:append done"]);

  storage = await start();
  // Only the session that was running has its events read at the start.
  expect(shell.calls).toEqual(["sessions:list", "sessions:read busy"]);
  expect(storage.listSessions()[1]).toEqual({ ...done, pinned: true });
  expect(await storage.readEvents("done")).toEqual(events);
  rmSync(path.join(shell.userData, "sessions/done.json"));
  // Events that are gone must lead to an error; an empty list would look like a session in which
  // nothing happened.
  await expect(storage.readEvents("done")).rejects.toThrow("can't be read");
});

test.each([1, 2, 3, 4, 5])(
  "whatever becomes of its head, a session is listed as it is, with all that happened in it (seed %i)",
  async (seed) => {
    // All chance comes from the seed, so a failing run can be repeated.
    const { next: random, below } = dice(seed);
    let storage = await start(tempFolder());
    const notes = path.join(shell.userData, "session-notes");
    const earlier = path.join(shell.userData, "earlier-notes");
    const fileOf = (id: string) => path.join(shell.userData, "sessions", `${id}.json`);
    const talk = () =>
      Array.from({ length: 1 + below(5) }, () => event({ type: "token", text: `${number} ` }));
    // Joins tokens on both sides of a comparison, since stored ones may come back in other pieces
    // than they were created in.
    const whole = (one: AgentSession) => ({ ...one, events: joinTokens(one.events) });
    /** What each of them must be. */
    const known = new Map(["a", "b", "c"].map((id) => [id, session(id, talk())]));
    storage.persistSessions([...known.values()]);
    await shell.settled();

    for (let round = 0; round < 20; round++) {
      storage = await start();
      const listed = new Map(storage.listSessions().map((one) => [one.id, one]));
      // Only the listed ids need sorting: setting a known id again keeps its place, so the model
      // stays at a, b, c.
      expect([...listed.keys()].sort()).toEqual([...known.keys()]);
      for (const [id, one] of listed) {
        const { events, ...head } = known.get(id) as AgentSession;
        expect(one).toMatchObject(head);
        const open = one.events ? one : storage.wake(one, await storage.readEvents(id));
        expect(whole(open)).toEqual(whole({ ...head, events }));
        // Some sessions stay open with their events and the others are saved as mere heads, so
        // both kinds take part in each save.
        if (random() < 0.4) listed.set(id, open);
      }

      // The copy is the state before this round's saves. The old one is removed first, or files of
      // two rounds would be mixed.
      rmSync(earlier, { recursive: true, force: true });
      if (existsSync(notes)) cpSync(notes, earlier, { recursive: true });
      for (const [id, one] of listed) {
        if (random() < 0.5) listed.set(id, { ...one, name: `${round}` });
        const open = listed.get(id) as ListedSession;
        if (open.events && random() < 0.5) {
          // Imported here because each start resets the modules; this gets the one that belongs to
          // the storage now running.
          const { applySessionEvents } = await import("../session/fold.ts");
          listed.set(
            id,
            applySessionEvents({ ...open, status: random() < 0.3 ? "running" : "failed" }, talk()),
          );
        }
        const changed = listed.get(id) as ListedSession;
        const before = known.get(id) as AgentSession;
        // The model holds no `changes`, which only listed sessions have; the null gives the
        // pattern something to take out where there are none.
        const { changes: _, ...now } = { changes: null, ...changed };
        // A session that wasn't opened has null here, and its events are still those of the model.
        known.set(id, { ...now, events: changed.events ?? before.events });
      }
      storage.persistSessions([...listed.values()]);
      if (random() < 0.3) storage.persistSessionsAtOnce([...listed.values()]);
      await shell.settled();

      // The shell was killed before it had written the heads, or in the midst of them.
      const chance = random();
      // Brings back the heads from before this round, while the session files already hold what
      // came later.
      if (chance < 0.3 && existsSync(earlier)) cpSync(earlier, notes, { recursive: true });
      else if (chance < 0.5)
        for (const name of readdirSync(notes)) truncateSync(path.join(notes, name), below(200));
      else if (chance < 0.6) rmSync(notes, { recursive: true });
      else if (chance < 0.8) {
        // An earlier version was at work.
        const one = { ...(known.get("b") as AgentSession), name: `earlier ${round}` };
        // What is written straight into the file is now the truth, so the model follows. The log
        // goes, and the file alone holds the session.
        known.set("b", one);
        writeFileSync(fileOf("b"), JSON.stringify(one));
        rmSync(fileOf("b").replace(".json", ".log"), { force: true });
      }
    }
    // Whatever the rounds did, each session's own file must still hold events at the end.
    for (const id of known.keys())
      expect(JSON.parse(readFileSync(fileOf(id), "utf8")).events.length).toBeGreaterThan(0);
  },
);
