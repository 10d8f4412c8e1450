/** Reads what OpenTelemetry senders deliver, by the project's own definitions, into plain rows. */
import { gunzipSync } from "node:zlib";
// The package has these definitions, but offers only their sending half at its front door.
import definitions from "@opentelemetry/otlp-transformer/build/src/generated/root.js";
import { type Metric, toReadings } from "./readings.ts";
import type { Signal } from "./signals.ts";
import { type AnyValue, type Attribute, keyOf, textOf, toMs, type Whole } from "./values.ts";

export interface Delivery {
  signal: Signal;
  body: Uint8Array;
  isGzip: boolean;
  isJson: boolean;
}

export interface LogRow {
  /** Milliseconds, as all times here. */
  at: number;
  /**
   * Zero to four, as levelOf gives it; the search turns it back into a name by its place in
   * LOG_LEVELS.
   */
  level: number;
  service: string;
  message: string;
  traceId: string;
}
export interface SpanRow {
  traceId: string;
  id: string;
  /**
   * Empty for a span without a parent, which the store takes as the root of its trace.
   */
  parentId: string;
  at: number;
  /**
   * Milliseconds, and zero where the end lies before the start.
   */
  duration: number;
  service: string;
  name: string;
  isError: boolean;
  statusMessage: string;
  /** A request into the service, not a step inside it or a call to another one. */
  isRequest: boolean;
}

/** A small delivery can unpack to gigabytes. */
const MAX_UNPACKED = 64 * 1024 * 1024;
/**
 * Cuts the messages of logs and the status messages of spans.
 */
const MAX_TEXT = 16_000;

interface Resource {
  resource?: { attributes?: Attribute[] } | null;
}
interface LogRecord {
  timeUnixNano?: Whole;
  observedTimeUnixNano?: Whole;
  /** What is missing comes as null. */
  severityNumber?: number | null;
  severityText?: string | null;
  body?: AnyValue | null;
  traceId?: Uint8Array;
}
interface Span {
  traceId: Uint8Array;
  spanId: Uint8Array;
  parentSpanId?: Uint8Array;
  name?: string | null;
  kind?: number;
  startTimeUnixNano?: Whole;
  endTimeUnixNano?: Whole;
  status?: { code?: number; message?: string } | null;
}
/**
 * One shape for three kinds of message: a delivery fills the list of its own signal, and
 * readDelivery takes the missing ones as empty.
 */
interface Request {
  resourceLogs?: (Resource & { scopeLogs?: { logRecords?: LogRecord[] }[] })[];
  resourceSpans?: (Resource & { scopeSpans?: { spans?: Span[] }[] })[];
  resourceMetrics?: (Resource & {
    scopeMetrics?: { scope?: { name?: string } | null; metrics?: Metric[] }[];
  })[];
}
interface Message {
  decode(bytes: Uint8Array): Request;
  fromObject(value: object): Request;
}

/**
 * The cast is not checked at run time: were a group missing from the package, building MESSAGES
 * would throw as soon as this module loads.
 */
const collector = (definitions as unknown as { opentelemetry: { proto: { collector: Collector } } })
  .opentelemetry.proto.collector;
interface Collector {
  logs: { v1: { ExportLogsServiceRequest: Message } };
  trace: { v1: { ExportTraceServiceRequest: Message } };
  metrics: { v1: { ExportMetricsServiceRequest: Message } };
}
const MESSAGES: Record<Signal, Message> = {
  logs: collector.logs.v1.ExportLogsServiceRequest,
  traces: collector.trace.v1.ExportTraceServiceRequest,
  metrics: collector.metrics.v1.ExportMetricsServiceRequest,
};

/** In JSON these bytes are written in hexadecimal, unlike all others. */
const ID_NAMES = new Set(["traceId", "spanId", "parentSpanId"]);

/**
 * Unpacks and parses the body by its signal, then flattens resource, scope and record into rows,
 * handing the service down from the resource. A body that cannot be read throws here, before the
 * store has begun to write.
 */
