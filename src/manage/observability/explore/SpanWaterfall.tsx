/*
 * Draws the spans of one trace as rows, each with an indented name, a bar on a shared time axis
 * and a duration. traceWaterfall turns the flat spans into ordered rows with a depth and an
 * offset, and totalDuration gives the length against which the bars are measured. The virtualizer
 * then picks the rows to mount; the list keeps its full height, and a transform moves each mounted
 * row to its place.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { useMemo, useRef } from "react";
import type { TraceSpan } from "../../../lib/manage/observability.ts";
import { roundForDisplay } from "../texts.ts";
import { totalDuration, traceWaterfall } from "../traceWaterfall.ts";

/**
 * In pixels. Rows aren't measured after drawing, so their places are right only while the styles
 * give them this height.
 */
const ROW_HEIGHT = 26;
const INDENT = 14;

/** When each call of a request began and how long it took; only the rows in sight are drawn. */
export function SpanWaterfall({ spans }: { spans: readonly TraceSpan[] }) {
  const scroller = useRef<HTMLDivElement>(null);
  // Scrolling renders this component again, so the tree is built anew only for another spans
  // array.
  const rows = useMemo(() => traceWaterfall(spans), [spans]);
  const total = useMemo(() => totalDuration(rows), [rows]);
  const virtual = useVirtualizer({
    count: rows.length,
    estimateSize: () => ROW_HEIGHT,
    getScrollElement: () => scroller.current,
    overscan: 10,
  });
  return (
    <div ref={scroller} className="obs-waterfall">
      <ol style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, start }) => {
          const row = rows[index];
          if (!row) return null;
          const { span, depth, offsetMs } = row;
          // Offset and duration become shares of the total: of 35 ms, a span of 5 ms that begins
          // at 20 ms stands at 57.1% and is 14.3% wide. As most rows may be absent from the DOM,
          // each one states its position and the full count for assistive technology.
          return (
            <li
              key={index}
              aria-setsize={rows.length}
              aria-posinset={index + 1}
              style={{ transform: `translateY(${start}px)` }}
            >
              {/* A deep call keeps room for its name. */}
              <span className="obs-span" style={{ paddingLeft: `min(${depth * INDENT}px, 60%)` }}>
                <strong>{span.service}</strong> {span.name}
              </span>
              <span className="obs-track" data-tip={span.status_message || undefined}>
                <span
                  className={span.error ? "is-error" : ""}
                  style={{
                    left: `${(offsetMs / total) * 100}%`,
                    width: `${(span.duration_ms / total) * 100}%`,
                  }}
                />
              </span>
              <span>{roundForDisplay(span.duration_ms)} ms</span>
            </li>
          );
        })}
      </ol>
    </div>
  );
}
