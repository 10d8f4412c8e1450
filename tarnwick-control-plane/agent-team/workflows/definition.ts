/** What a workflow consists of, and what keeps one from running. */

import { z } from "zod";
import {
  CONDITION_OPERATORS,
  WORKFLOW_TRIGGERS,
  type WorkflowDefinition,
  type WorkflowStep,
} from "../../../src/lib/agentTeam/records.ts";
import { messageOf } from "../../../src/lib/messageOf.ts";
import { nextTime } from "../../clock/clock.ts";
import type { Database } from "../../shared/database.ts";
import { listAgents } from "../agents.ts";

const base = {
  id: z.string().regex(/^\w{1,40}$/, "This isn't the id of a step."),
  name: z.string().max(120).optional(),
};
const step = z.discriminatedUnion("type", [
  z.object({
    ...base,
    type: z.literal("agent"),
    agent_id: z.string(),
    title: z.string().max(200),
    instructions: z.string().max(20_000),
  }),
  z.object({
    ...base,
    type: z.literal("approval"),
    message: z.string().max(4000).default(""),
    timeout_hours: z.number().default(24),
  }),
  z.object({ ...base, type: z.literal("wait"), minutes: z.number().default(60) }),
  z.object({
    ...base,
    type: z.literal("condition"),
    source: z.string(),
    op: z.enum(CONDITION_OPERATORS),
    value: z.string().max(4000).default(""),
    // biome-ignore lint/suspicious/noThenProperty: the form of stored workflows
    then: z.string(),
    else: z.string(),
  }),
]);

/** A draft may be incomplete. */
export const workflowDefinition: z.ZodType<WorkflowDefinition> = z.object({
  trigger: z.object({
    kind: z.enum(WORKFLOW_TRIGGERS),
    cron: z.string().max(200).optional(),
  }),
  steps: z.array(step).max(100, "A workflow takes 100 steps at most."),
});

/** Where a condition may lead to besides steps. */
export const END = "end";

export const nameOfStep = ({ name, id }: WorkflowStep): string => name?.trim() || id;

/** Sentences on everything that must be mended before the workflow can run; none when it can. */
export function findProblems(
  db: Database,
  tenantId: string,
  { trigger, steps }: WorkflowDefinition,
): string[] {
  const ids = steps.map(({ id }) => id);
  const agents = listAgents(db, tenantId).map(({ id }) => id);
  const problems: string[] = [];
  if (steps.length === 0) problems.push("The workflow has no steps");
  if (new Set(ids).size < ids.length) problems.push("Two steps have the same id");
  if (trigger.kind === "schedule") {
    try {
      nextTime(trigger.cron ?? "", new Date());
    } catch (error) {
      problems.push(messageOf(error).replace(/\.$/, ""));
    }
  }
  const leadsOn = (target: string) => target === END || ids.includes(target);
  for (const one of steps) {
    const add = (problem: string) => problems.push(`“${nameOfStep(one)}” ${problem}`);
    if (one.type === "agent") {
      if (!agents.includes(one.agent_id)) add("needs a team member");
      if (!one.title.trim()) add("needs a title");
      if (!one.instructions.trim()) add("needs instructions");
      for (const name of placeholdersIn(`${one.title}\n${one.instructions}`)) {
        if (!isKnown(name, ids)) add(`uses {{${name}}}, which doesn't exist`);
      }
    } else if (one.type === "approval") {
      if (!(one.timeout_hours >= 1 && one.timeout_hours <= 168)) add("must wait between 1 and 168 hours");
    } else if (one.type === "wait") {
      if (!(one.minutes >= 1 && one.minutes <= 10_080)) add("must wait between 1 and 10080 minutes");
    } else {
      if (!ids.includes(one.source)) add("needs a step whose result it looks at");
      if (!leadsOn(one.then) || !leadsOn(one.else)) add("leads to a step that doesn't exist");
    }
  }
  return problems;
}

const PLACEHOLDER = /\{\{([^{}]*)\}\}/g;
const INPUT = /^input\.([\w-]+)$/;
const OUTPUT = /^steps\.(\w+)\.output$/;

const placeholdersIn = (text: string) => [...text.matchAll(PLACEHOLDER)].map(([, name = ""]) => name.trim());
const replacePlaceholders = (text: string, textOf: (name: string) => string) =>
  text.replace(PLACEHOLDER, (_all, name: string) => textOf(name.trim()));
const isKnown = (name: string, ids: readonly string[]) =>
  INPUT.test(name) || ids.includes(OUTPUT.exec(name)?.[1] ?? "");

/** What placeholders stand for. */
export interface RunValues {
  input: Record<string, unknown>;
  /** By the id of the step. */
  outputs: Record<string, string>;
}

function textFor(name: string, { input, outputs }: RunValues): string {
  const field = INPUT.exec(name)?.[1];
  const [record, key] = field === undefined ? [outputs, OUTPUT.exec(name)?.[1] ?? ""] : [input, field];
  const value = Object.hasOwn(record, key) ? record[key] : "";
  return typeof value === "string" ? value : JSON.stringify(value);
}

/** For people. Each value is put in once; what looks like a placeholder in it stays text. */
export const fillIn = (text: string, values: RunValues): string =>
  replacePlaceholders(text, (name) => textFor(name, values));

/** For the model: values come from outside, so the text only names them, and they go along as data. */
export function nameValues(text: string, values: RunValues) {
  const names = [...new Set(placeholdersIn(text))];
  return {
    text: replacePlaceholders(text, (name) => `“${name}” (see the data)`),
    data: names.map((name) => ({ title: name, text: textFor(name, values) })),
    /** The steps whose results are among them. */
    steps: names.flatMap((name) => OUTPUT.exec(name)?.[1] ?? []),
  };
}
