/** Splits a plan into parts that several agents build at the same time. */
import type { AgentSpec } from "../../lib/orchestratorApi.ts";
import { chatOnce } from "../../services/controlPlane/chat.ts";

/**
 * Holds for the prompt and for the answer: parsePlanLanes reads this many entries and drops the
 * rest, so a model that gives more does no harm.
 */
const MAX_PLAN_LANES = 5;
const SPLIT_PLAN_LENGTH = 20_000;
const LANE_PLAN_LENGTH = 8000;

export type PlanLane = AgentSpec & { role: "worker"; mode: "build" };

const planSplitPrompt = (plan: string): string =>
  [
    `Split this implementation plan into at most ${MAX_PLAN_LANES} lanes that separate agents can build at the same time in the same repository.`,
    "Put work that touches the same files in the same lane. A lane that needs another lane's result lists it in depends_on.",
    'Reply with JSON only: [{"key":"a","name":"Short name","goal":"Exactly what this lane builds, including file paths from the plan","depends_on":[]}]',
    "",
    "<plan>",
    plan.slice(0, SPLIT_PLAN_LENGTH),
    "</plan>",
  ].join("\n");

interface SplitPart {
  key: string;
  name: string;
  goal: string;
  deps: string[];
}

/**
 * Keys and the names in depends_on both go through here, so they still match afterwards: "db
 * schema" turns into "dbschema" in either place. Two different keys can become one, which
 * parsePlanLanes refuses.
 */
const cleanKey = (key: unknown) =>
  String(key)
    .replace(/[^A-Za-z0-9_-]/g, "")
    .slice(0, 24);

function readPart(entry: Record<string, unknown>, index: number): SplitPart {
  const place = index + 1;
  return {
    key: cleanKey(entry.key ?? "") || `lane-${place}`,
    name: String(entry.name ?? `Lane ${place}`).slice(0, 40),
    goal: String(entry.goal ?? "").trim(),
    deps: Array.isArray(entry.depends_on) ? entry.depends_on.map(cleanKey) : [],
  };
}

/** The array between the first "[" and the last "]"; null when there is none, or an empty one. */
function arrayInText(text: string): unknown[] | null {
  const start = text.indexOf("[");
  const end = text.lastIndexOf("]");
  // A "[" without any "]" ends here as well, since lastIndexOf then gives -1, which is below
  // start.
  if (start === -1 || end < start) return null;
  const parsed = JSON.parse(text.slice(start, end + 1)) as unknown;
  return Array.isArray(parsed) && parsed.length > 0 ? parsed : null;
}

/** Whether every part comes up in the end when each waits for those that it depends on. */
function canAllStart(parts: readonly SplitPart[]): boolean {
  const started = new Set<string>();
  // Each round starts at least one more part unless the rest are stuck, so as many rounds as parts
  // are enough. With a waiting for b and b for a, nothing starts and 0 is not 2.
  for (let round = 0; round < parts.length; round++) {
    for (const { key, deps } of parts) if (deps.every((dep) => started.has(dep))) started.add(key);
  }
  return started.size === parts.length;
}

/** null for an answer that makes no sound split. */
export function parsePlanLanes(reply: string, plan: string): PlanLane[] | null {
  let parts: SplitPart[];
  // Catches broken JSON and entries such as null, whose fields can't be read.
  try {
    const entries = arrayInText(reply);
    if (!entries) return null;
    parts = entries.slice(0, MAX_PLAN_LANES).map((entry, i) => readPart(entry as Record<string, unknown>, i));
  } catch {
    return null;
  }
  const keys = new Set(parts.map(({ key }) => key));
  if (keys.size < parts.length || parts.some(({ goal }) => !goal)) return null;
  // Has to come before canAllStart: a lane that waits for itself, or for a key that isn't among
  // the lanes kept, could never start and would spoil the whole split.
  for (const part of parts) part.deps = part.deps.filter((dep) => dep !== part.key && keys.has(dep));
  return canAllStart(parts) ? parts.map((part) => toLane(part, parts, plan)) : null;
}

function toLane(part: SplitPart, parts: readonly SplitPart[], plan: string): PlanLane {
  const others = parts.filter((other) => other !== part);
  const goal = [
    part.goal,
    "",
    `You are one of ${parts.length} agents building this plan at the same time in the same repository. Only do your lane; the others are:`,
    ...others.map((other) => `- ${other.name}: ${other.goal.slice(0, 200)}`),
    "",
    "The whole plan, for reference:",
    "<plan>",
    plan.slice(0, LANE_PLAN_LENGTH),
    "</plan>",
  ].join("\n");
  return { key: part.key, name: part.name, role: "worker", mode: "build", depends_on: part.deps, goal };
}

/** null when the plan is better built by one agent. */
export async function splitPlan(plan: string): Promise<PlanLane[] | null> {
  const question = { role: "user" as const, content: planSplitPrompt(plan) };
  // A failed request ends like an answer without an array: the result is null and
  // buildPlanInParallel falls back to one agent.
  const reply = await chatOnce([question], undefined, { model_class: "chat-fast" }).catch(() => "");
  return parsePlanLanes(reply, plan);
}
