/*
 * Reads an interval and a prompt from what stands behind `/loop`, or answers with an error text
 * that the caller may throw.
 */
import { MAX_LOOP_INTERVAL_MS, MIN_LOOP_INTERVAL_MS } from "../../../agents/sessionLoops.ts";

export type LoopSpec = { everyMs: number; prompt: string } | { error: string };

/**
 * Looked up by the first letter, in lower case, so "sec", "min" and "hr" need no entries: "2 HR"
 * is 2 × 3_600_000 = 7_200_000.
 */
const UNIT_MS: Record<string, number> = { s: 1000, m: 60_000, h: 3_600_000 };

/** "10m check CI": an interval, held within its limits, and what to send. */
export function parseLoopArgs(text: string): LoopSpec {
  const match = /^(\d+)\s*(s|sec|m|min|h|hr)\b\s*(.*)$/is.exec(text.trim());
  if (!match) return { error: "Usage: /loop 10m check CI and fix failures · /loop stop" };
  const [, count, unit = "", rest = ""] = match;
  const prompt = rest.trim();
  if (!prompt) return { error: "Say what to repeat: /loop 10m check CI" };
  const everyMs = Number(count) * (UNIT_MS[unit.charAt(0).toLowerCase()] as number);
  return { everyMs: Math.min(MAX_LOOP_INTERVAL_MS, Math.max(MIN_LOOP_INTERVAL_MS, everyMs)), prompt };
}
