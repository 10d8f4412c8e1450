import { useEffect, useState } from "react";
import { getHost } from "../../services/orchestrator/baseUrl.ts";
import { checkOrchestratorHealth, getOrchestratorBaseUrl } from "../../services/orchestrator/index.ts";

const PROBE_MS = 5000;
/** The service starts with the application. Until it has answered once, it is asked more often and not yet missed. */
const START_PROBE_MS = 500;
const START_MS = 20_000;

const STATES = {
  pending: { text: "…", tip: () => "Checking local workspace service…" },
  online: { text: "Connected", tip: (port: string) => `Local workspace service connected (${port})` },
  offline: {
    text: "Offline",
    tip: (port: string) => `Local workspace service offline — start the orchestrator on ${port}`,
  },
};

let hasAnswered = false;

/** Whether the service that reads and writes the files answers; asked only while it is on the screen. */
export function ServicePill({ shown }: { shown: boolean }) {
  const [state, setState] = useState<keyof typeof STATES>("pending");
  useEffect(() => {
    if (!shown) return;
    let left = false;
    let timer: ReturnType<typeof setTimeout>;
    const probe = async () => {
      const isHealthy = await checkOrchestratorHealth();
      if (left) return;
      hasAnswered ||= isHealthy;
      const isStarting = !hasAnswered && performance.now() < START_MS;
      if (!isStarting) setState(isHealthy ? "online" : "offline");
      timer = setTimeout(probe, isStarting ? START_PROBE_MS : PROBE_MS);
    };
    void probe();
    return () => {
      left = true;
      clearTimeout(timer);
    };
  }, [shown]);
  const { text, tip } = STATES[state];
  const host = getHost();
  return (
    <span
      className={`ebar-service is-${state}`}
      role="status"
      data-tip={host ? `Workspace service on ${host}` : tip(portOf(getOrchestratorBaseUrl()))}
    >
      {text}
    </span>
  );
}

const portOf = (url: string) => `:${new URL(url).port || 80}`;
