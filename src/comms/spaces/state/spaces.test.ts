/** The page's state against the real service, over a network that is slow or away when a test says so. */
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { createChannel } from "../../../../tarnwick-control-plane/spaces/channels.ts";
import { tellReaders } from "../../../../tarnwick-control-plane/spaces/liveSpaces.ts";
import { addMessage } from "../../../../tarnwick-control-plane/spaces/writing.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { toasts } from "../../../app/notices/notices.ts";
import { buildSettings } from "../../../lib/buildSettings.ts";
import { CHECK_CONNECTION } from "../../../lib/messageOf.ts";
import { SERVER_AWAY } from "../../../lib/serverAway.ts";
import type { SpacesChannel, SpacesFile } from "../client.ts";
import { changeDraft, getDraft, sendDraft, writeMessage } from "./drafts.ts";
import { openSpaces, type Spaces } from "./spaces.ts";
import type { Feed } from "./spacesState.ts";

let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
/**
 * Set by open() and read by shown() and unread(). The tests of drafts alone open no page, so each
 * use allows for undefined.
 */
let spaces: Spaces | undefined;
/** Runs before each request of Ada's page. */
let network: (path: string) => Promise<void> | void = () => {};

beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  bob = await cloud.signUp("Bob", ada);
  // The address is known only once the control plane runs, so this has to come after the start and
  // before any page is opened.
  buildSettings.controlPlaneBase = cloud.url;
  // This signs the page in as Ada. The token has to be hers, because the fetch below tells her
  // requests from Bob's by it.
  localStorage.setItem(
    "tarnwick.account",
    JSON.stringify({ apiToken: ada.apiToken, email: ada.account.email }),
  );
  // The events of Node's own one aren't those of the test's document.
  vi.stubGlobal(
    "WebSocket",
    class extends WebSocket {
      constructor(address: string) {
        super(address);
        // Closed before it was open: a browser's own says nothing either.
        this.on("error", () => {});
      }
    },
  );
  // Kept before the stub takes its place; otherwise the stub would call itself.
  const send = globalThis.fetch;
  const isAdas = (init?: RequestInit) =>
    new Headers(init?.headers).get("authorization") === `Bearer ${ada.apiToken}`;
  // Only Ada's requests meet `network`: a throw there fails the request before it is sent, and a
  // pending promise holds it back. Bob's pass even while she is offline. The live channel's socket
  // doesn't come through here, so notices can still arrive while her requests fail.
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    if (isAdas(init)) await network(String(url).replace(cloud.url, ""));
    return send(url, init);
  });
});
// Also puts the network back, or an outage of one test would reach into the next.
afterEach(() => {
  spaces?.close();
  network = () => {};
});
afterAll(() => cloud.close());

const create = (who: TestAccount, name: string) =>
  who.json<SpacesChannel>("/v1/spaces/channels", { name, private: false, topic: "", member_ids: [] });
const post = <T>(who: TestAccount, { id }: { id: string }, body: string) =>
  who.json<T>(`/v1/spaces/channels/${id}/messages`, { body });
/**
 * Waits for the people as well as the channels, because the page finds its own user among them. An
 * empty list of channels is enough, null is not.
 */
const open = async () => {
  spaces = openSpaces();
  const { state } = spaces;
  await vi.waitFor(() => expect(state.get().channels && state.get().people.length).toBeTruthy());
  return spaces;
};
/**
 * Undefined while no conversation is open. A deleted message counts too, with an empty body.
 */
const shown = () => spaces?.state.get().conversation?.messages.map(({ body }) => body);
const unread = (id: string) => spaces?.state.get().channels?.find((channel) => channel.id === id)?.unread;

it("shows what others write, also when its first question failed", async () => {
  const general = await create(ada, "general");
  let failures = 0;
  network = (path) => {
    // Counts all matching requests, not just the failed one: the first finds 0 and throws, the
    // second finds 1 and passes. A count above 1 at the end therefore shows that the page asked
    // again.
    if (path === "/v1/spaces/updates" && failures++ < 1) throw new TypeError("offline");
  };
  const { openConversation } = await open();
  await openConversation(general.id);
  await post(bob, general, "hello");
  await vi.waitFor(() => expect(shown()).toEqual(["hello"]));
  await vi.waitFor(() => expect(failures).toBeGreaterThan(1));
});

