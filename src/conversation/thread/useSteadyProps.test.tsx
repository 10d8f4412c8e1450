// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import { expect, it } from "vitest";
import type { AgentSession } from "../../agents/types.ts";
import { useSettledSession } from "./useSteadyProps.ts";

it("a view stays as it is while the agent speaks, and works with the events behind what it shows", () => {
  const session = { id: "a", status: "running" } as AgentSession;
  // Each call makes a new object in which only the events differ; their number is all that counts
  // here.
  const withEvents = (count: number) => ({ ...session, events: Array(count) }) as AgentSession;
  const { result, rerender } = renderHook(({ session, files }) => useSettledSession(session, files), {
    initialProps: { session: withEvents(1), files: "none" },
  });
  // A second event alone changes nothing shown, so the session with one event stays.
  rerender({ session: withEvents(2), files: "none" });
  expect(result.current.events).toHaveLength(1);
  // The new `files` value lets the session with three events through.
  rerender({ session: withEvents(3), files: "a.txt" });
  expect(result.current.events).toHaveLength(3);
});
