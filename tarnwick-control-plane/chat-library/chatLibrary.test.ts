/*
 * Drives the chat library over HTTP against a running control plane, and checks the passage
 * splitter and the removal of personal details directly. Small helpers create items, upload files
 * and run queries. The server, its database and the accounts are shared between tests, so order
 * counts: the first test moves Eve into Ada's workspace for good, and the third expects an index
 * that no earlier test has filled.
 */
import { expect, test } from "vitest";
import { makePdf } from "../testing/pdf.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { splitIntoPassages } from "./passages.ts";
import { removePersonalDetails } from "./personalDetails.ts";

const { cloud, ada } = await startTeam("Ada");
const eve = await cloud.signUp("Eve");

const LIBRARY = "/v1/chat-library";
type Item = { id: string; name: string; [field: string]: unknown };
const create = (kind: string, fields: object = {}, who = ada) =>
  who.json<Item>(LIBRARY, { kind, name: kind, body: "", data: {}, shared: false, ...fields });
const list = async (who: TestAccount) => (await who.json<{ items: Item[] }>(LIBRARY)).items;
const documents = async (id: string) =>
  (await ada.json<{ documents: { key: string; title: string }[] }>(`${LIBRARY}/${id}/docs`)).documents;
const find = async (who: TestAccount, query: string, ...stacks: string[]) =>
  (await who.json<{ hits: Record<string, unknown>[] }>(`${LIBRARY}/query`, { stacks, query, limit: 6 })).hits;
const upload = (id: string, file: Blob, name: string, key?: string) => {
  const form = new FormData();
  form.append("file", file, name);
  if (key) form.append("key", key);
  // No content type is set: fetch adds one with the boundary that the form needs.
  const headers = { authorization: `Bearer ${ada.apiToken}` };
  return fetch(`${cloud.url}${LIBRARY}/${id}/files`, { method: "POST", headers, body: form });
};
const detailOf = async (reply: Response) => ((await reply.json()) as { detail: string }).detail;

test("items keep what belongs to their kind, and only their workspace sees the shared ones", async () => {
  const persona = await create("persona", {
    name: "Editor",
    data: { model: "m", stacks: ["s"], role: "admin" },
    shared: true,
  });
  // A variable used twice is listed once, and spaces inside the braces don't count.
  const prompt = await create("prompt", { body: "Greet {{name}} in {{ language }}, {{name}}" });
  expect(persona).toMatchObject({ data: { model: "m", stacks: ["s"] }, mine: true, can_edit: true });
  expect(persona.data).not.toHaveProperty("role");
  expect(prompt.variables).toEqual(["name", "language"]);
  expect(await list(eve)).toEqual([]);
  // Outside the workspace the item doesn't seem to exist, hence 404; a teammate, who can see it,
  // gets 403 below.
  expect((await eve.request(`${LIBRARY}/${persona.id}`, undefined, "DELETE")).status).toBe(404);

  // A teammate sees and uses it, and changes nothing.
  const change = { name: "Mine now", body: "", data: {}, shared: true };
  const { db } = cloud.services;
  const [home] = db.all<{ tenant_id: string }>("SELECT tenant_id FROM accounts WHERE name = 'Ada'");
  // Written straight to the database and never undone: from here on Eve is a member of Ada's
  // workspace in the later tests too.
  db.run("UPDATE accounts SET tenant_id = ?, role = 'member' WHERE name = 'Eve'", home?.tenant_id ?? "");
  expect(await list(eve)).toMatchObject([{ name: "Editor", mine: false, can_edit: false }]);
  expect((await eve.request(`${LIBRARY}/${persona.id}`, change, "PATCH")).status).toBe(403);

  // The workspace's owner may mend it, but not hide it from its author's teammates.
  const hers = await create("prompt", { name: "Hers", shared: true }, eve);
  expect(await ada.json(`${LIBRARY}/${hers.id}`, change, "PATCH")).toMatchObject({ name: "Mine now" });
  // The edit before passed because it left sharing as it was; this one differs only in shared,
  // which the owner may not change for another's item.
  const refused = await ada.request(`${LIBRARY}/${hers.id}`, { ...change, shared: false }, "PATCH");
  expect(await detailOf(refused)).toBe("Only who made this can change who sees it.");
});

test("a form that knew an item as shared doesn't share it again", async () => {
  const { id } = await create("prompt", { name: "Plan", shared: true });
  // read is what the form had loaded. Sharing is switched on only when that differs from what is
  // sent: true over a known true keeps the item private after it was unshared, and so does true
  // without any read; true over false shares it.
  const save = (shared: boolean, read?: boolean) => {
    const fields = { name: "Plan", body: "", data: {} };
    const known = read === undefined ? {} : { read: { ...fields, shared: read } };
    return ada.json<Item>(`${LIBRARY}/${id}`, { ...fields, shared, ...known }, "PATCH");
  };
  expect(await save(false, true)).toMatchObject({ shared: false });
  expect(await save(true, true)).toMatchObject({ shared: false });
  expect(await save(true)).toMatchObject({ shared: false });
  expect(await save(true, false)).toMatchObject({ shared: true });
});