it("fills a conversation that was opened while the server was away, once that is back", async () => {
  const channel = await create(ada, "outage");
  await post(bob, channel, "before");
  const { openConversation, state } = await open();
  // The page's start should be over before the network goes away, so that it is the opening of the
  // conversation that fails.
  await vi.waitFor(() => expect(state.get().online.size).toBeGreaterThan(0));
  // An error with this ending is expected to show as SERVER_AWAY, the one error that catchUp
  // clears by itself.
  network = () => {
    throw new Error(`Nobody is there. ${CHECK_CONNECTION}`);
  };
  await openConversation(channel.id);
  expect(state.get().error).toBe(SERVER_AWAY);
  network = () => {};
  // Bob gets through, and the next round of updates that succeeds runs catchUp. That loads the
  // conversation, since its isLoaded is still false, so "before" appears along with "after".
  await post(bob, channel, "after");
  await vi.waitFor(() => expect(shown()).toEqual(["before", "after"]));
  expect(state.get().error).toBe("");
});

it("a message that was deleted by a slip comes back, in the same place", async () => {
  const channel = await create(ada, "slips");
  const { id } = await post<{ id: number }>(ada, channel, "minutes");
  await post(ada, channel, "thanks");
  const { openConversation, remove } = await open();
  await openConversation(channel.id);
  await remove(id);
  // The deleted message stays in the list with an empty body, which is how it keeps its place for
  // the undo.
  await vi.waitFor(() => expect(shown()).toEqual(["", "thanks"]));
  const [notice] = toasts.get();
  notice?.action?.run();
  // The toasts outlive the page, and the last test expects exactly one of them.
  toasts.remove(notice?.id ?? 0);
  await vi.waitFor(() => expect(shown()).toEqual(["minutes", "thanks"]));
});

it("never fills a conversation with the late answer for another one", async () => {
  const [slow, fast] = [await create(ada, "slow"), await create(ada, "fast")];
  await post(ada, slow, "in slow");
  await post(ada, fast, "in fast");
  // Replaced at once, since a promise runs its executor while it is being made; the empty function
  // only satisfies the type.
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Only the messages of the slow channel are held back. Every other path gets undefined and goes
  // straight through.
  network = (path) => (path === `/v1/spaces/channels/${slow.id}/messages` ? held : undefined);
  const { openConversation } = await open();
  // Not awaited: this answer has to be still under way when the other conversation is opened.
  const late = openConversation(slow.id);
  await openConversation(fast.id);
  release();
  // Without this wait the check could run before the late answer has arrived, and would pass
  // whatever the page did with it.
  await late;
  expect(shown()).toEqual(["in fast"]);
});

it("has each of 10,000 messages once that were written while it was offline", async () => {
  const busy = await create(ada, "busy");
  await post(ada, busy, "before");
  const { openConversation } = await open();
  await openConversation(busy.id);
  network = () => {
    throw new TypeError("offline");
  };
  const { db } = cloud.services;
  // Milliseconds times 1000 leave room for 1000 ids in each, so the 10,000 ids from start to start
  // + 9,999 are distinct, rise in order and span ten milliseconds.
  const start = Date.now() * 1000;
  const sent = Array.from({ length: 10_000 }, (_, n) => `message ${n}`);
  // One transaction straight into the database takes the place of 10,000 requests.
  db.transaction(() => {
    for (const [n, body] of sent.entries()) {
      const { id, tenantId, name } = bob.account;
      addMessage(db, {
        id: start + n,
        tenant_id: tenantId,
        channel_id: busy.id,
        thread_root_id: null,
        author_id: id,
        author_name: name,
        author_kind: "user",
        body,
        created_at: new Date().toISOString(),
      });
    }
  });
  // Ada's requests still fail, but the notice of this message can reach her over the socket, ahead
  // of the 10,000 that belong before it.
  await post(bob, busy, "after");
  network = () => {};
  await post(bob, busy, "the end");
  // "before", the 10,000, "after" and "the end" make 10,003. The exact comparison that follows
  // rules out a wrong order, and one message missing while another is there twice.
  await vi.waitFor(() => expect(shown()?.length).toBe(10_003));
  expect(shown()).toEqual(["before", ...sent, "after", "the end"]);
});

it("asks for nothing while others write, and counts what is unread all the same", async () => {
  const [here, there] = [await create(ada, "here"), await create(ada, "there")];
  const { openConversation, setWatched } = await open();
  await openConversation(here.id);
  setWatched(true);
  // Lets the requests of the start and of the opening finish, so that they aren't counted below.
  await new Promise((resolve) => setTimeout(resolve, 500));
  const asked: string[] = [];
  network = (path) => void asked.push(path);
  for (const body of ["1", "2", "3"]) {
    await post(bob, here, body);
    await post(bob, there, body);
  }
  await vi.waitFor(() => expect(unread(there.id)).toBe(3));
  expect(shown()).toEqual(["1", "2", "3"]);
  expect(unread(here.id)).toBe(0);
  // Only that they were read.
  expect(asked.filter((path) => !path.endsWith("/read"))).toEqual([]);
  // Three messages were read in the open conversation, but fewer than three reports went out:
  // reports close together are joined.
  expect(asked.length).toBeLessThan(3);
  await post(bob, here, "4");
  await vi.waitFor(() => expect(shown()?.length).toBe(4));
  // What was read just before stays read in the list that is loaded now.
  await openConversation(there.id);
  // Opening the other conversation loads the list anew, and its count for this one must not bring
  // "4" back as unread.
  expect(unread(here.id)).toBe(0);
  await vi.waitFor(() => expect(unread(there.id)).toBe(0));
});

