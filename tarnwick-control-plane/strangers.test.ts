/**
 * Nobody gets at what isn't theirs: each route that names a record is called for Ada's by a teammate and by somebody
 * of another workspace. Afterwards Ada's own call must work, which shows that the request was right and that the
 * record is still there. A new route needs a row: the last test misses it. Larger modules keep theirs in a
 * `strangers.ts` of their own.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { runSubjects } from "./agent-team/strangers.ts";
import { agentRunSubjects } from "./cloud-runs/strangers.ts";
import { commentRoutes } from "./comments/strangers.ts";
import { boardSubjects } from "./design/boards/strangers.ts";
import { flowSubjects } from "./design/flows/strangers.ts";
import { librarySubjects } from "./design/library/strangers.ts";
import { environmentSubjects } from "./environments/strangers.ts";
import { hostedGitSubjects } from "./hosted-git/strangers.ts";
import { dashboardSubjects } from "./manage/dashboards/strangers.ts";
import { dataSubjects } from "./manage/data/strangers.ts";
import { financeSubjects } from "./manage/finance/strangers.ts";
import { hrSubjects } from "./manage/hr/strangers.ts";
import { addIssueFile } from "./manage/it/issueFiles.ts";
import { itSubjects } from "./manage/it/strangers.ts";
import { observabilitySubjects } from "./manage/observability/strangers.ts";
import { opsSubjects } from "./manage/ops/strangers.ts";
import { salesSubjects } from "./manage/sales/strangers.ts";
import { updateWith, uploadToDrive } from "./testing/drive.ts";
import { type Ids, type Subject, secretOf } from "./testing/strangers.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "./testing/testControlPlane.ts";
import { varoSubjects } from "./varo/strangers.ts";

/**
 * A function, so that each request gets a form of its own. `call` recognises FormData and sends it
 * as it is instead of as JSON.
 */
const fileForm = () => {
  const form = new FormData();
  form.append("file", new File(["text"], "a.txt", { type: "text/plain" }));
  return form;
};
/**
 * The secret is the computer's name, so that the list of devices, which has no parameter to be
 * refused by, can still be checked for what it shows to whom.
 */
const registerComputer = (who: TestAccount) =>
  who.json<{ id: string }>("/v1/remote/devices", {
    device_key: "ab".repeat(24),
    name: secretOf(who),
    platform: "linux",
    app_version: "1",
  });

/**
 * Each key names a group of tests. `make` creates a record that holds its owner's secret and
 * returns the ids, whose names must match the parameters in the routes: `key` fills `:key`. An
 * empty object after a route means no body, no query, and a teammate who must be refused like a
 * stranger. The object is built when the module loads, before `beforeAll` has run, so modules that
 * need the control plane get `() => cloud` and not its value.
 */