export function readDelivery({ signal, body, isGzip, isJson }: Delivery) {
  // Past the limit gunzipSync throws, so an oversized delivery fails as a whole and is not cut
  // short.
  const bytes = isGzip ? gunzipSync(body, { maxOutputLength: MAX_UNPACKED }) : body;
  const message = MESSAGES[signal];
  // In byte fields fromObject takes a string for base64, so the reviver must make bytes of the ids
  // first. Read as base64, a trace id of 32 digits would become 24 bytes and not 16.
  const request = isJson
    ? message.fromObject(
        JSON.parse(Buffer.from(bytes).toString(), (key, value) =>
          ID_NAMES.has(key) && typeof value === "string" ? Buffer.from(value, "hex") : value,
        ),
      )
    : message.decode(bytes);
  return {
    logs: (request.resourceLogs ?? []).flatMap((part) => {
      const service = serviceOf(part);
      return (part.scopeLogs ?? []).flatMap(({ logRecords = [] }) =>
        logRecords.map((record) => toLog(record, service)),
      );
    }),
    spans: (request.resourceSpans ?? []).flatMap((part) => {
      const service = serviceOf(part);
      return (part.scopeSpans ?? []).flatMap(({ spans = [] }) => spans.map((span) => toSpan(span, service)));
    }),
    readings: (request.resourceMetrics ?? []).flatMap((part) => {
      const attributes = part.resource?.attributes ?? [];
      const isScraped = attributes.some(({ key }) => SCRAPED.has(key));
      // The sender's key is built from the attributes of the resource and not from the service
      // name alone, because a total is continued per sender and series.
      const from = { service: serviceOf(part), sender: keyOf(attributes), isScraped };
      // The scope becomes part of the series, so two libraries that use the same metric name keep
      // separate totals.
      return (part.scopeMetrics ?? []).flatMap(({ scope, metrics = [] }) =>
        metrics.flatMap((metric) => toReadings(metric, { ...from, scope: scope?.name ?? "" })),
      );
    }),
  };
}

/** How the address began from which a collector fetched the numbers; the second one is its older name. */
const SCRAPED = new Set(["url.scheme", "http.scheme"]);

/**
 * Rows are grouped by this name, so a resource without one still gets a common name, "unknown".
 */
const serviceOf = ({ resource }: Resource): string => {
  const name = resource?.attributes?.find(({ key }) => key === "service.name")?.value;
  return name ? textOf(name).slice(0, 200) : "unknown";
};

/**
 * Missing bytes give an empty string, which the store relies on: it marks a root span, and keeps
 * logs without a trace out of their index.
 */
const toHex = (bytes: Uint8Array | undefined): string => Buffer.from(bytes ?? []).toString("hex");

/** Names of levels in programs that give no number, by our own levels. */
const NAMED_LEVELS = [
  /^(trace|debug|verbose|fine)/i,
  /^(info|notice)/i,
  /^warn/i,
  /^(err|crit|alert|severe)/i,
  /^(fatal|emerg|panic)/i,
];

/**
 * The number wins over the text, which is looked at only where the number is missing or zero.
 */
function levelOf(record: LogRecord): number {
  const severityNumber = record.severityNumber ?? 0;
  const severityText = record.severityText ?? "";
  // Four numbers share a level: 9 to 12 give 1, 17 to 20 give 3. The limits put 1 to 4 at 0
  // together with 5 to 8, and keep what is above 24 at 4.
  if (severityNumber > 0) return Math.max(0, Math.min(4, Math.floor((severityNumber - 1) / 4) - 1));
  // The place of the pattern is the level, so their order matters: "Warning" gives 2, and a text
  // that fits none counts as 1.
  const named = NAMED_LEVELS.findIndex((name) => name.test(severityText));
  return named < 0 ? 1 : named;
}

/**
 * A time of zero counts as missing too: then the time of observation is taken, and after that the
 * moment of reading.
 */
const toLog = (record: LogRecord, service: string): LogRow => ({
  at: toMs(record.timeUnixNano) || toMs(record.observedTimeUnixNano) || Date.now(),
  level: levelOf(record),
  service,
  message: textOf(record.body).slice(0, MAX_TEXT),
  traceId: toHex(record.traceId),
});

/**
 * Kinds of a span; ERROR is a status code and belongs to another field, though its number is the
 * same.
 */
const SERVER = 2;
const CONSUMER = 5;
const ERROR = 2;

function toSpan(span: Span, service: string): SpanRow {
  const at = toMs(span.startTimeUnixNano);
  // Needed twice: a span without a parent also counts as a request, whatever its kind.
  const parentId = toHex(span.parentSpanId);
  return {
    traceId: toHex(span.traceId),
    id: toHex(span.spanId),
    parentId,
    at,
    duration: Math.max(0, toMs(span.endTimeUnixNano) - at),
    service,
    name: (span.name ?? "").slice(0, 500),
    isError: span.status?.code === ERROR,
    statusMessage: (span.status?.message ?? "").slice(0, MAX_TEXT),
    isRequest: span.kind === SERVER || span.kind === CONSUMER || !parentId,
  };
}
