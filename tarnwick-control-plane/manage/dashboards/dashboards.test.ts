/*
 * Drives the dashboards through the HTTP API of a running test control plane and checks numbers,
 * access rights, sharing, versions, joined changes, drafts and mailed reports. One team of Ada and
 * Bob is started once and shared by nearly all tests, so records, roles and dashboards left by one
 * test are there for the next. A test that raises somebody's role has to take it back, and exact
 * totals hold just as long as no earlier test has added to them. The report test starts a control
 * plane of its own because it needs a mail account. The last test skips HTTP for its counts and
 * asks `readWidget` directly about one fixed day.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { simpleParser } from "mailparser";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Dashboard, WidgetData } from "../../../src/lib/manage/dashboards.ts";
import { createCertificate, PASSWORD, startSmtpServer } from "../../../system/testing/mailServers.ts";
import { recordSpending } from "../../agent-team/spending.ts";
import { recordModelUse } from "../../billing/modelUse.ts";
import { setRoles } from "../../rights/roles.ts";
import { deleteMessage, restoreMessage } from "../../spaces/deleting.ts";
import { addMessage } from "../../spaces/writing.ts";
import { handOffTo, hire, startTeam, taskWith } from "../../testing/team.ts";
import { startTestControlPlane, type TestAccount } from "../../testing/testControlPlane.ts";
import type { DashboardContent } from "./dashboards.ts";
import { METRICS } from "./metrics.ts";
import { readWidget } from "./widgetData.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

/**
 * The metric's id doubles as the title, which is how the report test can look for a line such as
 * "ai_answers: 0" in the mail.
 */
const widget = (metric: string, kind = "number", dimension?: string) => ({
  title: metric,
  metric,
  kind,
  dimension,
});
const create = (who: TestAccount, ...widgets: object[]) =>
  who.json<Dashboard>("/v1/manage/dashboards", { title: "Figures", widgets });
const change = (who: TestAccount, { id }: Dashboard, changes: object) =>
  who.json<Dashboard>(`/v1/manage/dashboards/${id}`, changes, "PATCH");
/**
 * The endpoint answers with a record by widget id. The result is put in the order of the widgets
 * of the board passed in, so callers can destructure it in the order in which they created them.
 */
async function read(who: TestAccount, { id, widgets }: Dashboard, days = 30) {
  const data = await who.json<{ widgets: Record<string, WidgetData> }>(
    `/v1/manage/dashboards/${id}/data?days=${days}`,
  );
  return widgets.map((one) => data.widgets[one.id]);
}

// Ada's 100 + 20 tokens and Bob's 10 + 2 make the 132 expected below. Eve signs up without an
// inviter, so her 14 tokens and 7 dollars belong to another workspace and must not show up in any
// figure.
test("numbers agree with the records, and with each other", async () => {
  const { db } = cloud.services;
  recordModelUse(db, ada.account, "large", { input_tokens: 100, output_tokens: 20 }, 2.5);
  recordModelUse(db, bob.account, "small", { input_tokens: 10, output_tokens: 2 }, 0.5);
  const eve = await cloud.signUp("Eve");
  recordModelUse(db, eve.account, "large", { input_tokens: 7, output_tokens: 7 }, 7);
  const board = await create(
    ada,
    widget("ai_tokens"),
    widget("ai_spend", "breakdown", "person"),
    widget("ai_tokens", "series"),
  );
  // Days are cut in UTC, as `toISOString` does. A local date could differ from the last point of
  // the series around midnight.
  const today = new Date().toISOString().slice(0, 10);
  const [total, people, series] = await read(ada, board, 3);
  expect(total).toEqual({ value: 132, unit: "count" });
  expect(people).toEqual({
    items: [
      { key: ada.account.id, label: "Ada", value: 2.5 },
      { key: bob.account.id, label: "Bob", value: 0.5 },
    ],
    unit: "usd",
  });
  const points = (series as { points: { date: string; value: number }[] }).points;
  // Three days were asked for, so there are three points: days without a record count as 0 instead
  // of being left out, and today comes last.
  expect(points.map(({ value }) => value)).toEqual([0, 0, 132]);
  expect(points.at(-1)?.date).toBe(today);
  // A drill-down asks without a stored widget: `key` narrows the series to one item of the
  // breakdown, here Bob's 0.5 of the 3 dollars.
  const drill = { metric: "ai_spend", kind: "series", dimension: "person", key: bob.account.id, days: 1 };
  expect(await ada.json("/v1/manage/query", drill)).toEqual({
    points: [{ date: today, value: 0.5 }],
    unit: "usd",
  });
});

