/*
 * Drives the live channels end to end: most tests get tickets straight from the hub, open
 * WebSockets with them and read what arrives in order. One control plane with two accounts serves
 * them all, so tests on "boards" keep apart by using an item name of their own. Where something
 * must not arrive, a later message is sent and expected as the very next one. The last two tests
 * go past that pattern: one builds a room on fake sockets, the other runs the application's own
 * document and channel code against the hub.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createLiveDocument, type LiveFormat } from "../../src/lib/liveDocument.ts";
import { openLiveChannel } from "../../src/services/controlPlane/liveChannel.ts";
import { openLive } from "../testing/liveClient.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { type Connection, createRoom, documentMessages } from "./room.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");
/**
 * The rules below read this at each check, so adding an id takes effect at the next recheck or
 * connection.
 */
const lockedOut = new Set<string>();
beforeAll(() => {
  const { live } = cloud.services;
  const mayStay = ({ id }: { id: string }) => !lockedOut.has(id);
  live.define("boards", { ...documentMessages, mayStay });
  // Without `relays` or `edits`, whatever is sent here except a ping ends up in `onMessage`.
  live.define("spaces", {
    presence: "people",
    mayStay,
    // The name comes from the account, not from the message, and only Bob's connections get the
    // answer.
    onMessage: ({ type, channel_id }, { account }) =>
      live.send("spaces", "team", { type, channel_id, name: account.name }, { accounts: [bob.account.id] }),
  });
});
beforeEach(() => lockedOut.clear());

const ticket = ({ account, sessionId }: TestAccount, kind: string, item: string, canEdit = true) =>
  cloud.services.live.ticket({ var: { account, sessionId } }, kind, item, { canEdit }).url;
/**
 * An undefined `canEdit` falls back to true in `ticket`.
 */
const join = (who: TestAccount, kind: string, item: string, canEdit?: boolean) =>
  openLive(ticket(who, kind, item, canEdit));

/** Two on one board, past their greetings. */
async function share(item: string, canEdit?: boolean) {
  // The order matters: Ada has to be in the room before Bob to be told of his "join". Reading all
  // three greetings leaves the edits of a test next in line.
  const first = await join(ada, "boards", item);
  const hello = await first.next();
  const second = await join(bob, "boards", item, canEdit);
  const greetings = { first: hello, second: await second.next(), join: await first.next() };
  return { first, second, greetings, conns: [hello.conn, greetings.second.conn] as [string, string] };
}

test("people on a board see each other, and each other's edits in order", async () => {
  const { first, second, greetings, conns } = await share("order");
  // `editors` is counted before the newcomer is added: 0 for Ada, 1 for Bob.
  expect(greetings).toEqual({
    first: { type: "hello", conn: conns[0], can_edit: true, editors: 0 },
    second: { type: "hello", conn: conns[1], can_edit: true, editors: 1 },
    join: { type: "join", conn: conns[1], user_id: bob.account.id, name: "Bob" },
  });
  // Names of new things are made from the beginning of the id, so a shared prefix would let them
  // clash. Three base64url characters give 262,144 possibilities, so a chance match is very rare.
  expect(conns[0].slice(0, 3)).not.toBe(conns[1].slice(0, 3));
  // `name` is the document's own here: edits get only `conn` added, while relayed types have
  // `name` overwritten.
  for (let n = 0; n < 50; n++) first.send({ type: "ops", ops: [n], name: "My board" });
  for (let n = 0; n < 50; n++) {
    expect(await second.next()).toEqual({ type: "ops", ops: [n], name: "My board", conn: conns[0] });
  }
  // The server spreads the message first and its own members after it, so the forged ones lose.
  second.send({ type: "cursor", x: 1, user_id: ada.account.id, name: "Ada", conn: "forged" });
  expect(await first.next(), "nothing of one's own comes back").toEqual({
    type: "cursor",
    x: 1,
    conn: conns[1],
    user_id: bob.account.id,
    name: "Bob",
  });
  second.close();
  expect(await first.next()).toEqual({ type: "leave", conn: conns[1] });
});

