import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { CloudRunStep } from "../../lib/cloudRuns/records.ts";
import { cloudLogLine, getCloudSession } from "../../services/cloudRuns/index.ts";

const MOST_STEPS = 200;

/** What a run has done, as plain lines; read once. */
export function CloudRunLog({ id }: { id: string }) {
  const { data, error } = useCloudQuery(["cloud-run-log", id], () => getCloudSession(id));
  if (error) return <p className="services-failure">{error}</p>;
  if (!data) return <p className="suite-hint">Loading…</p>;
  if (!data.steps?.length) return <p className="suite-hint">No log yet.</p>;
  return (
    <pre className="services-log selectable">{data.steps.slice(-MOST_STEPS).map(timedLine).join("\n")}</pre>
  );
}

/** With the time of day as the cloud wrote it. */
const timedLine = (step: CloudRunStep): string =>
  (step.at ? `${step.at.slice(11, 19)}  ` : "") + cloudLogLine(step);
