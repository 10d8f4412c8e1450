/*
 * Runs a control plane over HTTP and live channels, with a local model server behind it whose
 * answers the tests write themselves. Ada and Bob share one workspace, so a test lets one act and
 * looks at what the other may see or do. The server is started once and keeps its boards from test
 * to test, which is why each test makes its own board. Versions are counted by hand throughout: a
 * new board has version 1, and each save, restore or designer's change adds one.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import type { Board, BoardLayer } from "../../../src/lib/design/records.ts";
import { openLive } from "../../testing/liveClient.ts";
import { startModelServer, streamText } from "../../testing/modelServer.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";

let upstream: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
/**
 * What the model will say, first answer first. Each request to the model server takes one away;
 * once the list is empty, the model answers with an empty text, so a test must queue as many
 * answers as it expects requests.
 */
let answers: (string | object)[] = [];
// The order matters: the control plane needs the address of the model server, and Bob signs up
// into the workspace that Ada's sign-up made.
beforeAll(async () => {
  upstream = await startModelServer((_request, reply) => {
    const answer = answers.shift() ?? "";
    streamText(reply, typeof answer === "string" ? answer : JSON.stringify(answer));
  });
  cloud = await startTestControlPlane({ models: { url: upstream.url } });
  ada = await cloud.signUp("Ada");
  bob = await cloud.signUp("Bob", ada);
});
beforeEach(() => {
  answers = [];
  // Emptied in place, since the array belongs to the model server.
  upstream.requests.length = 0;
});
afterAll(() => Promise.all([cloud.close(), upstream.close()]));

const PATH = "/v1/design/boards";
const newBoard = (template_id = "blank", who = ada) => who.json<Board>(PATH, { template_id });
const read = ({ id }: { id: string }, who = ada) => who.json<Board>(`${PATH}/${id}`);
/**
 * Saves on top of the version that the given board object carries, and `change` wins over its
 * other fields. The object itself isn't updated: a second successful save needs a board that was
 * read again, or a version set by hand.
 */
const put = (who: TestAccount, { id, version, ...board }: Board, change: object = {}) =>
  who.request(`${PATH}/${id}`, { ...board, base_version: version, ...change }, "PUT");
/**
 * Asks as Ada in any case, because only the owner may change who sees a board. It therefore fits
 * only boards that she made.
 */
const share = ({ id }: Board, visibility = "workspace") => ada.json(`${PATH}/${id}`, { visibility }, "PATCH");
const text = (id: string, fields: Partial<BoardLayer> = {}): BoardLayer => ({
  id,
  type: "text",
  x: 100,
  y: 100,
  w: 500,
  h: 50,
  text: id,
  ...fields,
});

