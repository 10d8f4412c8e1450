// @vitest-environment jsdom

import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket as NodeSocket } from "ws";
import { dice, RUN_SEED, SEEDED } from "../../../../../system/testing/dice.ts";
import type { TestAccount } from "../../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { createLayer, type Layers, moveLayers } from "../../../../lib/design/layers/index.ts";
import { REPEAT_HEADER } from "../../../../lib/repeatedRequests.ts";
import { signIn, sockets, startPeople } from "../../../testing/people.ts";
import {
  createBoard,
  getBoard,
  listBoardVersions,
  restoreBoardVersion,
  setBoardVisibility,
} from "../../client.ts";
import { type BoardSession, openBoardSession } from "./boardSession.ts";

/**
 * Both accounts serve all tests here; each test makes its own board, so that no layers carry over.
 */
const { ada, bob } = await startPeople();

const sessions: BoardSession[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so no session is closed again after the next
  // test.
  for (const session of sessions.splice(0)) {
    await session.saving.finish();
    session.close();
  }
});
/**
 * Whoever was opened last stays signed in, so a test that must then act as the other person calls
 * `signIn` first.
 */
async function open(who: TestAccount, id: string): Promise<BoardSession> {
  signIn(who);
  const session = openBoardSession(await getBoard(id));
  sessions.push(session);
  return session;
}
async function newBoard(): Promise<string> {
  signIn(ada);
  return (await createBoard("blank")).id;
}
const idsOf = (layers: Layers) => layers.map(({ id }) => id);
const add = ({ document }: BoardSession): string => {
  const layer = createLayer("rect", 0, 0);
  document.commit([...document.layers(), layer]);
  return layer.id;
};

test(`two who draw at random while connections break and a version is restored end up with the same board ${SEEDED}`, async () => {
  const random = dice(RUN_SEED);
  const id = await newBoard();
  // Done before the opening: a session goes live at once only if the board it is given is already
  // shared with the workspace.
  await setBoardVisibility(id, "workspace");
  const editors = [await open(ada, id), await open(bob, id)] as const;
  /** Layers that were drawn after the restoring. */
  const own = new Set<string>();
  const edit = (session: BoardSession, step: number) => {
    const { document } = session;
    const one = random.pick(document.layers())?.id ?? "";
    // Of 100 edits about 25 add, 5 delete, 5 reverse the order, 5 rename, 40 drag and 20 move in
    // one go. From step 400 on nothing is deleted: a chance of 0.27 then falls through to
    // reversing.
    const chance = random.next();
    if (chance < 0.25) {
      const added = add(session);
      // These come after the restoring at step 350 and after the last deletion, so every one of
      // them must be on the final board.
      if (step > 400) own.add(added);
    } else if (chance < 0.3 && step < 400)
      document.commit(document.layers().filter((layer) => layer.id !== one));
    else if (chance < 0.35) document.commit(document.layers().toReversed());
    else if (chance < 0.4) document.rename(`Board ${step}`);
    else if (chance < 0.8) {
      document.startDrag();
      document.drag((start) => moveLayers(start, [one], step, 1));
      // The drag stays open while the loop goes on, so changes of the other editor can arrive in
      // the middle of it.
      setTimeout(document.endDrag, 5);
    } else document.commit(moveLayers(document.layers(), [one], 1, step));
  };
  for (let step = 0; step < 700; step++) {
    edit(random.pick(editors) as BoardSession, step);
    // Hits steps 100, 250, 400 and 550, and breaks only the newest open connection; step 500
    // breaks all of them.
    if (step % 150 === 100) sockets.findLast(({ readyState }) => readyState === NodeSocket.OPEN)?.terminate();
    if (step === 350) {
      signIn(ada);
      const [version] = await listBoardVersions(id);
      if (version) await editors[0].replace(() => restoreBoardVersion(id, version.version));
    }
    if (step === 500) for (const socket of sockets) socket.terminate();
    await new Promise((resolve) => setTimeout(resolve, random.next() * 12));
  }
  await vi.waitFor(
    async () => {
      // The whole block is tried again until it holds. The stored board is fetched only once both
      // editors agree and have saved.
      const [first, second] = editors.map(({ document }) => document.content());
      expect(first).toEqual(second);
      expect(editors.map(({ saving }) => saving.get().save)).toEqual(["saved", "saved"]);
      expect(idsOf(first?.nodes ?? [])).toEqual(expect.arrayContaining([...own]));
      expect(await getBoard(id)).toMatchObject({ ...first });
    },
    { interval: 300 },
  );
});

