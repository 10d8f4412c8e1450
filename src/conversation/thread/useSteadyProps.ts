import { useRef, useState } from "react";
import type { AgentSession } from "../../agents/types.ts";
import { useLatest } from "../../app/popup/dismiss.ts";

type Callback = (...args: never[]) => unknown;

/**
 * The same props with functions that stay the same between renders and call the newest ones. Views above
 * make new ones at each render, and everything that holds one would be drawn again with every word.
 */
export function useSteadyProps<P extends object>(props: P): P {
  const latest = useLatest(props);
  const [steady] = useState(() => new Map<string, Callback>());
  const steadyOf = (name: string) => {
    const known = steady.get(name);
    if (known) return known;
    const call: Callback = (...args) => (latest.current as Record<string, Callback>)[name]?.(...args);
    steady.set(name, call);
    return call;
  };
  return Object.fromEntries(
    Object.entries(props).map(([name, value]) => [
      name,
      typeof value === "function" ? steadyOf(name) : value,
    ]),
  ) as P;
}

/** What changes with every word of a running agent. */
const RUN_FIELDS: ReadonlySet<string> = new Set(["events", "lanes", "usage"]);

/**
 * The session without its run: the same object until something else of it changes, or `shown`, what the view shows of
 * the run and works with.
 */
export function useSettledSession(session: AgentSession, shown?: unknown): AgentSession {
  const settled = useRef(session);
  const lastShown = useRef(shown);
  const before = settled.current;
  const keys = new Set([...Object.keys(before), ...Object.keys(session)]) as Set<keyof AgentSession>;
  const isSame = [...keys].every((key) => RUN_FIELDS.has(key) || before[key] === session[key]);
  if (!isSame || lastShown.current !== shown) settled.current = session;
  lastShown.current = shown;
  return settled.current;
}