// The setup gives the metrics something to count, since a total of 0 fails below. Nothing here
// calls `recordModelUse`: the rows of the test before are still in the shared database.
test("every metric can be read in every way that the catalogue offers", async () => {
  const mira = await hire(ada, "Mira");
  const { id } = await handOffTo(ada, mira.id, "Write");
  await taskWith(ada, id, "done");
  recordSpending(cloud.services.db, ada.account, mira.id, "task", 1);
  const channel = await ada.json<{ id: string }>("/v1/spaces/channels", { name: "figures" });
  await ada.json(`/v1/spaces/channels/${channel.id}/messages`, { body: "Hello" });
  const file = { name: "a", contentType: "text/plain", module: "drive", visibility: "private" } as const;
  await cloud.services.files.store(ada.account, file, Buffer.from("a"));

  const { db } = cloud.services;
  const now = new Date().toISOString();
  const { id: accountId, tenantId } = ada.account;
  // These rows are written by position, so a change to the columns of these tables has to be
  // followed here. The action must be 'done' to count, and the attempt finds its workspace through
  // course 'c'.
  db.run("INSERT INTO varo_actions VALUES ('a', ?, 'run_task', '', '', 'done', ?)", accountId, now);
  db.run("INSERT INTO varo_courses VALUES ('c', ?, 'published', '{}', ?)", tenantId, now);
  db.run("INSERT INTO varo_attempts VALUES (1, 'c', ?, 90, ?)", accountId, now);

  // The loop runs over the catalogue itself, so a metric added there is tested at once and needs a
  // record in the setup above.
  for (const [metric, { dimensions }] of Object.entries(METRICS)) {
    const kinds = Object.keys(dimensions).map((dimension) => widget(metric, "breakdown", dimension));
    // Widgets are read back in this order: the total, the series, then one breakdown for each
    // dimension.
    const [total, series, ...breakdowns] = await read(
      ada,
      await create(ada, widget(metric), widget(metric, "series"), ...kinds),
    );
    const { value } = total as { value: number };
    expect(value, metric).toBeGreaterThan(0);
    const sum = (rows: { value: number }[]) => rows.reduce((all, row) => all + row.value, 0);
    // Each day's values must add up to the total, and so must the items of each breakdown. Sums of
    // dollars are floating-point numbers, hence the comparison by closeness.
    expect(sum((series as { points: { value: number }[] }).points), metric).toBeCloseTo(value);
    for (const one of breakdowns) {
      const { items } = one as { items: { key: string; label: string; value: number }[] };
      expect(sum(items), metric).toBeCloseTo(value);
      // People, agents and channels have to appear under a readable name. The metric's id as
      // message tells which round of the loop has failed.
      expect(items[0]?.label, metric).not.toMatch(/gone|_/);
    }
  }
});

// Sharing is opened by a change that is about nothing else, or by one whose `read` shows that the
// sender knew it was closed. The third save is neither: its title is taken over, but its `shared:
// true` is dropped because the dashboard was closed in the meantime.
test("saving a dashboard doesn't share it again", async () => {
  const board = await create(ada, widget("ai_answers"));
  const save = (fields: object) =>
    ada.json(`/v1/manage/dashboards/${board.id}`, fields, "PATCH") as Promise<{ shared: boolean }>;
  expect(await save({ shared: true })).toMatchObject({ shared: true });
  expect(await save({ title: "Mine", shared: false })).toMatchObject({ shared: false });
  expect(await save({ title: "Old form", shared: true })).toMatchObject({ title: "Old form", shared: false });
  expect(await save({ shared: true, read: { shared: false } })).toMatchObject({ shared: true });
});

test("who may not see a number gets it from no call", async () => {
  const board = await create(ada, widget("ai_spend"), widget("ai_answers", "breakdown", "person"));
  await change(ada, board, { shared: true });
  // The first widget is locked by its metric's role, the second by that of its person dimension,
  // although the total of AI answers is open to everybody.
  const locked = { locked: true, reason: expect.stringContaining("Manager") };
  expect(await read(bob, board)).toEqual([locked, locked]);
  // Owning the dashboard doesn't help: the right is checked when the data is read, so Bob may
  // create the widget but gets no number from it.
  const own = await create(bob, widget("ai_spend", "series"));
  expect(await read(bob, own)).toEqual([locked]);
  const drill = { kind: "series", days: 30, key: ada.account.id, dimension: "person" };
  // The same two locks hold for a direct question that goes through no dashboard.
  for (const metric of ["ai_spend", "ai_answers"])
    expect(await bob.json("/v1/manage/query", { ...drill, metric })).toEqual(locked);
  const { widgets } = await bob.json<Dashboard>("/v1/manage/dashboards", {
    title: "Overview",
    template: "overview",
  });
  expect(widgets.map(({ metric }) => metric)).not.toContain("ai_spend");

  // The role takes effect on the next read of the same board. It is removed again because the
  // draft for Bob in a later test relies on his having none.
  setRoles(cloud.services.db, bob.account.id, ["manager"]);
  expect((await read(bob, board))[0]).toHaveProperty("value");
  setRoles(cloud.services.db, bob.account.id, []);
  // 403 and not 404: the board is shared, so Bob can see it but not change it.
  expect((await bob.request(`/v1/manage/dashboards/${board.id}`, { title: "Mine" }, "PATCH")).status).toBe(
    403,
  );
});

