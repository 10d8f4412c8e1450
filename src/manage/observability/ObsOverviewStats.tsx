/*
 * Turns the overview record into tiles of figures, a line on who is on call and a hint for a
 * workspace without telemetry. It holds no state, so each render follows from the prop alone. The
 * hint needs both conditions: no keys, and zero logs, spans and metric points together.
 */
import { StatTile } from "../../app/suite/StatTile.tsx";
import { formatMetricValue } from "../../lib/format/metric.ts";
import type { ObsOverview } from "../../lib/manage/observability.ts";

export function ObsOverviewStats({ overview }: { overview: ObsOverview }) {
  const { open_incidents, alerts_firing, last_hour, on_call, has_keys } = overview;
  // Failed spans count beside error logs, so 3 error logs and 2 error spans show as 5.
  const errors = last_hour.error_logs + last_hour.error_spans;
  return (
    <>
      <dl className="stat-tiles is-brief">
        <Stat name="Open incidents" value={open_incidents} isFiring={open_incidents > 0} />
        <Stat name="Alerts firing" value={alerts_firing} isFiring={alerts_firing > 0} />
        <Stat name="Errors (1 h)" value={errors} isFiring={errors > 0} />
        <Stat name="Logs (1 h)" value={last_hour.logs} />
        <Stat name="Spans (1 h)" value={last_hour.spans} />
        <Stat name="Metric points (1 h)" value={last_hour.metric_points} />
      </dl>
      {on_call.length > 0 && (
        <p className="suite-hint">
          On call now: {on_call.map(({ name, person }) => `${name}: ${person ?? "nobody"}`).join(" · ")}
        </p>
      )}
      {!has_keys && last_hour.logs + last_hour.spans + last_hour.metric_points === 0 && (
        <p className="suite-hint">
          No telemetry yet — create an ingest key under Setup and point your OpenTelemetry collector at it.
        </p>
      )}
    </>
  );
}

interface StatProps {
  name: string;
  value: number;
  /**
   * Left out for plain volumes, which then get no tone however high they are.
   */
  isFiring?: boolean;
}

const Stat = ({ name, value, isFiring }: StatProps) => (
  <StatTile label={name} value={formatMetricValue(value, "")} tone={isFiring ? "fail" : undefined} />
);
