/*
 * Tries out the data part of the control plane through its HTTP API: types, uploads, searches,
 * links, actions with approval, and endpoints that are synced. All tests share one team, in which
 * Ada manages and Bob is a plain member, and nearly every one makes a type of its own so that
 * objects don't mix. Counts such as failing sources cover the whole team, so a test must undo what
 * would disturb the ones after it. Some steps reach past the API into the services, to move the
 * clock, change roles or look at stored rows.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer } from "node:https";
import { type AddressInfo, BlockList } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { expect, test, vi } from "vitest";
import { isPublicAddress } from "../../shared/publicAddress.ts";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";
import { requireEndpoint } from "./sources/endpoint.ts";
import { SYNC_TIME } from "./sources/sync.ts";

const BASE = "/v1/manage/data";

import { putObject } from "./objects/objects.ts";
import { requireType } from "./types.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

interface Overview {
  types: { id: string; name: string }[];
  pending_approvals: number;
  failing_sources: number;
}
const overview = () => ada.json<Overview>(`${BASE}/overview`);

/**
 * Takes the properties as name to type. They must include "id", which becomes the key; "name"
 * becomes the title if there is one.
 */
async function makeType(name: string, properties: Record<string, string>): Promise<string> {
  const type = {
    name,
    api_name: name.toLowerCase(),
    properties: Object.entries(properties).map(([name, type]) => ({ name, label: name, type })),
    key_property: "id",
    title_property: "name" in properties ? "name" : "id",
  };
  await ada.json(`${BASE}/types`, type);
  // The id is found again by name, so two tests can't use the same type name.
  return (await overview()).types.find((one) => one.name === name)?.id ?? "";
}

/**
 * Makes a new source on each call, so repeated uploads into a type come from different sources. A
 * mapping is saved in a second step, before the file is sent.
 */
async function upload(type_id: string, text: string, type = "text/csv", mapping?: object) {
  const source = { name: "file", kind: "upload", type_id };
  const { id } = await ada.json<{ id: string }>(`${BASE}/sources`, source);
  if (mapping) await ada.json(`${BASE}/sources/${id}`, { ...source, mapping }, "PUT");
  // Sent with fetch because the body is the file itself, under its own content type.
  const reply = await fetch(`${cloud.url}${BASE}/sources/${id}/upload`, {
    method: "POST",
    headers: { authorization: `Bearer ${ada.apiToken}`, "content-type": type },
    body: text,
  });
  return (await reply.json()) as { created: number; updated: number; skipped: number; errors: string[] };
}

interface Found {
  total: number;
  objects: { id: string; props: Record<string, unknown> }[];
}
/**
 * Pairs are allowed besides a record because a query may hold several "where" entries, and a
 * record has room for one.
 */
const find = (query: Record<string, string> | string[][], who = ada) =>
  who.json<Found>(`${BASE}/objects?${new URLSearchParams(query)}`);

test("a source that two people set up at once has the columns of both", async () => {
  const type_id = await makeType("Part", { id: "string", name: "string", price: "number" });
  const read = { name: "Parts", type_id, mapping: {} };
  const { id } = await ada.json<{ id: string }>(`${BASE}/sources`, { ...read, kind: "upload" });
  // Both saves send the same starting state as read, as two people would who opened the form at
  // the same time.
  const save = (change: object) => ada.request(`${BASE}/sources/${id}`, { ...read, ...change, read }, "PUT");
  await save({ name: "All parts", mapping: { Number: "id" } });
  // This save still carries the old name "Parts". It equals what was read, so it doesn't count as
  // a change, and "All parts" from the first save stays.
  const joined = await save({ mapping: { Label: "name" } });
  expect(await joined.json()).toMatchObject({ name: "All parts", mapping: { Number: "id", Label: "name" } });
  // The first save mapped Number to id. Mapping it to price from the same starting state
  // contradicts that, and can't be joined.
  expect((await save({ mapping: { Number: "price" } })).status).toBe(409);
});

