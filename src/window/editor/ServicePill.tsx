/*
 * Probes the local service at once and then every `PROBE_MS` while shown, and displays the result
 * with the port in its tip. Hiding the pill stops the timer but keeps the last state until the
 * next probe answers.
 */
import { useEffect, useState } from "react";
import { checkOrchestratorHealth, getOrchestratorBaseUrl } from "../../services/orchestrator/index.ts";

const PROBE_MS = 5000;

const STATES = {
  pending: { text: "…", tip: () => "Checking local workspace service…" },
  online: { text: "Connected", tip: (port: string) => `Local workspace service connected (${port})` },
  offline: {
    text: "Offline",
    tip: (port: string) => `Local workspace service offline — start the orchestrator on ${port}`,
  },
};

/** Whether the service that reads and writes the files answers; asked only while it is on the screen. */
export function ServicePill({ shown }: { shown: boolean }) {
  const [state, setState] = useState<keyof typeof STATES>("pending");
  useEffect(() => {
    if (!shown) return;
    // Clearing the timer cannot recall a probe under way; this flag makes its late answer count
    // for nothing.
    let left = false;
    const probe = async () => {
      const isHealthy = await checkOrchestratorHealth();
      if (!left) setState(isHealthy ? "online" : "offline");
    };
    void probe();
    const timer = setInterval(probe, PROBE_MS);
    return () => {
      left = true;
      clearInterval(timer);
    };
  }, [shown]);
  const { text, tip } = STATES[state];
  return (
    <span
      className={`ebar-service is-${state}`}
      role="status"
      data-tip={tip(portOf(getOrchestratorBaseUrl()))}
    >
      {text}
    </span>
  );
}

/**
 * `URL` leaves `port` empty for a scheme's default, hence the fallback: an http URL on port 4100
 * gives ":4100", one without a port ":80".
 */
const portOf = (url: string) => `:${new URL(url).port || 80}`;
