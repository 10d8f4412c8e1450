/*
 * Edits what an alert rule measures, with fields that depend on the rule's source; the service
 * field is there for each of them. Nothing is held here: an edit merges the changed member into
 * the query it was given and hands the parent the whole result. The parent must pass that back as
 * query, or the fields won't show what was typed.
 */
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import type { AlertQuery, AlertSource, ServiceMeasure } from "../../../lib/manage/alerts.ts";
import { AGGREGATIONS, type Aggregation, type LogLevel } from "../../../lib/manage/observability.ts";

/**
 * The plus says that higher levels count too. The empty id means no limit and becomes undefined
 * when chosen.
 */
const LEVELS = [
  ["", "any level"],
  ["warn", "warn+"],
  ["error", "error+"],
  ["fatal", "fatal+"],
] as const;
/**
 * The first id is also what the dropdown shows for a query without a measure.
 */
const MEASURES = [
  ["error_rate", "error rate %"],
  ["p95_ms", "p95 latency ms"],
  ["avg_ms", "average latency ms"],
  ["requests", "request count"],
] as const;

interface AlertQueryFieldsProps {
  source: AlertSource;
  query: AlertQuery;
  onChange(query: AlertQuery): void;
}

/** What a rule measures. */
export function AlertQueryFields({ source, query, onChange }: AlertQueryFieldsProps) {
  /** An emptied member isn't sent. */
  const change = (values: AlertQuery) => onChange({ ...query, ...values });
  // Makes the text field for one member. Clearing it passes undefined explicitly, because leaving
  // the member out would let the old value survive the merge: with service "api", an empty change
  // would keep "api".
  const text = (member: "service" | "name" | "contains", label: string) => (
    <TextField
      className={member === "contains" ? "obs-wide" : ""}
      aria-label={label}
      placeholder={label}
      value={query[member] ?? ""}
      onChange={({ target }) => change({ [member]: target.value || undefined })}
    />
  );
  // The fallbacks "avg" and "error_rate" are for display and enter the query only when somebody
  // chooses. The form's starting query for each source sets them beforehand.
  return (
    <div className="suite-bar">
      {text("service", "service")}
      {source === "metric" && (
        <>
          {text("name", "metric name")}
          <Dropdown
            className="is-framed"
            label="Aggregation"
            value={query.agg ?? "avg"}
            groups={toOptions(AGGREGATIONS.map((id) => [id, id]))}
            onChange={(id) => change({ agg: id as Aggregation })}
          />
        </>
      )}
      {source === "log" && (
        <>
          <Dropdown
            className="is-framed"
            label="Level"
            value={query.level ?? ""}
            groups={toOptions(LEVELS)}
            onChange={(id) => change({ level: (id as LogLevel) || undefined })}
          />
          {text("contains", "message contains (optional)")}
        </>
      )}
      {source === "apm" && (
        <Dropdown
          className="is-framed"
          label="Measure"
          value={query.measure ?? "error_rate"}
          groups={toOptions(MEASURES)}
          onChange={(id) => change({ measure: id as ServiceMeasure })}
        />
      )}
    </div>
  );
}
