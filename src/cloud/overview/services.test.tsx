// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { cleanup, render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CloudRunRecord } from "../../lib/cloudRuns/records.ts";
import { CloudServicesView } from "./index.ts";

/**
 * Response bodies by path. The stub looks them up at each request, so a test can set its own
 * entries any time before the request is made.
 */
let replies: Record<string, unknown>;
/** What the cloud refuses, with its sentence. */
let refusals: Record<string, string>;
// Builds both tables afresh, so what one test changes doesn't reach the next.
beforeEach(() => {
  refusals = {};
  replies = {
    "/v1/agent/sessions": [],
    "/v1/environments": [],
    "/v1/automations": [],
    "/v1/org/cloud-settings": { team_follow_ups: false, cloud_spend_limit_usd: null },
  };
  // A refusal goes before a reply and is sent as a 409 with its sentence as detail. A path in
  // neither table gets an empty object with status 200, which is why starting an automation
  // succeeds without an entry.
  vi.stubGlobal("fetch", async (address: string) => {
    const { pathname } = new URL(address);
    const detail = refusals[pathname];
    return detail
      ? new Response(JSON.stringify({ detail }), { status: 409 })
      : new Response(JSON.stringify(replies[pathname] ?? {}));
  });
  localStorage.setItem("tarnwick.account", JSON.stringify({ email: "ada@example.com", apiToken: "t" }));
});
afterEach(() => {
  cleanup();
  localStorage.clear();
});

/**
 * A new QueryClient for each call keeps the cached answers of one test out of another.
 */
const show = () =>
  render(
    <QueryClientProvider client={new QueryClient()}>
      <CloudServicesView onBack={() => {}} />
    </QueryClientProvider>,
  );
/**
 * Relies on a tile holding its label and a strong element with the figure inside the same div.
 * Gives undefined, not an exception, when either of those is missing.
 */
const figure = (label: string) =>
  screen.getByText(label).closest("div")?.querySelector("strong")?.textContent;
const run = (id: number, fields: Partial<CloudRunRecord> = {}): CloudRunRecord => ({
  id: `run_${id}`,
  state: "succeeded",
  created_at: new Date().toISOString(),
  repo_url: `https://www.example.com/ada/totals-${id}`,
  cost_usd: 1,
  ...fields,
});
/**
 * The space that ends the pattern matters: without it, totals-1 would also match totals-10, and
 * findByText rejects when it finds several.
 */
const rowOf = async (id: number) => {
  const row = (await screen.findByText(new RegExp(`example.com/ada/totals-${id} `))).closest("li");
  return within(row as HTMLElement);
};

test("counts all runs, shows thirty, and leaves a teammate's alone", async () => {
  replies["/v1/org/cloud-settings"] = { team_follow_ups: false, cloud_spend_limit_usd: 50 };
  // 45 runs in all, more than the 30 rows drawn. Pending and running both count as active, which
  // makes 2. At $1 each, without the one from 2020, the spend is $44.00, a sum the visible rows
  // alone could not reach.
  replies["/v1/agent/sessions"] = [
    run(1, { state: "pending" }),
    run(2, { state: "running", mine: false }),
    run(3, { created_at: "2020-01-01T00:00:00Z" }),
    ...Array.from({ length: 42 }, (_, index) => run(index + 4)),
  ];
  show();
  expect((await rowOf(1)).getByRole("button", { name: "Stop" })).toBeTruthy();
  const teammates = await rowOf(2);
  expect(teammates.getByText("teammate")).toBeTruthy();
  expect(teammates.queryByRole("button", { name: "Stop" })).toBeNull();
  expect(screen.getAllByRole("button", { name: "Logs" })).toHaveLength(30);
  expect(figure("Running now")).toBe("2");
  // The limit comes from a query of its own that may settle after the runs, so the figure is
  // waited for.
  await vi.waitFor(() => expect(figure("Spend this month (listed runs)")).toBe("$44.00 of $50.00"));
});

test("a refused stop is told until the page is refreshed", async () => {
  replies["/v1/agent/sessions"] = [run(1, { state: "running" })];
  refusals["/v1/sandboxes/run_1/stop"] = "Busy.";
  show();
  await userEvent.click((await rowOf(1)).getByRole("button", { name: "Stop" }));
  // The text expected here names the failed action and the status, not the sentence given in
  // refusals.
  expect((await screen.findByRole("alert")).textContent).toContain("Could not stop this run (409).");
  await userEvent.click(screen.getByRole("button", { name: "Refresh" }));
  // The stop would still be refused, but Refresh forgets the action's error, and no query fails
  // here that could raise an alert of its own.
  expect(screen.queryByRole("alert")).toBeNull();
});

test("one part that fails hides no other; a started automation is told", async () => {
  refusals["/v1/environments"] = "Later.";
  const automation = { id: "a", name: "Nightly", trigger: "schedule", cron: "0 2 * * *", run_count: 0 };
  replies["/v1/automations"] = [
    { ...automation, enabled: true },
    { ...automation, id: "b", name: "Weekly", enabled: false },
  ];
  show();
  expect((await screen.findByRole("alert")).textContent).toContain("Later.");
  // The disabled automation shows "off" in place of its cron, and a dash because it has no last
  // run.
  expect(screen.getByText(/· off · last run —/)).toBeTruthy();
  await userEvent.click(screen.getByRole("button", { name: "Run now: Nightly" }));
  expect((await screen.findByRole("status")).textContent).toBe("Nightly started.");
});

test("the log has the last 200 steps, with their time", async () => {
  const steps = Array.from({ length: 250 }, (_, index) => ({
    step: "message",
    content: `Line ${index + 1}`,
    at: "2026-01-07T08:15:30.000Z",
  }));
  replies["/v1/agent/sessions"] = [run(1)];
  // The run in the list has no steps; they come from the run's own path, which is asked for once
  // the log is opened.
  replies["/v1/agent/sessions/run_1"] = run(1, { steps });
  show();
  await userEvent.click((await rowOf(1)).getByRole("button", { name: "Logs" }));
  const log = (await screen.findByText(/message: Line 250/)).textContent?.split("\n");
  expect([log?.length, log?.[0]]).toEqual([200, "08:15:30  message: Line 51"]);
});