test("a file is read with its quotes, line breaks and semicolons; what doesn't fit is named by line", async () => {
  const type = await makeType("Invoice", { id: "string", name: "string", amount: "number", due: "date" });
  const file = [
    "\uFEFFid;Name;Amount;due;ignored",
    '1;"Ann; ""the first""";9;2026-01-31;x',
    '2;"two\nlines";10;;',
    "",
    "3;bad amount;ten;;",
    "4;bad day;1;2026-02-30;",
    ";no key;1;;",
    "5;too;1;;;many",
    '6;"never closed;1;;',
    "7;lost;1;;",
  ].join("\r\n");
  const result = {
    unused: ["ignored"],
    skipped: 5,
    errors: [
      expect.stringMatching(/^Line 6: “ten” isn't a number/),
      expect.stringMatching(/^Line 7: “2026-02-30” isn't a date/),
      expect.stringMatching(/^Line 8: the key/),
      expect.stringMatching(/^Line 9: there are 6 values for 5 columns/),
      expect.stringMatching(/^Line 10: a quotation mark/),
    ],
  };
  expect(await upload(type, file)).toEqual({ created: 2, updated: 0, ...result });
  // Sent again through another source, the same keys are found and updated instead of created a
  // second time.
  expect(await upload(type, file)).toEqual({ created: 0, updated: 2, ...result });
  const { objects } = await find({ type_id: type });
  expect(objects.map(({ props }) => props)).toEqual([
    { id: "1", name: 'Ann; "the first"', amount: 9, due: "2026-01-31" },
    { id: "2", name: "two\nlines", amount: 10 },
  ]);

  // A later file may have other columns, and a source its own names for them.
  const renamed = await upload(type, "no,total\n2,11\n", "text/csv", { no: "id", total: "amount" });
  expect(renamed).toMatchObject({ updated: 1 });
  // The records lie in a list inside an object. The number 2 must meet the text key "2", and the
  // bare 4 is refused as the second record.
  expect(await upload(type, '{"items":[{"id":2,"due":"2026-03-01"},4]}', "application/json")).toMatchObject({
    updated: 1,
    errors: [expect.stringMatching(/^Record 2/)],
  });
  // The empty list stands before the one with the records, so a reader that takes the first list
  // would find nothing.
  const besideEmpty = '{"errors":[],"data":[{"id":2,"due":"2026-03-01"}]}';
  expect(await upload(type, besideEmpty, "application/json")).toMatchObject({ updated: 1 });
  // The name is left from the first file, the amount from the renamed columns and the date from
  // the JSON: a column that a file lacks leaves its property alone.
  expect((await find({ type_id: type, q: "two" })).objects[0]?.props).toEqual({
    id: "2",
    name: "two\nlines",
    amount: 11,
    due: "2026-03-01",
  });
});

test("a later file may name its columns otherwise, and undoes nothing that people have changed", async () => {
  const type_id = await makeType("Buyer", { id: "string", name: "string", due_date: "date" });
  const source = {
    name: "Customers",
    kind: "upload",
    type_id,
    mapping: { id: "id", "due-date": "due_date" },
  };
  const { id } = await ada.json<{ id: string }>(`${BASE}/sources`, source);
  await ada.json(`${BASE}/sources/${id}`, source, "PUT");
  // Unlike upload, this sends every file to the same source, which is needed here because what the
  // source sent before decides what it may overwrite.
  const send = async (body: string) => {
    const headers = { authorization: `Bearer ${ada.apiToken}`, "content-type": "text/csv" };
    return (
      await fetch(`${cloud.url}${BASE}/sources/${id}/upload`, { method: "POST", headers, body })
    ).json();
  };
  const stored = async () => (await find({ type_id })).objects[0]?.props;
  await send("id,name,due-date\n1,Silver,2026-01-01\n");
  // "ID" and "Due Date" must find "id" and "due-date" in the mapping despite case and hyphen.
  // Nothing fits "Colour", so it is reported.
  expect(await send("ID,name,Due Date,Colour\n1,Silver,2026-02-02\n")).toEqual({
    created: 0,
    updated: 1,
    skipped: 0,
    errors: [],
    unused: ["Colour"],
  });
  expect(await stored()).toMatchObject({ name: "Silver", due_date: "2026-02-02" });

  const { db } = cloud.services;
  // Writes past the source, as a change made by a person would.
  putObject(db, requireType(db, ada.account.tenantId, type_id), "1", { name: "Gold" });
  // The file repeats Silver, which the source had already sent, so Gold stays. The date is new and
  // goes through.
  await send("ID,name,Due Date\n1,Silver,2026-03-03\n");
  expect(await stored()).toMatchObject({ name: "Gold", due_date: "2026-03-03" });
  // Platinum differs from the last name the source sent, so this time the file wins.
  await send("ID,name\n1,Platinum\n");
  expect(await stored()).toMatchObject({ name: "Platinum" });

  const { errors } = await send('ID,name,Due Date\r\n2,"a\r\nb",\r\n3,c,never\r\n');
  expect(errors).toEqual([expect.stringMatching(/^Line 4:/)]);
});

test("files of other alphabets, long numbers and endless rows are read rightly or refused", async () => {
  const type = await makeType("Partner", { id: "number", name: "string" });
  const { id: source } = await ada.json(`${BASE}/sources`, { name: "File", kind: "upload", type_id: type });
  const send = async (body: BodyInit, contentType = "text/csv") => {
    const reply = await fetch(`${cloud.url}${BASE}/sources/${source}/upload`, {
      method: "POST",
      headers: { authorization: `Bearer ${ada.apiToken}`, "content-type": contentType },
      body,
    });
    return reply.json();
  };
  // As single bytes, Ü and 0x80 aren't valid UTF-8. Read as Windows-1252, 0x80 is the euro sign,
  // which the filters below look for.
  await send(new Uint8Array(Buffer.from("id;name\n1;MÜLLER & Co \x80", "latin1")));
  // Case must not matter beyond ASCII either: "müller" has to find "MÜLLER".
  for (const filter of ["name:contains:müller", "name:eq:müller & co €", "name:in:Müller & Co €"])
    expect(
      (
        await find([
          ["type_id", type],
          ["where", filter],
        ])
      ).objects,
      filter,
    ).toHaveLength(1);

  // The header has 3001 columns, id and 3000 more, and is refused as a whole.
  const wide = await send(`id${",a".repeat(3000)}\n1,2`);
  expect(wide).toMatchObject({ created: 0, errors: [expect.stringContaining("more than 2000 columns")] });

  // One record of two gets in. 9007199254740991 is the largest integer up to which a JavaScript
  // number is exact; 9007199254740993 would turn into 9007199254740992 and so become another key.
  const tooLong = { created: 1, errors: [expect.stringContaining("too long for a number")] };
  expect(await send("id,name\n9007199254740991,a\n9007199254740993,b")).toMatchObject(tooLong);
  // JSON.parse would round the second id without a word, so it has to be noticed in the text of
  // the file.
  const json = '[{"id":12,"name":"a"},{"id":9007199254740995,"name":"b"}]';
  expect(await send(json, "application/json")).toMatchObject(tooLong);
});

test("filters and sorting compare as the property's type does, and take nothing else", async () => {
  const type = await makeType("Order", {
    id: "string",
    name: "string",
    amount: "number",
    at: "datetime",
    paid: "boolean",
  });
  // Row a has the later clock time but is earlier, 08:00 in UTC against 09:00 for b. The last two
  // rows have empty fields, for the filters on missing values.
  await upload(
    type,
    `id,name,amount,at,paid
a,Gold ring,9,2026-01-01T10:00+02:00,yes
b,Silver ring,10,2026-01-01T09:00Z,no
c,"Gold, raw",100,,true
d,100%,,,`,
  );
  // Joins the ids into one string, so that a comparison covers both which objects are found and
  // their order.
  const keys = async (...query: string[][]) =>
    (await find([["type_id", type], ...query])).objects.map(({ props }) => props.id).join("");
  // Without a sort the order is by title: 100%, Gold ring, Gold, raw, Silver ring, hence d, a, c,
  // b. As text 10 would come before 9, so the amounts show that numbers are compared as numbers. A
  // missing amount counts as "not 9", and "%" is a plain character, not a wildcard.
  const cases: [filter: string, expected: string][] = [
    ["amount:gt:9", "cb"],
    ["amount:lte:10", "ab"],
    ["amount:in:9, 100", "ac"],
    ["amount:ne:9", "dcb"],
    ["amount:empty", "d"],
    ["at:lt:2026-01-01T08:30:00Z", "a"],
    ["paid:eq:true", "ac"],
    ["paid:eq:no", "b"],
    ["name:eq:gold RING", "a"],
    ["name:contains:gold", "ac"],
    ["name:contains:%", "d"],
    ["at:not_empty", "ab"],
  ];
  for (const [filter, expected] of cases) expect(await keys(["where", filter]), filter).toBe(expected);
  // Several filters must all hold: a and c are paid, b and c are above 9, so c is left.
  expect(await keys(["where", "paid:eq:true"], ["where", "amount:gt:9"])).toBe("c");
  expect(await keys(["sort", "amount"])).toBe("abcd");
  // The object without an amount comes last in both directions.
  expect(await keys(["sort", "amount"], ["desc", "true"])).toBe("cbad");
  // The text "false" must not count as true just because it isn't empty.
  expect(await keys(["desc", "false"])).toBe("dacb");
  // Both words must occur, in whatever order.
  expect(await keys(["q", "ring gold"])).toBe("a");
  // The total counts all matches, not those on the page.
  expect(await find({ type_id: type, limit: "1", offset: "1" })).toMatchObject({ total: 4, objects: [{}] });
  // An unknown property, operator or sort field, or a value of the wrong type, is refused with 422
  // before any search.
  const refused: Record<string, string>[] = [
    { where: "amount') OR 1=1 --:eq:1" },
    { where: "amount:like:1" },
    { where: "amount:gt:ten" },
    { sort: "$.amount" },
  ];
  for (const bad of refused)
    expect(
      (await ada.request(`${BASE}/objects?${new URLSearchParams({ type_id: type, ...bad })}`)).status,
    ).toBe(422);
});

// No link is set up anywhere: the property customer_id, of the same type as Customer's key, is
// enough to connect the two.
test("objects know what they name and who names them", async () => {
  const customers = await makeType("Customer", { id: "number", name: "string" });
  const visits = await makeType("Visit", { id: "string", customer_id: "number" });
  await upload(customers, "id,name\n7,Acme\n8,Other\n");
  await upload(visits, "id,customer_id\nv1,7\nv2,8\n");
  // Looks at the first object found, which by title is Acme and v1. These two belong together, so
  // each must show the other and not Other or v2.
  const links = async (type_id: string) =>
    (await ada.json<{ links: object[] }>(`${BASE}/objects/${(await find({ type_id })).objects[0]?.id}`))
      .links;
  expect(await links(customers)).toMatchObject([
    { direction: "in", name: "Visit", objects: [{ key: "v1" }] },
  ]);
  expect(await links(visits)).toMatchObject([
    { direction: "out", name: "Customer", objects: [{ title: "Acme" }] },
  ]);
});

test("what needs approval waits for somebody else", async () => {
  const type = await makeType("Contract", { id: "string", tier: "string" });
  await upload(type, "id,tier\nc1,Silver\n");
  const action = { type_id: type, name: "Change tier", kind: "set_property", requires_approval: true };
  await ada.json(`${BASE}/actions`, { ...action, config: { property: "tier", allowed: ["Silver", "Gold"] } });
  const path = `${BASE}/objects/${(await find({ type_id: type })).objects[0]?.id}`;
  interface Shown {
    props: object;
    actions: { id: string; allowed: boolean }[];
    history: { status: string }[];
  }
  const read = () => ada.json<Shown>(path);
  const id = (await read()).actions[0]?.id;
  // Hands back the whole reply instead of throwing, because the tests below also need the
  // refusals.
  const ask = (who: TestAccount, value: string) =>
    who.request(`${path}/actions/${id}`, { value, note: "they asked" });
  // A value outside the list is refused at once, so it leaves no waiting run; the count of one
  // below depends on that.
  expect((await ask(bob, "Platinum")).status).toBe(422);
  expect((await ask(bob, "Gold")).status).toBe(200);
  expect(await read()).toMatchObject({ props: { tier: "Silver" }, history: [{ status: "pending" }] });
  expect((await overview()).pending_approvals).toBe(1);
  // The list has the oldest first, so this gives the run that has waited longest. Each must be
  // decided before the next is asked about.
  const pending = async () => {
    const { runs } = await ada.json<{ runs: { id: string }[] }>(`${BASE}/action-runs?status=pending`);
    return `${BASE}/action-runs/${runs[0]?.id}/decide`;
  };
  // Bob is refused both as a plain member and for his own request.
  expect((await bob.request(await pending(), { approve: true })).status).toBe(403);
  await ada.json(await pending(), { approve: true });
  expect(await read()).toMatchObject({
    props: { tier: "Gold" },
    history: [{ status: "done", result: { key: "tier", new: "Gold" } }],
  });

  // Ada is the only one who can, until Bob is a manager too.
  await ask(ada, "Silver");
  await ada.json(await pending(), { approve: true });
  await ask(ada, "Gold");
  // The role is given after Ada's request, and who may approve depends on the managers at the time
  // of the decision. So the same kind of approval that went through before is now refused.
  cloud.services.db.run("INSERT INTO account_roles VALUES (?, 'manager')", bob.account.id);
  const own = await pending();
  expect((await ada.request(own, { approve: true })).status).toBe(403);
  await bob.json(own, { approve: false });
  // Already rejected, the run can't be approved afterwards.
  expect((await bob.request(own, { approve: true })).status).toBe(409);
  // The newest comes first: the rejected one, then the two approved. The tier stays at what the
  // second run set.
  expect(await read()).toMatchObject({
    props: { tier: "Silver" },
    history: [{ status: "rejected" }, {}, {}],
  });
  // Bob must be a plain member again, since a later test expects a 403 for him.
  cloud.services.db.run("DELETE FROM account_roles WHERE account_id = ?", bob.account.id);
});

test("an action can file an issue about the object", async () => {
  const type = await makeType("Server", { id: "string", room: "string" });
  await upload(type, "id,room\nweb-1,B12\n");
  const { id: project_id } = await ada.json(`/v1/manage/it/projects`, { key: "OPS", name: "Operations" });
  await ada.json(`${BASE}/actions`, {
    type_id: type,
    name: "Repair",
    kind: "create_issue",
    config: { project_id },
  });
  const path = `${BASE}/objects/${(await find({ type_id: type })).objects[0]?.id}`;
  const { actions } = await ada.json<{ actions: { id: string }[] }>(path);
  await ada.json(`${path}/actions/${actions[0]?.id}`, { note: "It is loud." });
  // The result of the run is the key of the new issue, the first in a project made for this test.
  expect(await ada.json(path)).toMatchObject({ history: [{ status: "done", result: { key: "OPS-1" } }] });
});

test("a question becomes a search that the type can answer", async () => {
  const type = await makeType("Client", { id: "string", tier: "string", renews: "date" });
  await upload(type, "id,tier\n1,Gold\n2,Silver\n");
  const answer = await ada.json(`${BASE}/ask`, { question: "Which clients are gold?" });
  // The question says "gold" and names no property; the answer has the property and the spelling
  // of the stored value.
  expect(answer).toMatchObject({ type_id: type, where: [{ prop: "tier", op: "eq", value: "Gold" }] });
});

test("endpoints lie on the public internet, and their secrets stay sealed", async () => {
  const hidden =
    "127.0.0.1 10.1.2.3 169.254.169.254 192.168.0.1 ::1 fe80::1 fd00::1 ::ffff:10.0.0.1 64:ff9b::a00:1";
  expect(hidden.split(" ").filter(isPublicAddress)).toEqual([]);
  expect(["1.1.1.1", "2606:4700::1111"].filter(isPublicAddress)).toHaveLength(2);
  for (const url of ["http://example.com", "https://[::1]/", "https://0x7f.1/", "https://2130706433/"])
    expect(() => requireEndpoint(url), url).toThrow();

  const type_id = await makeType("Remote", { id: "string" });
  // Saving it works, because localhost is a name and its address isn't known until the sync looks
  // it up.
  const source = { name: "api", kind: "http", type_id, schedule: "daily", url: "https://localhost/data" };
  const secret = { header_name: "x-key", header_value: "tell nobody" };
  const { id } = await ada.json<{ id: string }>(`${BASE}/sources`, { ...source, ...secret });
  const eve = await cloud.signUp("Eve");
  // Bob belongs to the team but lacks the role. Eve has a team of her own and gets the reply for a
  // source that doesn't exist.
  for (const [who, status] of [
    [bob, 403],
    [eve, 404],
  ] as const)
    expect((await who.request(`${BASE}/sources/${id}/sync`, undefined, "POST")).status).toBe(status);
  // A name that leads inside is found out when it is looked up.
  const reply = await ada.request(`${BASE}/sources/${id}/sync`, undefined, "POST");
  expect([reply.status, await reply.text()]).toEqual([502, expect.stringContaining("public internet")]);
  // The header's value must show neither in what the API returns nor in the stored rows.
  expect(await (await ada.request(`${BASE}/sources`)).text()).not.toContain(secret.header_value);
  expect(JSON.stringify(cloud.services.db.all("SELECT * FROM data_sources"))).not.toContain(
    secret.header_value,
  );
  expect((await overview()).failing_sources).toBe(1);

  // By itself a day later, told once.
  cloud.services.db.run("UPDATE data_sources SET last_status = NULL");
  // 25 hours on, a daily sync is due whatever the time at which the test runs.
  const due = () => cloud.services.clock.runDue(new Date(Date.now() + 25 * 3600_000));
  await due();
  // The sync may go on after the clock has returned, so its outcome is waited for.
  await vi.waitFor(async () => expect((await overview()).failing_sources).toBe(1));
  const times = () => cloud.services.db.all("SELECT key FROM due_times WHERE kind = ?", SYNC_TIME);
  await ada.json(`${BASE}/sources/${id}`, undefined, "DELETE");
  // A deleted source has no timer left and no longer counts as failing; restoring it brings back
  // both.
  expect([times(), (await overview()).failing_sources]).toEqual([[], 0]);
  await ada.json(`${BASE}/sources/${id}/restore`, undefined, "POST");
  expect([times(), (await overview()).failing_sources], "it was a slip").toEqual([[{ key: id }], 1]);
  // Deleted once more, so that neither its timer nor its failure stays behind in the shared team.
  await ada.json(`${BASE}/sources/${id}`, undefined, "DELETE");
});

test("an endpoint is read with its secret header, which goes to no other address", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "tarnwick-endpoint-"));
  const [keyFile, certFile] = [path.join(folder, "key"), path.join(folder, "cert")];
  const request =
    "req -x509 -newkey rsa:2048 -nodes -days 1 -subj /CN=localhost -addext subjectAltName=IP:127.0.0.1";
  execFileSync("openssl", [...request.split(" "), "-keyout", keyFile, "-out", certFile], { stdio: "ignore" });
  const [key, cert] = [await readFile(keyFile, "utf8"), await readFile(certFile, "utf8")];
  // Key and certificate are in memory by now, so no file is left even if a later step fails.
  await rm(folder, { recursive: true });
  // The default certificates belong to the whole process, so they are kept here and put back at
  // the end.
  const trusted = getCACertificates();
  setDefaultCACertificates([cert]);
  // This computer stands in for the internet.
  const addresses = vi.spyOn(BlockList.prototype, "check").mockReturnValue(false);
  const seen: unknown[] = [];
  const server = createServer({ key, cert }, ({ url, headers }, reply) => {
    // Recorded before the path is looked at, so a request shows up whatever the reply. Node gives
    // header names in lower case, hence "x-key" for "X-Key".
    seen.push(headers["x-key"]);
    // The redirect still gets the JSON body from below, so the sync has to go by the status to
    // refuse it.
    if (url === "/moved") reply.writeHead(302, { location: "/" });
    if (url === "/plain") reply.setHeader("content-type", "text/plain").end("id,name\n3,Ann\n");
    else reply.end('[{"id":"1"},{"id":"2"}]');
  }).listen(0, "127.0.0.1");
  try {
    await once(server, "listening");
    const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const type_id = await makeType("Endpoint", { id: "string" });
    // Each call makes a new source, and all of them fill one type.
    const sync = async (url: string) => {
      const header = { header_name: "X-Key", header_value: "abc" };
      const source = { name: "api", kind: "http", type_id, url, ...header };
      const { id } = await ada.json<{ id: string }>(`${BASE}/sources`, source);
      return ada.request(`${BASE}/sources/${id}/sync`, undefined, "POST");
    };
    expect(await (await sync(url)).json()).toMatchObject({ created: 2, updated: 0 });
    expect((await sync(`${url}/moved`)).status).toBe(502);
    // One entry for each of the two syncs so far. A followed redirect would have sent a third
    // request.
    expect(seen).toEqual(["abc", "abc"]);
    // Plain text is read as a table: its key 3 is new beside 1 and 2, so one object is created.
    expect(await (await sync(`${url}/plain`)).json()).toMatchObject({ created: 1 });
  } finally {
    // Runs after a failed check too; otherwise the mocked address check and the certificate would
    // stay in force for the rest of the process.
    server.close();
    addresses.mockRestore();
    setDefaultCACertificates(trusted);
  }
});

