/*
 * Lists the events it is given, oldest first, and keeps the newest in view. It holds no events
 * itself: Clear empties the shared store, and the emptied list has to come back through the
 * `events` prop.
 */
import { useEffect, useRef } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { clearDevtoolsEvents, type DevtoolsEvent, isErrorEvent } from "../../services/browser/index.ts";

/** What the pages wrote to their console and asked of the network. */
export function DevtoolsPanel({ events }: { events: readonly DevtoolsEvent[] }) {
  const list = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest event is what one wants to see
  useEffect(() => {
    // Runs after the new rows are in the DOM, so scrollHeight already includes them.
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [events]);
  return (
    <section className="devtools" aria-label="DevTools">
      <header>
        <span>DevTools · {events.length} events</span>
        <Button variant="quiet" onClick={clearDevtoolsEvents}>
          Clear
        </Button>
      </header>
      <div ref={list} className="devtools-list selectable">
        {events.length === 0 && <p>No console or network activity captured yet.</p>}
        {events.map((event, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows at its end
          <Row key={index} event={event} />
        ))}
      </div>
    </section>
  );
}

function Row({ event }: { event: DevtoolsEvent }) {
  // Matches "warn" as well as "warning".
  const isWarning = event.kind === "console" && /^warn/.test(event.level);
  // An error wins over a warning; other events get no mark.
  const state = isErrorEvent(event) ? "is-error" : isWarning ? "is-warning" : "";
  // Returning here leaves only network events below, which is what lets the type checker accept
  // `method` and `status`.
  if (event.kind === "console")
    return (
      <div className={`devtools-row ${state}`}>
        <b>{event.level}</b>
        <span>{event.text}</span>
      </div>
    );
  // A request without a status, or with 0, reads "failed". The time is compared with undefined, so
  // that 0ms is still shown.
  return (
    <div className={`devtools-row ${state}`}>
      <b>
        {event.method} {event.status || "failed"}
      </b>
      <span>
        {event.url}
        {event.error && ` — ${event.error}`}
      </span>
      {event.ms !== undefined && <small>{event.ms}ms</small>}
    </div>
  );
}