test("a whole document of 8 MB goes to the one who asked", async () => {
  const { first, second, conns } = await share("state");
  const third = await join(bob, "boards", "state");
  const asked = (await third.next()).conn;
  third.send({ type: "sync" });
  expect((await first.next()).type).toBe("join");
  expect(await first.next()).toMatchObject({ type: "sync", conn: asked });
  // The 200 bytes left free hold the JSON around the text, including the `conn` that the server
  // adds, so the frame stays below 8 MB.
  const nodes = "x".repeat(8 * 1024 * 1024 - 200);
  first.send({ type: "state", to: asked, doc: { nodes } });
  // Marks the end for Bob's first window: it sees "join", "sync" and then this, so the state
  // addressed to `asked` passed it by.
  first.send({ type: "cursor" });
  const state = (await third.next()) as { doc: { nodes: string }; conn: string };
  expect([state.conn, state.doc.nodes.length]).toEqual([conns[0], nodes.length]);
  expect(await second.next()).toMatchObject({ type: "join" });
  expect(await second.next()).toMatchObject({ type: "sync" });
  expect(await second.next()).toMatchObject({ type: "cursor" });
});

test("who may only look changes nothing, and nobody speaks for the server", async () => {
  const { first, second, greetings } = await share("view", false);
  expect(greetings.second.can_edit).toBe(false);
  // The first two are edits and fail on `canEdit`; the other two are no type that boards pass on,
  // and there is no `onMessage` to take them.
  for (const type of ["ops", "state", "saved", "closed"]) second.send({ type });
  second.send({ type: "cursor" });
  expect((await first.next()).type).toBe("cursor");
});

test("what is saved is told to all but the computer that saved it", async () => {
  const { first, second } = await share("saved");
  const { live } = cloud.services;
  // The exception goes by session, not by account: another sign-in of Ada's would still be told.
  live.send("boards", "saved", { type: "saved", reload: true }, { exceptSession: ada.sessionId });
  live.send("boards", "saved", { type: "comments" });
  expect((await first.next()).type).toBe("comments");
  expect(await second.next()).toEqual({ type: "saved", reload: true });
});

test("an address works once and only with its ticket; refused before the connection, it can be tried again", async () => {
  const url = ticket(ada, "boards", "once");
  (await openLive(url)).close();
  // Opening removes the ticket before anything else is checked, so the second attempt finds none.
  await expect(openLive(url)).rejects.toThrow("403");
  await expect(openLive(`${url}x`)).rejects.toThrow("403");
});

test("lost access, a deleted board and a revoked sign-in end the connection for good", async () => {
  const { live } = cloud.services;
  const { first, second } = await share("rights");
  lockedOut.add(bob.account.id);
  live.recheck("boards", "rights");
  expect(await second.closed).toBe(4403);
  expect((await first.next()).type).toBe("leave");
  // A ticket is still handed out; the refusal comes in `onOpen`, before the room is joined. So Ada
  // hears no "join", and "closed" is the next thing she reads.
  expect(await (await join(bob, "boards", "rights")).closed).toBe(4403);
  live.end("boards", "rights");
  expect((await first.next()).type).toBe("closed");
  expect(await first.closed).toBe(4403);

  const third = await join(ada, "boards", "rights");
  // Fetched while the sign-in still holds, so below it is accepted as a ticket and then refused
  // with 4401 for the ended session.
  const late = ticket(ada, "boards", "rights");
  await ada.page("/dashboard/revoke", { grant: ada.sessionId });
  expect(await third.closed).toBe(4401);
  expect(await (await openLive(late)).closed).toBe(4401);
});

test("a person with several windows comes and goes once, and a message can be for some only", async () => {
  const eve = await cloud.signUp("Eve", ada);
  const first = await join(bob, "spaces", "team");
  expect(await first.next()).toEqual({ type: "hello", online: [bob.account.id] });
  const windows = [await join(eve, "spaces", "team"), await join(eve, "spaces", "team")] as const;
  // Bob's own arrival has started the gathering second, so this comes when it is over. The second
  // window adds no notice, because Eve is here already.
  expect(await first.next()).toEqual({ type: "presence", user_id: eve.account.id, online: true });
  windows[0].send({ type: "typing", channel_id: "c1" });
  expect(await first.next()).toEqual({ type: "typing", channel_id: "c1", name: "Eve" });
  expect(cloud.services.live.online("spaces", "team")).toEqual([bob.account.id, eve.account.id]);
  for (const window of windows) window.close();
  // Only the last window to close starts the three seconds allowed for a reload, so this arrives
  // after that wait.
  expect(await first.next()).toEqual({ type: "presence", user_id: eve.account.id, online: false });
});