it("loads the list once for many new conversations, and has them all", async () => {
  const { state } = await open();
  await vi.waitFor(() => expect(state.get().online.size).toBeGreaterThan(0));
  let loads = 0;
  network = (path) => {
    // The channels below are made in the database and not by request, so each hit on this path is
    // the page loading its list.
    if (path === "/v1/spaces/channels") loads++;
  };
  const { services } = cloud;
  const names = Array.from({ length: 100 }, (_, n) => `imported ${n}`);
  for (const name of names) {
    const channel = { name, private: false, topic: "", member_ids: [] };
    const { id } = createChannel(services.db, bob.account, channel);
    // Each channel is announced on its own, as a "member" event. The page joins these in one timer
    // instead of loading the list a hundred times.
    tellReaders(services, bob.account.tenantId, id, "member");
  }
  await vi.waitFor(() =>
    expect(state.get().channels?.map(({ name }) => name)).toEqual(expect.arrayContaining(names)),
  );
  // 100 names divided by 5 allow at most 19 loads.
  expect(loads).toBeLessThan(names.length / 5);
});

it("counts messages as read only while somebody sees them", async () => {
  const ops = await create(ada, "ops");
  const { openConversation, setWatched } = await open();
  await openConversation(ops.id);
  await post(bob, ops, "unseen");
  // The conversation is open and loaded, but setWatched hasn't been called yet, so the message
  // stays unread.
  await vi.waitFor(() => expect(unread(ops.id)).toBe(1));
  // This alone has to clear the count; no further message comes to trigger it.
  setWatched(true);
  await vi.waitFor(() => expect(unread(ops.id)).toBe(0));
  await post(bob, ops, "seen");
  await vi.waitFor(() => expect(shown()).toEqual(["unseen", "seen"]));
  // Asks the server instead of the page: a count of 0 on the screen doesn't show that the reading
  // was reported.
  await vi.waitFor(async () => {
    const { channels } = await ada.json<{ channels: SpacesChannel[] }>("/v1/spaces/channels");
    expect(channels.find(({ id }) => id === ops.id)?.unread).toBe(0);
  });
});

it("counts nothing that was read in another window, or taken back", async () => {
  const [news, jokes] = [await create(ada, "news"), await create(ada, "jokes")];
  await post(bob, news, "before");
  const { openConversation } = await open();
  await openConversation(jokes.id);
  await vi.waitFor(() => expect(unread(news.id)).toBe(1));
  const { id: last_id } = await post<{ id: number }>(bob, news, "after");
  const { id } = await post<{ id: number }>(bob, jokes, "not funny");
  await post(bob, jokes, "funny");
  // Jokes is open but not watched, so its two messages count like those of news, where one came
  // before the page opened and one after.
  await vi.waitFor(() => expect([unread(news.id), unread(jokes.id)]).toEqual([2, 2]));
  // Sent past the page, as another window would do it. The page can learn of it only from what the
  // server announces.
  await ada.json(`/v1/spaces/channels/${news.id}/read`, { last_id });
  // One of the two unread jokes goes, so 2 becomes 1, while news drops from 2 to 0 by the reading
  // above.
  await bob.json(`/v1/spaces/messages/${id}`, undefined, "DELETE");
  await vi.waitFor(() => expect([unread(news.id), unread(jokes.id)]).toEqual([0, 1]));
});

it("sends a message anew that has got another file since its answer was lost", async () => {
  const ids: string[] = [];
  // Notes the id of each attempt and then fails, as when a message may have arrived but its answer
  // didn't.
  const lose = async (_text: string, _files: string[], id: string) => {
    ids.push(id);
    throw new Error("offline");
  };
  changeDraft("c", { text: "look" });
  await sendDraft("c", lose);
  await sendDraft("c", lose);
  changeDraft("c", { files: [{ id: "f1", name: "plan.pdf" } as SpacesFile] });
  await sendDraft("c", lose);
  // An unchanged draft keeps its id for the second attempt. With the file added it is another
  // message, and needs a new one.
  expect(ids[1]).toBe(ids[0]);
  expect(ids[2]).not.toBe(ids[0]);
});