describe("saving", () => {
  // Both save on version 1. Bob comes first and makes version 2; Ada's save still names version 1
  // and gets a 409 with the version that is there now. Had sharing raised the version, Bob's save
  // would have failed already.
  test("a board that somebody else changed isn't overwritten, and sharing it is no change", async () => {
    const board = await newBoard();
    await share(board);
    const fromEarlierWindow = { nodes: [text("a")], heard: { editor: 5 } };
    expect(await (await put(bob, board, fromEarlierWindow)).json()).toEqual({ version: 2 });
    const late = await put(ada, board, { nodes: [] });
    expect([late.status, await late.json()]).toEqual([
      409,
      expect.objectContaining({ detail: { version: 2 } }),
    ]);
    expect((await read(board)).nodes).toEqual([text("a")]);
  });

  test("too many layers are refused with a sentence, and none is lost", async () => {
    const board = await newBoard();
    // One more than allowed. Without its first layer the list has exactly 500, which still passes.
    // The refused save left the version at 1, so the second try can use the same board object.
    const nodes = Array.from({ length: 501 }, (_, index) => text(`l${index}`));
    const reply = await put(ada, board, { nodes });
    expect([reply.status, await reply.text()]).toEqual([422, expect.stringContaining("at most 500 layers")]);
    expect((await put(ada, board, { nodes: nodes.slice(1) })).status).toBe(200);
    const { boards } = await ada.json<{ boards: { id: string; layers: number }[] }>(PATH);
    expect(boards.find(({ id }) => id === board.id)?.layers).toBe(500);
  });

  test("an earlier version comes back as a new one, and what it replaces can be had again", async () => {
    const board = await newBoard();
    await put(ada, board, { nodes: [text("mine")], title: "First" });
    const versions = () =>
      ada.json<{ versions: { version: number; layers: number }[] }>(`${PATH}/${board.id}/versions`);
    // Saving made version 2 and kept what it replaced: version 1, which was empty.
    expect((await versions()).versions).toMatchObject([{ version: 1, layers: 0 }]);
    const restored = await ada.json<Board>(`${PATH}/${board.id}/restore`, { version: 1 });
    // Restoring doesn't turn the count back: the content of version 1 becomes version 3. The title
    // "First" came with version 2 and stays, so only the layers go back here.
    expect(restored).toMatchObject({ version: 3, nodes: [], title: "First" });
    // Newest first: the one layer that the restore has just replaced, then the empty start.
    expect((await versions()).versions).toMatchObject([{ layers: 1 }, { layers: 0 }]);
    expect(await ada.json<Board>(`${PATH}/${board.id}/restore`, { version: 2 })).toMatchObject({
      title: "First",
      nodes: [text("mine")],
    });
  });
});

test("what was saved once can be had back, however soon it is deleted", async () => {
  const board = await newBoard();
  // Layers are only added up to "b", then all are taken away, twice. The states with "a" and "b"
  // and with "c" are the ones a user would miss.
  const steps = [["a"], ["a", "b"], [], ["c"], []];
  for (const [index, ids] of steps.entries()) {
    const nodes = ids.map((id) => text(id));
    // The new board has version 1 and each save adds one, so the five saves are based on versions
    // 1 to 5.
    expect((await put(ada, { ...board, version: index + 1 }, { nodes })).status).toBe(200);
  }
  const { versions } = await ada.json<{ versions: { version: number }[] }>(`${PATH}/${board.id}/versions`);
  // Five saves leave three entries, not five. Newest first they hold "c", then "a" and "b", then
  // the empty start; "a" alone has no entry of its own, as the next save still contained it.
  expect(versions).toMatchObject([{ layers: 1 }, { layers: 2 }, { layers: 0 }]);
  const { nodes } = await ada.json<Board>(`${PATH}/${board.id}/restore`, { version: 2 });
  expect(nodes).toEqual([text("a"), text("b")]);
});