const SUBJECTS: Record<string, Subject> = {
  ...flowSubjects,
  ...dashboardSubjects,
  ...boardSubjects,
  ...itSubjects,
  ...salesSubjects,
  ...financeSubjects,
  ...opsSubjects,
  ...dataSubjects,
  ...observabilitySubjects(() => cloud),
  ...hrSubjects,
  ...hostedGitSubjects(() => cloud),
  ...agentRunSubjects(() => cloud),
  ...environmentSubjects,
  ...librarySubjects(() => cloud),
  ...runSubjects(() => cloud),
  ...varoSubjects(() => cloud),
  "cloud automations": {
    async make(who) {
      // The cron line means midnight on 1 January, so the schedule itself hardly ever comes due
      // while the tests run. The runs come from the route that asks for one.
      const automation = { name: secretOf(who), prompt: "Look", trigger: "schedule", cron: "0 0 1 1 *" };
      const repo_url = "http://127.0.0.1:9/a/b";
      return { id: (await who.json<{ id: string }>("/v1/automations", { ...automation, repo_url })).id };
    },
    routes: {
      "GET /v1/automations": {},
      "PATCH /v1/automations/:id": { body: { enabled: false } },
      "POST /v1/automations/:id/run": {},
      "DELETE /v1/automations/:id": {},
      "POST /v1/automations/:id/restore": {},
    },
  },
  memories: {
    // Ids are put into paths as text, hence the String.
    make: async (who) => ({ id: String((await who.json("/v1/memory", { content: secretOf(who) })).id) }),
    routes: { "GET /v1/memory": {}, "DELETE /v1/memory/:id": {} },
  },
  notifications: {
    async make(who) {
      // The feedback has to put the secret into the sender's notifications. The one route here
      // takes no id, so the text of the list decides the test.
      await who.json("/v1/feedback", { message: secretOf(who) });
      const { items } = await who.json<{ items: { id: string }[] }>("/v1/notifications");
      return { id: items[0]?.id ?? "" };
    },
    routes: { "GET /v1/notifications": {} },
  },
  "the code index": {
    async make(who) {
      // Everybody asks for the same `repo_id`, "r", so nothing in the request tells whose index is
      // meant. Only the account may decide which chunks are found.
      const chunk = { path: "a.ts", chunk_idx: 0, content: secretOf(who), content_hash: "x" };
      await who.json("/v1/index/upload", { repo_id: "r", chunks: [chunk] });
      return {};
    },
    routes: { "POST /v1/index/query": { body: { repo_id: "r", query: "secret" } } },
  },
  "the chat library": {
    async make(who) {
      const { id } = await who.json<{ id: string }>("/v1/chat-library", {
        kind: "stack",
        name: secretOf(who),
      });
      // The text holds the secret too, since the query has to find it for Ada. That route carries
      // the stack's id in its body, not in its path, which is why its body is a function of the
      // ids.
      const { key } = await who.json<{ key: string }>(`/v1/chat-library/${id}/docs`, {
        title: "a",
        text: secretOf(who),
      });
      return { id, key };
    },
    routes: {
      "GET /v1/chat-library": {},
      "POST /v1/chat-library/query": { body: ({ id }) => ({ stacks: [id], query: "secret" }) },
      "PATCH /v1/chat-library/:id": { body: { name: "renamed" } },
      "DELETE /v1/chat-library/:id": {},
      "GET /v1/chat-library/:id/docs": {},
      "POST /v1/chat-library/:id/docs": { body: { title: "b", text: "b" } },
      "POST /v1/chat-library/:id/files": { body: fileForm },
      "DELETE /v1/chat-library/:id/docs/:key": {},
    },
  },
  "private files": {
    make: (who) => makeFile(who, "private"),
    routes: {
      "GET /v1/files/:id": {},
      "GET /v1/files/:id/download": {},
      "POST /v1/files/:id/complete": {},
    },
  },
  "files of the workspace": {
    // Teammates may read these, yet completing the upload stays with the owner: that route lacks
    // `forTeammates`, so the teammate must be refused there.
    make: (who) => makeFile(who, "workspace"),
    routes: {
      "GET /v1/files/:id": { forTeammates: true },
      "GET /v1/files/:id/download": { forTeammates: true },
      "POST /v1/files/:id/complete": {},
    },
  },
  "computers under remote control": {
    // One account plays both sides: `call` sends the cookie to the phone's paths, while the
    // computer's side goes through `/v1/`. The order matters. The phone asks, the computer learns
    // of it from a snapshot and approves, and only then does the phone send its command.
    async make(who) {
      const { id } = await registerComputer(who);
      const exchange = () =>
        who.json<{ pairings: { id: string }[]; commands: { id: string }[] }>(
          `/v1/remote/devices/${id}/snapshot`,
          { agents: [] },
          "PUT",
        );
      const phone = `/phone/api/devices/${id}`;
      await call(who, `POST ${phone}/pair`);
      const [approved] = (await exchange()).pairings;
      await who.json(`/v1/remote/devices/${id}/pairings/${approved?.id}/decide`, { approve: true });
      await call(who, `POST ${phone}/commands`, {}, { kind: "stop", agent_id: "a" });
      // A second snapshot is needed, as the command didn't exist at the first one. Its id fills
      // `:command`.
      const [command] = (await exchange()).commands;
      return { id, command: command?.id ?? "" };
    },
    routes: {
      "PUT /v1/remote/devices/:id/snapshot": { body: { agents: [] } },
      "POST /v1/remote/devices/:id/commands/:command/result": { body: { ok: true } },
      "GET /phone/api/devices": {},
      "GET /phone/api/devices/:id": {},
      "POST /phone/api/devices/:id/pair": {},
      "POST /phone/api/devices/:id/commands": { body: { kind: "stop", agent_id: "a" } },
    },
  },
  "phones that ask to be paired": {
    // Stops before the approval, so that there is still an open request for Ada to decide after
    // the others have been refused.
    async make(who) {
      const { id } = await registerComputer(who);
      await call(who, `POST /phone/api/devices/${id}/pair`);
      const snapshot = `/v1/remote/devices/${id}/snapshot`;
      const { pairings } = await who.json<{ pairings: { id: string }[] }>(snapshot, { agents: [] }, "PUT");
      return { id, pairing: pairings[0]?.id ?? "" };
    },
    routes: { "POST /v1/remote/devices/:id/pairings/:pairing/decide": { body: { approve: true } } },
  },
  "private channels": {
    async make(who) {
      const name = secretOf(who);
      // The teammate shares the workspace but was never added to this channel, so being a
      // colleague must not be enough. The secret is both the channel's name and the message's
      // text, so lists, search and pins each have something to show.
      const channel = await who.json<{ id: string }>("/v1/spaces/channels", { name, private: true });
      const { id } = await who.json<{ id: number }>(`/v1/spaces/channels/${channel.id}/messages`, {
        body: name,
      });
      // Without the pin, Ada's list of pins would be empty and her own call would prove little.
      await who.json(`/v1/spaces/messages/${id}/pin`, { pinned: true });
      return { id: channel.id, message: String(id) };
    },
    routes: {
      "GET /v1/spaces/channels": {},
      "GET /v1/spaces/search": { query: "q=secret" },
      "GET /v1/spaces/updates": { query: "poll=1" },
      "POST /v1/spaces/channels/:id/join": {},
      "POST /v1/spaces/channels/:id/read": { body: { last_id: 1 } },
      "GET /v1/spaces/channels/:id/messages": {},
      "POST /v1/spaces/channels/:id/messages": { body: { body: "hello" } },
      "GET /v1/spaces/channels/:id/pins": {},
      "POST /v1/spaces/channels/:id/files": { body: { name: "a", size_bytes: 1 } },
    },
  },
  "messages in private channels": {
    async make(who) {
      // Borrows the channel's `make` and passes on the message as `id`, because the routes here
      // name the message and not the channel.
      const { message = "" } = (await SUBJECTS["private channels"]?.make(who)) ?? {};
      return { id: message };
    },
    routes: {
      "POST /v1/spaces/messages/:id/reactions": { body: { emoji: "👍" } },
      "POST /v1/spaces/messages/:id/pin": { body: { pinned: false } },
      "DELETE /v1/spaces/messages/:id": {},
    },
  },
  "deleted messages in private channels": {
    async make(who) {
      const { message = "" } = (await SUBJECTS["private channels"]?.make(who)) ?? {};
      // Ada deletes it first, so that there is something to restore.
      await who.json(`/v1/spaces/messages/${message}`, undefined, "DELETE");
      return { id: message };
    },
    routes: { "POST /v1/spaces/messages/:id/restore": {} },
  },
  "files in private channels": {
    async make(who) {
      const { id: channel } = (await SUBJECTS["private channels"]?.make(who)) ?? {};
      const { id = "" } = await makeFile(who, "private", "spaces");
      // The message ties the file to the private channel. Its text may stay empty because it
      // carries a file.
      await who.json(`/v1/spaces/channels/${channel}/messages`, { body: "", file_ids: [id] });
      return { id };
    },
    routes: {
      "POST /v1/spaces/files/:id/complete": {},
      "GET /v1/spaces/files/:id/download": {},
    },
  },
  meetings: {
    // Nobody is invited, so the teammate has no part in it. The dates in the routes belong to
    // those in `makeMeeting`: the queried month contains the first meeting, and 2025-03-03 is the
    // occurrence that gets cancelled.
    make: (who) => makeMeeting(who, secretOf(who)),
    routes: {
      "GET /v1/calendar/events": { query: "start=2025-03-01T00%3A00%3A00Z&end=2025-04-01T00%3A00%3A00Z" },
      "GET /v1/calendar/events/:id/ics": {},
      "POST /v1/calendar/events/:id/occurrence": { body: { occurrence: "2025-03-03", cancel: true } },
      "DELETE /v1/calendar/events/:id": {},
    },
  },
  invitations: {
    // Here the teammate organizes and Ada is the guest, as an answer can only come from somebody
    // invited. The organizer must be refused as well: the answer is Ada's to give.
    make: (who) => makeMeeting(others.teammate ?? who, secretOf(who), [who.account.email]),
    routes: { "POST /v1/calendar/events/:id/respond": { body: { response: "accepted" } } },
  },
  "booking links": {
    async make(who) {
      const hours = { mon: [["09:00", "17:00"]] };
      const link = { title: secretOf(who), duration_min: 30, min_notice_min: 0, hours, tz: "UTC" };
      return { id: (await who.json<{ id: string }>("/v1/calendar/booking-pages", link)).id };
    },
    routes: {
      "GET /v1/calendar/booking-pages": {},
      "GET /v1/calendar/booking-pages/:id/bookings": {},
      "PATCH /v1/calendar/booking-pages/:id": { body: { active: false } },
      "DELETE /v1/calendar/booking-pages/:id": {},
    },
  },
  documents: {
    async make(who) {
      const { id } = await who.json<{ id: string }>("/v1/docs", { title: secretOf(who) });
      await who.json(`/v1/docs/${id}/updates`, { update: updateWith(secretOf(who)) });
      // This is the document's first version, which is why the ids below can name it "1" without
      // reading the reply.
      await who.json(`/v1/docs/${id}/versions`, {});
      const comment = await who.json<{ id: string }>(`/v1/docs/${id}/comments`, { body: secretOf(who) });
      return { id, version: "1", comment: comment.id };
    },
    routes: {
      "GET /v1/drive": {},
      "GET /v1/docs/:id": {},
      "PATCH /v1/docs/:id": { body: { title: "renamed" } },
      "GET /v1/docs/:id/updates": {},
      "POST /v1/docs/:id/updates": { body: { update: updateWith("more") } },
      "POST /v1/docs/:id/compact": {},
      "GET /v1/docs/:id/versions": {},
      "POST /v1/docs/:id/versions": { body: {} },
      "GET /v1/docs/:id/versions/:version": {},
      ...commentRoutes("/v1/docs"),
      "GET /v1/docs/:id/export": {},
      "POST /v1/docs/:id/assist": { body: { action: "fix", text: "hello" } },
      "DELETE /v1/docs/:id": {},
    },
  },
  "folders in Drive": {
    make: async (who) => ({
      id: (await who.json<{ id: string }>("/v1/drive/folders", { name: secretOf(who) })).id,
    }),
    routes: {
      "PATCH /v1/drive/folders/:id": { body: { name: "renamed" } },
      "DELETE /v1/drive/folders/:id": {},
    },
  },
  "files in Drive": {
    make: makeDriveFile,
    routes: {
      "PATCH /v1/drive/files/:id": { body: { name: "renamed" } },
      "GET /v1/drive/files/:id/versions": {},
      "POST /v1/drive/files/:id/restore": {},
      "POST /v1/drive/files/:id/links": { body: {} },
      "DELETE /v1/drive/files/:id": {},
    },
  },
  "shares in Drive": {
    async make(who) {
      // A share takes the id of the Drive item, not that of the file. It goes to the teammate as
      // an editor, so the row also shows that an editor can't take the share away.
      const { item: doc_id } = await makeDriveFile(who);
      const share = { doc_id, email: others.teammate?.account.email, role: "editor" };
      return { id: (await who.json<{ id: string }>("/v1/drive/shares", share)).id };
    },
    routes: { "DELETE /v1/drive/shares/:id": {} },
  },
  "the trash": {
    async make(who) {
      // Deleting goes by the file's id, but the trash knows the item's, so `item` is what is
      // returned as `id`.
      const { id, item = "" } = await makeDriveFile(who);
      await who.json(`/v1/drive/files/${id}`, undefined, "DELETE");
      return { id: item };
    },
    routes: {
      "GET /v1/drive/trash": {},
      "POST /v1/drive/trash/:id/restore": {},
      "DELETE /v1/drive/trash/:id": {},
    },
  },
  "files of IT issues": {
    async make(who) {
      const ids = (await itSubjects["IT issues"]?.make(who)) ?? {};
      const { id: file = "" } = await makeFile(who, "workspace");
      // Attached directly in the database, without an upload through the API. `id` stays the
      // issue's, and `file` fills the second parameter.
      addIssueFile(cloud.services.db, ids.id ?? "", file);
      return { ...ids, file };
    },
    routes: { "GET /v1/manage/it/issues/:id/files/:file/download": { forTeammates: true } },
  },
  purchases: {
    async make(who) {
      // The reply gives only an address. Its last segment is the purchase's id: ".../checkout/abc"
      // gives "abc". Teammates may look at the page but not submit it.
      const { url } = await who.json<{ url: string }>("/v1/billing/credits/checkout", { amount_usd: 10 });
      return { id: url.split("/").at(-1) ?? "" };
    },
    routes: { "GET /checkout/:id": { forTeammates: true }, "POST /checkout/:id": {} },
  },
};

