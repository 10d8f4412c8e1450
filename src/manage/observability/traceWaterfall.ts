import type { TraceSpan } from "../../lib/manage/observability.ts";

export interface WaterfallRow {
  span: TraceSpan;
  depth: number;
  /** Since the start of the trace. */
  offsetMs: number;
}

/** The spans below those that called them, each level by time. A span whose caller is missing stands alone. */
export function traceWaterfall(spans: readonly TraceSpan[]): WaterfallRow[] {
  const ordered = spans
    .map((span) => ({ span, start: Date.parse(span.start_at) }))
    .sort((a, b) => a.start - b.start);
  const traceStart = ordered[0]?.start ?? 0;
  const ids = new Set(spans.map(({ span_id }) => span_id));
  const roots: typeof ordered = [];
  const children = new Map<string, typeof ordered>();
  for (const entry of ordered) {
    const parent = entry.span.parent_span_id;
    const siblings = parent !== null && ids.has(parent) ? children.get(parent) : roots;
    if (siblings) siblings.push(entry);
    else if (parent !== null) children.set(parent, [entry]);
  }

  const rows: WaterfallRow[] = [];
  // Not by recursion: a trace can be thousands of calls deep.
  const waiting = roots.reverse().map((entry) => ({ ...entry, depth: 0 }));
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { span, start, depth } = next;
    rows.push({ span, depth, offsetMs: start - traceStart });
    const below = children.get(span.span_id) ?? [];
    children.delete(span.span_id);
    for (const child of below.reverse()) waiting.push({ ...child, depth: depth + 1 });
  }
  return rows;
}

/** At least 1 ms, so that shares of it can be drawn. */
export const totalDuration = (rows: readonly WaterfallRow[]): number =>
  rows.reduce((total, { span, offsetMs }) => Math.max(total, offsetMs + span.duration_ms), 1);
