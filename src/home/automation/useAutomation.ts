/** What goes on by itself while the home is shown. */
import { useEffect, useMemo } from "react";
import { setChatLookup } from "../../agents/context/index.ts";
import type { AgentSession } from "../../agents/types.ts";
import type { HomeHost } from "../operations/homeHost.ts";
import { searchSessions, sessionTranscriptText } from "../transcripts.ts";
import { createGoalWatcher } from "./goalNudges.ts";
import { startLoopTicker } from "./sessionLoopTicker.ts";

export function useSessionLoops(host: HomeHost): void {
  useEffect(() => startLoopTicker(() => host.fleet), [host]);
}

export function useGoalNudges(host: HomeHost, sessions: readonly AgentSession[]): void {
  const watch = useMemo(() => createGoalWatcher(() => host.fleet), [host]);
  useEffect(() => void watch(sessions), [watch, sessions]);
}

/** Finds the conversations that prompts mention. */
export function useChatLookup(host: HomeHost): void {
  useEffect(() => {
    setChatLookup((name) => {
      const sessions = host.fleet.agents;
      const [hit] = searchSessions(sessions, name, 1);
      const session = sessions.find(({ id }) => id === hit?.id);
      return hit && session ? { title: hit.title, text: sessionTranscriptText(session) } : null;
    });
    return () => setChatLookup(null);
  }, [host]);
}
