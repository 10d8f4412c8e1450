/*
 * Shows one log record as a list item and cuts a long message until "more" is clicked. Whether
 * onTrace is given decides the rest: with it the line has its time, its service and, if the record
 * has a trace id, a link to that trace.
 */
import { useState } from "react";
import type { LogRecord } from "../../../lib/manage/observability.ts";

interface LogLineProps {
  log: LogRecord;
  /** Without it, the line stands in its trace already. */
  onTrace?(id: string): void;
}

/** One stack trace would fill the whole list. */
const isLong = (message: string) => message.length > 600 || message.split("\n", 6).length > 5;

export function LogLine({ log, onTrace }: LogLineProps) {
  // Judged on the first render only, so an opened line stays open when the list renders again. A
  // message is long from 601 characters or six lines on; the split stops at six pieces, however
  // many lines follow.
  const [isWhole, setWhole] = useState(!isLong(log.message));
  return (
    <li className="selectable">
      {onTrace && <time dateTime={log.ts}>{new Date(log.ts).toLocaleTimeString()}</time>}
      <span className={`obs-level ${log.level === "error" || log.level === "fatal" ? "is-firing" : ""}`}>
        {log.level.toUpperCase()}
      </span>
      {onTrace && <strong>{log.service}</strong>}
      <span className={`obs-message ${isWhole ? "" : "is-cut"}`}>{log.message}</span>
      {!isWhole && (
        <button type="button" className="obs-link" onClick={() => setWhole(true)}>
          more
        </button>
      )}
      {onTrace && log.trace_id && (
        <button type="button" className="obs-link" onClick={() => onTrace(log.trace_id)}>
          trace
        </button>
      )}
    </li>
  );
}