test("documents are found by their words, replaced under their key, and gone with their stack", async () => {
  const stack = await create("stack", { name: "Handbook" });
  const add = (body: object) => ada.json(`${LIBRARY}/${stack.id}/docs`, body);
  await add({ title: "Holidays", text: "Everybody has thirty days of vacation." });
  await add({ title: "Travel", text: "Trains before planes.", url: "https://example.com/travel" });
  await upload(stack.id, new Blob(["The office opens at nine."]), "hours.txt", "f-1-hours.txt");
  // Same key as the upload before, so nine o'clock is replaced and the list holds three documents,
  // not four.
  await upload(stack.id, new Blob(["The office opens at ten."]), "hours.txt", "f-1-hours.txt");
  expect((await documents(stack.id)).map(({ title }) => title)).toEqual(["Holidays", "hours.txt", "Travel"]);
  // Found although the text says "opens": words are compared by their stem.
  expect(await find(ada, "When does the office open?", stack.id)).toEqual([
    { n: 1, title: "hours.txt", stack: "Handbook", url: "", text: "The office opens at ten." },
  ]);
  // Search operators and a lone bracket count as plain text, so the query neither fails nor
  // narrows; it finds the passages on vacation and on trains.
  expect(await find(ada, "vacations* OR (trains", stack.id)).toHaveLength(2);
  // The stored office text contains "The", so an empty result shows that such common words are not
  // searched for.
  expect(await find(ada, "what is the", stack.id)).toEqual([]);
  // Eve is in the same workspace by now; she finds nothing because the stack isn't shared.
  expect(await find(eve, "office", stack.id)).toEqual([]);
  expect((await ada.request(`${LIBRARY}/${stack.id}/docs/f-1-hours.txt`, undefined, "DELETE")).status).toBe(
    204,
  );
  expect(await find(ada, "office", stack.id)).toEqual([]);
  await ada.request(`${LIBRARY}/${stack.id}`, undefined, "DELETE");
  const { db } = cloud.services;
  // Counts the whole index, not one stack, so it holds only while no earlier test leaves documents
  // behind.
  expect(db.get("SELECT count(*) AS n FROM library_words")).toEqual({ n: 0 });
});

test("files of each kind become text, and a useless one says why", async () => {
  const stack = await create("stack");
  const utf16 = Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from("Grüße aus Köln", "utf16le")]);
  const page =
    "<title>x</title><style>p{}</style><nav>menu</nav><h1>Lighthouse</h1><p>Lit since <b>1820</b>.</p>";
  const files: [Blob, string][] = [
    [makePdf("Pumps are serviced in May", "Valves in June"), "plan.PDF"],
    [new Blob([page]), "page.html"],
    [new Blob([utf16]), "greeting.txt"],
  ];
  for (const [file, name] of files) expect((await upload(stack.id, file, name)).status).toBe(201);
  const texts = await Promise.all(["valves", "lighthouse", "Köln"].map((word) => find(ada, word, stack.id)));
  // Both PDF pages land in one passage, and the title, style and menu of the web page are gone.
  expect(texts.map(([hit]) => hit?.text)).toEqual([
    "Pumps are serviced in May\n\nValves in June",
    expect.stringMatching(/^Lighthouse\s+Lit since 1820\.$/),
    "Grüße aus Köln",
  ]);
  const useless: [Blob, string, string][] = [
    [makePdf(""), "scan.pdf", "“scan.pdf” holds only pictures of its pages, no text."],
    [new Blob(["no pdf"]), "odd.pdf", "“odd.pdf” can't be read as a PDF."],
    [new Blob([new Uint8Array([1, 0, 2])]), "odd.txt", "“odd.txt” isn't a text file."],
    [new Blob([" \n"]), "empty.md", "“empty.md” has no readable text."],
  ];
  for (const [file, name, reason] of useless) {
    const reply = await upload(stack.id, file, name);
    expect([reply.status, await detailOf(reply)]).toEqual([422, reason]);
  }
});

test("personal details are taken out before a document is stored", async () => {
  const stack = await create("stack", { data: { pii_scrub: true } });
  const text = "Write to ada@example.com or call +49 30 1234567.";
  expect(await ada.json(`${LIBRARY}/${stack.id}/docs`, { title: "Contact", text })).toMatchObject({
    redacted: 2,
  });
  const [hit] = await find(ada, "write call", stack.id);
  expect(hit?.text).toBe("Write to [email removed] or call [phone removed].");
});

// Lookalikes matter as much as hits. 4111 1111 1111 1111 passes the Luhn checksum of card numbers,
// and with 2 as its last digit it doesn't; dates, IP addresses, decimals, versions and round
// numbers must stay untouched.
test.each([
  ["card 4111 1111 1111 1111", 1],
  ["order 4111 1111 1111 1112", 0],
  ["SSN 078-05-1120, IBAN DE89 3704 0044 0532 0130 00", 2],
  ["(415) 555-0132 or 415.555.0133 or 01.23.45.67.89", 3],
  ["2024-01-15 12:30, 01-02-2024 10:30, 192.168.100.200, 0.1234567890, v1.20.300, 10 000 000 000", 0],
])("%s holds %i personal details", (text, count) => {
  expect(removePersonalDetails(text).removed).toBe(count);
});

test("a long document is cut where a reader would pause", () => {
  const sentence = "The lighthouse keeper writes down the weather every hour. ";
  const passages = splitIntoPassages(`${sentence.repeat(50)}\r\n\r\nLast words.`);
  // 2900 characters of sentences at up to 1200 a passage need at least three.
  expect(passages.length).toBeGreaterThan(2);
  for (const passage of passages) expect(passage).toMatch(/^(The|Last).*\.$/s);
  // Joined again, the passages give the whole text: no cut loses or repeats a word.
  expect(passages.join(" ").replace(/\s+/g, " ")).toBe(`${sentence.repeat(50)}Last words.`);
  // Without any place to pause, the cut falls at exactly 1200 characters.
  expect(splitIntoPassages("x".repeat(3000)).map(({ length }) => length)).toEqual([1200, 1200, 600]);
});
