/** The steps of cloud runs in words. */

import type { CloudRunStep } from "../../lib/cloudRuns/records.ts";
import { clipLine } from "../../lib/format/clip.ts";

type StepData = Record<string, unknown>;

export interface NormalizedStep {
  kind: string;
  payload: StepData;
  text: string;
}

/** A step's kind, data and text may each stand in one of several fields. */
export function normalizeCloudStep({ step, name, role, payload, content }: CloudRunStep): NormalizedStep {
  const data = payload ?? (Array.isArray(content) ? undefined : content);
  return {
    kind: step ?? name ?? role ?? "step",
    payload: typeof data === "object" && data ? data : {},
    text: typeof content === "string" ? content : "",
  };
}

/** Any value as text; nothing gives "". */
export function valueToText(value: unknown): string {
  if (value == null) return "";
  if (typeof value !== "object") return String(value);
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    return "";
  }
}

/** On one line of at most `length` characters. */
export const clipCloudStepText = (text: string, length = 120): string => clipLine(text, length);

/** A line of a run's log: "tool_call: read_file". */
export function cloudLogLine({ name, step, role, content, payload }: CloudRunStep): string {
  const kind = name ?? step ?? role ?? "step";
  const text =
    typeof content === "string"
      ? content
      : valueToText(payload?.summary ?? payload?.message ?? payload?.tool);
  return text ? `${kind}: ${text.slice(0, 400)}` : kind;
}
