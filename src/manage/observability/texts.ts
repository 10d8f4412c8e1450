/*
 * Builds the texts that stand for observability values, such as rounded numbers, times, ranges and
 * shift lengths, and a collector configuration with the key and base address written into it.
 */
import { formatDateTime } from "../../lib/format/time.ts";
import { controlPlaneBase } from "../../services/controlPlane/client.ts";

/** "2.5", "3"; "—" for no number. */
export const roundForDisplay = (value: number | null | undefined, decimals = 1): string =>
  value == null ? "—" : String(Number(value.toFixed(decimals)));

/**
 * `||` and not `??`, so that an empty text from formatDateTime becomes the dash too.
 */
export const formatObsDateTime = (time: string | null | undefined): string => formatDateTime(time) || "—";

/** "15 min", "6 h", "7 d". */
export function formatRange(minutes: number): string {
  // The result isn't rounded: 90 gives "1.5 h". Exactly 1440 is no longer below a day and gives "1
  // d".
  if (minutes < 60) return `${minutes} min`;
  return minutes < 24 * 60 ? `${minutes / 60} h` : `${minutes / 60 / 24} d`;
}

/** "7-day" or "12-hour". */
export const formatShiftLength = (hours: number): string =>
  hours % 24 === 0 ? `${hours / 24}-day` : `${hours}-hour`;

/** Configuration with which an OpenTelemetry collector sends everything here. */
export const otlpCollectorSnippet = (key: string, base = controlPlaneBase()): string =>
  `exporters:
  otlphttp/tarnwick:
    endpoint: ${base}/v1/obs/otlp
    headers:
      Authorization: "Bearer ${key}"
service:
  pipelines:
    traces:  { exporters: [otlphttp/tarnwick] }
    metrics: { exporters: [otlphttp/tarnwick] }
    logs:    { exporters: [otlphttp/tarnwick] }`;
