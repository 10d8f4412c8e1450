/*
 * Tests Spaces as three colleagues use it, through the routes and the live connection, and goes
 * straight to the database where many rows or an old state are needed. The tests run on one
 * control plane and share its data. So they make channels of their own and take a cursor or a
 * count before they act, then look only at what came after. Who may read what is checked by asking
 * as somebody outside the conversation.
 */
import { expect, test, vi } from "vitest";
import type { RunTask } from "../../src/lib/agentTeam/records.ts";
import { updateWith, uploadToDrive } from "../testing/drive.ts";
import { openLive } from "../testing/liveClient.ts";
import { hire, startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { type Channel, join } from "./channels.ts";
import { type Message, requireMessage } from "./messages.ts";
import type { Updates, UpdatesCursor } from "./updates.ts";

const { cloud, ada, bob, eve } = await startTeam("Ada", "Bob", "Eve");

const channels = async (who: TestAccount) =>
  (await who.json<{ channels: Channel[] }>("/v1/spaces/channels")).channels;
const channel = async (who: TestAccount, id: string) =>
  (await channels(who)).find((channel) => channel.id === id);
/**
 * A public channel without a topic or further members, unless the rest says otherwise.
 */
const create = (who: TestAccount, name: string, rest = {}) =>
  who.json<Channel>("/v1/spaces/channels", { name, private: false, topic: "", member_ids: [], ...rest });
/**
 * Needs nothing but an id, so it also writes into direct messages.
 */
const post = (who: TestAccount, { id }: { id: string }, body: string, rest = {}) =>
  who.json<Message>(`/v1/spaces/channels/${id}/messages`, {
    body,
    thread_root_id: null,
    file_ids: [],
    ...rest,
  });
const list = async (who: TestAccount, path: string) =>
  (await who.json<{ messages: Message[] }>(`/v1/spaces/${path}`)).messages;
const bodies = (messages: Message[]) => messages.map(({ body }) => body);
/**
 * Asked without poll, updates only tell where things stand now; a later poll starts from there.
 */
const cursor = (who: TestAccount) => who.json<UpdatesCursor>("/v1/spaces/updates");
const poll = (who: TestAccount, { latest_id, changes_latest }: UpdatesCursor) =>
  who.json<Updates>(`/v1/spaces/updates?poll=1&after_id=${latest_id}&changes_after=${changes_latest}`);

test("a channel is there for everybody, counts what is new for its members, and is joined by writing", async () => {
  const general = await create(ada, " general ");
  expect(general).toMatchObject({ name: "general", kind: "public", member: true, unread: 0, people: [] });
  // Differs from the taken name only in case, and that is enough for a conflict.
  expect((await bob.request("/v1/spaces/channels", { name: "General" })).status).toBe(409);
  await post(ada, general, "first");
  // There is a message that Bob hasn't read, but nothing is counted for somebody who isn't a
  // member.
  expect(await channel(bob, general.id)).toMatchObject({ member: false, unread: 0 });
  const { id: last_id } = await post(bob, general, "second");
  // Writing made Bob a member, and neither his own message nor the older one is new to him.
  expect(await channel(bob, general.id)).toMatchObject({ member: true, unread: 0 });
  // Only Bob's message counts; Ada's own doesn't.
  expect(await channel(ada, general.id)).toMatchObject({ unread: 1 });
  await ada.json(`/v1/spaces/channels/${general.id}/read`, { last_id });
  expect(await channel(ada, general.id)).toMatchObject({ unread: 0 });
});

test("two people have one direct message, which each sees under the other's name", async () => {
  const open = (who: TestAccount, other: TestAccount) =>
    who.json<{ id: string }>("/v1/spaces/dms", { user_ids: [other.account.id] });
  const { id } = await open(ada, bob);
  // Opened from the other side, it must be the same conversation and not a second one.
  expect(await open(bob, ada)).toEqual({ id });
  expect(await channel(bob, id)).toMatchObject({ kind: "dm", name: "Ada", people: [ada.account.id] });
  expect(await channel(eve, id)).toBeUndefined();
  // Signed up without Ada's account beside it, so this person is no colleague and can't be written
  // to.
  const stranger = await cloud.signUp("Mallory");
  expect((await ada.request("/v1/spaces/dms", { user_ids: [stranger.account.id] })).status).toBe(422);
});

test("many people can be added to a channel, however much is said in the others", async () => {
  const { db } = cloud.services;
  const [loud, quiet] = [await create(ada, "loud"), await create(ada, "quiet")];
  const { id: newest } = await post(ada, loud, "first");
  // Fills the loud channel with 50,000 messages by one statement, with ids that follow on the
  // newest one.
  db.run(
    `INSERT INTO spaces_messages (id, tenant_id, channel_id, author_name, author_kind, body, created_at)
     WITH RECURSIVE n (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM n WHERE n < 50000)
     SELECT ? + n, ?, ?, 'Ada', 'user', '', '2025-01-01' FROM n`,
    newest,
    ada.account.tenantId,
    loud.id,
  );
  // Time on the processor rather than by the clock, so waiting for other work doesn't spoil the
  // measure.
  const before = process.threadCpuUsage();
  // The first call makes Bob a member and the others repeat it. None of them may go through the
  // messages of the loud channel.
  for (let n = 0; n < 1000; n++) join(db, bob.account.id, quiet.id);
  // The usage is in microseconds, so this allows 500 milliseconds for 1000 calls, half a
  // millisecond each.
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(500);
});

test("a message is found as quickly, however many direct messages others have", async () => {
  const { db } = cloud.services;
  const { id } = await post(ada, await create(ada, "calm"), "here");
  // 40,000 direct messages without any members; looking up a message for Bob mustn't walk through
  // them.
  db.run(
    `INSERT INTO spaces_channels (id, tenant_id, kind, name, topic, key)
     WITH RECURSIVE n (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM n WHERE n < 40000)
     SELECT 'dm' || n, ?, 'dm', '', '', n FROM n`,
    ada.account.tenantId,
  );
  const before = process.threadCpuUsage();
  for (let n = 0; n < 500; n++) requireMessage(db, bob.account, id);
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(500);
});

test("older messages and long threads come page by page", async () => {
  const { id } = await create(ada, "long");
  const sent: Message[] = [];
  for (let n = 0; n < 130; n++) sent.push(await post(ada, { id }, `message ${n}`));
  const [root] = sent;
  // All the answers go to the oldest message, which by then lies on the second page.
  for (let n = 0; n < 120; n++) await post(bob, { id }, `reply ${n}`, { thread_root_id: root?.id });

  const newest = await list(bob, `channels/${id}/messages`);
  const older = await list(bob, `channels/${id}/messages?before_id=${newest[0]?.id}`);
  // Two pages together give the 130 messages in order, without a gap, a repeat or any of the
  // answers.
  expect(bodies([...older, ...newest])).toEqual(bodies(sent));
  expect(older[0]?.reply_count).toBe(120);
  // Before the very first message there is nothing, and that is an empty list rather than an
  // error.
  expect(await list(bob, `channels/${id}/messages?before_id=${older[0]?.id}`)).toEqual([]);

  // The first page of a thread brings its root together with the newest answers, not with the
  // oldest ones.
  const [first, ...replies] = await list(ada, `channels/${id}/messages?thread_id=${root?.id}`);
  expect([first?.body, replies.at(-1)?.body]).toEqual(["message 0", "reply 119"]);
  const before = await list(ada, `channels/${id}/messages?thread_id=${root?.id}&before_id=${replies[0]?.id}`);
  // The older page doesn't repeat the root, or there would be more than the 120 answers.
  expect(bodies([...before, ...replies])).toEqual(Array.from({ length: 120 }, (_, n) => `reply ${n}`));
});

test("updates bring everything once, however much there is, and every change", async () => {
  const busy = await create(ada, "busy");
  const hidden = await create(eve, "hidden", { private: true });
  const root = await post(ada, busy, "root");
  let since = await cursor(bob);
  // Without news the same cursor comes back, so it can be used again as it is.
  expect(await poll(bob, since)).toEqual({ ...since, messages: [], changed: [], more: false });

  const sent: string[] = [];
  for (let n = 0; n < 1100; n++) {
    // Eleven messages that Bob may not read lie between the others; they mustn't reach him or keep
    // later ones from him.
    if (n % 100 === 0) await post(eve, hidden, "secret");
    // Odd numbers answer the root and even ones stand in the channel, so 550 of the 1100 are
    // answers.
    sent.push((await post(ada, busy, `m${n}`, { thread_root_id: n % 2 ? root.id : null })).body);
  }
  const received: Message[] = [];
  // Keeps the last state of each message, as the root may be reported again with each poll.
  const changed = new Map<number, Message>();
  for (let more = true; more; ) {
    const updates = await poll(bob, since);
    received.push(...updates.messages);
    for (const message of updates.changed) changed.set(message.id, message);
    ({ more } = updates);
    // What a poll answers is itself the cursor for the next one.
    since = updates;
  }
  // Compared as a whole list, so a message that is lost, doubled, out of order or secret makes
  // this fail.
  expect(bodies(received)).toEqual(sent);
  expect(changed.get(root.id)?.reply_count).toBe(550);

  const react = (who: TestAccount, wish = "") =>
    who.json<Message>(`/v1/spaces/messages/${root.id}/reactions${wish}`, { emoji: "👍" });
  await react(ada);
  // Asks for the reaction to be on when it is on already, which mustn't add or remove one.
  await react(ada, "?on=true");
  // Ada counts once although she asked twice, and Bob is the second.
  expect((await react(bob)).reactions).toEqual([{ emoji: "👍", count: 2, mine: true }]);
  await ada.json(`/v1/spaces/messages/${root.id}/pin`, { pinned: true });
  expect(bodies(await list(bob, `channels/${busy.id}/pins`))).toEqual(["root"]);
  // Eve goes on from Bob's cursor: it tells a place in the updates and isn't bound to a person.
  let update = await poll(eve, since);
  // The same reactions, but `mine` is worked out for the one who asks, and Eve hasn't reacted.
  expect(update.changed).toMatchObject([
    { id: root.id, pinned: true, reactions: [{ emoji: "👍", count: 2, mine: false }] },
  ]);
  // Bob can read the message but didn't write it.
  expect((await bob.request(`/v1/spaces/messages/${root.id}`, undefined, "DELETE")).status).toBe(403);
  await ada.json(`/v1/spaces/messages/${root.id}`, undefined, "DELETE");
  update = await poll(eve, update);
  // The deleted message stays in the updates without its content, so that open pages can take it
  // away.
  expect(update.changed).toMatchObject([
    { id: root.id, deleted: true, body: "", pinned: false, reactions: [] },
  ]);
  expect((await ada.request(`/v1/spaces/messages/${root.id}/pin`, { pinned: true })).status).toBe(410);

  const restore = `/v1/spaces/messages/${root.id}/restore`;
  // Bob is told that there is nothing to restore, as if the deleted message weren't there.
  expect((await bob.request(restore, undefined, "POST")).status).toBe(404);
  await ada.json(restore, undefined, "POST");
  update = await poll(eve, update);
  // Text, pin and both reactions come back, so deleting must only have hidden them.
  expect(update.changed, "it was a slip").toMatchObject([
    {
      id: root.id,
      deleted: false,
      body: "root",
      pinned: true,
      reactions: [{ emoji: "👍", count: 2, mine: false }],
    },
  ]);
  // It isn't deleted any more, so a second restore finds nothing.
  expect((await ada.request(restore, undefined, "POST")).status).toBe(404);
});

test("search finds words and their beginnings in any script, and nothing of other people's conversations", async () => {
  const open = await create(ada, "talk");
  const closed = await create(ada, "talk", { private: true });
  await post(ada, open, "The Müller invoice of Łukasz is paid");
  await post(ada, open, "明日の会議は東京で");
  await post(ada, closed, "The Müller invoice is wrong");
  const find = async (who: TestAccount, q: string) =>
    bodies(await list(who, `search?q=${encodeURIComponent(q)}`));
  // "invo" is the beginning of a word and "muller" lacks its dots, yet both are found; the newest
  // message comes first.
  expect(await find(ada, "invo muller")).toEqual([
    "The Müller invoice is wrong",
    "The Müller invoice of Łukasz is paid",
  ]);
  // Ada's private channel holds the word too, but Bob isn't in it.
  expect(await find(bob, "invoice")).toEqual(["The Müller invoice of Łukasz is paid"]);
  // The Ł is a letter of its own in Unicode and doesn't split into an L and a mark, so it is a
  // case apart from the ü.
  expect(await find(bob, "lukasz")).toEqual(await find(bob, "ŁUKASZ"));
  // Two empty lists would also be equal, so the number is checked as well.
  expect(await find(bob, "lukasz")).toHaveLength(1);
  // The word stands in the middle of a text without spaces.
  expect(await find(bob, "東京")).toHaveLength(1);
  // Signs and operators of the query language mustn't cause an error or steer the search: NOT is
  // sought as a word, and no message has it.
  for (const odd of ['"', "* OR", "invoice NOT wrong", "-"]) expect(await find(bob, odd)).toEqual([]);
});

test("a file goes with a message to those who read it, once it was checked", async () => {
  const { id } = await create(ada, "files", { private: true, member_ids: [bob.account.id] });
  const since = await cursor(bob);
  const { file, upload } = await ada.json<{ file: { id: string }; upload: { url: string; fields: object } }>(
    `/v1/spaces/channels/${id}/files`,
    { name: "plan.txt", size_bytes: 4, content_type: "text/plain" },
  );
  // The place for the file exists, but nothing has been uploaded to it yet.
  expect(
    (await ada.request(`/v1/spaces/channels/${id}/messages`, { body: "", file_ids: [file.id] })).status,
  ).toBe(409);
  const form = new FormData();
  for (const [name, value] of Object.entries(upload.fields)) form.append(name, value);
  form.append("file", new Blob(["plan"]));
  await fetch(upload.url, { method: "POST", body: form });
  expect(await ada.json(`/v1/spaces/files/${file.id}/complete`, undefined, "POST")).toMatchObject({
    name: "plan.txt",
    size_bytes: 4,
    status: "scanning",
  });
  // Sent while the check is still going on; the message doesn't have to wait for it.
  const message = await post(ada, { id }, "", { file_ids: [file.id] });
  // The end of the check reaches readers as a change of the message, which Bob sees from the
  // cursor taken at the start.
  await expect
    .poll(async () => (await poll(bob, since)).changed[0]?.files)
    .toEqual([{ id: file.id, name: "plan.txt", size_bytes: 4, status: "clean" }]);
  const { url } = await bob.json<{ url: string }>(`/v1/spaces/files/${file.id}/download`);
  expect(await (await fetch(url)).text()).toBe("plan");
  // Eve isn't in the channel and is told that there is no such file, not that it is closed to her.
  expect((await eve.request(`/v1/spaces/files/${file.id}/download`)).status).toBe(404);
  // The file belongs to a message already, and it was Ada who uploaded it.
  expect(
    (await bob.request(`/v1/spaces/channels/${id}/messages`, { body: "", file_ids: [file.id] })).status,
  ).toBe(422);
  const remove = () => ada.json(`/v1/spaces/messages/${message.id}`, undefined, "DELETE");
  const restore = () => ada.request(`/v1/spaces/messages/${message.id}/restore`, undefined, "POST");
  await remove();
  // Even the address that Bob was given before stops working once the message is deleted.
  expect((await fetch(url)).status).toBe(404);
  expect((await restore()).status).toBe(200);
  // The same address works again, so the content was still there while the message was deleted.
  expect(await (await fetch(url)).text()).toBe("plan");
  await remove();
  // Due work is run as if an hour had gone by; after that the message can't be restored and its
  // file is gone.
  await cloud.services.clock.runDue(new Date(Date.now() + 3600_000));
  expect((await restore()).status).toBe(404);
  expect(cloud.services.files.find(file.id)).toBeUndefined();
});

test("open windows hear at once of what concerns them, and who is typing", async () => {
  const connect = async (who: TestAccount) => {
    const live = await openLive(
      (await who.json<{ url: string }>("/v1/spaces/live/ticket", undefined, "POST")).url,
    );
    // Takes the first event off the connection, so that the tests below begin with what comes
    // after it.
    await live.next();
    return live;
  };
  const secret = await create(ada, "secret", { private: true, member_ids: [bob.account.id] });
  // Bob connects before Eve, as only somebody who is connected already can hear her come.
  const bobs = await connect(bob);
  const eves = await connect(eve);
  expect(await bobs.next()).toMatchObject({ type: "presence", user_id: eve.account.id });
  const { people } = await ada.json<{ people: object[] }>("/v1/spaces/people");
  // Ada works through requests alone and has no live connection, so she isn't online.
  expect(people).toMatchObject([
    { name: "Ada", online: false, you: true },
    { name: "Bob", online: true, you: false },
    { name: "Eve", online: true },
  ]);
  const { id } = await post(ada, secret, "psst");
  expect(await bobs.next()).toMatchObject({
    type: "changed",
    message: { id, body: "psst" },
    previous_id: null,
  });
  // Eve isn't in the secret channel. Nobody may hear of this, which shows when the next event is
  // about the new channel instead.
  eves.send({ type: "typing", channel_id: secret.id });
  const open = await create(eve, "open");
  // For Eve this is the first event since she connected, so "psst" wasn't sent to her either.
  expect([await bobs.next(), await eves.next()]).toMatchObject([{ type: "member" }, { type: "member" }]);
  eves.send({ type: "typing", channel_id: open.id });
  expect(await bobs.next()).toEqual({
    type: "typing",
    channel_id: open.id,
    user_id: eve.account.id,
    name: "Eve",
  });
  bobs.close();
  eves.close();
});

test("whoever is named with an @ is notified, if they may read it", async () => {
  const { id } = await create(ada, "named", { private: true, member_ids: [bob.account.id] });
  // Three cases in one text: a name in small letters, a mail address that only looks like a
  // mention, and somebody who can't read the channel.
  await post(ada, { id }, "@bob, look at eve@example.com and @Eve");
  const titles = async (who: TestAccount) =>
    (await who.json<{ items: { title: string }[] }>("/v1/notifications")).items.map(({ title }) => title);
  expect(await titles(bob)).toEqual(["Ada mentioned you in #named"]);
  // Neither the address nor the mention may tell Eve of a conversation that is closed to her.
  expect(await titles(eve)).toEqual([]);
});

test("a message whose answer got lost is sent once, and each direct one rings until it is read", async () => {
  const dm = await ada.json<{ id: string }>("/v1/spaces/dms", { user_ids: [bob.account.id] });
  const rung = async () =>
    (await bob.json<{ items: { title: string; link: string }[] }>("/v1/notifications")).items
      .filter(({ title }) => title.endsWith("wrote to you"))
      .map(({ link }) => link);
  const linkTo = ({ id }: { id: number }) => `tarnwick://show?module=spaces&kind=message&id=${id}`;
  // The same draft_id goes with both attempts, which is how the second is known to be a repeat.
  const draft = { draft_id: "one of Ada's" };
  const first = await post(ada, dm, "prod is down", draft);
  // The repeat is answered with the message that exists, so a client needn't know whether its
  // first attempt arrived.
  expect(await post(ada, dm, "prod is down", draft)).toMatchObject({ id: first.id });
  expect(await rung()).toEqual([linkTo(first)]);
  const hurry = await post(ada, dm, "hurry");
  // Had the repeat been stored, "prod is down" would stand here twice.
  expect(bodies(await list(bob, `channels/${dm.id}/messages`)).slice(-2)).toEqual(["prod is down", "hurry"]);
  expect(await rung(), "the newest stands for all").toEqual([linkTo(hurry)]);
  const wrong = await post(ada, dm, "please cal");
  expect(await rung()).toEqual([linkTo(wrong)]);
  const remove = ({ id }: { id: number }) => ada.json(`/v1/spaces/messages/${id}`, undefined, "DELETE");
  await remove(wrong);
  // The bell goes back to the message before, which is still unread.
  expect(await rung(), "nothing else told of what is left").toEqual([linkTo(hurry)]);
  await bob.json(`/v1/spaces/channels/${dm.id}/read`, { last_id: hurry.id });
  // Written and taken back at once, after Bob had read the rest; the bell mustn't keep a trace of
  // it.
  await remove(await post(ada, dm, "please cal"));
  const last = await post(ada, dm, "please call");
  // What was read keeps its own entry, and a new message after it rings anew instead of replacing
  // it.
  expect(await rung()).toEqual([linkTo(last), linkTo(hurry)]);
  const group = await ada.json<{ id: string }>("/v1/spaces/dms", {
    user_ids: [bob.account.id, eve.account.id],
  });
  const told = await post(ada, group, "who is in?");
  const untold = await post(eve, group, "not me");
  await remove(told);
  // Ada's message is gone but Eve's is unread, so the entry must stay and lead to Eve's.
  expect((await rung())[0], "what somebody else wrote is left").toBe(linkTo(untold));
});

test("a direct message that somebody with Spaces open doesn't read rings after a while", async () => {
  // The live connection is what makes Eve somebody with Spaces open, and so puts off the ringing.
  const { url } = await eve.json<{ url: string }>("/v1/spaces/live/ticket", undefined, "POST");
  const live = await openLive(url);
  await live.next();
  const dm = await ada.json<{ id: string }>("/v1/spaces/dms", { user_ids: [eve.account.id] });
  const rings = async () => {
    const { items } = await eve.json<{ items: { title: string; body: string }[] }>("/v1/notifications");
    return items.filter(({ title }) => title === "Ada wrote to you").map(({ body }) => body);
  };
  // Runs what is due a minute from now, so the test doesn't have to wait.
  const aMinutePasses = () => cloud.services.clock.runDue(new Date(Date.now() + 60_000));
  const { id } = await post(ada, dm, "read at once");
  await eve.json(`/v1/spaces/channels/${dm.id}/read`, { last_id: id });
  // The first message was read within its minute, so nothing may ring for it.
  await aMinutePasses();
  await post(ada, dm, "are you there?");
  await post(ada, dm, "hello?");
  // Too early for the two new ones, though the clock was run once before they were written.
  expect(await rings()).toEqual([]);
  await aMinutePasses();
  // One entry for two unread messages, with the text of the newer one.
  expect(await rings()).toEqual(["hello?"]);
  live.close();
});

test("a team member that is mentioned gets the work and answers in the thread, where it was asked", async () => {
  await hire(ada, "Mia Moss");
  const team = await create(ada, "team", { private: true });
  // Said before the question and outside its thread; the answer must show that the agent was given
  // it.
  await post(ada, team, "We open at nine.");
  const { id } = await post(ada, team, "@Mia write a sign for the door");
  const thread = () => list(ada, `channels/${team.id}/messages?thread_id=${id}`);
  // The answer is written in the background, so the thread is read until it holds the question and
  // one more.
  await vi.waitFor(async () => expect(await thread()).toHaveLength(2));
  expect((await thread())[1]).toMatchObject({
    author: "Mia Moss",
    author_kind: "agent",
    body: expect.stringMatching(/write a sign[\s\S]*Ada: We open at nine/),
  });
  // Still the two messages of Ada: the answer stands in the thread alone.
  expect(await list(ada, `channels/${team.id}/messages`)).toHaveLength(2);
  const { items } = await ada.json<{ items: { title: string; body: string }[] }>("/v1/notifications");
  // The text in the bell may hold no asterisks, so no markup is left in it.
  expect(items[0]).toMatchObject({
    title: "Mia Moss answered you in #team",
    body: expect.stringMatching(/^@Mia write a sign[^*]+$/),
  });
});

test("VARO answers in the thread, and only from what everybody may open", async () => {
  const write = async (title: string, text: string, visibility: string) => {
    const { id } = await ada.json<{ id: string }>("/v1/docs", { title, visibility });
    await ada.json(`/v1/docs/${id}/updates`, { update: updateWith(text) });
  };
  // One document for the whole workspace and one that is private to Ada; both speak of the shop,
  // so a search could find either.
  await write("Opening hours", "The shop opens at nine.", "workspace");
  await write("Salaries", "The shop pays Bob a salary of 9000.", "private");
  const shop = await create(ada, "shop");
  const answerTo = async (body: string) => {
    const { id } = await post(ada, shop, body);
    // Read as Bob, since the answer is for everybody in the channel and not just for Ada.
    const thread = () => list(bob, `channels/${shop.id}/messages?thread_id=${id}`);
    await vi.waitFor(async () => expect(await thread()).toHaveLength(2));
    return (await thread())[1];
  };
  // The answer cites its source by number, and the list at the end names the document.
  expect(await answerTo("@varo when does the shop open?")).toMatchObject({
    author: "VARO",
    author_kind: "varo",
    body: expect.stringMatching(/^The shop opens at nine\. \[1\][^*]*\[1\] Opening hours$/),
  });
  // Ada can open the private document herself, but the others in the channel would read the answer
  // too.
  expect((await answerTo("Which salary does Bob get, @VARO?"))?.body).not.toContain("9000");
});

test("what VARO answers in a direct message rings for whoever has gone meanwhile", async () => {
  const talk = await bob.json<Channel>("/v1/spaces/dms", { user_ids: [eve.account.id] });
  // Bob has no live connection here, so the answer has to reach him through the bell.
  await post(bob, talk, "@VARO when does the shop open?");
  await vi.waitFor(async () =>
    expect((await bob.json<{ items: object[] }>("/v1/notifications")).items).toContainEqual(
      expect.objectContaining({ title: "VARO wrote to you" }),
    ),
  );
});

test("what is said in a closed conversation stays among its readers, wherever it is copied to", async () => {
  // Without a review the task ends by itself, so the test can wait for "done".
  const ash = await hire(ada, "Ash", { review_required: false });
  const talk = await bob.json<Channel>("/v1/spaces/dms", { user_ids: [eve.account.id] });
  // Goes before the question, so it can get into the task as context; that is why May is looked
  // for below.
  await post(eve, talk, "I leave in May");
  await post(bob, talk, "@Ash what does the union say?");
  const tasksOf = async (who: TestAccount) =>
    (await who.json<{ tasks: RunTask[] }>(`/v1/run/tasks?agent_id=${ash.id}`)).tasks;
  await vi.waitFor(async () => expect((await tasksOf(bob))[0]?.status).toBe("done"));
  const [[own], [managers]] = [await tasksOf(bob), await tasksOf(ada)];
  expect(own?.title).toContain("union");
  // Ada sees that her agent worked, on which task and at what cost, but not what it was about.
  expect(managers).toMatchObject({ id: own?.id, status: "done", cost_usd: own?.cost_usd });
  expect(JSON.stringify(managers)).not.toMatch(/union|May/);
  // The link to the task is closed to her as well, not only its text in the list.
  expect((await ada.request(`/v1/targets?kind=task&id=${own?.id}`)).status).toBe(403);
});

test("what an agent made in a closed conversation is reviewed by those who read it", async () => {
  await hire(ada, "Rio", { review_required: true });
  const talk = await bob.json<Channel>("/v1/spaces/dms", { user_ids: [eve.account.id] });
  await post(bob, talk, "@Rio what does the union say?");
  const waiting = async (who: TestAccount) =>
    (await who.json<{ tasks: RunTask[] }>("/v1/run/tasks")).tasks.find(
      ({ status }) => status === "in_review",
    );
  const task = await vi.waitFor(async () => {
    const found = await waiting(bob);
    // Throws while there is no task to review, which makes waitFor try again.
    expect(found).toBeTruthy();
    return found as RunTask;
  });
  const approve = (who: TestAccount) =>
    who.request(`/v1/run/tasks/${task.id}/review`, { decision: "approve", note: "" });
  // Ada tries first, while the task still waits, so her 403 comes from her rights and not from a
  // review already done.
  expect([(await approve(ada)).status, (await approve(bob)).status]).toEqual([403, 200]);
});

test("the bell forgets a message that was deleted, and what isn't open to its reader any more", async () => {
  const secret = await create(ada, "secrets", { private: true, member_ids: [bob.account.id] });
  const bell = async () => {
    const { items, unread } = await bob.json<{ items: { body: string }[]; unread: number }>(
      "/v1/notifications",
    );
    return { told: items.filter(({ body }) => body.includes("hunter2")).length, unread };
  };
  // Earlier tests left entries in Bob's bell, so the number is compared with this one and not with
  // zero.
  const { unread } = await bell();
  const { id } = await post(ada, secret, "@Bob the password is hunter2");
  expect(await bell()).toEqual({ told: 1, unread: unread + 1 });
  await ada.json(`/v1/spaces/messages/${id}`, undefined, "DELETE");
  // The entry is gone and the count with it, or a number would stay for something that can't be
  // opened.
  expect(await bell()).toEqual({ told: 0, unread });
});

test("a file of another module is neither sent nor used up, and stays when a message goes", async () => {
  const plan = await uploadToDrive(ada, { name: "plan.txt" }, "one");
  await ada.json("/v1/drive/shares", { doc_id: plan.doc_id, email: "bob@example.com", role: "editor" });
  // Bob adds a version to Ada's document and then loses his access, so the file is his upload but
  // not his to use.
  const { id } = await uploadToDrive(bob, { replaces: plan.id }, "two");
  await ada.json(`/v1/drive/shares/${plan.doc_id}.${bob.account.id}`, undefined, "DELETE");
  const room = await create(bob, "files");
  // An import by somebody who isn't an owner removes an upload made for Spaces. This one belongs
  // to Drive and must outlive it, as the download at the end shows.
  expect((await bob.request("/v1/spaces/imports", { file_id: id })).status).toBe(403);
  const message = { body: "", file_ids: [id] };
  expect((await bob.request(`/v1/spaces/channels/${room.id}/messages`, message)).status).toBe(422);
  // As messages of earlier versions may hold it.
  const old = await post(bob, room, "look");
  // Written straight into the table, since the route has just refused to attach such a file.
  cloud.services.db.run("INSERT INTO spaces_files VALUES (?, ?)", id, old.id);
  await bob.json(`/v1/spaces/messages/${old.id}`, undefined, "DELETE");
  // Neither the refused import nor the deleted message has taken the file out of Ada's document.
  expect((await ada.request(`/v1/files/${id}/download`)).status).toBe(200);
});
