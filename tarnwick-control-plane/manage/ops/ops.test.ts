/*
 * Tests processes and their runs through the HTTP routes, as two members of one team. Both tests
 * share one server and its database, so the first, which expects an empty overview, has to stay
 * first, and the second counts only runs with its own title. Time is controlled by changing a due
 * date in the database and by handing the clock a chosen moment.
 */
import { expect, test } from "vitest";
import { startTeam } from "../../testing/team.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

interface Run {
  id: string;
  title: string;
  status: string;
  due_at: string | null;
  steps: { id: string; done: boolean }[];
}
/**
 * No schedule and no time limit unless a test asks for them.
 */
const create = (fields: object) =>
  ada.json<{ id: string; next_run_at: string | null }>("/v1/manage/ops/processes", {
    name: "Month-end close",
    steps: ["Count", "Report"],
    sla_hours: null,
    schedule: "none",
    ...fields,
  });
const start = ({ id }: { id: string }, who = ada) =>
  who.json<Run>(`/v1/manage/ops/processes/${id}/runs`, { title: "" });
const toggle = ({ id }: Run, step = "") =>
  ada.json<Run>(`/v1/manage/ops/runs/${id}/steps/${step}/toggle`, {});
const listOpen = async (query = "") =>
  (await ada.json<{ runs: Run[] }>(`/v1/manage/ops/runs?status=open${query}`)).runs;
const overview = () => ada.json("/v1/manage/ops/overview");

test("a run ends with its last step, and the overview agrees with the runs", async () => {
  expect(await overview()).toEqual({ open: 0, overdue: 0, done_30d: 0, on_time_pct: null });
  const process = await create({ sla_hours: 1 });
  // Started one after the other, so that each has its own fate below: finished, overdue,
  // cancelled, and one that belongs to Bob.
  const [done, late, cancelled, own] = [
    await start(process),
    await start(process),
    await start(process),
    await start(process, bob),
  ] as const;
  expect(done.title).toBe(`Month-end close ${new Date().toISOString().slice(0, 10)}`);
  // The limit is one hour; the spare minute allows for the time that the requests take.
  expect(Date.parse(done.due_at ?? "") - Date.now()).toBeGreaterThan(59 * 60_000);
  const [first, last] = done.steps;
  expect((await toggle(done, first?.id)).status).toBe("open");
  expect((await toggle(done, last?.id)).status).toBe("done");
  // Without `done` the request flips the step, so the finished run opens again.
  expect((await toggle(done, last?.id)).status).toBe("open");
  // Two people tick the same step.
  const tick = () => ada.json<Run>(`/v1/manage/ops/runs/${done.id}/steps/${last?.id}/toggle?done=true`, {});
  // With `done=true` the second request leaves the step ticked instead of flipping it back.
  expect([(await tick()).status, (await tick()).status]).toEqual(["done", "done"]);

  const { db } = cloud.services;
  db.run("UPDATE ops_runs SET due_at = '2020-01-01T00:00:00.000Z' WHERE id = ?", late.id);
  await ada.json(`/v1/manage/ops/runs/${cancelled.id}/cancel`, {});
  await expect(toggle(cancelled, cancelled.steps[0]?.id)).rejects.toThrow("409");
  // Bob's run is listed for Ada too, as the list covers the whole team. The overdue one comes
  // first because its due date is the earliest.
  expect((await listOpen()).map(({ id }) => id)).toEqual([late.id, own.id]);
  expect((await listOpen("&mine=true")).map(({ id }) => id)).toEqual([late.id]);
  // Open are the overdue run and Bob's. The cancelled one counts nowhere, and the finished one
  // ended within its hour, hence 100.
  expect(await overview()).toEqual({ open: 2, overdue: 1, done_30d: 1, on_time_pct: 100 });
});

test("a scheduled process begins by itself, once each time", async () => {
  const { next_run_at } = await create({ name: "Backup check", schedule: "daily" });
  const due = new Date(next_run_at ?? "");
  const count = async () => (await listOpen()).filter(({ title }) => title.startsWith("Backup check")).length;
  await cloud.services.clock.runDue(new Date(due.getTime() - 1000));
  expect(await count()).toBe(0);
  await cloud.services.clock.runDue(due);
  // The same moment once more must not begin a second run.
  await cloud.services.clock.runDue(due);
  expect(await count()).toBe(1);

  const [stopped] = (
    await ada.json<{ processes: { id: string; name: string }[] }>("/v1/manage/ops/processes")
  ).processes.filter(({ name }) => name === "Backup check");
  // Bob may stop what Ada created: a process belongs to the team.
  expect(await bob.json(`/v1/manage/ops/processes/${stopped?.id}/stop`, {})).toMatchObject({
    schedule: "none",
    next_run_at: null,
  });
  // Two daily times have passed by then, so a schedule that was still active would show up in the
  // count.
  await cloud.services.clock.runDue(new Date(due.getTime() + 48 * 3600_000));
  expect(await count()).toBe(1);
});
