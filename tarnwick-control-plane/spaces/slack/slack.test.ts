/*
 * Runs whole imports for a team whose owner is Ada: archives are packed in memory, put into the
 * file store and imported through the routes, and the outcome is read back as people would see it.
 * The tests share one team and its data, so some compare with a count taken before. They cover
 * repeated imports, accounts that come later, private talks, other requests during an import, and
 * what is refused.
 */
import { zipSync } from "fflate";
import { expect, test } from "vitest";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";
import type { Channel } from "../channels.ts";
import type { Message } from "../messages.ts";

const { cloud, ada } = await startTeam("Ada");

const START = 1_600_000_000;
/**
 * The fraction is 100 microseconds, which is lost when a date is made of it, so created_at comes
 * out as the whole second.
 */
const ts = (second: number) => `${START + second}.000100`;
const say = (user: string, second: number, text: string, rest = {}) => ({
  type: "message",
  user,
  ts: ts(second),
  text,
  ...rest,
});

/**
 * Seven messages can be read: five on the first day, one on the next and one in the board. The
 * broken user and the message without a time must be passed over without stopping the rest.
 */
const EXPORT = {
  "users.json": [
    { id: "U1", name: "ada", profile: { email: "ADA@example.com", real_name: "Ada L" } },
    { id: "U2", name: "bob", profile: { email: "bob@example.com", real_name: "Bob Old" }, deleted: true },
    { broken: true },
  ],
  "channels.json": [
    { id: "C1", name: "general", members: ["U1", "U2"], topic: { value: "All of us" } },
    { id: "C2", name: "empty", members: [] },
  ],
  "groups.json": [{ id: "G1", name: "board", members: ["U2"] }],
  "general/2020-09-13.json": [
    say("U1", 0, "Hello <@U2>, see <https://example.org|our page> &amp; <#C2|empty> :tada:", {
      thread_ts: ts(0),
    }),
    say("U2", 5, "<https://example.org/x>", { thread_ts: ts(0), edited: { user: "U2" } }),
    say("U1", 2, "later in the file, earlier in time"),
    {
      type: "message",
      subtype: "bot_message",
      username: "Build",
      ts: ts(7),
      attachments: [{ fallback: "Red" }],
    },
    say("U2", 8, "has joined", { subtype: "channel_join" }),
    { type: "message", text: "without a time" },
  ],
  "general/2020-09-13b.json": [],
  "general/2020-09-14.json": [say("U2", 90_000, "next day", { thread_ts: ts(0) })],
  "board/2020-09-13.json": [say("U2", 1, "for the board only")],
};

/**
 * The folder goes before each name, as in archives that were packed together with the folder
 * around them.
 */
const pack = (content: Record<string, unknown>, folder = "") =>
  zipSync(
    Object.fromEntries(
      Object.entries(content).map(([name, list]) => [folder + name, Buffer.from(JSON.stringify(list))]),
    ),
  );

async function importArchive(zip: Uint8Array) {
  const file = {
    name: "slack.zip",
    contentType: "application/zip",
    module: "spaces",
    visibility: "private" as const,
  };
  const { id } = await cloud.services.files.store(ada.account, file, zip);
  const started = await ada.json<{ id: string }>("/v1/spaces/imports", { file_id: id });
  let found: { id: string; status: string; stats: object; error: string | null } | undefined;
  // The job runs on after the request was answered, so its status is asked for until it has ended
  // either way.
  await expect
    .poll(async () => {
      const { imports } = await ada.json<{ imports: (typeof found)[] }>("/v1/spaces/imports");
      found = imports.find((job) => job?.id === started.id);
      return found?.status;
    })
    .toMatch(/done|failed/);
  // Holds for failed imports too, as the tests for refused files also come through here.
  expect(cloud.services.files.find(id)).toBeUndefined();
  return found;
}
const channels = async (who: TestAccount) =>
  (await who.json<{ channels: Channel[] }>("/v1/spaces/channels")).channels;