test("those who come at once are told of together", async () => {
  const room = createRoom({ presence: "people", mayStay: () => true });
  const ids = Array.from({ length: 50 }, (_, n) => `person ${n}`);
  const heard = ids.map((id) => {
    const messages: unknown[] = [];
    const send = (data: unknown) => messages.push(JSON.parse(String(data)));
    // A `bufferedAmount` of 0 keeps the room from ending the connection as too slow.
    const socket = { on() {}, send, bufferedAmount: 0 } as unknown as Connection["socket"];
    room.join({ socket, account: { ...ada.account, id }, sessionId: id, itemId: "crowd", canEdit: true });
    return messages;
  });
  // The first arrival is announced at once, to nobody. The other 49 wait for the gathering second
  // and go out as one list, the second message after the person's own greeting.
  await vi.waitFor(() => expect(heard[0]).toHaveLength(2));
  for (const messages of heard) expect(messages.slice(1)).toEqual([{ type: "hello", online: ids }]);
});

test("two windows that write at once, with a connection that breaks, end up with the same", async () => {
  const format: LiveFormat<Record<string, number>, { set: Record<string, number> }> = {
    // Null stands for no change. A removed key isn't noticed, which is enough here since keys are
    // only added or set.
    diff(before, after) {
      const set = Object.entries(after).filter(([key, value]) => before[key] !== value);
      return set.length > 0 ? { set: Object.fromEntries(set) } : null;
    },
    apply: (doc, change) => ({ ...doc, ...(change as { set: object }).set }),
    pick: (change, isWanted) => ({
      set: Object.fromEntries(
        Object.entries((change as { set?: object }).set ?? {}).filter(([key]) => isWanted(key)),
      ),
    }),
    write: (doc) => ({ doc }),
    read: (message) => (message as { doc: Record<string, number> }).doc,
  };
  const open = () => {
    const sockets: WebSocket[] = [];
    const person = { doc: {} as Record<string, number> };
    const document = createLiveDocument({
      format,
      start: person.doc,
      // The stored copy stays empty, so what one window wrote can reach the other only through the
      // channel.
      load: async () => ({ doc: {} }),
      send: (message) => channel.send(message),
      onChange: (doc) => {
        person.doc = doc;
      },
    });
    // Document and channel need each other: the document comes first, as `document.receive` is
    // read right here, while its `send` looks up `channel` only when called.
    const channel = openLiveChannel({
      // A ticket works once, so each new connection has to ask for its own.
      requestTicket: async () => ({ url: ticket(bob, "boards", "document") }),
      onMessage: document.receive,
      onOpenChange: (isOpen) => !isOpen && document.disconnect(),
      openSocket(url) {
        sockets.push(new WebSocket(url));
        return sockets.at(-1) as WebSocket;
      },
    });
    const set = (key: string, value: number) => {
      // Makes a new object instead of changing the old one, which may still be needed to compare
      // with.
      person.doc = { ...person.doc, [key]: value };
      document.edit(person.doc);
    };
    return { person, document, channel, sockets, set };
  };
  const people = [open(), open()] as const;
  for (let step = 0; step < 200; step++) {
    for (const [index, { set }] of people.entries()) {
      // Both windows write this key in each step, never with the same value: in step 3, 6 and 7.
      set("both", step * 2 + index);
      set(`${index} ${step}`, step);
    }
    // Breaks the connection halfway, while both go on writing for another 99 steps.
    if (step === 100) people[1].sockets.at(-1)?.close();
    // Gives the sockets a turn; without it all steps would run before any message was handled.
    await new Promise((resolve) => setTimeout(resolve, 1));
  }
  await vi.waitFor(() => {
    expect(people[1].sockets).toHaveLength(2);
    // Two windows with 200 keys each, and "both": 401. A lost edit would leave fewer.
    expect(Object.keys(people[0].person.doc)).toHaveLength(401);
    expect(people[0].person.doc).toEqual(people[1].person.doc);
  });
  for (const { channel, document } of people) {
    document.close();
    channel.close();
  }
});
