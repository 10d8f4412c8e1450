/*
 * Lists the traces that fit the filter and swaps the whole list for the details of one when its
 * row is pressed. The filter belongs to the parent, so the checkbox only reports through onFilter,
 * and the changed value comes back as a prop and forms a new query key. Which trace is open is
 * known to this component alone.
 */
import { useState } from "react";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { listTraces } from "../client.ts";
import { roundForDisplay } from "../texts.ts";
import type { ExploreProps } from "./ExploreView.tsx";
import { TraceDetails } from "./TraceDetails.tsx";

export function TracesView({ filter, onFilter }: ExploreProps) {
  const { minutes, service, onlyErrors } = filter;
  // Id of the trace that stands in place of the list; null shows the list.
  const [opened, setOpened] = useState<string | null>(null);
  const { data, error } = useCloudQuery(
    ["obs-traces", minutes, service, onlyErrors],
    () => listTraces({ minutes, service, errors_only: onlyErrors }),
    { keepsAnswer: true, isTyped: true, refreshEvery: false },
  );
  // Must stay below the hooks, since React needs the same hooks to run on each render. This
  // component remains mounted behind the details, so closing them returns to the same query.
  if (opened) return <TraceDetails id={opened} onClose={() => setOpened(null)} />;
  return (
    <>
      <CheckField checked={onlyErrors} onChange={(onlyErrors) => onFilter({ onlyErrors })}>
        Only traces with errors
      </CheckField>
      <SuiteError text={error} />
      {data?.length === 0 && <EmptyState icon="activity" title="No traces." />}
      <ul className="suite-list obs-list">
        {data?.map((trace) => (
          <li key={trace.trace_id}>
            <button type="button" onClick={() => setOpened(trace.trace_id)}>
              <time dateTime={trace.start_at}>{new Date(trace.start_at).toLocaleTimeString()}</time>
              <span className="obs-name">
                {trace.service} · {trace.name}
              </span>
              <span className={trace.errors ? "is-firing" : ""}>
                {trace.spans} spans{trace.errors > 0 && ` · ${trace.errors} errors`}
              </span>
              <span>{roundForDisplay(trace.duration_ms)} ms</span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
