import { QUOTING_RULE, type QuotedText, readQuotedData } from "../../models/quotedData.ts";
import { failure } from "../../shared/errors.ts";
import type { Conversation } from "../conversation.ts";
import { assistantJobs } from "./assistant.ts";
import { dashboardJobs } from "./dashboards.ts";
import { designJobs } from "./designs.ts";
import { environmentJobs } from "./environments.ts";
import { flowJobs } from "./flows.ts";
import { observabilityJobs } from "./observability.ts";
import { passageJobs } from "./passages.ts";
import { recordJobs } from "./records.ts";
import { teamJobs } from "./team.ts";

/** A question of `askForText`, `askForRecord` or `streamAnswer`. */
export interface ModuleQuestion {
  prompt: string;
  data: QuotedText[];
}

/**
 * How the practice model answers one question of a module: the question's `system` text, and what can honestly be
 * made of prompt and data by plain rules. A text is labeled by itself. A record is an object in the form that was
 * asked for, with `PRACTICE_LABEL` in one of the texts that the user reads.
 */
export type ModuleJob = readonly [system: string, answer: (question: ModuleQuestion) => string | object];

export const PRACTICE_LABEL = "Made by the practice model with plain rules, not by an AI.";

/** Each module keeps its jobs in a file beside this one: `...spacesJobs`. */
export const moduleJobs: readonly ModuleJob[] = [
  ...passageJobs,
  ...teamJobs,
  ...assistantJobs,
  ...dashboardJobs,
  ...designJobs,
  ...recordJobs,
  ...observabilityJobs,
  ...flowJobs,
  ...environmentJobs,
];

/** Undefined when the question comes from elsewhere. */
export function answerModule(
  { system, prompt }: Conversation,
  jobs: readonly ModuleJob[],
): string | undefined {
  // As a paragraph: code about this very rule may stand among the context of a chat.
  if (!system.split("\n\n").includes(QUOTING_RULE)) return undefined;
  const job = jobs.find(([text]) => system.startsWith(text));
  if (!job) {
    throw failure(
      503,
      "The practice model can't do this. Help › Documentation says how to connect a real model.",
    );
  }
  const answer = job[1](readQuotedData(prompt));
  return typeof answer === "string" ? `${answer}\n\n*${PRACTICE_LABEL}*` : JSON.stringify(answer);
}
