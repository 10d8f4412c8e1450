// @vitest-environment jsdom

import { AsyncLocalStorage } from "node:async_hooks";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { WebSocket as NodeSocket } from "ws";
import { dice, RUN_SEED, SEEDED } from "../../../../../system/testing/dice.ts";
import type { TestAccount } from "../../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import type { Board, BoardLayer } from "../../../../lib/design/records.ts";
import { sockets, startPeople } from "../../../testing/people.ts";
import { getBoard, listBoardVersions, restoreBoardVersion } from "../../client.ts";
import { type BoardSession, openBoardSession } from "./boardSession.ts";

const { ada, bob } = await startPeople();
/** Who sits at the window whose code runs. */
const user = new AsyncLocalStorage<TestAccount>();
beforeAll(() => {
  // Taken before the stub is in place, which would otherwise call itself without end.
  const send = fetch;
  vi.stubGlobal("fetch", (url: string, init: RequestInit) => {
    // All windows share one process and one `fetch`, so the account comes from the async context
    // of the caller. Outside of `user.run` the headers go out as they were given.
    const who = user.getStore();
    const headers = { ...(init.headers as object), ...(who && { authorization: `Bearer ${who.apiToken}` }) };
    return send(url, { ...init, headers });
  });
});

/**
 * The order matters too: `edit` finds a window's neighbour by it.
 */
const windows: Window[] = [];
afterEach(() => {
  for (const { session } of windows.splice(0)) session.close();
});

/** One open editor, and what its user wants to find on the board in the end. */
interface Window {
  who: TestAccount;
  session: BoardSession;
  /**
   * The text last written, by layer. Only the window that added a layer writes its text or takes
   * it away.
   */
  work: Map<string, string>;
  /** Where this user has put the texts of the one who came before. */
  places: Map<string, number>;
}

async function open(who: TestAccount, id: string): Promise<Window> {
  // Opened within `user.run`, so that timers and promises the session starts here still send as
  // this user later on.
  const session = await user.run(who, async () => openBoardSession(await getBoard(id)));
  const window = { who, session, work: new Map<string, string>(), places: new Map<string, number>() };
  windows.push(window);
  return window;
}

async function openThree(): Promise<{ id: string; open: [Window, Window, Window] }> {
  const { id } = await ada.json<Board>("/v1/design/boards", { template_id: "blank" });
  await ada.json(`/v1/design/boards/${id}`, { visibility: "workspace" }, "PATCH");
  // Two windows of one account and one of another, so edits have to be joined within an account as
  // well as between two.
  return { id, open: [await open(ada, id), await open(ada, id), await open(bob, id)] };
}

const { next, pick } = dice(RUN_SEED);
const chance = (share: number) => next() < share;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Shared by all windows and raised with each edit, so that no two edits write the same text, id or
 * position.
 */
let count = 0;

/** Adds a text, writes another one anew, moves somebody else's or takes one's own away. */
function edit(window: Window): void {
  const { who, session, work, places } = window;
  const { document } = session;
  const layers = document.layers();
  // Only layers this window still sees: a restored version may have taken some away.
  const own = pick([...work.keys()].filter((id) => layers.some((layer) => layer.id === id)));
  const text = `${who.account.name} ${++count}`;
  const change = (id: string | undefined, fields: Partial<BoardLayer>) =>
    document.commit(layers.map((layer) => (layer.id === id ? { ...layer, ...fields } : layer)));
  // For the first window this is `at(-1)`, the last one, so the windows form a ring. Each text
  // therefore has one window that moves it and one that writes it, and it is clear what both must
  // find in the end.
  const before = windows.at(windows.indexOf(window) - 1);
  const other = pick(
    [...(before?.work.keys() ?? [])].filter((id) => layers.some((layer) => layer.id === id)),
  );
  // When both kinds of layer are there, 30% of the edits move, 7% remove, about 25% rewrite and
  // about 38% add. The board thus keeps growing.
  if (other && chance(0.3)) {
    change(other, { x: count });
    places.set(other, count);
  } else if (own && chance(0.1)) {
    document.commit(layers.filter(({ id }) => id !== own));
    work.delete(own);
  } else if (own && chance(0.4)) {
    change(own, { text });
    work.set(own, text);
  } else {
    const id = `layer-${count}`;
    document.commit([...layers, { id, type: "text", x: count, y: 0, w: 10, h: 10, text }]);
    work.set(id, text);
  }
}

async function editForAWhile(open: readonly Window[], ms: number): Promise<void> {
  // With at least 8 ms between edits, 4000 ms give up to about 500 of them.
  for (const end = Date.now() + ms; Date.now() < end; await pause(8)) {
    const window = pick(open);
    if (window) user.run(window.who, edit, window);
    // Cuts a connection without a closing handshake, in about one of a hundred rounds, so edits
    // also happen while a window is offline and joins again.
    if (chance(0.01)) pick(sockets.filter(({ readyState }) => readyState === NodeSocket.OPEN))?.terminate();
  }
}

/** Everybody sees the same, the cloud has it, and it holds all that was done. */
async function expectAllToAgree(id: string, open: readonly Window[]): Promise<readonly BoardLayer[]> {
  // Sessions need time to reconnect and save. A failed expectation only leads to another try, with
  // the board read anew.
  return vi.waitFor(
    async () => {
      const stored = await ada.json<Board>(`/v1/design/boards/${id}`);
      for (const { session, work, places } of open) {
        expect(session.saving.get().save).toBe("saved");
        expect(session.document.layers()).toEqual(stored.nodes);
        const texts = new Map(stored.nodes.map((layer) => [layer.id, layer.text]));
        for (const [layer, text] of work) expect(texts.get(layer)).toBe(text);
        // A layer that nobody moved is compared with its own position, which holds in any case.
        for (const { id, x } of stored.nodes) expect(x).toBe(places.get(id) ?? x);
      }
      return stored.nodes;
    },
    { interval: 200 },
  );
}

test(`whatever breaks while three windows edit a board, all end up with the same and nothing is lost ${SEEDED}`, async () => {
  const { id, open } = await openThree();
  await editForAWhile(open, 4000);
  const before = await expectAllToAgree(id, open);
  // Makes sure there is enough on the board for the comparisons with the restored version to mean
  // something.
  expect(before.length).toBeGreaterThan(50);

  // An earlier version comes back while the others go on.
  const [{ session, who }] = open;
  const versions = await user.run(who, () => listBoardVersions(id));
  // Restoring may take back what was done so far, so it can no longer be expected.
  for (const { work, places } of open) for (const map of [work, places]) map.clear();
  // Not awaited yet: the other two windows edit for 1500 ms, and the version comes back after
  // about 500 of them.
  const edits = editForAWhile(open.slice(1), 1500);
  await pause(500);
  const restored = await user.run(who, () =>
    session.replace(() => restoreBoardVersion(id, versions.at(-1)?.version ?? 0)),
  );
  expect(restored.nodes.length).toBeLessThan(before.length);
  // What was stored before that is in the history now.
  for (const { work, places } of open) for (const map of [work, places]) map.clear();
  // The edits end before the next round starts, in which the first window takes part again.
  await edits;
  await editForAWhile(open, 2000);
  const after = await expectAllToAgree(id, open);
  // What somebody did last is kept when in doubt; all else is as it was.
  const kept = after.filter(({ id }) => before.some((layer) => layer.id === id));
  // A few earlier layers may survive because somebody was working on them, but with 200 before, 50
  // would already be too many.
  expect(kept.length).toBeLessThan(before.length / 4);
});