/** Open to everybody, or to whoever has the signed address. */
const WITHOUT_OWNER = [
  "GET /site/:file",
  "GET /downloads/desktop/:file",
  "GET /downloads/orchestrator/:file",
  "GET /storage/:id",
  "GET /canvases/:id",
  "GET /canvases/shared/:secret",
  "GET /canvas/:library",
  "GET /environment-logs/:secret",
  "GET /drive/:secret",
  "GET /book/:id",
  "POST /book/:id",
  "GET /book/:id/:booking",
  "GET /book/:id/:booking/meeting.ics",
  "GET /v1/help/:desk",
  "POST /v1/help/:desk",
  "GET /v1/help/:desk/articles/:id",
  "GET /v1/help/:desk/requests/:secret",
  "POST /v1/help/:desk/requests/:secret",
  "POST /hooks/run/:secret",
  "POST /hooks/chat/:id",
];

/** Work only together with somebody else's server. */
const TESTED_ELSEWHERE = [
  "POST /v1/run/agents/:id/connectors",
  "POST /v1/manage/data/sources/:id/sync",
  "DELETE /v1/github/installations/:id",
];

/**
 * Set in `beforeAll`, so they may be read only inside functions that run with the tests, never
 * while the rows above are being built.
 */
let cloud: TestControlPlane;
let ada: TestAccount;
let others: Record<string, TestAccount>;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  // Bob joins Ada's workspace and Eve gets one of her own. The key "teammate" is more than a
  // label: `forTeammates` and several rows look for it. The accounts serve the whole file, so
  // records of earlier tests are still around in later ones.
  others = { teammate: await cloud.signUp("Bob", ada), stranger: await cloud.signUp("Eve") };
});
afterAll(() => cloud.close());

