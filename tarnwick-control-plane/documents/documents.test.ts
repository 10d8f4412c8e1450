/*
 * Tests documents over HTTP against one running control plane that all tests share: merging of
 * updates, refusal of bad ones, folding of a long history, comments and the assistant. Ada creates
 * the documents, and Bob gets in only where a test shares one with him. Updates are real Yjs
 * updates in base64, and results are read back through the export or by replaying what the service
 * returns. Each test makes a new document, so update numbers start at 1 in each.
 */
import { expect, test } from "vitest";
import * as Y from "yjs";
import { updateWith } from "../testing/drive.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

interface Updates {
  state?: string | null;
  state_seq: number;
  updates: { seq: number; update: string }[];
  reset?: true;
}
const newDoc = async (title = "Notes") => (await ada.json<{ id: string }>("/v1/docs", { title })).id;
/**
 * The `text` is deliberately not what the update holds: the service has to ignore it and merge for
 * itself.
 */
const send = (who: TestAccount, id: string, update: string) =>
  who.request(`/v1/docs/${id}/updates`, { update, text: "what this client believes" });
const exported = async (id: string) => (await ada.request(`/v1/docs/${id}/export?format=md`)).text();

/**
 * Rebuilds the text as a client would: the folded state first, if there is one, then the updates
 * that came after it.
 */
function textOf({ state, updates }: Updates): string {
  const doc = new Y.Doc();
  for (const update of [...(state ? [state] : []), ...updates.map(({ update }) => update)]) {
    Y.applyUpdate(doc, Buffer.from(update, "base64"));
  }
  return doc.getText("body").toString();
}

test("the service merges what people write; versions and exports hold the words of all", async () => {
  const id = await newDoc();
  await ada.json("/v1/drive/shares", { doc_id: id, email: "bob@example.com", role: "editor" });
  await Promise.all([
    send(ada, id, updateWith("From Ada 😀. ")),
    send(bob, id, updateWith("From Bob 漢字. ")),
  ]);
  // Either text may come first, so only their presence and the length are checked. Each is 13
  // UTF-16 units long, the emoji counting as two, which makes 26.
  const text = await exported(id);
  expect([text.includes("From Ada 😀. "), text.includes("From Bob 漢字. "), text.length]).toEqual([
    true,
    true,
    26,
  ]);
  const save = () => ada.json<{ version?: number }>(`/v1/docs/${id}/versions`, { note: "" });
  // Nothing was written between the two saves, so the second one makes no version and the answer
  // has no number.
  expect([await save(), await save()]).toEqual([{ version: 1 }, {}]);
  expect(await ada.json(`/v1/docs/${id}/versions/1`)).toMatchObject({ version: 1, author: "Ada", text });
});

test("what can't be merged is refused and spoils nothing", async () => {
  const id = await newDoc();
  await send(ada, id, updateWith("Safe"));
  // The first value is valid base64 and fails only when Yjs reads it; the other two already fail
  // the schema of the request.
  for (const wrong of [Buffer.from("no update at all").toString("base64"), "%%", ""]) {
    expect((await send(ada, id, wrong)).status).toBe(422);
  }
  await send(ada, id, updateWith(" and sound"));
  expect((await exported(id)).length).toBe("Safe and sound".length);
  // Refused updates use up no number, because `addUpdate` counts up only after Yjs has accepted
  // the bytes.
  expect((await ada.json<Updates>(`/v1/docs/${id}`)).updates.map(({ seq }) => seq)).toEqual([1, 2]);
});

test("what a full disk has refused stands in nobody's text, and can be sent again", async () => {
  const { db } = cloud.services;
  const id = await newDoc();
  await send(ada, id, updateWith("Before. "));
  const refused = updateWith("Refused. ".repeat(20_000));
  const { page_count } = db.get<{ page_count: number }>("PRAGMA page_count") ?? { page_count: 0 };
  // Caps the database at its present size. The 180,000 characters of `refused` need new pages, so
  // storing them fails.
  db.get(`PRAGMA max_page_count = ${page_count}`);
  // The document isn't shared with Bob, so he is turned away before anything is written.
  expect((await send(bob, id, refused)).status).toBe(404);
  expect((await send(ada, id, refused)).status).toBe(507);
  // The failed update had already been merged in memory, as number 2 while the table stood at 1.
  // `openText` notices that its copy is ahead and builds it again from what is stored.
  expect(await exported(id)).toBe("Before. ");
  db.get("PRAGMA max_page_count = 1000000");
  expect((await send(ada, id, updateWith("After."))).status).toBeLessThan(300);
  expect((await exported(id)).length).toBe("Before. After.".length);
  await send(ada, id, refused);
  const { updates } = await ada.json<Updates>(`/v1/docs/${id}`);
  expect(updates.map(({ seq }) => seq)).toEqual([1, 2, 3]);
});