it("a draft keeps what wasn't sent, and what was written while it was on its way", async () => {
  changeDraft("a", { text: "first" });
  // sendDraft itself doesn't reject here, or the test would end at this line; the failure shows in
  // the draft that is kept.
  await sendDraft("a", () => Promise.reject(new Error("offline")));
  expect(getDraft("a")).toMatchObject({ text: "first", isSending: false });
  // "first" goes out, and the text written during the sending must survive its success. The draft
  // "b" was never touched, and is empty.
  await sendDraft("a", async () => changeDraft("a", { text: "and more" }));
  expect([getDraft("a").text, getDraft("b").text]).toEqual(["and more", ""]);
});

it("messages written one after the other go out in their order, and come back as what they were", async () => {
  const arrived: [text: string, id: string][] = [];
  const outage = Promise.withResolvers<void>();
  let isDown = true;
  const send = async (text: string, _files: string[], id: string) => {
    if (isDown) await outage.promise;
    arrived.push([text, id]);
  };
  const write = (text: string) => {
    changeDraft("e", { text });
    return sendDraft("e", send);
  };
  const sending = write("one");
  // Both calls settle while "one" is still held up, so a message that waits behind another doesn't
  // keep its caller waiting.
  await Promise.all([write("two"), write("three")]);
  // Something is already being written when the failure comes, and must not be overwritten by the
  // messages that return.
  changeDraft("e", { text: "fo" });
  outage.reject(new Error("No answer."));
  await sending;
  isDown = false;
  // The field's own text goes first. Each sending then empties the field, and the next returned
  // message takes its place, from the oldest on.
  for (const text of ["fo", "one", "two", "three"]) {
    expect(getDraft("e").text).toBe(text);
    await sendDraft("e", send);
  }
  expect(arrived.map(([text]) => text)).toEqual(["fo", "one", "two", "three"]);
  await Promise.all([write("five"), write("six"), write("seven")]);
  // The first four arrivals are those checked above. These three were written without waiting for
  // one another, and still keep their order.
  expect(arrived.slice(4).map(([text]) => text)).toEqual(["five", "six", "seven"]);
});

it("messages that come back wait while the next one is being written", async () => {
  const outage = Promise.withResolvers<void>();
  const arrived: string[] = [];
  const send = async (text: string) => {
    if (text === "one") await outage.promise;
    arrived.push(text);
  };
  const pause = (ms = 5) => new Promise((resolve) => setTimeout(resolve, ms));
  const write = async (text: string) => {
    // Letter by letter with short pauses, so that a returning message has many moments at which it
    // could get in between.
    for (const letter of text) {
      writeMessage("f", getDraft("f").text + letter);
      await pause();
    }
    // Wrapped in an object because an async function waits for a promise it returns: write("one")
    // would otherwise hang until the outage ends.
    return { sent: sendDraft("f", send) };
  };
  const { sent } = await write("one");
  await write("two");
  outage.reject(new Error("No answer."));
  await pause();
  // The field was empty at that moment.
  await write("three");
  // As people do between two messages.
  await pause(1000);
  await write("four");
  await sent;
  // "three" and "four" went out whole, with nothing mixed in. "one" came back to the field only
  // afterwards, and "two" hasn't been sent.
  expect([arrived, getDraft("f").text]).toEqual([["three", "four"], "one"]);
});

it("a message that is on its way while somebody else signs in stays its writer's", async () => {
  const account = localStorage.getItem("tarnwick.account") ?? "";
  changeDraft("d", { text: "mine" });
  // The account changes while the message is under way, and only then does the sending fail. The
  // text has to return to the account that wrote it.
  await sendDraft("d", async () => {
    localStorage.setItem("tarnwick.account", JSON.stringify({ email: "eve@example.com" }));
    throw new Error("signed out");
  });
  expect(getDraft("d")).toMatchObject({ text: "", isSending: false });
  // With the first account back, its draft is there again; the other one saw an empty field under
  // the same key.
  localStorage.setItem("tarnwick.account", account);
  expect(getDraft("d")).toMatchObject({ text: "mine", isSending: false });
});

it("whoever has left the page hears of a message that wasn't sent", async () => {
  const { id: channelId } = await create(ada, "left");
  const { send, close } = await open();
  network = () => {
    throw new Error("offline");
  };
  const sending = send({ key: "left", channelId } as Feed, "hello", [], "left-1");
  // Runs before the rejection can be handled, so the page is already closed when `send` gets its
  // error and has to use a toast.
  close();
  await expect(sending).rejects.toThrow();
  expect(toasts.get().map(({ text }) => text)).toEqual([expect.stringContaining("wasn't sent")]);
}, 30_000);