test("widgets that stay keep their ids; an earlier version comes back as a new one", async () => {
  const board = await create(ada, widget("ai_answers"), widget("files_added"));
  const [, files] = board.widgets;
  // `files_added` moves from the second place to the first and keeps its id, since widgets are
  // matched by what they show and not by position.
  const less = await change(ada, board, { widgets: [widget("files_added"), widget("run_tasks")] });
  expect(less.widgets[0]?.id).toBe(files?.id);
  const history = `/v1/manage/dashboards/${board.id}/history`;
  // Version 1 is the creation and version 2 the change above. Restoring 1 adds version 3 with the
  // same two widgets and leaves 2 in the history.
  const restored = await ada.json<Dashboard>(`${history}/1/restore`, undefined, "POST");
  expect(restored.widgets.map(({ metric }) => metric)).toEqual(["ai_answers", "files_added"]);
  const { versions } = await ada.json<{ versions: { version: number; snapshot: DashboardContent }[] }>(
    history,
  );
  expect(versions.map(({ version }) => version)).toEqual([3, 2, 1]);
  expect(versions[0]?.snapshot.widgets).toHaveLength(2);
});

test("what was changed in two windows is joined, and another title isn't replaced unseen", async () => {
  const board = await create(ada, widget("ai_answers"), widget("run_tasks"));
  // Both windows start from this state. The first adds `files_added`; the second drops
  // `ai_answers` and adds `spaces_messages`. All three changes survive, as the second request is
  // compared with what it had read and not with what is stored by then.
  const read = { widgets: [widget("ai_answers"), widget("run_tasks")] };
  await change(ada, board, { read, widgets: [...read.widgets, widget("files_added")] });
  const joined = await change(ada, board, {
    read,
    widgets: [widget("run_tasks"), widget("spaces_messages")],
  });
  expect(joined.widgets.map(({ metric }) => metric)).toEqual(["run_tasks", "files_added", "spaces_messages"]);

  // A title can't be joined like a list. A rename that still believes in "Figures" is refused with
  // the present title in the message, and goes through once it names "Theirs" as the title it has
  // read.
  await change(ada, board, { read: { title: "Figures" }, title: "Theirs" });
  const rename = (title: string, before: string) =>
    ada.request(`/v1/manage/dashboards/${board.id}`, { read: { title: before }, title }, "PATCH");
  const refused = await rename("Mine", "Figures");
  expect([refused.status, await refused.text()]).toEqual([
    409,
    expect.stringContaining("changed meanwhile to “Theirs”"),
  ]);
  expect(await (await rename("Mine", "Theirs")).json()).toMatchObject({ title: "Mine" });
});

test("an unknown metric is no missing dashboard", async () => {
  // Every plain object inherits a property called "constructor", so a bare lookup in `METRICS`
  // would find something. The request must be refused as invalid content, not as a dashboard that
  // can't be found.
  const content = { title: "A", widgets: [widget("constructor")] };
  expect((await ada.request("/v1/manage/dashboards", content)).status).toBe(422);
});

test("a sentence becomes a draft of metrics that the person may see", async () => {
  // The request asks for the two things that Bob may not see, spending and people, so his draft
  // has to do without both.
  const design = (who: TestAccount) =>
    who.json<DashboardContent>("/v1/manage/design", { request: "What do we spend on AI, by person?" });
  const metricsOf = ({ widgets }: DashboardContent) => widgets.map(({ metric }) => metric);
  const draft = await design(ada);
  expect(metricsOf(draft)).toContain("ai_spend");
  const { title, widgets } = draft;
  // A draft isn't saved by the design call. Its title and widgets can be posted unchanged to
  // create the dashboard.
  expect(await ada.json("/v1/manage/dashboards", { title, widgets })).toMatchObject({ title });
  const forBob = await design(bob);
  expect(metricsOf(forBob)).not.toContain("ai_spend");
  expect(forBob.widgets.map(({ dimension }) => dimension)).not.toContain("person");
});

test("a report needs a mail account", async () => {
  const { id } = await create(ada);
  const reply = await ada.request(`/v1/manage/dashboards/${id}/report`, { cadence: "daily" }, "PUT");
  expect([reply.status, await reply.text()]).toEqual([409, expect.stringContaining("/docs/team#mail")]);
});