describe("together", () => {
  // Opens a live channel with a ticket fetched as that account. The greeting is taken off here, so
  // the next message a test reads is the first that somebody caused.
  const join = async (who: TestAccount, { id }: Board) => {
    const { url } = await who.json<{ url: string }>(`${PATH}/${id}/live/ticket`, {});
    const live = await openLive(url);
    expect((await live.next()).type).toBe("hello");
    return live;
  };

  test("all windows hear of saves, comments and a replaced board", async () => {
    const board = await newBoard();
    await share(board);
    // One after the other: Ada's window is open when Bob comes, so she alone is told of a "join".
    // It is read away below, and from then on both windows expect the same messages.
    const [first, second] = [await join(ada, board), await join(bob, board)];
    expect((await first.next()).type).toBe("join");
    await put(ada, board);
    await ada.json(`${PATH}/${board.id}/restore`, { version: 1 });
    await ada.json(`${PATH}/${board.id}/comments`, { body: "Nice" });
    for (const window of [first, second]) {
      // The plain save gives only its version, whereas the restore also asks for a reload, because
      // it replaced the board as a whole.
      expect(await window.next()).toEqual({ type: "saved", version: 2 });
      expect(await window.next()).toEqual({ type: "saved", reload: true, version: 3 });
      expect(await window.next()).toEqual({ type: "comments" });
    }

    await share(board, "private");
    // Taking back the share closes a channel that is already open, not just later requests. Ada's
    // window stays open until the board itself is deleted, and then closes with the same code.
    expect(await second.closed).toBe(4403);
    expect((await bob.request(`${PATH}/${board.id}`)).status).toBe(404);
    await ada.request(`${PATH}/${board.id}`, undefined, "DELETE");
    expect(await first.closed).toBe(4403);
  });

  test("a board opens its pictures to its readers, but nobody opens another's picture by its id", async () => {
    const file = {
      name: "a.txt",
      contentType: "text/plain",
      module: "design",
      visibility: "private",
    } as const;
    // Stored through the service directly, as Ada's private file. Bob can have it only if a board
    // opens it to him.
    const { id } = await cloud.services.files.store(ada.account, file, Buffer.from("secret"));
    const download = (who: TestAccount) => who.request(`/v1/files/${id}/download`);
    const nodes = [text("picture", { type: "image", file_id: id })];
    // Putting the id on a board of his own gives him nothing, since he can't open the file
    // himself.
    await put(bob, await newBoard("blank", bob), { nodes });
    expect((await download(bob)).status).toBe(404);

    const board = await newBoard();
    await share(board);
    const [hers, his] = [await join(ada, board), await join(bob, board)];
    const add = { type: "ops", receipt: 1, ops: [{ op: "layer", layer: nodes[0] }] };
    // Bob knows the id from elsewhere. Whatever Ada's editor does with his layer then, it stays closed.
    his.send(add);
    // Each poll takes one message off the channel, so a "join" that comes first is skipped. The
    // receipt shows that Bob's layer has arrived before Ada's editor sends the same one; the other
    // way round the picture would rightly open.
    await expect.poll(async () => (await his.next()).type).toBe("receipt");
    hers.send(add);
    await put(ada, board, { nodes });
    expect((await download(bob)).status).toBe(404);
    // Nor does it open by what her editor derives from it, but by a layer of her own.
    const copy = text("copy", { type: "image", file_id: id, ref: "picture" });
    const own = text("own", { type: "image", file_id: id });
    // The order counts. The first layer names "picture" as its origin; the second has the same id
    // "copy" and merely leaves the origin out, which must not make it Ada's own. Only a layer with
    // a new id and no origin opens the file.
    for (const [added, status] of [
      [copy, 404],
      [{ ...copy, ref: undefined }, 404],
      [own, 200],
    ] as const) {
      // Differs from case to case, so that the poll can't mistake an earlier receipt for this one.
      const receipt = `${added.id} ${status} ${added.ref}`;
      hers.send({ ...add, receipt, ops: [{ op: "layer", layer: added }] });
      await expect.poll(async () => (await hers.next()).receipt).toBe(receipt);
      expect((await download(bob)).status).toBe(status);
    }

    // The reverse case: here Ada's editor brings in the picture first. Bob's save then opens it,
    // although he is the one who saves, because the layer is known to come from her.
    const other = await newBoard();
    await share(other);
    const live = await join(ada, other);
    live.send(add);
    await expect.poll(async () => (await live.next()).type).toBe("receipt");
    // Bob's editor has the picture from Ada's and saves first.
    await put(bob, other, { nodes });
    expect((await download(bob)).status).toBe(200);
  });

  test("comments answer each other one level deep, and go with their thread", async () => {
    const board = await newBoard();
    await share(board);
    const path = `${PATH}/${board.id}/comments`;
    const post = async (who: TestAccount, body: object) => (await who.json<{ id: string }>(path, body)).id;
    const first = await post(ada, { body: "Here", anchor: "headline", x: 4, y: 5 });
    const reply = await post(bob, { body: "Done", parent_id: first });
    // `reply` already answers `first`, and an answer to an answer is refused.
    expect((await ada.request(path, { body: "Too deep", parent_id: reply })).status).toBe(422);
    // Bob may settle a thread that Ada began, though further down he may not delete her comment.
    await bob.json(`${path}/${first}/resolve`, { resolved: true });
    // An answer has no place of its own on the board, and only the comment that was resolved is
    // marked, not its answers.
    expect((await ada.json<{ comments: object[] }>(path)).comments).toMatchObject([
      { parent_id: null, author: "Ada", anchor: "headline", x: 4, y: 5, resolved: true },
      { parent_id: first, author: "Bob", anchor: null, x: null, y: null, resolved: false },
    ]);
    expect((await bob.request(`${path}/${first}`, undefined, "DELETE")).status).toBe(403);
    // What others have answered doesn't go with her own words, also when she presses twice.
    for (const _ of "12") await ada.json(`${path}/${first}`, undefined, "DELETE");
    // As long as there is an answer, the deleted comment keeps its id and place and only loses its
    // words. The second deletion succeeds too and changes nothing more.
    expect((await ada.json<{ comments: object[] }>(path)).comments).toMatchObject([
      { id: first, body: "This comment was deleted." },
      { id: reply, body: "Done" },
    ]);
    // With `answers=true` the whole thread goes, Bob's answer included. Having answered in it
    // doesn't give him the right to do that.
    expect((await bob.request(`${path}/${first}?answers=true`, undefined, "DELETE")).status).toBe(403);
    await ada.json(`${path}/${first}?answers=true`, undefined, "DELETE");
    expect(await ada.json(path)).toEqual({ comments: [], can_comment: true });
  });
});

