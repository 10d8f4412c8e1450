/*
 * Frames the search through logs, traces and metrics, with the service and time range that they
 * share. The filter lives here because turning to another tab unmounts the view and drops what it
 * held itself. The chosen view reads the filter and sends changes back through onFilter, which
 * merges them and renders it again.
 */
import { useState } from "react";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import type { Aggregation, LogLevel } from "../../../lib/manage/observability.ts";
import { formatRange } from "../texts.ts";
import { LogsView } from "./LogsView.tsx";
import { MetricsView } from "./MetricsView.tsx";
import { TracesView } from "./TracesView.tsx";

/** What is looked for; kept while the user turns from logs to traces and back. */
export interface ExploreFilter {
  minutes: number;
  service: string;
  level: LogLevel | "";
  text: string;
  onlyErrors: boolean;
  metric: string;
  aggregation: Aggregation;
}

export interface ExploreProps {
  filter: ExploreFilter;
  /**
   * Takes just the members that change; the others keep their value.
   */
  onFilter(change: Partial<ExploreFilter>): void;
}

const VIEWS = [
  ["logs", "Logs"],
  ["traces", "Traces"],
  ["metrics", "Metrics"],
] as const;
/**
 * Keyed by the ids in VIEWS, so a new tab needs an entry in both. The components are picked from
 * here and not created while rendering, so a view keeps its state when the filter changes.
 */
const VIEW_PARTS = { logs: LogsView, traces: TracesView, metrics: MetricsView };

/**
 * In minutes: a quarter of an hour, one hour, six hours, a day and a week. The filter's starting
 * value of 60 is one of them, so the dropdown has a choice to show for it.
 */
const RANGES = [15, 60, 360, 1440, 10080];

export function ExploreView() {
  const [view, setView] = useState<keyof typeof VIEW_PARTS>("logs");
  const [filter, setFilter] = useState<ExploreFilter>({
    minutes: 60,
    service: "",
    level: "",
    text: "",
    onlyErrors: false,
    metric: "",
    aggregation: "avg",
  });
  // Merges into the latest filter and not the one of this render, so two changes in quick
  // succession both count.
  const change = (values: Partial<ExploreFilter>) => setFilter((now) => ({ ...now, ...values }));
  const View = VIEW_PARTS[view];
  return (
    <>
      <div className="suite-bar">
        <SuiteTabs label="Explore" tabs={VIEWS} value={view} onChange={setView} />
        <TextField
          aria-label="service"
          placeholder="service"
          value={filter.service}
          onChange={({ target }) => change({ service: target.value })}
        />
        <Dropdown
          className="is-framed"
          label="Range"
          value={String(filter.minutes)}
          groups={toOptions(RANGES.map((minutes) => [minutes, formatRange(minutes)]))}
          onChange={(minutes) => change({ minutes: Number(minutes) })}
        />
      </div>
      <View filter={filter} onFilter={change} />
    </>
  );
}