const messages = async (path: string) =>
  (await ada.json<{ messages: Message[] }>(`/v1/spaces/${path}`)).messages;

test("channels come with their times, threads and people, and again only with what is new", async () => {
  // Takes the name, so that the imported channel has to become "general-slack".
  await ada.json("/v1/spaces/channels", { name: "general" });
  const { id: before } = await ada.json("/v1/spaces/channels", { name: "news" });
  await ada.json(`/v1/spaces/channels/${before}/messages`, { body: "written before" });
  // The place before the import, from which an open page would ask for news.
  const since = await ada.json("/v1/spaces/updates");
  expect(await importArchive(pack(EXPORT, "My export/"))).toMatchObject({
    status: "done",
    stats: { messages: 7, channels: 3, matched_people: 1 },
  });

  const general = (await channels(ada)).find(({ name }) => name === "general-slack");
  // Unread is 0 although Ada has opened none of these messages: an import mustn't look like a pile
  // of news.
  expect(general).toMatchObject({ kind: "public", topic: "All of us", member: true, unread: 0 });
  const top = await messages(`channels/${general?.id}/messages`);
  // The message from second 2 stands after the one from second 0 although the file lists it third.
  // The two answers of the thread are missing here.
  expect(top.map(({ author, author_kind, body }) => [author, author_kind, body])).toEqual([
    ["Ada", "user", "Hello @Bob Old, see our page (https://example.org) & #empty 🎉"],
    ["Ada", "user", "later in the file, earlier in time"],
    ["Build", "system", "Red"],
    ["Bob Old", "system", "has joined"],
  ]);
  // The two answers lie in different day lists, so the thread was joined across files.
  expect(top[0]).toMatchObject({
    created_at: new Date(START * 1000).toISOString(),
    author_user_id: ada.account.id,
    reply_count: 2,
  });
  // The thread begins with its root, which is cut off before comparing.
  const thread = await messages(`channels/${general?.id}/messages?thread_id=${top[0]?.id}`);
  expect(thread.slice(1)).toMatchObject([
    { body: "https://example.org/x", edited: true },
    { body: "next day" },
  ]);
  // Whoever has the page open isn't sent years of old messages.
  const { latest_id, changes_latest } = since;
  expect(
    await ada.json(`/v1/spaces/updates?poll=1&after_id=${latest_id}&changes_after=${changes_latest}`),
  ).toMatchObject({ messages: [], changed: [] });

  // Gets the address that U2 has in the export, after that user's messages came in without an
  // account.
  const bob = await cloud.signUp("Bob", ada);
  const later = { ...EXPORT, "general/2020-09-15.json": [say("U2", 200_000, "one more")] };
  // As everybody who joined before invitations went to an address.
  cloud.services.db.run("UPDATE accounts SET email_confirmed = 0");
  // Bob's account exists but is unconfirmed, so he is counted apart and gets neither messages nor
  // the private board.
  expect(await importArchive(pack(EXPORT))).toMatchObject({
    stats: { matched_people: 1, unconfirmed_people: 1 },
  });
  expect((await channels(bob)).find(({ name }) => name === "board")).toBeUndefined();
  // Bob can't confirm his own address; only after Ada did so does the next import link him.
  expect((await bob.page("/dashboard/confirm-email", { person: bob.account.id })).status).toBe(403);
  await ada.page("/dashboard/confirm-email", { person: bob.account.id });
  // One message is new in the later export. The rest is recognised, and no channel is made twice.
  expect(await importArchive(pack(later))).toMatchObject({
    stats: { messages: 1, channels: 0, matched_people: 2 },
  });
  // The first three keep their ids, and the fourth, imported long before Bob was linked, now has
  // him as its author.
  expect(await messages(`channels/${general?.id}/messages`)).toMatchObject([
    ...top.slice(0, 3).map(({ id }) => ({ id })),
    { author_user_id: bob.account.id },
    { body: "one more" },
  ]);
  expect((await channels(bob)).find(({ name }) => name === "board")).toMatchObject({
    kind: "private",
    member: true,
  });
});

