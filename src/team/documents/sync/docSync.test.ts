// @vitest-environment jsdom
import { dice, RUN_SEED, SEEDED } from "../../../../system/testing/dice.ts";
import "fake-indexeddb/auto";
import { renderHook } from "@testing-library/react";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { buildSettings } from "../../../lib/buildSettings.ts";
import { SERVER_AWAY } from "../../../lib/serverAway.ts";
import { accountFromLogin } from "../../../services/account.ts";
import { createDoc, exportDoc, renameDoc } from "../client.ts";
import { applyTextDiff } from "../text/textDiff.ts";
import { useDocSync } from "../useDocSync.ts";
import { DocSync, LOCAL } from "./docSync.ts";
import { sendLeftDocs } from "./leftDocs.ts";

let cloud: TestControlPlane;
let ada: TestAccount;
// The client functions take their server and account from shared settings, so both must be set
// before the first createDoc.
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  buildSettings.controlPlaneBase = cloud.url;
  accountFromLogin({ access_token: ada.apiToken }, { email: ada.account.email });
});
afterAll(() => cloud.close());

/** How requests fare just now. */
let network: (path: string) => Promise<void>;
let requests: string[];
/**
 * Kept before the stub takes its place. Read inside `beforeEach`, it would be the stub itself from
 * the second test on.
 */
const realFetch = fetch;
beforeEach(() => {
  // Every test starts online, whatever the one before did to the network.
  network = async () => {};
  requests = [];
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    // The method and the last part of the path: posting to /v1/docs/abc/updates is noted as "POST
    // updates".
    const path = `${init?.method ?? "GET"} ${new URL(url).pathname.split("/").at(-1)}`;
    requests.push(path);
    await network(path);
    const reply = await realFetch(url, init);
    // What has arrived may look lost to the sender.
    await network(path);
    return reply;
  });
});

/**
 * Changes the text in one transaction with LOCAL as its origin, which marks the change as made on
 * this side.
 */
const write = (sync: DocSync, change: (text: string) => string) =>
  sync.doc.transact(() => applyTextDiff(sync.text, change(sync.text.toString())), LOCAL);

/**
 * The default interval of 1e8 ms is more than 27 hours, so no timed poll disturbs a test. Those
 * that need polling pass a short interval or call `poll` themselves.
 */
async function openDoc(id: string, intervalMs = 1e8): Promise<DocSync> {
  const sync = new DocSync(id);
  // Registered before `open`, so a sync whose opening fails is closed as well. Tests that close it
  // themselves have it closed a second time.
  onTestFinished(async () => void (await sync.close()));
  await sync.open(intervalMs);
  return sync;
}

