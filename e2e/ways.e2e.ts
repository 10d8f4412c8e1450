/** From wherever a thing is named to the thing itself, with one click. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { listMembers } from "../tarnwick-control-plane/accounts/accounts.ts";
import { notify } from "../tarnwick-control-plane/notifications/notifications.ts";
import { type ControlPlane, startControlPlane } from "../tarnwick-control-plane/server.ts";
import { makeSettings } from "../tarnwick-control-plane/settings.ts";
import { commitFiles } from "../tarnwick-control-plane/testing/commitFiles.ts";
import { uploadToDrive } from "../tarnwick-control-plane/testing/drive.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

/**
 * Makes one thing of each kind in THINGS over HTTP, files a notice about it for the signed-in
 * user, and checks that a click on the notice leads to where the thing can be read. The first hook
 * starts a control plane and a window and takes the API token out of the page; the second creates
 * the things one after another, as some of them need what an earlier one has left. The later tests
 * go on with the same data: the article, the channel "plans" and the pull request.
 */
let cloud: ControlPlane;
let app: Tarnwick;
let token: string;
const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-ways-e2e-"));
beforeAll(async () => {
  cloud = await startControlPlane(makeSettings({ models: { url: "practice" } }, { dataFolder: folder }));
  app = await startTarnwick({ controlPlaneUrl: cloud.url });
  await signIn(app);
  // Looks through the stored values for the one that mentions `apiToken`, so the key it lies under
  // does not matter. If there is none, JSON.parse fails on the text "undefined" and the hook stops
  // here.
  token = await app.page.evaluate(() => {
    const stored = Object.values(localStorage).find((value) => String(value).includes("apiToken"));
    return JSON.parse(String(stored)).apiToken as string;
  });
});
// The window goes before the control plane it talks to, and the data folder last, when its user is
// closed. The `?.` lets this run even if the start broke off half-way.
afterAll(async () => {
  await app?.stop();
  await cloud?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The method follows from the body: without one it is GET, with one POST. An empty object counts
 * as a body too, which is why publishing and resolving pass `{}`. A refusal throws with the
 * address and the reply's text, so a failed set-up tells which thing could not be made.
 */
async function call<T = { id: string }>(
  address: string,
  body?: object,
  method = body ? "POST" : "GET",
): Promise<T> {
  const reply = await fetch(cloud.url + address, {
    method,
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    ...(body && { body: JSON.stringify(body) }),
  });
  if (!reply.ok) throw new Error(`${address}: ${await reply.text()}`);
  return (await reply.json()) as T;
}
/**
 * Only for addresses whose reply carries `id` at its top level; any other reply would give the
 * text "undefined".
 */
const make = async (address: string, body: object) => String((await call(address, body)).id);
const press = (name: string) => pressNamed(app.page, name);
const seen = (selector: string, text: string) => app.page.waitForSelector(`${selector} ::-p-text(${text})`);

/**
 * Takes fractions of a day: 40 and 40.1 lie 2.4 hours apart, which is how long the summer party
 * lasts.
 */
const later = (days: number) => new Date(Date.now() + days * 24 * 3600_000).toISOString();

async function makeTask() {
  const agent = await make("/v1/run/agents", { role_slug: "content-writer", name: "Leo" });
  return make(`/v1/run/agents/${agent}/tasks`, { title: "Write a haiku", instructions: "About snow." });
}
function makeWorkflow() {
  const steps = [{ id: "wait_1", type: "wait", minutes: 60 }];
  return make("/v1/run/workflows", { name: "Greeting", definition: { trigger: { kind: "manual" }, steps } });
}
async function makeWorkflowRun() {
  const id = await makeWorkflow();
  // The run is started only after the workflow is published. Its one step waits 60 minutes, so the
  // run is still under way when the test looks for "Cancel".
  await call(`/v1/run/workflows/${id}/publish`, {});
  return make(`/v1/run/workflows/${id}/runs`, {});
}
const makeFlow = () =>
  make("/v1/design/flows", {
    name: "Cards",
    graph: { nodes: [], edges: [] },
    is_app: false,
    visibility: "private",
  });
/** Behind more messages than a page holds. */
async function makeMessage() {
  const messages = `/v1/spaces/channels/${await make("/v1/spaces/channels", { name: "hay" })}/messages`;
  // The needle is written first and each later message is awaited, so 120 newer ones lie between
  // it and the end of the channel.
  const needle = await make(messages, { body: "The needle" });
  for (let count = 0; count < 120; count++) await make(messages, { body: `Hay ${count}` });
  return needle;
}
/** Below more folders than are in sight. */
async function makeFile() {
  const parent_id = await make("/v1/drive/folders", { name: "Deep" });
  for (let count = 0; count < 60; count++)
    await make("/v1/drive/folders", { name: `No ${count}`, parent_id });
  // The upload goes through `call` and so uses the same token and fails as loudly. The file lands
  // in the same folder as the 60 others made before it.
  return (await uploadToDrive({ json: call }, { name: "prices.txt", folder_id: parent_id }, "One: $1")).id;
}
const makeEvent = () =>
  make("/v1/calendar/events", {
    title: "Summer party",
    starts_at: later(40),
    ends_at: later(40.1),
    tz: "UTC",
  });
/**
 * Set by makeIssue and read by makeArticle, so in THINGS the issue has to stand before the
 * article. The other way round, the article's address would lack its project.
 */
let project = "";
async function makeIssue() {
  project = await make("/v1/manage/it/projects", { key: "OPS", name: "Operations" });
  return make("/v1/manage/it/issues", { project_id: project, title: "Printer" });
}
async function makeArticle() {
  const articles = `/v1/manage/it/projects/${project}/articles`;
  await call(articles, { title: "How to print", body: "Press the green button." });
  // The id is read from the list, not from the reply to the creation. The first entry is the right
  // one because the project is new and gets just this article.
  return (await call<{ articles: { id: string }[] }>(articles)).articles[0]?.id ?? "";
}
const makeSpend = () =>
  make("/v1/manage/finance/requests", { kind: "expense", title: "Desk", amount: 249, vendor: "Oak" });
function makeLeave() {
  // The first ten characters of an ISO time are its day in UTC. From day 10 to day 14 the leave
  // covers five days, counting both ends.
  const day = later(10).slice(0, 10);
  return make("/v1/manage/hr/leave", { type: "vacation", starts_on: day, ends_on: later(14).slice(0, 10) });
}
const makeChecklist = () => make("/v1/manage/hr/checklists", { kind: "onboarding", subject_name: "Eve" });
async function makeProcessRun() {
  const process = { name: "Close the month", steps: ["Books"], schedule: "none", sla_hours: null };
  return make(`/v1/manage/ops/processes/${await make("/v1/manage/ops/processes", process)}/runs`, {});
}
/** The list shows open ones only. */
async function makeIncident() {
  const id = await make("/v1/manage/observability/incidents", { title: "Mail is down", severity: "high" });
  // Once resolved, the incident is no longer in that list, so the notice has to open it without
  // the list's help.
  await call(`/v1/manage/observability/incidents/${id}/resolve`, {});
  return id;
}
async function makePull() {
  const id = await make("/v1/core/repos", { name: "prices" });
  const git = cloud.services.git.folderOf(id);
  // The branch "prices" starts from "main", which therefore needs its commit first. Changing a.txt
  // from "a" to "b" gives the pull request a difference to show.
  await commitFiles(git, "main", { "a.txt": "a" });
  await commitFiles(git, "prices", { "a.txt": "b" }, "main");
  const branches = { source_branch: "prices", target_branch: "main" };
  await call(`/v1/core/repos/${id}/pulls`, { title: "Add prices", body: "", ...branches });
  // The repository is new, so its first pull request has the number 1. The last test splits this
  // id at the slash to build an address.
  return `${id}/1`;
}
const DATA = "/v1/manage/data";
async function makeSource() {
  const properties = [{ name: "id", label: "Id", type: "string" }];
  const type = {
    name: "Customer",
    api_name: "customer",
    properties,
    key_property: "id",
    title_property: "id",
  };
  await call(`${DATA}/types`, type);
  // The type's id is looked up in the overview after the creation. Taking the first type works as
  // long as no other one is made before.
  const { types } = await call<{ types: { id: string }[] }>(`${DATA}/overview`);
  const id = await make(`${DATA}/sources`, { name: "Till", kind: "upload", type_id: types[0]?.id });
  // The row's `id` is both key and title of the type, so the object made from it is called "Zoo
  // Berlin", the text that the row for data objects looks for.
  await call(`${DATA}/sources/${id}/upload`, [{ id: "Zoo Berlin" }]);
  return id;
}
/**
 * Makes nothing itself: it finds the object that makeSource has uploaded, so the data source has
 * to come earlier in THINGS.
 */
async function makeObject() {
  const { types } = await call<{ types: { id: string }[] }>(`${DATA}/overview`);
  const address = `${DATA}/objects?type_id=${types[0]?.id}`;
  return (await call<{ objects: { id: string }[] }>(address)).objects[0]?.id ?? "";
}
function makeAutomation() {
  // The cron line means midnight on the first of January, so the schedule hardly ever comes due
  // while the tests run.
  const automation = { name: "Nightly look", prompt: "Look", trigger: "schedule", cron: "0 0 1 1 *" };
  return make("/v1/automations", { ...automation, repo_url: "http://127.0.0.1:9/a/b" });
}

/** What a notice can name, how it is made, and where its name is then read. */
const THINGS = [
  [
    "run",
    "member",
    () => make("/v1/run/agents", { role_slug: "content-writer", name: "Mia" }),
    "h1, h2",
    "Mia",
  ],
  ["run", "task", makeTask, "[data-marked]", "Write a haiku"],
  ["run", "workflow", makeWorkflow, ".suite-frame", "Greeting"],
  ["design", "board", () => make("/v1/design/boards", { template_id: "blank" }), ".board-areas", "Layers"],
  ["run", "workflow-run", makeWorkflowRun, ".suite-frame", "Cancel"],
  ["design", "flow", makeFlow, '.suite-frame:has([value="Cards"])', "Comments"],
  ["spaces", "channel", () => make("/v1/spaces/channels", { name: "plans" }), ".spaces-head", "plans"],
  ["spaces", "message", makeMessage, ".spaces-panel [data-marked]", "The needle"],
  ["spaces", "event", makeEvent, ".calendar-event[data-marked]", "Summer party"],
  ["spaces", "folder", () => make("/v1/drive/folders", { name: "Invoices" }), ".drive-trail", "Invoices"],
  ["spaces", "file", makeFile, ".drive-row[data-marked]", "prices.txt"],
  ["spaces", "document", () => make("/v1/docs", { title: "Plan for spring" }), ".drive", ""],
  ["manage", "issue", makeIssue, ".suite-drawer", "Printer"],
  ["manage", "article", makeArticle, "[data-marked]", "How to print"],
  ["manage", "deal", () => make("/v1/manage/sales/deals", { title: "Zoo" }), ".suite-drawer", "Zoo"],
  ["manage", "spend-request", makeSpend, "[data-marked]", "Desk"],
  ["manage", "leave", makeLeave, "[data-marked]", "vacation"],
  ["manage", "checklist", makeChecklist, "[data-marked]", "Onboarding: Eve"],
  ["manage", "process-run", makeProcessRun, ".suite-drawer", "Close the month"],
  ["manage", "incident", makeIncident, ".suite-drawer", "Mail is down"],
  [
    "manage",
    "dashboard",
    () => make("/v1/manage/dashboards", { title: "Figures", widgets: [] }),
    "h1, h2",
    "Figures",
  ],
  ["manage", "data-source", makeSource, "[data-marked]", "Till"],
  ["manage", "data-object", makeObject, ".suite-drawer", "Zoo Berlin"],
  ["core", "repository", () => make("/v1/core/repos", { name: "shop" }), "h1", "shop"],
  ["core", "pull", makePull, "h1, h2", "Add prices"],
  ["automations", "automation", makeAutomation, "[data-marked]", "Nightly look"],
] as const;

let pull = "";
beforeAll(async () => {
  const { db } = cloud.services;
  // Signing in on a new control plane has created the first account, so the first member of the
  // first tenant is the user at the window.
  const [ada] = listMembers(db, db.get<{ id: string }>("SELECT id FROM tenants")?.id ?? "");
  for (const [module, kind, create] of THINGS) {
    const id = await create();
    if (kind === "pull") pull = id;
    // The cast switches off the type check of `target`; a mistyped module or kind in THINGS shows
    // only when the test runs.
    notify(db, ada?.id ?? "", { title: `About a ${kind}.`, target: { module, kind, id } as never });
  }
});

it("leads from a notice to the thing that it tells of", { timeout: 180_000 }, async () => {
  const { page } = app;
  // The notices went in through the control plane's database and not through the window, so the
  // page is loaded anew before they are looked for.
  await page.reload();
  // Collects the kinds whose place does not show up, so one run names them all instead of ending
  // at the first. Only that last wait is caught; a notice that cannot be found still ends the
  // test.
  const failed: string[] = [];
  for (const [, kind, , place, text] of THINGS) {
    // The first letter is left out because the match minds upper and lower case: both
    // "Notifications" and "3 notifications" fit.
    await pressElement(page, '.aw button[aria-haspopup="dialog"][aria-label*="otification"]');
    // The full stop belongs to the search: without it, "About a workflow" would also fit the
    // notice about a workflow-run.
    await pressElement(page, `.nb-item ::-p-text(About a ${kind}.)`);
    await seen(place, text).catch(() => failed.push(kind));
  }
  expect(failed).toEqual([]);
});

/** Writes into a field and sends it. */
async function write(field: string, text: string): Promise<void> {
  await fillIn(app.page, `aria/${field}[role="textbox"]`, text);
  await app.page.keyboard.press("Enter");
}
const openModule = (name: string) => pressElement(app.page, `.aw-nav ::-p-text(${name})`);

it("leads from a source of VARO to the article that says it", async () => {
  await openModule("VARO");
  await write("Ask VARO", "How do I print?");
  await pressElement(app.page, ".varo-sources button::-p-text(How to print)");
  await seen("[data-marked]", "How to print");

  // The question asked before leaving has to be there still on the way back.
  await openModule("VARO");
  await seen(".varo-question", "How do I print?");
  await write("Ask VARO", 'Post "Dinner is at seven." in #plans');
  await press("Do it");
  await pressElement(app.page, ".varo-action ::-p-text(Open)");
  await seen(".spaces-panel [data-marked]", "Dinner is at seven.");
});

it("leads from a message to the issue made of it, and on to the pull request that a comment names", async () => {
  const { page } = app;
  await openModule("Spaces");
  await pressElement(page, ".side-entry ::-p-text(plans)");
  await write("Message #plans", "The shop has no prices");
  await page.locator(".spaces-talk .spaces-message ::-p-text(no prices)").hover();
  // The last row is the message just written; the channel already holds the one that VARO posted
  // in the test before.
  await pressElement(page, ".spaces-talk .spaces-row:last-child .spaces-tool::-p-text(task)");
  await press("Create task");
  await pressElement(page, ".toast ::-p-text(Open)");
  await seen(".suite-drawer", "The shop has no prices");
  const [repository, number] = pull.split("/");
  // The full stop ends the sentence and is not part of the address, so the link has to stop before
  // it to reach the pull request.
  await write("Add a comment", `See ${cloud.url}/core/${repository}/pulls/${number}.`);
  await press("Send");
  await pressElement(page, ".suite-entry .linked-text");
  await seen("h1, h2", "Add prices");
});