/** The API takes the token of a computer, all else the cookie of a browser. */
async function call(who: TestAccount, route: string, ids: Ids = {}, body?: object) {
  const [method = "", pattern = ""] = route.split(" ");
  // With the ids `{ id: "a", key: "b" }`, "/docs/:id/:key" becomes "/docs/a/b", and a missing key
  // would give "no-key". The query is part of this text, so a colon in it must be written as %3A:
  // ":00" would be taken for a parameter.
  const path = pattern.replace(/:(\w+)/g, (_all, name) => ids[name] ?? `no-${name}`);
  const isForm = body instanceof FormData;
  // A form goes without a content type, because fetch adds one with the boundary that separates
  // its parts. Without a body, `undefined` is passed on, as fetch refuses a GET that has one.
  const reply = await fetch(cloud.url + path, {
    method,
    headers: {
      ...(path.startsWith("/v1/") ? { authorization: `Bearer ${who.apiToken}` } : { cookie: who.cookie }),
      ...(!isForm && { "content-type": "application/json" }),
      origin: cloud.url,
    },
    body: isForm ? body : body && JSON.stringify(body),
  });
  // A refusal is returned and not thrown, since the tests need its status and must search its text
  // for the secret.
  return { status: reply.status, ok: reply.ok, text: await reply.text() };
}

