/** What goes on by itself. */
import { useEffect, useMemo } from "react";
import { MAX_CONVERSATION, setChatLookup } from "../../agents/context/index.ts";
import { useFleet } from "../../agents/index.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { HomeHost } from "../operations/homeHost.ts";
import { searchRestingSessions, searchSessions, shortTranscript } from "../transcripts.ts";
import { createGoalWatcher } from "./goalNudges.ts";
import { startLoopTicker } from "./sessionLoopTicker.ts";

/** Goes on while the window is open, whatever it shows: loops, and the care for goals. */
export function useSessionAutomation(): void {
  const fleet = useFleet();
  const latest = useLatest(fleet);
  // The ticker gets a getter, so its interval reads the fleet of the latest render at each tick,
  // and the stop function it returns serves as the effect's cleanup.
  useEffect(() => startLoopTicker(() => latest.current), [latest]);
  // The watcher keeps the last statuses and the nudge counts in its closure. A new one at each
  // render would know no earlier status, and so would never see a session finish.
  const watch = useMemo(() => createGoalWatcher(() => latest.current), [latest]);
  useEffect(() => void watch(fleet.agents), [watch, fleet.agents]);
}

/** Finds the conversations that prompts mention. */
export function useChatLookup(host: HomeHost): void {
  useEffect(() => {
    setChatLookup(async (name) => {
      const sessions = host.fleet.agents;
      // Hits among the listed sessions come first and win; the resting ones are searched and
      // awaited even then.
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