describe("designers", () => {
  test("a brief becomes a board; an answer with unknown layers is mended once", async () => {
    // The first answer names "headlin", which the template doesn't have, so the model is asked
    // again and gives the second. That one in turn has small slips that are put right without
    // asking: a lower-case color, white text on white, a weight of 720.
    answers = [
      { change: [{ id: "headlin", text: "x" }], summary: "Done." },
      {
        title: "Sale",
        background: "#ffffff",
        change: [
          {
            id: "headline",
            text: "An extraordinarily long headline that has to fit on this board all the same",
          },
          { id: "details", color: "#FFFFFF", weight: 720 },
        ],
        add: [{ type: "rect", x: 0, y: 0, color: "#00FF00", above: "background" }],
        remove: ["action"],
        summary: "Done.",
      },
    ];
    const board = await ada.json<Board>(`${PATH}/generate`, {
      brief: "A sale",
      template_id: "social-square",
    });
    // Version 1 shows that the board was stored once, after the answer could be used, and not once
    // for each try.
    expect(board).toMatchObject({ title: "Sale", background: "#FFFFFF", width: 1080, version: 1 });
    const find = (id: string) => board.nodes.find((layer) => layer.id === id);
    expect(find("action-label"), "goes with its frame").toBeUndefined();
    // Placed above the background means below all other layers, which is the first place in the
    // list.
    expect(board.nodes[0]?.fill).toBe("#00FF00");
    const [headline, footer, details] = ["headline", "footer", "details"].map(find) as [
      BoardLayer,
      BoardLayer,
      BoardLayer,
    ];
    // The long headline has to be broken into at least three lines. It grows by that, so the
    // details below must move down to stay clear of it, yet still end above the footer.
    expect(headline.text?.split("\n").length).toBeGreaterThan(2);
    expect(details.y).toBeGreaterThanOrEqual(headline.y + headline.h);
    expect(details.y + details.h).toBeLessThanOrEqual(footer.y);
    // White text on the white background would be invisible and becomes dark; 720 is rounded to a
    // weight of 700.
    expect([details.fill, details.font_weight]).toEqual(["#111116", "700"]);
  });

  test("nothing is put or moved where nobody sees it", async () => {
    const board = await newBoard();
    const lost = { x: 5000, y: -900 };
    const text = { type: "text", text: "Hello", size: 40 };
    // Twice the same, because an answer that can't be used is followed by one more request. After
    // the second failure the user gets a 502.
    answers = Array(2).fill({ add: [{ ...text, ...lost }], summary: "I added a headline." });
    const ask = (base_version: number) =>
      ada.request(`${PATH}/${board.id}/assist`, { instruction: "Add a headline", base_version });
    expect((await ask(1)).status).toBe(502);
    answers = [{ add: [{ ...text, x: 90, y: 90 }], summary: "I added a headline." }];
    // Base version 1 still holds, since the failed attempt saved nothing.
    expect((await ask(1)).status).toBe(200);
    const [layer] = (await read(board)).nodes;
    const change = (place: object) => ({ change: [{ id: layer?.id, ...place }], summary: "Moved." });
    // The first answer would move the layer out of sight, the second mends that. It gives only
    // `x`, so `y` stays at 90.
    answers = [change(lost), change({ x: 200 })];
    expect((await ask(2)).status).toBe(200);
    expect((await read(board)).nodes).toMatchObject([{ x: 200, y: 90 }]);
  });

  test("no half a board is left of an answer that can't be used", async () => {
    // Earlier tests have left boards behind, so the list is compared with itself and not with an
    // empty one.
    const before = await ada.json(PATH);
    // One answer is no JSON at all, the other has 600 layers where 500 are allowed. Both tries are
    // used up, and no board may appear in the list.
    answers = ["I'd rather not.", { add: Array(600).fill({ type: "rect", x: 0, y: 0 }), summary: "Many." }];
    const reply = await ada.request(`${PATH}/generate`, { brief: "A sale", template_id: "quote" });
    expect(reply.status).toBe(502);
    expect(await ada.json(PATH)).toEqual(before);
  });

  test("what others do while the designer works stays, and the state before can be had back", async () => {
    const board = await newBoard();
    await put(ada, board, { nodes: [text("a"), text("b"), text("c", { locked: true })] });
    const now = await read(board);
    // The board has version 2 by now, so a request based on version 1 is refused.
    const stale = await ada.request(`${PATH}/${board.id}/assist`, { instruction: "Bigger", base_version: 1 });
    expect(stale.status).toBe(409);

    const answer = {
      change: [
        { id: "a", text: "New" },
        { id: "b", text: "Lost" },
      ],
      summary: "Done.",
    };
    // Holds the model back until Ada has saved in between.
    const { promise, resolve } = Promise.withResolvers<void>();
    // Wraps the present route so that a call waits for the promise first. The wrapper stays in
    // place after this test, which does no harm: once the promise is resolved, calls go straight
    // through.
    cloud.services.models.route = (
      (route) =>
      async (...given: Parameters<typeof route>) => {
        await promise;
        return route(...given);
      }
    )(cloud.services.models.route);
    answers = [answer];
    // Not awaited here: the answer can't come before `resolve` is called further down, so waiting
    // now would never end.
    const asked = ada.json<Board & { summary: string }>(`${PATH}/${board.id}/assist`, {
      instruction: "Bigger",
      role: "designer",
      base_version: now.version,
    });
    // Ada deletes "b" and adds a layer while the model is busy, which makes version 3.
    await put(ada, now, { nodes: [text("a"), text("c", { locked: true }), text("added")] });
    resolve();
    const done = await asked;
    expect(done.summary).toBe("Done.");
    // The answer is applied to the board as it is now, not as it was when asked: "a" gets its new
    // text, the change to the deleted "b" is dropped, and "added" stays.
    expect(done.nodes.map(({ text }) => text)).toEqual(["New", "c", "added"]);
    const { versions } = await ada.json<{ versions: { version: number }[] }>(`${PATH}/${board.id}/versions`);
    // The newest entry is the board just before the designer's change, with Ada's save in it.
    const back = await ada.json<Board>(`${PATH}/${board.id}/restore`, { version: versions[0]?.version });
    expect(back.nodes.map(({ text }) => text)).toEqual(["a", "c", "added"]);
  });
});