/**
 * The first meeting is on Monday, 3 March 2025, and it repeats weekly. Whoever changes this must
 * also change the query and the occurrence in the rows for meetings.
 */
async function makeMeeting(organizer: TestAccount, title: string, attendees: string[] = []): Promise<Ids> {
  const time = { starts_at: "2025-03-03T09:00:00Z", ends_at: "2025-03-03T10:00:00Z", tz: "UTC" };
  const recurrence = { freq: "weekly", interval: 1 };
  const meeting = { ...time, title, attendees, recurrence };
  return { id: (await organizer.json<{ id: string }>("/v1/calendar/events", meeting)).id };
}

/**
 * Returns two ids: `id` for the routes of files, `item` for shares and the trash.
 */
async function makeDriveFile(who: TestAccount): Promise<Ids> {
  const content = secretOf(who);
  const { id, doc_id: item = "" } = await uploadToDrive(who, { name: content }, content);
  return { id, item };
}

/**
 * Stores through the service, so the file is there with its contents before any route is called.
 * Name and contents both hold the secret.
 */
async function makeFile(
  who: TestAccount,
  visibility: "private" | "workspace",
  module = "drive",
): Promise<Ids> {
  const file = { name: secretOf(who), contentType: "text/plain", module, visibility };
  return { id: (await cloud.services.files.store(who.account, file, Buffer.from(secretOf(who)))).id };
}

