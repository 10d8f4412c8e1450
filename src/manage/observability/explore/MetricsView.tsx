/*
 * Lets the user choose a metric and an aggregation and draws the resulting series as a small line
 * chart with its lowest, highest and last value. The choices live in a filter that the parent
 * owns: a dropdown only reports a change through onFilter, and the new filter comes back as props
 * and forms a new query key. The list of metrics and the series are separate queries, and one
 * error line serves both, that of the list first.
 */
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { AGGREGATIONS, type Aggregation, type MetricPoint } from "../../../lib/manage/observability.ts";
import { listMetrics, queryMetric } from "../client.ts";
import { measuredValues, metricStep, sparklinePoints } from "../sparkline.ts";
import { roundForDisplay } from "../texts.ts";
import type { ExploreProps } from "./ExploreView.tsx";

export function MetricsView({ filter, onFilter }: ExploreProps) {
  const { minutes, service, metric: name, aggregation: agg } = filter;
  const metrics = useCloudQuery(["obs-metrics"], listMetrics, { refreshEvery: false });
  // With no metric chosen this answers null without a request, and no chart is drawn. The step
  // isn't in the key because it follows from minutes alone: 1440 minutes give 86400 / 120 = 720
  // seconds.
  const series = useCloudQuery(
    ["obs-metric", name, agg, minutes, service],
    async () => (name ? queryMetric({ name, agg, minutes, service, step_s: metricStep(minutes) }) : null),
    { refreshEvery: false },
  );
  return (
    <>
      <div className="suite-bar">
        <Dropdown
          className="is-framed"
          label="Metric"
          value={name}
          placeholder="Choose a metric…"
          groups={toOptions(
            metrics.data?.map(({ name, points }) => [name, `${name} (${points} points / 24 h)`]) ?? [],
          )}
          onChange={(metric) => onFilter({ metric })}
        />
        <Dropdown
          className="is-framed"
          label="Aggregation"
          value={agg}
          groups={toOptions(AGGREGATIONS.map((id) => [id, id]))}
          onChange={(id) => onFilter({ aggregation: id as Aggregation })}
        />
      </div>
      <SuiteError text={metrics.error ?? series.error} />
      {series.data && <MetricLine points={series.data} />}
    </>
  );
}

function MetricLine({ points }: { points: readonly MetricPoint[] }) {
  const values = measuredValues(points);
  // Has to come before Math.min and Math.max, which give Infinity and -Infinity when there are no
  // values. A series of nothing but nulls ends here too.
  if (values.length === 0) return <p className="suite-hint">No data in this range.</p>;
  // The size must match the viewBox below, since the points are in its units.
  const line = sparklinePoints(points, 480, 80);
  // Also the label of the picture for screen readers. The last value skips gaps: for 1, 3, null it
  // is 3.
  const text = [
    `min ${roundForDisplay(Math.min(...values), 3)}`,
    `max ${roundForDisplay(Math.max(...values), 3)}`,
    `last ${roundForDisplay(values.at(-1), 3)}`,
  ].join(" · ");
  return (
    <>
      <svg className="obs-line" viewBox="0 0 480 80" preserveAspectRatio="none" role="img" aria-label={text}>
        {/* A single value is a dot: a line of no length with round ends. */}
        <polyline
          className={values.length === 1 ? "is-dot" : ""}
          points={values.length === 1 ? `${line} ${line}` : line}
        />
      </svg>
      <p className="selectable">{text}</p>
    </>
  );
}