test("a long history is folded; who was away for long starts afresh, who wasn't only catches up", async () => {
  const id = await newDoc();
  const writer = new Y.Doc();
  const body = writer.getText("body");
  const updates: string[] = [];
  writer.on("update", (update: Uint8Array) => updates.push(Buffer.from(update).toString("base64")));
  // Each insert fires one update event, which gives 1450 updates. Writing in the middle makes the
  // result depend on correct merging, not just on appending.
  for (let n = 0; n < 1450; n++) body.insert(Math.floor(body.length / 2), `${n} `);
  for (const update of updates) await send(ada, id, update);

  const whole = await ada.json<Updates>(`/v1/docs/${id}`);
  // Folding happens at every 200th update, last at 1400, so 50 updates follow the state.
  expect(whole.updates.length).toBeLessThan(200);
  expect(textOf(whole)).toBe(body.toString());
  const since = (seq: number) => ada.json<Updates>(`/v1/docs/${id}/updates?after=${seq}`);
  const late = await since(3);
  // The fold at 1400 deleted everything up to 400. Update 4 is gone, and so the answer is a reset
  // with the whole document.
  expect([late.reset, textOf(late)]).toEqual([true, body.toString()]);
  const nearly = await since(1100);
  // Update 1101 is still stored although it is older than the state, so 1450 - 1100 = 350 updates
  // are enough.
  expect([nearly.reset, nearly.updates.length, nearly.updates[0]?.seq]).toEqual([undefined, 350, 1101]);
  expect((await since(1450)).updates).toEqual([]);
});

test("comments answer the first one of a thread and go with it", async () => {
  const id = await newDoc();
  const add = (body: object) => ada.request(`/v1/docs/${id}/comments`, body);
  const first = ((await (await add({ body: "Why?", quote: "because" })).json()) as { id: string }).id;
  const reply = ((await (await add({ body: "Ah.", parent_id: first })).json()) as { id: string }).id;
  expect((await add({ body: "Deeper", parent_id: reply })).status).toBe(422);
  await ada.json(`/v1/docs/${id}/comments/${first}/resolve`, { resolved: true });
  const list = async (who: TestAccount) =>
    who.json<{ comments: object[]; can_comment: boolean }>(`/v1/docs/${id}/comments`);
  expect(await list(ada)).toMatchObject({
    can_comment: true,
    comments: [
      { body: "Why?", quote: "because", resolved: true, author: "Ada" },
      { parent_id: first, resolved: false },
    ],
  });
  await ada.json("/v1/drive/shares", { doc_id: id, email: "bob@example.com", role: "viewer" });
  expect((await list(bob)).can_comment).toBe(false);
  const remove = (comment: string) => ada.request(`/v1/docs/${id}/comments/${comment}`, undefined, "DELETE");
  // The only reply is Ada's own, and it disappears with the comment.
  await remove(first);
  expect((await list(ada)).comments).toEqual([]);

  await ada.json("/v1/drive/shares", { doc_id: id, email: "bob@example.com", role: "editor" });
  const asked = ((await (await add({ body: "Why?" })).json()) as { id: string }).id;
  const answer = { body: "Because.", parent_id: asked };
  const { id: answered } = await bob.json<{ id: string }>(`/v1/docs/${id}/comments`, answer);
  await remove(asked);
  // With an answer from somebody else, the deleted comment stays as a placeholder without an
  // author, so that Bob's reply keeps its place. It goes once that reply is deleted, too.
  expect((await list(bob)).comments).toMatchObject([
    { body: "This comment was deleted.", author: null },
    { body: "Because." },
  ]);
  await remove(answered);
  expect((await list(ada)).comments).toEqual([]);
});

test("the practice model tidies a passage, says who it is, and says what it can't do", async () => {
  const id = await newDoc();
  const ask = (action: string) =>
    ada.request(`/v1/docs/${id}/assist`, { action, text: "the  pump is old . it leaks." });
  expect(await (await ask("fix")).json()).toEqual({
    text: expect.stringMatching(/^The pump is old\. It leaks\.\n\n\*Made by the practice model/),
  });
  // The practice model can't continue a text, and this has to show as an error instead of an
  // invented paragraph.
  expect((await ask("continue")).status).toBe(503);
});