test("a private talk is never the importer's, and joins the one that its people have here", async () => {
  const talk = {
    "users.json": ["cid", "dee"].map((name) => ({
      id: name,
      name,
      profile: { email: `${name}@example.com` },
    })),
    "dms.json": [{ id: "D1", members: ["cid", "dee"] }],
    "D1/2020-09-13.json": [say("cid", 300, "just us")],
  };
  // Ada runs the import but isn't part of the talk, so her number of channels mustn't change.
  const before = (await channels(ada)).length;
  expect(await importArchive(pack(talk))).toMatchObject({ stats: { messages: 1 } });
  expect(await channels(ada)).toHaveLength(before);
  const [cid, dee] = [await cloud.signUp("Cid", ada), await cloud.signUp("Dee", ada)];
  // Opened before the second import, so there are two places for one talk: this one and the
  // private channel made by the first.
  const { id } = await cid.json("/v1/spaces/dms", { user_ids: [dee.account.id] });
  // Nothing counts as new, because the old message is moved into the talk instead of being written
  // again.
  expect(await importArchive(pack(talk))).toMatchObject({ stats: { messages: 0 } });
  expect(await channels(ada)).toHaveLength(before);
  const { messages } = await dee.json<{ messages: Message[] }>(`/v1/spaces/channels/${id}/messages`);
  expect(messages.map(({ author, body }) => [author, body])).toEqual([["Cid", "just us"]]);

  // One of them leaves, and comes back.
  for (const step of ["end-access", "restore-access"]) {
    // Ended access makes Dee a former member and restoring undoes it. The import has to find the
    // same talk in both states.
    await ada.page(`/dashboard/${step}`, { person: dee.account.id });
    expect(await importArchive(pack(talk))).toMatchObject({ status: "done", stats: { messages: 0 } });
    // Cid sees what Ada sees and the one talk; a second copy of it would make the difference 2.
    expect(await channels(cid)).toHaveLength((await channels(ada)).length + 1);
  }
});

test("others are served while many channels come", async () => {
  const list = Array.from({ length: 500 }, (_, index) => ({
    id: `M${index}`,
    name: `many-${index}`,
    members: [],
  }));
  // Not awaited, so that the list of channels can be asked for while the job is at work.
  const importing = importArchive(pack({ "users.json": [], "channels.json": list }));
  const countMany = async () => (await channels(ada)).filter(({ name }) => name.startsWith("many-")).length;
  // Asked every millisecond to catch the import halfway: a number between 0 and 500 proves that
  // requests got their turn.
  await expect.poll(countMany, { interval: 1 }).toBeGreaterThan(0);
  expect(await countMany()).toBeLessThan(500);
  expect(await importing).toMatchObject({ status: "done" });
});

// The second case is a sound zip without a users.json, so it fails later than the first, with
// words of its own.
test.each([
  ["no archive", Buffer.from("hello"), /isn't a .zip/],
  ["another archive", pack({ "a.json": [] }), /isn't an export of a Slack workspace/],
])("%s is refused in words", async (_name, file, error) => {
  expect(await importArchive(file)).toMatchObject({ status: "failed", error: expect.stringMatching(error) });
});

test("only owners import", async () => {
  const eve = await cloud.signUp("Eve", ada);
  // There is no file "x", yet the answer is 403 and not 422: the role counts before the file.
  expect((await eve.request("/v1/spaces/imports", { file_id: "x" })).status).toBe(403);
  expect((await eve.request("/v1/spaces/imports")).status).toBe(403);
});

test("what is done to a whole channel doesn't read the messages of all others", () => {
  const plan = cloud.services.db.all<{ detail: string }>(
    "EXPLAIN QUERY PLAN SELECT created_at FROM spaces_messages WHERE channel_id = ?",
    "",
  );
  // SQLite names the condition in brackets when it searches by an index, which a scan of the whole
  // table doesn't show.
  expect(plan.map(({ detail }) => detail)).toEqual([expect.stringContaining("(channel_id=?)")]);
});