test("an import ends with the access of whoever has sent it", async () => {
  const dan = await cloud.signUp("Dan", ada);
  // Dan needs the role to upload at all; without it the import would be refused before it began.
  await ada.page("/dashboard/roles", { manager: dan.account.id });
  const type_id = await makeType("Bolt", { id: "string" });
  const { id } = await ada.json<{ id: string }>(`${BASE}/sources`, { name: "file", kind: "upload", type_id });
  // Enough rows that the import is still running when the access ends.
  const lines = 50_000;
  // Not awaited, because the access must end while this request is under way.
  const sent = fetch(`${cloud.url}${BASE}/sources/${id}/upload`, {
    method: "POST",
    headers: { authorization: `Bearer ${dan.apiToken}`, "content-type": "text/csv" },
    body: ["id", ...Array(lines).keys()].join("\n"),
  });
  // Waits for the first rows, so the import has surely begun, and looks every millisecond so as
  // not to miss its end.
  await vi.waitFor(async () => expect((await find({ type_id })).total).toBeGreaterThan(0), { interval: 1 });
  await ada.page("/dashboard/end-access", { person: dan.account.id });
  expect((await sent).status).toBe(401);
  // What was stored before the access ended may stay, but the import must not reach its last row.
  expect((await find({ type_id })).total).toBeLessThan(lines);
});