test("what others deleted or wrote anew stays so when all connections break at once, before it is stored", async () => {
  const id = await newBoard();
  await setBoardVisibility(id, "workspace");
  const [mine, theirs] = [await open(ada, id), await open(bob, id)];
  // Without this wait the edits could come before the connection, and there would be nothing to
  // break.
  for (const one of [mine, theirs]) await vi.waitFor(() => expect(one.live.connection()).toBe("current"));
  for (let round = 0; round < 3; round++) {
    const [kept, deleted] = [add(theirs), add(theirs)];
    // Writes `kept` a second time, so that the later move by `mine` has to win over an edit and
    // not just over a new layer.
    theirs.document.commit(moveLayers(theirs.document.layers(), [kept], 1, 1));
    await vi.waitFor(() => expect(mine.document.layers()).toEqual(theirs.document.layers()), {
      interval: 10,
    });
    const left = mine.document.layers().filter((layer) => layer.id !== deleted);
    // One commit leaves out a layer and rewrites another, both drawn by the other person.
    mine.document.commit(moveLayers(left, [kept], 500, 0));
    const before = mine.document.layers();
    await vi.waitFor(() => expect(theirs.document.layers()).toEqual(before), { interval: 10 });
    for (const socket of sockets) socket.terminate();
    // The break must be noticed first, or the wait for "current" below could pass on the old
    // connection.
    await vi.waitFor(() => expect(mine.live.connection()).toBe("none"));
    for (const one of [mine, theirs]) {
      await vi.waitFor(() => expect(one.live.connection()).toBe("current"));
      await vi.waitFor(() => expect(one.saving.get().save).toBe("saved"));
    }
    const stored = (await getBoard(id)).nodes;
    // An old copy sent again after the break would bring back the deleted layer or the old place
    // of `kept` in one of the three.
    expect([mine.document.layers(), theirs.document.layers(), stored]).toEqual([before, before, before]);
  }
});

test("what couldn't be stored is there when the board is opened again, once", async () => {
  const id = await newBoard();
  // Opened without `open`, so the clean-up doesn't finish this session and store what is meant to
  // be lost.
  const left = openBoardSession(await getBoard(id));
  const { fetch } = globalThis;
  onTestFinished(() => void vi.stubGlobal("fetch", fetch));
  let isAway = true;
  const lost = new Set<string>();
  vi.stubGlobal("fetch", (url: string, init: RequestInit) => {
    const name = new Headers(init.headers).get(REPEAT_HEADER) ?? "";
    if (isAway) lost.add(name);
    // A request that failed once goes on failing under its name, even after `isAway` ends. A late
    // repeat therefore can't store the layer in place of the draft.
    return lost.has(name) ? Promise.reject(new TypeError("Failed to fetch")) : fetch(url, init);
  });
  const drawn = add(left);
  // The test has no window to close, so the event is sent by hand and `stop` ends the saving.
  window.dispatchEvent(new Event("beforeunload"));
  left.saving.stop();
  isAway = false;

  const next = await open(ada, id);
  expect(idsOf(next.document.layers())).toEqual([drawn]);
  await next.saving.flush();
  expect(idsOf((await getBoard(id)).nodes)).toEqual([drawn]);
  // Were the draft applied a second time, the deleted layer would be back at the next opening.
  next.document.commit([]);
  await next.saving.flush();
  expect((await open(ada, id)).document.layers()).toEqual([]);
});

test("what is drawn while no answer comes outlives a window that is killed", async () => {
  const id = await newBoard();
  const killed = openBoardSession(await getBoard(id));
  onTestFinished(killed.saving.stop);
  const { fetch } = globalThis;
  // Neither answers nor fails, so the save stays under way and no error prompts the session to
  // keep anything.
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  const drawn = [add(killed)];
  await vi.waitFor(() => expect(killed.saving.get().save).toBe("saving"), 5000);
  // Drawn after the running save began, so that save doesn't hold it; the draft must have both
  // layers.
  drawn.push(add(killed));
  await vi.waitFor(() => expect(localStorage.getItem("tarnwick.drafts")).toContain(drawn[1]), 5000);
  // Opening loads the board, so requests have to work again before it.
  vi.stubGlobal("fetch", fetch);
  expect(idsOf((await open(ada, id)).document.layers())).toEqual(drawn);
});