test("the brand kit mends exactly what its check lists, and texts stay legible", async () => {
  const kit = { name: "Ours", colors: ["#0B3D2E", "#F4B942"], fonts: ["Lora"], voice: "", is_default: true };
  await ada.json("/v1/design/brand-kits", kit);
  const board = await newBoard();
  const nodes = [
    text("card", { type: "rect", x: 0, y: 0, w: 800, h: 800, fill: "#F5C050", stroke: "#888888" }),
    text("title", { name: "Title", fill: "#FFCC00", font_family: "Lora, serif" }),
    text("fine", { fill: "#FFFFFF", font_family: "lora" }),
    text("plain"),
  ];
  await put(ada, board, { nodes, background: "#FF0000" });
  const check = () => ada.json<{ kit: string; issues: object[] }>(`${PATH}/${board.id}/brand-check`);
  const { issues } = await check();
  // The card turns white although the kit's yellow is nearest: the background becomes that yellow,
  // so the card would vanish on it, and on the green the dark text of "plain" would be lost. The
  // title then stands on white, where yellow has too little contrast, and gets the green. "fine"
  // isn't listed: its font differs only in case, and its white was hardly legible before.
  expect(issues).toEqual([
    { name: "Background", problem: "color", field: "background", value: "#FF0000", suggest: "#F4B942" },
    { name: "rect", problem: "color", field: "fill", value: "#F5C050", suggest: "#FFFFFF" },
    { name: "Title", problem: "color", field: "fill", value: "#FFCC00", suggest: "#0B3D2E" },
    { name: "plain", problem: "font", value: "", suggest: "Lora" },
  ]);
  const mended = await ada.json<Board>(`${PATH}/${board.id}/apply-kit`, { base_version: 2 });
  expect(mended.nodes.map(({ fill }) => fill)).toEqual(["#FFFFFF", "#0B3D2E", "#FFFFFF", undefined]);
  // Mending must not cause new issues, such as a text that no longer shows on a recolored card.
  expect((await check()).issues).toEqual([]);
});

