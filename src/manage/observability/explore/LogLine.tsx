import type { LogRecord } from "../client.ts";

interface LogLineProps {
  log: LogRecord;
  /** Without it, the line stands in its trace already. */
  onTrace?(id: string): void;
}

export const LogLine = ({ log, onTrace }: LogLineProps) => (
  <li className="selectable">
    {onTrace && <time dateTime={log.ts}>{new Date(log.ts).toLocaleTimeString()}</time>}
    <span className={`obs-level ${log.level === "error" || log.level === "fatal" ? "is-firing" : ""}`}>
      {log.level.toUpperCase()}
    </span>
    {onTrace && <strong>{log.service}</strong>}
    <span className="obs-message">{log.message}</span>
    {onTrace && log.trace_id && (
      <button type="button" className="obs-link" onClick={() => onTrace(log.trace_id)}>
        trace
      </button>
    )}
  </li>
);
