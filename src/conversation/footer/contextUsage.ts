/** How full the model's context is, and with what. */
import { incrementalFold } from "../../agents/session/incremental.ts";
import { promptsOf } from "../../agents/session/turns.ts";
import type { AgentSession, SessionUsage } from "../../agents/types.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";

export type ContextPartId = "system" | "toolDefs" | "messages" | "toolResults" | "files";

/**
 * The parts of every `ContextUsage` follow this order, so moving an entry moves it in the bar and
 * in its group. `as const` keeps the literal ids and groups from which `ContextPart` is derived,
 * and `satisfies` checks the entries without widening them.
 */
const CONTEXT_USAGE_CATEGORIES = [
  { id: "system", label: "System Instructions", group: "system", color: "#8b98a9" },
  { id: "toolDefs", label: "Tool Definitions", group: "system", color: "#bc8cff" },
  { id: "messages", label: "Messages", group: "user", color: "#58a6ff" },
  { id: "toolResults", label: "Tool Results", group: "user", color: "#3fb950" },
  { id: "files", label: "Files", group: "user", color: "#f0883e" },
] as const satisfies { id: ContextPartId; label: string; group: "system" | "user"; color: string }[];

export type ContextPart = (typeof CONTEXT_USAGE_CATEGORIES)[number] & { tokens: number };

/** In tokens. */
export interface ContextUsage {
  used: number;
  cap: number;
  /** Kept free for the model's answer. */
  reserved: number;
  /** Whole percent. */
  pct: number;
  /** The model hasn't told its own figures yet. */
  estimated: boolean;
  parts: ContextPart[];
}

/**
 * Used only when neither the model's window nor the session's own size gives a limit.
 */
const DEFAULT_CONTEXT_WINDOW = 128_000;
const IMAGE_TOKEN_ESTIMATE = 1100;

/**
 * Counts about four characters as one token and rounds up, so "hello" makes 2. Anything but a
 * string counts as 0, which lets callers pass optional event fields unchecked.
 */
const estimateTokens = (text: unknown) => (typeof text === "string" ? Math.ceil(text.length / 4) : 0);
const isFileTool = (tool: string) => ["read_file", "write_file", "edit_file"].includes(tool);

type PartTokens = Record<ContextPartId, number>;
const noTokens = (): PartTokens => ({ system: 0, toolDefs: 0, messages: 0, toolResults: 0, files: 0 });

/**
 * The step adds to the accumulator in place. Event types without a case add nothing, and no case
 * touches `system` or `toolDefs`, so both stay at zero in an estimate.
 */
const estimateEvents = incrementalFold(noTokens, (parts, event: SessionEvent) => {
  switch (event.type) {
    case "token":
      parts.messages += estimateTokens(event.text);
      break;
    case "agent_completed":
      parts.messages += estimateTokens(event.summary);
      break;
    case "tool_result":
      // File tools count towards files, other tools towards tool results. An output of 400
      // characters with two images comes to 100 + 2 × 1100 = 2300 tokens.
      parts[isFileTool(event.tool) ? "files" : "toolResults"] +=
        estimateTokens(event.output) + (event.images?.length ?? 0) * IMAGE_TOKEN_ESTIMATE;
      break;
    case "diff":
      parts.files += estimateTokens(event.unified);
      break;
  }
});

function estimateParts(session: AgentSession): PartTokens {
  // The copy keeps the prompts added below out of the fold's own object. If the fold keeps that
  // object between calls, adding to it directly would count the prompts again each time.
  const parts = { ...estimateEvents(session.events) };
  for (const prompt of promptsOf(session)) parts.messages += estimateTokens(prompt);
  return parts;
}

const sumOf = (parts: PartTokens) => Object.values(parts).reduce((sum, tokens) => sum + tokens, 0);

/**
 * Laying the report over zeros fills in absent categories, and picking the five by name keeps
 * fields such as `context` and `window` out of the sum. A report with a total but no split puts
 * the whole total under messages, so the bar isn't empty.
 */
function reportedParts(usage: SessionUsage): PartTokens {
  const { system, toolDefs, messages, toolResults, files } = { ...noTokens(), ...usage };
  const parts = { system, toolDefs, messages, toolResults, files };
  return sumOf(parts) === 0 ? { ...parts, messages: usage.context } : parts;
}

/** Sizes that aren't above zero stand for "no limit of its own". */
function contextCapacity(window = 0, size = 0): number {
  // The smaller positive limit wins: 200,000 and 100,000 give 100,000, and 0 and 100,000 give the
  // same. Without the filter, a zero would win and the percentage would be divided by it.
  const limits = [window, size].filter((limit) => limit > 0);
  return limits.length > 0 ? Math.min(...limits) : DEFAULT_CONTEXT_WINDOW;
}

/**
 * Uses the model's own figures once they show a context above zero, and estimates from events and
 * prompts until then. The window is read from the usage either way, so a report with an empty
 * context can still set the cap.
 */
export function contextUsageOf(session: AgentSession): ContextUsage {
  const reported = session.usage && session.usage.context > 0 ? session.usage : null;
  const cap = contextCapacity(session.usage?.window, session.contextSize);
  const tokens = reported ? reportedParts(reported) : estimateParts(session);
  // The reported total is taken as it stands and need not equal the sum of the parts. An estimate
  // has no total of its own, so there it is the sum.
  const used = reported ? reported.context : sumOf(tokens);
  return {
    used,
    cap,
    reserved: reported ? Math.max(0, Math.min(reported.reserved ?? 0, cap)) : 0,
    pct: Math.min(100, Math.round((used / cap) * 100)),
    estimated: !reported,
    parts: CONTEXT_USAGE_CATEGORIES.map((category) => ({ ...category, tokens: tokens[category.id] })),
  };
}

/**
 * 999 gives "999", 1500 gives "1.5K", 2,000,000 gives "2M" and 1,500,000 gives "1.5M". Only whole
 * millions drop the decimal; thousands keep it, as in "2.0K".
 */
export function formatContextTokens(tokens: number): string {
  if (tokens >= 1_000_000) {
    const millions = tokens / 1_000_000;
    return `${Number.isInteger(millions) ? millions : millions.toFixed(1)}M`;
  }
  return tokens >= 1000 ? `${(tokens / 1000).toFixed(1)}K` : String(Math.round(tokens));
}

/** With one decimal; what is there is never shown as nothing. */
export function percentOf(part: number, whole: number): number {
  if (whole <= 0 || part <= 0) return 0;
  // Rounding thousandths and dividing by ten leaves one decimal: 1 of 3 gives 33.3. A part of 5 in
  // 100,000 would round to 0, so it is raised to 0.1.
  return Math.max(0.1, Math.round((part / whole) * 1000) / 10);
}
