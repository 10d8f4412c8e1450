/*
 * Tests the shared parts of the control plane: joining edits, the vault, versions, the audit log,
 * refusals, repeated requests, event streams and the database. Some tests call the functions
 * directly, others send requests to a small Hono app or to the team started below. That team is
 * shared, so what one test stores in its database is there for the later ones. Tests that need
 * files make temporary folders and remove them when they finish.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Hono, type MiddlewareHandler } from "hono";
import { describe, expect, onTestFinished, test } from "vitest";
import { REPEAT_HEADER } from "../../src/lib/repeatedRequests.ts";
import { startTeam } from "../testing/team.ts";
import { answerOnce } from "./answerOnce.ts";
import { openDatabase } from "./database.ts";
import { answerError, failure } from "./errors.ts";
import { eventStreamResponse } from "./eventStream.ts";
import { joinChanges } from "./joinChanges.ts";
import { openVault } from "./vault.ts";
import { listVersions, readVersion, saveVersion } from "./versions.ts";

const { cloud, ada } = await startTeam("Ada");

describe("changes to one record by two people", () => {
  // The record as both people read it. Each row below lays two sets of changes over it and names
  // what has to come out.
  const read = {
    title: "Printers",
    body: "Old",
    hours: { start: "09:00", days: [0, 1] },
    holidays: ["a", "b"],
  };
  test.each([
    ["different fields", { title: "Scanners" }, { body: "New" }, { title: "Scanners", body: "New" }],
    [
      "different fields of a part",
      { hours: { start: "08:00", days: [0, 1] } },
      { hours: { start: "09:00", days: [0] } },
      { hours: { start: "08:00", days: [0] } },
    ],
    ["one list", { holidays: ["b", "c"] }, { holidays: ["a", "b", "d"] }, { holidays: ["b", "c", "d"] }],
    ["one of two alike", { holidays: ["a", "b", "a"] }, { holidays: ["b"] }, { holidays: ["b", "a"] }],
    ["the same change", { body: "New" }, { body: "New" }, { body: "New" }],
    ["one only", { body: "New" }, {}, { body: "New" }],
  ])("%s", (_name, first, second, joined) => {
    // The arguments are what was read, what is stored now, and what is being sent. For the row
    // "one list", a and b were read; one person took out a and added c, the other added d, which
    // gives b, c, d.
    expect(joinChanges(read, { ...read, ...first }, { ...read, ...second })).toEqual({ ...read, ...joined });
  });

  // Both started from a and b, and the second person added d behind them. In the last row the
  // first took out a, so "a d b" becomes "d b".
  test.each([
    ["put before the others", "x a b", "a b d", "x a b d"],
    ["put between them", "a x b", "a b d", "a x b d"],
    ["moved", "b a", "a b", "b a"],
    ["taken out", "b", "a d b", "d b"],
  ])("a step stays where it was %s", (_name, now, sent, joined) => {
    const steps = (ids: string) => ({ steps: ids.split(" ").map((id) => ({ id })) });
    expect(joinChanges(steps("a b"), steps(now), steps(sent))).toEqual(steps(joined));
  });

  // Unlike steps, lines have no id, so a changed line can only be recognised by its text and its
  // place. From "install build", one person adds seed and the other turns install into ci: "ci
  // build seed".
  test.each([
    ["one is changed where another is added", "install build seed", "ci build", "ci build seed"],
    ["one is changed that another stands behind", "ci build", "install build seed", "ci build seed"],
    ["they are turned round", "install build seed", "build install", "build install seed"],
  ])("lines keep their order when %s", (_name, now, sent, joined) => {
    const lines = (text: string) => ({ commands: text.split(" ") });
    expect(joinChanges(lines("install build"), lines(now), lines(sent))).toEqual(lines(joined));
  });

  // One person turns the steps round and the other edits the text of b; the result has to hold
  // both the new order and the new text.
  test("steps keep an order that one changes while the other writes in them", () => {
    const [a, b] = [{ id: "a" }, { id: "b", text: "Old" }];
    const mended = { id: "b", text: "New" };
    expect(joinChanges({ steps: [a, b] }, { steps: [b, a] }, { steps: [a, mended] })).toEqual({
      steps: [mended, a],
    });
  });

  // Two people can arrive at the same id for different steps. The sent step gets the next number,
  // and what refers to it has to follow, or it would point at the other person's step.
  test("steps that both have added stay two, also when both numbered them alike", () => {
    const theirs = { id: "agent_1", text: "Theirs" };
    const mine = [
      { id: "agent_1", text: "Mine" },
      { id: "condition_1", next: "agent_1", text: "After {{steps.agent_1.output}}, agent_1" },
    ];
    // `next` and the placeholder in braces turn to agent_2, while the bare word agent_1 in the
    // text stays as it was written. `arrayContaining` leaves the order open.
    expect(joinChanges<object>({ steps: [] }, { steps: [theirs] }, { steps: mine })).toEqual({
      steps: expect.arrayContaining([
        theirs,
        { id: "agent_2", text: "Mine" },
        { id: "condition_1", next: "agent_2", text: "After {{steps.agent_2.output}}, agent_1" },
      ]),
    });
    // Even equal steps with equal ids count as two additions.
    expect(joinChanges({ steps: [] }, { steps: [theirs] }, { steps: [theirs] }).steps).toHaveLength(2);
  });

  test("the same field is refused, and nothing is lost", () => {
    // Only the body is in dispute. The other person's title stands in `yours` too, as the sender
    // hadn't touched it.
    const now = { ...read, title: "Scanners", body: "Theirs" };
    const refused = expect.objectContaining({
      status: 409,
      message: expect.stringContaining("changed meanwhile to “Theirs”"),
      cause: expect.objectContaining({ now, yours: { ...now, body: "Mine" } }),
    });
    expect(() => joinChanges(read, now, { ...read, body: "Mine" })).toThrow(refused);
  });
});

describe("the vault", () => {
  const folder = () => {
    const made = mkdtempSync(path.join(tmpdir(), "vault-"));
    onTestFinished(() => rmSync(made, { recursive: true }));
    return made;
  };

  test("opens what it sealed, also after a restart, and nothing that was changed or is another's", () => {
    const data = folder();
    const secret = "pässword 🔑";
    const vault = openVault(data);
    const sealed = vault.seal(secret);
    expect(sealed).not.toContain(Buffer.from(secret).toString("base64url"));
    // Sealing the same text twice has to give different results.
    expect(vault.seal(secret), "equal secrets can't be told from outside").not.toBe(sealed);
    // A second vault on the same folder stands for the restart: it has to find the key that the
    // first one left there.
    expect(openVault(data).open(sealed)).toBe(secret);
    // The mask 0o77 keeps the bits of group and others: a mode of 0o600 gives 0, one of 0o644
    // gives 0o44.
    expect(statSync(path.join(data, "vault.key")).mode & 0o77).toBe(0);

    // Swaps the last character for one that surely differs: A becomes Q, and anything else becomes
    // A.
    const changed = sealed.replace(/.$/, (last) => (last === "A" ? "Q" : "A"));
    for (const wrong of [changed, sealed.slice(0, 20), "", secret]) {
      expect(() => vault.open(wrong)).toThrow("Enter the secret again");
    }
    // A vault in a new folder has a key of its own, so what the first one sealed stays closed to
    // it.
    expect(() => openVault(folder()).open(sealed)).toThrow("Enter the secret again");
  });

  test("never replaces a damaged key, which would lose every secret", () => {
    const data = folder();
    writeFileSync(path.join(data, "vault.key"), "half");
    expect(() => openVault(data)).toThrow("vault.key is damaged");
  });

  test("knows its own signatures", () => {
    const vault = openVault(null);
    const signature = vault.sign("file 1");
    expect(vault.isSigned("file 1", signature)).toBe(true);
    // Another text, no signature, and the signature of another vault: two vaults opened with null
    // don't share a key.
    for (const [text, given] of [
      ["file 2", signature],
      ["file 1", ""],
      ["file 1", openVault(null).sign("file 1")],
    ] as const) {
      expect(vault.isSigned(text, given)).toBe(false);
    }
  });
});

test("versions are numbered per item, skip what didn't change and can be read again", async () => {
  const { db } = cloud.services;
  const accountId = db.get<{ id: string }>("SELECT id FROM accounts")?.id ?? "";
  const save = (itemId: string, data: object, note?: string) =>
    saveVersion(db, { kind: "board", itemId, accountId, data, note });
  // The second call sends what is already stored and gets null instead of a number; the third goes
  // on with 2, so no number is skipped.
  expect([save("a", { text: 1 }), save("a", { text: 1 }), save("a", { text: 2 }, "second")]).toEqual([
    1,
    null,
    2,
  ]);
  // The same data as the latest version of item a, but b counts from 1: neither numbers nor
  // comparisons reach across items.
  expect(save("b", { text: 2 })).toBe(1);
  expect(listVersions(db, "board", "a")).toMatchObject([
    { version: 2, author: "Ada", note: "second" },
    { version: 1, note: "" },
  ]);
  expect(readVersion(db, "board", "a", 1)).toEqual({ text: 1 });
  // The kind belongs to the key as well: the same item and number under another kind find nothing.
  expect(readVersion(db, "dashboard", "a", 1)).toBeUndefined();
});

test("what the owner decides stands in the audit log on the dashboard", async () => {
  await ada.page("/dashboard/modules", { enabled: "run" });
  await ada.page("/dashboard/invite", { email: "bob@example.com" });
  // Takes out the tags, so that the pattern can read across elements.
  const text = (await (await ada.page("/dashboard")).text()).replace(/<[^>]+>/g, "");
  // The invitation came second but is expected first: the newest entry leads.
  expect(text).toMatch(/Audit log\s+Ada invited bob@example.com.*Ada changed the modules \(off: design/);
});

test("a refusal carries a sentence, and a record where the caller needs one", async () => {
  const app = new Hono().onError(answerError);
  const record = { version: 7, detail: "Somebody else changed it." };
  app.get("/text", () => Promise.reject(failure(409, "Not now.", { "retry-after": "3" })));
  // A record goes out whole as `detail`, and its own `detail` becomes the message of the error.
  app.get("/record", () => Promise.reject(failure(409, record)));
  const text = await app.request("/text");
  expect(text.headers.get("retry-after")).toBe("3");
  expect(await text.json()).toMatchObject({ detail: "Not now.", error: { message: "Not now." } });
  expect(await (await app.request("/record")).json()).toMatchObject({
    detail: record,
    error: { message: record.detail },
  });
});

test("a change that is repeated while it is being made is made once, also when it is refused or answered at length", async () => {
  const app = new Hono().onError(answerError);
  // Holds each handler open until the test lets go, so the second request of a pair comes while
  // the first is unanswered.
  const end = Promise.withResolvers<void>();
  const made: string[] = [];
  const text = "x".repeat(200_000);
  app.use(answerOnce(cloud.services) as MiddlewareHandler);
  app.post("/:way", async (c) => {
    made.push(c.req.param("way"));
    await end.promise;
    if (c.req.param("way") === "refused") throw failure(502, "The model is gone.");
    return c.json({ text });
  });
  const ask = async (way: string) => {
    // The way serves as the repeat key too, so the two requests of a pair carry the same one.
    const reply = await app.request(`/${way}`, { method: "POST", headers: { [REPEAT_HEADER]: way } });
    return { status: reply.status, ...(await reply.json()) };
  };
  const replies = Promise.all(["long", "long", "refused", "refused"].map(ask));
  // Gives the requests a turn of the event loop to arrive before the handlers may end.
  await nextTurn();
  end.resolve();
  const refusal = expect.objectContaining({ status: 502, detail: "The model is gone." });
  expect(await replies).toEqual([{ status: 200, text }, { status: 200, text }, refusal, refusal]);
  // Four requests, but two runs of the handler: the repeats got their answers from the first of
  // each pair, the refusal included.
  expect(made).toEqual(["long", "refused"]);
});

test("a failed stream breaks, or ends in order for readers that know error events", async () => {
  async function* events() {
    yield { delta: "Hel" };
    throw new Error("The model is gone.");
  }
  const error = 'data: {"delta":"Hel"}\n\ndata: {"kind":"error","error":"The model is gone."}\n\n';
  // By default the failure breaks the body, so a reader can't take the half answer for a whole
  // one.
  await expect(eventStreamResponse(events()).text()).rejects.toThrow("The model is gone.");
  // With "end", what was sent before the failure stays, then come the error event and the closing
  // mark.
  expect(await eventStreamResponse(events(), {}, "end").text()).toBe(`${error}data: [DONE]\n\n`);
});

test("a place that can't keep the data is told from a full disk", () => {
  const data = mkdtempSync(path.join(tmpdir(), "database-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  // The path is a folder, so it can't be opened as a database file.
  expect(() => openDatabase(data, [])).toThrow(`${data} can't be written to.`);

  // Runs in a process of its own, because the limit on file size holds for a whole process and
  // would hit the test runner too.
  const program = `import("${import.meta.dirname}/database.ts").then((it) => it.openDatabase(process.argv[1], []))`;
  // No file can grow past 8 KB.
  const limited = `trap '' XFSZ; ulimit -f 8; exec "$0" -e "$1" "$2"`;
  // Bash hands what follows the script on as $0, $1 and $2: node, the program and the database
  // file. Ignoring XFSZ turns a write past the limit into an error, where the signal would end the
  // process.
  const args = ["-c", limited, process.execPath, program, path.join(data, "data.sqlite")];
  // Keeps node from writing its compile cache under the same limit.
  const env = { ...process.env, NODE_DISABLE_COMPILE_CACHE: "1" };
  expect(spawnSync("bash", args, { env, encoding: "utf8" }).stderr).toContain("The disk is full");
});

// SQLite may roll back the whole transaction by itself when the disk is full. Statements that
// follow would then be stored on their own, unless the wrapper refuses them.
test("of a transaction that a full disk has ended, nothing is stored or told, whatever follows in it", () => {
  const db = openDatabase(null, [{ group: "notes", steps: ["CREATE TABLE notes (text TEXT)"] }]);
  const told: string[] = [];
  const note = (text: string) => {
    db.run("INSERT INTO notes VALUES (?)", text);
    db.afterCommit(() => told.push(text));
  };
  // Swallows the error, as a caller might who carries on after a failed part.
  const attempt = (work: () => void) => {
    try {
      db.transaction(work);
    } catch {}
  };
  // Stands in for a full disk: at SQLite's default of 4096 bytes a page, 20 pages are about 80 KB,
  // far less than the million characters below.
  db.get("PRAGMA max_page_count = 20");
  const goOn = () => {
    note("before");
    attempt(() => note("x".repeat(1_000_000)));
    note("after");
  };
  // The outer call has to fail although `attempt` swallowed the inner error, or its caller would
  // believe that "before" was stored.
  expect(() => db.transaction(goOn)).toThrow("database or disk is full");
  db.transaction(() => {
    note("kept");
    // An ordinary error takes back the inner part only; "kept" survives it.
    attempt(() => {
      note("taken back");
      throw new Error("no");
    });
    // Nothing is told yet, as the outer transaction can still fail.
    expect(told).toEqual([]);
  });
  // "before", "after" and "taken back" are in neither list: what is told matches what is stored.
  expect([db.all("SELECT * FROM notes"), told]).toEqual([[{ text: "kept" }], ["kept"]]);
  db.close();
});