test("an alarm ends by itself once the live connection is there", async () => {
  const id = await newBoard();
  const [first, second] = [await open(ada, id), await open(ada, id)];
  const theirs = add(first);
  await first.saving.flush();
  // Both windows began at the same version and the board is private, so this save comes too late
  // and raises the alarm.
  const mine = add(second);
  await second.saving.flush();
  expect(second.notices.get().error).not.toBe("");
  await setBoardVisibility(id, "workspace");
  // Takes only the second window live. Its connection's greeting finds the save out of date,
  // clears the error and saves again.
  second.setVisibility("workspace");
  await vi.waitFor(() => expect(second.notices.get().error).toBe(""));
  await vi.waitFor(() => expect(second.saving.get().save).toBe("saved"));
  expect(idsOf((await getBoard(id)).nodes).sort()).toEqual([theirs, mine].sort());
});

test("who loses a board and gets it back goes on with what they drew meanwhile", async () => {
  const id = await newBoard();
  await setBoardVisibility(id, "workspace");
  const [mine, theirs] = [await open(ada, id), await open(bob, id)];
  await vi.waitFor(() => expect(theirs.live.connection()).toBe("current"));
  signIn(ada);
  await setBoardVisibility(id, "private");
  await vi.waitFor(() => expect(theirs.live.connection()).toBe("none"));
  signIn(bob);
  const drawn = [add(theirs)];
  // Signed in as bob, who can't reach the private board now: the save fails, but his layer stays
  // in his document.
  expect(await theirs.saving.flush()).toBe(false);
  signIn(ada);
  // Moves the stored board on meanwhile, so bob's work has to be joined with a newer state and not
  // just sent again.
  drawn.push(add(mine));
  expect(await mine.saving.flush()).toBe(true);
  await setBoardVisibility(id, "workspace");
  signIn(bob);
  // Nobody reloads here: the session has to find its way back to the connection by itself.
  for (const one of [mine, theirs])
    await vi.waitFor(() => expect(idsOf(one.document.layers()).sort()).toEqual(drawn.sort()));
  await vi.waitFor(() => expect(theirs.saving.get().save).toBe("saved"));
  expect(theirs.notices.get().error).toBe("");
  expect(idsOf((await getBoard(id)).nodes).sort()).toEqual(drawn.sort());
});

test("of two windows with a private board, the later one is out of date and keeps its work on reloading", async () => {
  const id = await newBoard();
  const [first, second] = [await open(ada, id), await open(ada, id)];
  const theirs = add(first);
  expect(await first.saving.flush()).toBe(true);
  const mine = add(second);
  // The save names the version it started from, and the first window has already stored a newer
  // one.
  expect(await second.saving.flush()).toBe(false);
  expect(second.saving.get().save).toBe("stale");
  expect(second.notices.get().error).toBe("Someone else changed this board. Reload to see their changes.");
  // Saving is tried again and fails again; the word handed in ends up in the message.
  await expect(second.requireSaved("restored")).rejects.toThrow(
    "Your last changes aren't saved yet, so nothing was restored.",
  );
  await second.reload();
  // The newest board comes first and the own changes are applied on top, hence this order.
  expect(idsOf(second.document.layers())).toEqual([theirs, mine]);

  // Whoever leaves isn't asked any more.
  expect(await second.saving.flush()).toBe(true);
  // Now the first window is the one behind, as it knows nothing of `mine`. Finishing still joins
  // its layer to the newest board.
  const last = add(first);
  await first.saving.finish();
  expect(idsOf((await getBoard(id)).nodes)).toEqual([theirs, mine, last]);
});

test("what is drawn while a designer works stays, on top of the designer's board", async () => {
  const session = await open(ada, await newBoard());
  let drawn = "";
  await session.replace(async () => {
    // Drawn while the answer is still pending, which is the time that `replace` has to bridge.
    drawn = add(session);
    const board = await getBoard(session.id);
    // The designed board exists only in this answer; the server still holds the blank one.
    return { ...board, title: "Designed", nodes: [{ ...createLayer("text", 0, 0), id: "designed" }] };
  });
  expect(session.document.content()).toMatchObject({ title: "Designed" });
  expect(idsOf(session.document.layers())).toEqual(["designed", drawn]);
  // The answer counts as stored, and the layer on top of it is what remains to be saved.
  expect(session.saving.get().save).toBe("dirty");
  // Replacing starts the history anew, so undo can't lead back to the board from before the
  // design.
  expect(session.document.get().history.past).toEqual([]);
});
