// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook, waitFor } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { CloudError } from "../services/controlPlane/client.ts";
import { toasts } from "./notices/notices.ts";
import { useCloudQuery } from "./useCloudQuery.ts";

/**
 * All tests share this client and its cache, so each one asks under a key of its own; a repeated
 * key would start with the answer of an earlier test.
 */
const client = new QueryClient();
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>{children}</QueryClientProvider>
);

test("shows the answer to the latest question only", async () => {
  // Holds the resolver of each folder's request, so that the test decides in which order the
  // answers arrive.
  const answers = new Map<string, (value: string) => void>();
  const load = (folder: string) => new Promise<string>((resolve) => answers.set(folder, resolve));
  const { result, rerender } = renderHook(
    ({ folder }) => useCloudQuery(["folder", folder], () => load(folder)),
    { wrapper, initialProps: { folder: "a" } },
  );
  rerender({ folder: "b" });
  answers.get("b")?.("files of b");
  await waitFor(() => expect(result.current.data).toBe("files of b"));
  // The answer for "a" comes last, yet the key of the hook now holds "b", so it can't replace what
  // is shown.
  await act(async () => answers.get("a")?.("files of a"));
  expect(result.current).toMatchObject({ data: "files of b", busy: false, error: null });
});

test("a typed question is asked once, when it is whole", async () => {
  const load = vi.fn(async (text: string) => text);
  const { result, rerender } = renderHook(
    ({ text }) => useCloudQuery(["logs", text], () => load(text), { isTyped: true }),
    { wrapper, initialProps: { text: "" } },
  );
  // Each text makes another key. The query function waits 300 ms and then checks its signal, which
  // is aborted once the hook has moved on to the next key. So "", "s" and "sh" end before `load`,
  // and only "shop" reaches it.
  for (const text of ["s", "sh", "shop"]) rerender({ text });
  await waitFor(() => expect(result.current.data).toBe("shop"));
  expect(load).toHaveBeenCalledOnce();
});

test("asks again while something is active, and after a change that worked", async () => {
  let active = true;
  const load = vi.fn(async () => ({ active }));
  // While `active` is true the next question follows after 20 ms. Once `refreshWhile` answers
  // false, the interval falls back to the default of 15 seconds.
  const { result } = renderHook(
    () => useCloudQuery(["tasks"], load, { refreshWhile: (data) => data.active && 20 }),
    { wrapper },
  );
  await waitFor(() => expect(load.mock.calls.length).toBeGreaterThan(2));
  active = false;
  await waitFor(() => expect(result.current.data?.active).toBe(false));
  load.mockClear();
  // Room for about five rounds of 20 ms, but far less than 15 seconds: a call in this time would
  // mean that the quick refresh goes on.
  await act(() => new Promise((resolve) => setTimeout(resolve, 100)));
  expect(load).not.toHaveBeenCalled();

  // A plain Error, not a CloudError, so `act` answers false without loading again.
  const refuse = () => Promise.reject(new Error("That name is taken."));
  expect(await act(() => result.current.act(refuse))).toBe(false);
  expect(result.current).toMatchObject({ error: "That name is taken.", busy: false, data: { active } });
  expect(load).not.toHaveBeenCalled();
  // A change that worked clears the earlier failure and awaits one reload, so `load` has run by
  // the time `act` answers.
  expect(await act(() => result.current.act(async () => {}))).toBe(true);
  expect(result.current.error).toBeNull();
  expect(load).toHaveBeenCalledOnce();
});

test("what fails after its page was left is said all the same", async () => {
  const { result, unmount } = renderHook(() => useCloudQuery(["deal"], async () => 1), { wrapper });
  const answer = Promise.withResolvers<void>();
  const saving = result.current.act(() => answer.promise);
  // The change is still on its way when the hook goes. `act` must resolve to false rather than
  // reject, and the message has to end up among the toasts, as no page is left to show it.
  unmount();
  answer.reject(new Error("Nobody answers."));
  expect(await saving).toBe(false);
  expect(toasts.get()).toMatchObject([{ kind: "error", text: "Nobody answers." }]);
});

test("what is asked only once is asked until somebody has answered", async () => {
  const refusals = [new Error("Nobody answers."), new CloudError("It is starting.", 503)];
  const load = vi.fn(async () => {
    const refusal = refusals.shift();
    if (refusal) throw refusal;
    return "answer";
  });
  // With `refreshEvery` false the interval is still ASK_AGAIN_MS as long as the last error may
  // pass. Retries are off, so the second and third call both come from that interval.
  const { result } = renderHook(() => useCloudQuery(["once"], load, { refreshEvery: false }), { wrapper });
  await waitFor(() => expect(result.current.error).toBe("Nobody answers."));
  // Two intervals lie between the first refusal and the answer, longer than `waitFor` waits by
  // default.
  await waitFor(() => expect(result.current).toMatchObject({ data: "answer", error: null }), {
    timeout: 9000,
  });
  expect(load).toHaveBeenCalledTimes(3);
});
