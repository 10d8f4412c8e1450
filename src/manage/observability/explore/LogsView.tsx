/*
 * Searches log messages by the shared filter and opens the trace of a line below the list. The
 * search text and level are kept by the parent, so they outlast a change of tab, while the opened
 * trace is held here and doesn't. Each change of the filter makes a different query; submitting
 * the form repeats the current one.
 */
import { useState } from "react";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { LOG_LEVELS, type LogLevel } from "../../../lib/manage/observability.ts";
import { searchLogs } from "../client.ts";
import type { ExploreProps } from "./ExploreView.tsx";
import { LogLine } from "./LogLine.tsx";
import { TraceDetails } from "./TraceDetails.tsx";

export function LogsView({ filter, onFilter }: ExploreProps) {
  const { minutes, service, level, text } = filter;
  // The id also serves as the key of the details, so choosing another line's trace mounts them
  // afresh instead of reusing the state of the one before.
  const [trace, setTrace] = useState<string | null>(null);
  // Everything the search depends on must stand in the key, or a changed filter would go on
  // showing the answer to the old one. With refreshEvery off, the list doesn't move under the
  // reader; pressing Enter in the search field asks again.
  const { data, error, reload } = useCloudQuery(
    ["obs-logs", minutes, service, level, text],
    () => searchLogs({ minutes, service, level, q: text }),
    { keepsAnswer: true, isTyped: true, refreshEvery: false },
  );
  return (
    <>
      <form
        className="suite-bar"
        onSubmit={(event) => {
          // Keeps the browser from leaving the page, so that Enter does no more than reload the
          // query.
          event.preventDefault();
          void reload();
        }}
      >
        <TextField
          icon="search"
          type="search"
          className="obs-wide"
          aria-label="Search log messages"
          placeholder="Search log messages"
          value={text}
          onChange={({ target }) => onFilter({ text: target.value })}
        />
        <Dropdown
          className="is-framed"
          label="Level"
          value={level}
          groups={toOptions([["", "any level"], ...LOG_LEVELS.map((id) => [id, `${id}+`] as const)])}
          onChange={(id) => onFilter({ level: id as LogLevel | "" })}
        />
      </form>
      <SuiteError text={error} />
      {data?.length === 0 && <EmptyState icon="activity" title="No logs match." />}
      {data && data.length > 0 && (
        <ul className="obs-log">
          {data.map((log) => (
            <LogLine key={log.id} log={log} onTrace={setTrace} />
          ))}
        </ul>
      )}
      {trace && <TraceDetails key={trace} id={trace} onClose={() => setTrace(null)} />}
    </>
  );
}