test("whoever may only look at a board changes nothing of it, however they come", async () => {
  const board = await ada.json<Board>("/v1/design/boards", { template_id: "blank" });
  const path = `/v1/design/boards/${board.id}`;
  // Shares with Bob by name and role, unlike the helper of the same name above, which opens a
  // board to the whole workspace.
  const share = (role: string) =>
    ada.json("/v1/drive/shares", { doc_id: board.id, email: "bob@example.com", role });
  const { title, background, nodes } = board;
  const put = () => bob.request(path, { title, background, nodes, base_version: board.version }, "PUT");
  await share("editor");
  const { url } = await bob.json<{ url: string }>(`${path}/live/ticket`, {});
  const live = await openLive(url);
  expect(await live.next()).toMatchObject({ type: "hello", can_edit: true });
  // Bob's channel was opened as an editor and stays open, so his right has to be looked up anew
  // and not remembered from the greeting.
  await share("viewer");
  expect((await put()).status).toBe(403);
  expect((await bob.request(path, { is_template: true }, "PATCH")).status).toBe(403);
  expect((await bob.request(`${path}/restore`, { version: 1 })).status).toBe(403);
  const watch = await openLive((await ada.json<{ url: string }>(`${path}/live/ticket`, {})).url);
  expect(await watch.next()).toMatchObject({ type: "hello" });
  live.send({ type: "ops", ops: [] });
  live.send({ type: "cursor", x: 1 });
  // Both messages went over the same channel in this order. If the edit had been passed on, it
  // would have arrived before the cursor.
  expect(await watch.next(), "the edit was dropped").toMatchObject({ type: "cursor" });
  await ada.json(`/v1/drive/shares/${board.id}.${bob.account.id}`, undefined, "DELETE");
  expect(await live.closed).toBe(4403);
});