// Chance comes from RUN_SEED alone, though timers still run in real time.
test(`two people who write at once over a bad network end with the same text, every character of it ${SEEDED}`, async () => {
  const random = dice(RUN_SEED);
  const { id } = await createDoc("Together");
  const people = [await openDoc(id, 30), await openDoc(id, 30)];
  network = async () => {
    await new Promise((resolve) => setTimeout(resolve, random.next() * 40));
    // The stub asks the network before and after each request, so only 0.7 × 0.7, about half, get
    // through with their answer. The others are lost on the way out or, having arrived, on the way
    // back.
    if (random.next() < 0.3) throw new TypeError("Failed to fetch");
  };
  const words: string[] = [];
  for (let n = 0; n < 150; n++) {
    for (const [index, sync] of people.entries()) {
      const word = `${"ab"[index]}${n}${["😀", "漢", "é"][n % 3]} `;
      words.push(word);
      write(sync, (text) => {
        // Words go in only right behind a space, and each ends with one, so no word is split by a
        // later one and `toContain` can find it whole. In "a0😀 " the emoji counts as two, the
        // space is at 4 and the place is 5. An empty text has no places and falls back to 0.
        const places = [...text.matchAll(/ /g)].map((match) => match.index + 1);
        const at = random.pick(places) ?? 0;
        return text.slice(0, at) + word + text.slice(at);
      });
    }
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
  network = async () => {};
  await vi.waitFor(() => expect(people[0]?.text.toString()).toBe(people[1]?.text.toString()));
  await vi.waitFor(async () => expect(await exportDoc(id, "md")).toBe(people[0]?.text.toString()));
  const text = people[0]?.text.toString() ?? "";
  // 150 rounds of two people make 300 words. The length shows that nothing was doubled by repeated
  // sending, the loop below that nothing was lost.
  expect(text.length).toBe(words.join("").length);
  for (const word of words) expect(text).toContain(word);
});

test("what is written while a batch travels goes out as the next one, also when the document is left", async () => {
  const { id } = await createDoc("Left");
  const sync = await openDoc(id);
  let arrive = () => {};
  // Holds a request until `arrive` is called, so the later writes happen while the first is under
  // way.
  network = () => new Promise((resolve) => (arrive = resolve));
  write(sync, () => "one");
  for (const more of [" two", " three", " four"]) write(sync, (text) => text + more);
  const closed = sync.close();
  network = async () => {};
  arrive();
  await closed;
  // Four writes, two posts: "one" travels first, and the other three share the second.
  expect(requests.filter((path) => path === "POST updates")).toHaveLength(2);
  expect(await exportDoc(id, "md")).toBe("one two three four");
});

test.each([
  ["a word", 0, "kept"],
  ["more than the page's storage has room for", 4_900_000, "kept ".repeat(30_000)],
])(
  "what couldn't be sent before the window closed is sent at the next opening: %s",
  async (_what, filled, kept) => {
    // jsdom's storage takes about 5,000,000 characters. With 4,900,000 of them used, the 150,000
    // of the second case no longer fit.
    localStorage.setItem("others", "x".repeat(filled));
    const { id } = await createDoc("Offline");
    const sync = await openDoc(id);
    const errors: unknown[] = [];
    sync.onError = (error) => errors.push(error);
    network = () => Promise.reject(new TypeError("Failed to fetch"));
    write(sync, () => kept);
    await sync.close();
    // One error in all, though both the write and the closing happen offline.
    expect(errors).toEqual([expect.objectContaining({ message: SERVER_AWAY })]);
    network = async () => {};
    const again = await openDoc(id);
    // Compared to a boolean, so a failure doesn't print 150,000 characters.
    expect(again.text.toString() === kept).toBe(true);
    expect(await again.flush()).toBe(true);
    expect((await exportDoc(id, "md")) === kept).toBe(true);
    // Once the text has been sent, no copy of it may stay behind in the page's storage.
    expect(Object.keys(localStorage).filter((key) => key.includes(id))).toEqual([]);
  },
);

// Nothing closes the first sync before the second opens, as with a window that is killed.
test("what is written while no answer comes outlives a window that is killed", async () => {
  const { id } = await createDoc("Killed");
  const killed = await openDoc(id);
  const online = network;
  let answer = () => {};
  network = () => new Promise((resolve) => (answer = resolve));
  write(killed, () => "first");
  write(killed, (text) => `${text}, second`);
  // Waits for the stored copy, as that is what the second sync has to start from.
  await vi.waitFor(() => expect(Object.keys(localStorage).join()).toContain(id));
  network = online;
  const next = await openDoc(id);
  expect(next.text.toString()).toBe("first, second");
  // Lets the held request go on before the cleanup closes the first sync.
  answer();
});

test("a poll brings a new title, and an error is over with the next success", async () => {
  const { id } = await createDoc("Old");
  const sync = await openDoc(id);
  const onRemote = vi.fn();
  const onError = vi.fn();
  // Set after opening, so calls made while opening don't count.
  Object.assign(sync, { onRemote, onError });
  await sync.poll();
  expect(onRemote).not.toHaveBeenCalled();
  await renameDoc(id, "New");
  network = () => Promise.reject(new TypeError("Failed to fetch"));
  await sync.poll();
  network = async () => {};
  await sync.poll();
  expect([sync.meta?.title, onRemote.mock.calls.length]).toEqual(["New", 1]);
  // Exactly two calls: the failed poll gives an error and the next success gives null. The first
  // poll, with no error to end, reports nothing.
  expect(onError.mock.calls.map(([error]) => error !== null)).toEqual([true, false]);
});

test("what was left unsent arrives without the document being opened again", async () => {
  const { id } = await createDoc("Offer");
  const sync = await openDoc(id);
  network = () => Promise.reject(new TypeError("Failed to fetch"));
  write(sync, () => "The price is 9000.");
  expect(await sync.close()).toBe(false);
  // Returns while the network is still down. The text arrives later without another call, so the
  // sending has to go on by itself.
  await sendLeftDocs(20);
  network = async () => {};
  await vi.waitFor(async () => expect(await exportDoc(id, "md")).toBe("The price is 9000."));
  // It has arrived before its sender knows.
  await sendLeftDocs();
});

test("a document that is opened while nobody answers comes as soon as somebody does", async () => {
  const { id } = await createDoc("Late");
  network = async () => {
    throw new TypeError("Failed to fetch");
  };
  const { result } = renderHook(() => useDocSync(id));
  await vi.waitFor(() => expect(result.current.error).toBe(SERVER_AWAY));
  network = async () => {};
  // The wait is longer than vi.waitFor's usual second, to leave time for the hook's next try.
  await vi.waitFor(() => expect(result.current.sync).not.toBeNull(), 5000);
  expect(result.current.error).toBeNull();
});
