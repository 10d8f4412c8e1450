// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook, waitFor } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { type Parts, useBoardQuery } from "./useBoardQuery.ts";

const client = new QueryClient();
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>{children}</QueryClientProvider>
);

test("each long column goes on from where it began, until it has grown for weeks", async () => {
  let won = 100;
  const column = (id: string, count: number) => ({
    id,
    cards: Array.from({ length: count }),
    earlier: { count: 900, until: "Monday" },
  });
  const load = vi.fn(async (_parts: Parts) => ({ columns: [column("won", won), column("lost", 100)] }));
  const { result } = renderHook(() => useBoardQuery(["deals"], load), { wrapper });
  await waitFor(() => expect(result.current.data).toBeDefined());
  const lost = { newest: 100, since: "Monday" };
  const asked = async (ask: () => unknown) => {
    await act(async () => void (await ask()));
    return load.mock.lastCall?.[0];
  };
  expect(await asked(() => result.current.reload())).toEqual({ won: lost, lost });

  load.mockRejectedValueOnce(new Error("Offline"));
  const more = { won: { newest: 600 }, lost };
  expect(await asked(() => result.current.showEarlier("won"))).toEqual(more);
  expect(result.current.data?.columns).toHaveLength(2);
  won = 600;
  expect(await asked(() => result.current.reload())).toEqual(more);

  won = 1200;
  expect(await asked(() => result.current.reload())).toEqual({ won: { newest: 600, since: "Monday" }, lost });
  expect(await asked(() => result.current.reload())).toEqual(more);
});
