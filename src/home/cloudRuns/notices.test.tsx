// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { CloudRunRecord } from "../../lib/cloudRuns/records.ts";
import { showOlderRuns, useCloudRunNotices, useCloudRuns } from "./useCloudRuns.ts";

afterEach(() => {
  cleanup();
  localStorage.clear();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("a run that goes on after a follow-up is announced at each of its ends", async () => {
  const show = vi.fn(async () => true);
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  localStorage.setItem("tarnwick.account", JSON.stringify({ email: "ada@example.com", apiToken: "t" }));
  const id = crypto.randomUUID();
  // The stubbed fetch reads this variable at each call, so assigning a new record changes what the
  // next refetch answers.
  let run: CloudRunRecord = { id, state: "running" };
  const fetchRuns = async () => ({ status: 200, statusText: "", headers: {}, body: JSON.stringify([run]) });
  vi.stubGlobal("tarnwick", { fetch: fetchRuns, notify: { show } });
  const client = new QueryClient();
  const { result } = renderHook(
    () => {
      useCloudRunNotices();
      return useCloudRuns().runs;
    },
    {
      wrapper: ({ children }) => <QueryClientProvider client={client}>{children}</QueryClientProvider>,
    },
  );
  // Moves the cloud to its next state and waits until the hook has rendered it. Without that wait
  // two states could merge into one render, and the effect that compares each list with the one
  // before would miss a run's end.
  const become = async (next: Partial<CloudRunRecord>) => {
    run = { id, state: "running", ...next };
    await client.refetchQueries();
    await waitFor(() => expect(result.current).toEqual([run]));
  };
  // Running, ended, running, ended: two steps from active to ended, so two notifications are
  // expected. The follow-up is seen as the same id becoming active again.
  await become({});
  await become({ state: "succeeded", finished_at: "2026-01-01T10:00:00Z" });
  await become({});
  await become({ state: "succeeded", finished_at: "2026-01-01T11:00:00Z" });
  await waitFor(() => expect(show).toHaveBeenCalledTimes(2));
});

test("older runs come once somebody looks for them", async () => {
  localStorage.setItem("tarnwick.account", JSON.stringify({ email: "bob@example.com", apiToken: "t" }));
  const all = ["new", "old"].map((id) => ({ id, state: "succeeded" }));
  const fetchRuns = async (url: string) => {
    // The ampersand matters: "limit=50" alone would also match the larger request's limit=5000,
    // and the older run would then never arrive.
    const body = JSON.stringify(url.includes("limit=50&") ? all.slice(0, 1) : all);
    return { status: 200, statusText: "", headers: {}, body };
  };
  vi.stubGlobal("tarnwick", { fetch: fetchRuns });
  const client = new QueryClient();
  const { result } = renderHook(() => useCloudRuns().runs.map(({ id }) => id), {
    wrapper: ({ children }) => <QueryClientProvider client={client}>{children}</QueryClientProvider>,
  });
  await waitFor(() => expect(result.current).toEqual(["new"]));
  // Switches on the second query through state shared by the whole module, which stays on
  // afterwards. "new" is in both answers, yet must be listed once.
  act(showOlderRuns);
  await waitFor(() => expect(result.current).toEqual(["new", "old"]));
});
