/*
 * Turns a question into an action to confirm, an answer, or an answer followed by the offer to
 * post it. The proposal is looked for first, because a task or a message in the person's own words
 * needs no answer. Otherwise the events of the answer pass straight through while their words and
 * targets are gathered for the action.
 */
import type { Target } from "../../../src/lib/target.ts";
import type { VaroAction } from "../../../src/lib/varo/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { proposeAction } from "./actions.ts";
import { type AnswerEvent, answer, NOTHING_FOUND, type Turn, targetsOf } from "./answer.ts";
import { withoutMarks } from "./citations.ts";
import { findProposal } from "./proposals.ts";

interface Asked {
  question: string;
  history: readonly Turn[];
  signal: AbortSignal;
}

/** An answer, an action to confirm, or an answer that can then be posted. */
export async function* ask(
  services: Services,
  account: Account,
  asked: Asked,
): AsyncGenerator<AnswerEvent | { kind: "action"; action: VaroAction }> {
  const { db } = services;
  // A small model may fail at this and still answer.
  const proposal = await findProposal(services, account, asked.question, asked.signal).catch(() => null);
  if (proposal?.kind === "run_task" || proposal?.text) {
    yield { delta: "I can do that for you. Is this right?" };
    yield { kind: "action", action: proposeAction(db, account, proposal) };
    return;
  }
  let text = "";
  // The empty list that may close an answer takes nothing away here, so passages that were found
  // but not cited count as well when the action is confirmed.
  const sources: Target[] = [];
  for await (const event of answer(services, account, asked)) {
    if ("delta" in event) text += event.delta;
    else sources.push(...targetsOf(event.sources));
    yield event;
  }
  // Compares the start, because a note about unread texts may follow the sentence.
  if (!proposal || text.startsWith(NOTHING_FOUND)) return;
  const answered = { text: withoutMarks(text).trim(), sources };
  yield { kind: "action", action: proposeAction(db, account, proposal, answered) };
}
