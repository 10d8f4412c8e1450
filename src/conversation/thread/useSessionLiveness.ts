/*
 * Polls the status of a session while enabled, at once and then every 20 seconds, and falls back
 * to "unknown" when the polling ends or moves to another session.
 */
import { useEffect, useState } from "react";
import { getSession } from "../../services/orchestrator/index.ts";
import type { SessionLiveness } from "./stall.ts";

const STALL_POLL_INTERVAL_MS = 20_000;

/** Asks the local service from time to time whether a quiet session still runs. */
export function useSessionLiveness(sessionId: string | null, enabled: boolean): SessionLiveness {
  const [liveness, setLiveness] = useState<SessionLiveness>("unknown");
  useEffect(() => {
    if (!enabled || !sessionId) return;
    let isCurrent = true;
    const ask = async () => {
      const answer = await getSession(sessionId).then(
        ({ status }) => (status === "running" ? "alive" : "gone"),
        () => "unreachable" as const,
      );
      // An answer that arrives after the cleanup is dropped, or it would put the state of the
      // former session over the reset.
      if (isCurrent) setLiveness(answer);
    };
    void ask();
    const timer = setInterval(ask, STALL_POLL_INTERVAL_MS);
    return () => {
      isCurrent = false;
      clearInterval(timer);
      setLiveness("unknown");
    };
  }, [sessionId, enabled]);
  return liveness;
}
