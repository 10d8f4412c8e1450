/*
 * Tests how chats are split between localStorage and the IndexedDB store, which fake-indexeddb
 * supplies here. Each test saves through one storage and mostly reads back through a freshly
 * created one, which knows nothing but what was really kept, just as after a restart. The hook
 * before each test empties both places, because they outlive the storage objects.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, test, vi } from "vitest";
import { type ChatRecord, newChat } from "./chatRecord.ts";
import { createChatStorage, loadChats } from "./chatStorage.ts";

const KEY = "tarnwick.chats.v1";
const storedIds = () => loadChats().map(({ id }) => id);
const make = (count: number, length = 0): ChatRecord[] =>
  Array.from({ length: count }, () => ({ ...newChat("m"), title: "x".repeat(length) }));
const ids = (chats: readonly ChatRecord[]) => chats.map(({ id }) => id);

beforeEach(async () => {
  localStorage.clear();
  const storage = createChatStorage();
  // This call tells the new storage which ids lie in the database. save([]) deletes only ids it
  // knows of, so without it the records of the test before would stay.
  await storage.loadOthers();
  await storage.save([]);
});

test("chats that find no room in the page's storage are kept elsewhere, and come back as they were", async () => {
  // Five more than the 300 that localStorage takes. Without the first ten, 295 remain, so all fit
  // and the five are deleted from the database.
  const chats = make(305);
  const storage = createChatStorage();
  await storage.save(chats);
  expect(storedIds()).toEqual(ids(chats.slice(0, 300)));
  const restarted = createChatStorage();
  expect(restarted.load()).toHaveLength(300);
  // Sorted on both sides, since the database hands records out by key and not in the order of
  // saving.
  expect(ids(await restarted.loadOthers()).sort()).toEqual(ids(chats.slice(300)).sort());
  // Room again: nothing stays behind.
  await restarted.save(chats.slice(10));
  expect(storedIds()).toHaveLength(295);
  expect(await createChatStorage().loadOthers()).toEqual([]);
});

test("a long chat doesn't take the room of settings and drafts", async () => {
  // The middle one exceeds the 2,000,000 characters for all chats together. It uses up no room, so
  // the third still fits.
  const chats = [...make(1), ...make(1, 3_000_000), ...make(1)];
  await createChatStorage().save(chats);
  expect(storedIds()).toEqual([chats[0]?.id, chats[2]?.id]);
  expect(ids(await createChatStorage().loadOthers())).toEqual([chats[1]?.id]);
});

test("with a full storage all chats are kept elsewhere", async () => {
  // Three chats are too long for this storage. Only the last attempt, with room 0, writes "[]",
  // whose two characters pass.
  const setItem = vi.spyOn(Storage.prototype, "setItem").mockImplementation((_, value) => {
    if (value.length > 10) throw new DOMException("full", "QuotaExceededError");
  });
  const chats = make(3);
  await createChatStorage().save(chats);
  setItem.mockRestore();
  expect(await createChatStorage().loadOthers()).toHaveLength(3);
});

test("a later save isn't undone by an earlier one that took longer", async () => {
  const storage = createChatStorage();
  const chats = make(301);
  // Not awaited, so that the next call comes while this one still writes to the database. That
  // call leaves its two chats waiting and gets the same promise; the running loop saves them last.
  const slow = storage.save(chats);
  await storage.save(chats.slice(0, 2));
  await slow;
  expect(storedIds()).toEqual(ids(chats.slice(0, 2)));
  expect(await createChatStorage().loadOthers()).toEqual([]);
});

test("odd records cost no others, and no start", () => {
  const [chat] = make(1);
  // The first four are no chats: no record, no id or no panes. "d" stays, because its pane is a
  // record, and loses only the node that is null.
  const odd = [
    null,
    5,
    {},
    { id: "c", panes: [] },
    { id: "d", panes: [{ nodes: { n: null, m: { role: "user" } } }] },
  ];
  localStorage.setItem(KEY, JSON.stringify([...odd, chat]));
  expect(loadChats()).toEqual([
    expect.objectContaining({
      id: "d",
      crew: [],
      panes: [expect.objectContaining({ leaf: null, model: "" })],
    }),
    chat,
  ]);
  // "{}" parses but has no map, the other text doesn't parse; both end in the same catch, which
  // moves the text to the key for damaged ones.
  for (const text of ["{}", "no json"]) {
    localStorage.setItem(KEY, text);
    expect(loadChats()).toEqual([]);
    expect(localStorage.getItem(`${KEY}.damaged`)).toBe(text);
  }
});