test("a report arrives each day with what its reader may see, until the dashboard isn't theirs to see", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "reports-"));
  const smtp = await startSmtpServer(createCertificate(folder));
  const server = { host: "localhost", port: smtp.port };
  const mail = { address: "desk@example.com", name: "", user: "tester", password: PASSWORD };
  // Shadows the shared `cloud`. `create` and `change` still work, because they send their requests
  // through the account they are given.
  const cloud = await startTestControlPlane({ mail: { ...mail, smtp: server, imap: server } });
  // Registered before the first check, so that the servers and the folder go away even when the
  // test fails.
  onTestFinished(async () => {
    await Promise.all([cloud.close(), smtp.stop()]);
    rmSync(folder, { recursive: true, force: true });
  });
  const ann = await cloud.signUp("Ann");
  const ben = await cloud.signUp("Ben", ann);
  const board = await create(ann, widget("ai_answers"), widget("ai_spend"));
  await change(ann, board, { shared: true });
  await ben.json(`/v1/manage/dashboards/${board.id}/report`, { cadence: "daily" }, "PUT");
  // The clock is handed a moment in the future, so a daily report falls due without waiting.
  const inDays = (days: number) => new Date(Date.now() + days * 24 * 3600_000);
  await cloud.services.clock.runDue(inDays(1));
  // The mail may reach the server after `runDue` has returned, so its arrival is polled.
  await vi.waitFor(() => expect(smtp.received).toHaveLength(1));
  const { subject, text } = await simpleParser(smtp.received[0]?.raw ?? "");
  expect(smtp.received[0]?.to).toEqual([ben.account.email]);
  expect(subject).toContain("Figures");
  expect(text).toContain("ai_answers: 0");
  // Ben is no manager, so his mail carries the reason in place of the amount, though Ann's
  // dashboard contains it.
  expect(text).toMatch(/ai_spend: Only for/);

  // Once unshared, the dashboard is invisible to Ben. The next due report sends nothing and also
  // removes its entry from `due_times`, so it won't come up again.
  await change(ann, board, { shared: false });
  await cloud.services.clock.runDue(inDays(3));
  expect(cloud.services.db.all("SELECT * FROM due_times WHERE kind = 'dashboard-report'")).toEqual([]);
  expect(smtp.received).toHaveLength(1);
});

test("the messages of each day are those that are there, also after an import", async () => {
  const { db } = cloud.services;
  const { id: accountId, tenantId } = ada.account;
  const { id } = await ada.json<{ id: string }>("/v1/spaces/channels", { name: "days" });
  // Later spreads win: the fixed fields come first and `kind` can replace the author or mark the
  // message as deleted. The date is long past, so messages of other tests don't count on this day.
  const add = (at: number, kind: { deleted?: boolean; author_id?: string | null } = {}) =>
    addMessage(db, {
      ...{ id: at, tenant_id: tenantId, channel_id: id, thread_root_id: null, author_id: accountId },
      ...{ author_name: "Guest", author_kind: "user", body: "", created_at: "2024-05-02T10:00:00Z", ...kind },
    });
  const count = () =>
    ["channel", "person"].map((dimension) => {
      const question = { metric: "spaces_messages", kind: "breakdown", dimension } as const;
      const data = readWidget(db, ada.account, question, ["2024-05-02"]);
      // A locked answer has no `items`, in which case this gives false and the comparison fails.
      return "items" in data && data.items.map(({ label, value }) => [label, value]);
    });
  // Messages that arrive while the channel is importing must be counted once it turns public. Of
  // the three, number 3 is deleted and number 2 has no account, so the channel has 2: one for Ada
  // and one under the name Guest.
  db.run("UPDATE spaces_channels SET kind = 'importing' WHERE id = ?", id);
  add(1);
  add(2, { author_id: null });
  add(3, { deleted: true });
  db.run("UPDATE spaces_channels SET kind = 'public' WHERE id = ?", id);
  expect(count()).toEqual([
    [["days", 2]],
    [
      ["Ada", 1],
      ["Guest", 1],
    ],
  ]);
  // Message 4 makes three, giving number 2 to Ada moves it from Guest to her, and deleting number
  // 1 leaves 2. Guest is then down to nothing and disappears from the breakdown.
  add(4);
  db.run("UPDATE spaces_messages SET author_id = ? WHERE id = 2", accountId);
  deleteMessage(cloud.services, ada.account, 1);
  expect(count()).toEqual([[["days", 2]], [["Ada", 2]]]);
  restoreMessage(cloud.services, ada.account, 1);
  expect(count()).toEqual([[["days", 3]], [["Ada", 3]]]);
  deleteMessage(cloud.services, ada.account, 1);
  // Removing the row itself must lower the count just as `deleteMessage` does. Only message 2 is
  // left.
  db.run("DELETE FROM spaces_messages WHERE id = 4");
  expect(count()).toEqual([[["days", 1]], [["Ada", 1]]]);
});
