/*
 * Shows one trace, fetched by its id: the waterfall of its spans and, below that, its log lines if
 * it has any. Until the data is there, a loading hint or the error takes their place, while the
 * way back stays in reach throughout.
 */
import { useEffect, useRef } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { getTrace } from "../client.ts";
import { LogLine } from "./LogLine.tsx";
import { SpanWaterfall } from "./SpanWaterfall.tsx";

interface TraceDetailsProps {
  id: string;
  onClose(): void;
}

export function TraceDetails({ id, onClose }: TraceDetailsProps) {
  const { data, error } = useCloudQuery(["obs-trace", id], () => getTrace(id), { refreshEvery: false });
  const section = useRef<HTMLElement>(null);
  // It may stand below a long list.
  useEffect(() => {
    // Waits for the data, because the section has little height before that. With "nearest"
    // nothing moves when the section is already in sight.
    if (data) section.current?.scrollIntoView({ block: "nearest" });
  }, [data]);
  return (
    <section ref={section} className="obs-trace" aria-label="Trace">
      <Button variant="quiet" onClick={onClose}>
        ← Back
      </Button>
      <SuiteError text={error} />
      {!data && !error && <p className="suite-hint">Loading…</p>}
      {data && <SpanWaterfall spans={data.spans} />}
      {data && data.logs.length > 0 && (
        <ul className="obs-log">
          {data.logs.map((log) => (
            <LogLine key={log.id} log={log} />
          ))}
        </ul>
      )}
    </section>
  );
}
