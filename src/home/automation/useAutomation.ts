/** What goes on by itself while the home is shown. */
import { useEffect, useMemo } from "react";
import { MAX_CONVERSATION, setChatLookup } from "../../agents/context/index.ts";
import type { ListedSession } from "../../agents/types.ts";
import type { HomeHost } from "../operations/homeHost.ts";
import { searchRestingSessions, searchSessions, shortTranscript } from "../transcripts.ts";
import { createGoalWatcher } from "./goalNudges.ts";
import { startLoopTicker } from "./sessionLoopTicker.ts";

export function useSessionLoops(host: HomeHost): void {
  useEffect(() => startLoopTicker(() => host.fleet), [host]);
}

export function useGoalNudges(host: HomeHost, sessions: readonly ListedSession[]): void {
  const watch = useMemo(() => createGoalWatcher(() => host.fleet), [host]);
  useEffect(() => void watch(sessions), [watch, sessions]);
}

/** Finds the conversations that prompts mention. */
export function useChatLookup(host: HomeHost): void {
  useEffect(() => {
    setChatLookup(async (name) => {
      const sessions = host.fleet.agents;
      const [hit = null] = [
        ...searchSessions(sessions, name, 1),
        ...(await searchRestingSessions(sessions, name, 1)),
      ];
      const session = hit && (await host.fleet.open(hit.id));
      return hit && session ? { title: hit.title, text: shortTranscript(session, MAX_CONVERSATION) } : null;
    });
    return () => setChatLookup(null);
  }, [host]);
}