describe.each(Object.entries(SUBJECTS))("%s", (_name, { make, routes }) => {
  test.each(Object.entries(routes))("%s", async (route, { body, query, forTeammates }) => {
    // Made anew for each route, so a DELETE in one test takes nothing from the next.
    const ids = await make(ada);
    // The body is built from the same ids as the path, so both speak of the same record.
    const send = (who: TestAccount, named: Ids) =>
      call(who, query ? `${route}?${query}` : route, named, typeof body === "function" ? body(named) : body);
    // Counted in the route without its query. "DELETE /v1/chat-library/:id/docs/:key" has two,
    // "GET /v1/chat-library" none.
    const parameters = route.match(/:\w+/g)?.length ?? 0;
    for (const [who, other] of Object.entries(others)) {
      if (forTeammates && who === "teammate") continue;
      const reply = await send(other, ids);
      // Holds for lists too, where a status of 200 is right, and for the wording of refusals. The
      // status is checked only where the route names a record.
      expect(reply.text, who).not.toContain(secretOf(ada));
      if (parameters > 0) expect([403, 404, 410], `${who}: ${reply.text}`).toContain(reply.status);
      // Through a record of their own to one that lies in Ada's.
      if (parameters > 1) {
        // Not everybody may make one.
        const theirs = await make(other).catch(() => null);
        // Only the first id is swapped: their own stack, say, with the key of a document in Ada's.
        // The reply may be a success or a refusal, so it isn't judged. What counts is that Ada's
        // call below still works.
        if (theirs) await send(other, { ...ids, id: theirs.id ?? "" });
      }
    }
    // Comes last, as it may delete or use up the record. Had Ada gone first, the others could get
    // a 404 merely because nothing was left.
    const own = await send(ada, ids);
    expect(own.ok, own.text).toBe(true);
    // A list that doesn't show Ada her own secret would pass for the others without proving
    // anything.
    if (parameters === 0) expect(own.text).toContain(secretOf(ada));
  });
});

test("every route that names a record stands here", () => {
  const known = new Set([
    ...WITHOUT_OWNER,
    ...TESTED_ELSEWHERE,
    ...Object.values(SUBJECTS).flatMap(({ routes }) => Object.keys(routes)),
  ]);
  // Handlers for every method are registered as "ALL" and left out. A pattern after a parameter is
  // cut off, so that "/site/:file{.+}" matches the row "/site/:file".
  const named = cloud.app.routes
    .filter(({ method, path }) => method !== "ALL" && path.includes("/:"))
    .map(({ method, path }) => `${method} ${path.replace(/\{.*?\}/g, "")}`);
  // An empty list would let the comparison below pass, so a filter that no longer finds the routes
  // must fail here.
  expect(named.length).toBeGreaterThan(10);
  // A route with several handlers is listed once for each, hence the Set. A failure prints the
  // routes that still need a row.
  expect([...new Set(named)].filter((route) => !known.has(route))).toEqual([]);
});
