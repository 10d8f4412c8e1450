/** What each event of a session changes in the thread's rows. */
import { WORKING } from "../../lib/agentWords.ts";
import type { SessionEvent, SessionEventOf, SessionEventType } from "../../lib/sessionEvents.ts";
import { stripActionBlocks } from "./assistantText.ts";
import { endRows } from "./endedRows.ts";
import { addFileRow } from "./fileRows.ts";
import {
  addNote,
  addRow,
  addText,
  cardRow,
  flush,
  newSpeaker,
  type Speaker,
  type ThreadFold,
} from "./foldState.ts";
import { callKey, foldCall, foldDiff, foldResult, foldTerminal } from "./foldTools.ts";
import { normalizeQuestionAnswers } from "./questionAnswers.ts";
import { appendRow, editCard, editRow, replaceRows } from "./rowList.ts";
import { hasExtension, progressiveVerb, shortenPath } from "./toolCall.ts";
import { classifyToolName } from "./toolNames.ts";
import type { RequestCard, TodosCard } from "./types.ts";

/**
 * Ties each handler to the event of its own type. The entries are optional: an event type without
 * a handler leaves the fold as it is.
 */
type Handlers = {
  [T in SessionEventType]?: (fold: ThreadFold, event: SessionEventOf<T>, speaker: Speaker) => void;
};

const HANDLERS: Handlers = {
  session_started(fold, _event, speaker) {
    // A further attempt at the same prompt: what ended the one before isn't the turn's end.
    if (!fold.failed) return;
    // The note comes last so that it isn't among the rows that endAttempt ends.
    fold.failed = "";
    flush(speaker);
    endAttempt(fold);
    addNote(speaker, "refresh", "Taken up again after an interruption");
  },
  plan(fold, { steps }) {
    fold.thinking.push(...(steps ?? []));
    // Closes the line, so that the next reasoning text starts a new one and isn't glued to the
    // last step.
    fold.isLineOpen = false;
  },
  status(fold, { label }) {
    if (label) {
      // The general working label shows as the live label but isn't kept among the thoughts.
      if (label !== WORKING) fold.thinking.push(label);
      fold.liveLabel = label;
    }
    fold.isLineOpen = false;
  },
  token(_fold, { text }, speaker) {
    speaker.text += text ?? "";
  },
  thinking: foldThinking,
  intent(_fold, { text, report }, speaker) {
    flush(speaker);
    addText(speaker, text ?? "", report);
  },
  round_summary(_fold, { retracted }, speaker) {
    // Must come before the flush, which would otherwise still find the retracted text.
    if (retracted) speaker.text = "";
    flush(speaker);
  },
  section_title: (_fold, { text }, speaker) => addNote(speaker, "chevron-right", text),
  checkpoint(_fold, { label }, speaker) {
    const verb = label || "Checkpoint";
    addRow(speaker, { type: "sys", icon: "pin", verb, target: "", isReport: true });
  },
  agent_spawned(fold, { agent_id, name, role }, speaker) {
    if (agent_id) fold.names.set(agent_id, name);
    addNote(speaker, "chevron-right", name, `(${role})`);
  },
  steered: (_fold, { message }, speaker) => addNote(speaker, "comment", "You, while it worked:", message),
  handoff: (_fold, { from, to, reason }, speaker) =>
    addNote(speaker, "arrow-right", `${from} → ${to}`, reason),
  agent_completed(fold, { agent_id, summary }, speaker) {
    // One of several has given its report; the turn's answer is said for all of them.
    if (speaker !== fold.main || (agent_id && fold.names.has(agent_id))) return;
    fold.summary = summary ?? "";
    // The summary is mostly what was just said; it must not stand there twice.
    if (stripActionBlocks(speaker.text) === stripActionBlocks(fold.summary)) speaker.text = "";
  },
  agent_failed(fold, { agent_id, error }, speaker) {
    const name = agent_id && fold.names.get(agent_id);
    // The others go on, so the turn has not failed.
    if (name) addText(speaker, `**${name}** failed: ${error}`, true);
    else if (speaker === fold.main) fold.failed = error ?? "";
  },
  session_completed(_fold, { merged = 0, rejected = 0 }, speaker) {
    flush(speaker);
    // Of a single agent the thread's last line says the same.
    if (merged + rejected > 1)
      addNote(speaker, "check", "Session done", `${merged} finished · ${rejected} failed`);
  },
  tool_call: foldCall,
  tool_result: foldResult,
  diff: foldDiff,
  unclear_changes(fold, { paths }, speaker) {
    // Each path is told once per fold; an event that brings only known paths adds no row.
    const news = paths.filter((path) => !fold.unclear.has(path));
    if (news.length === 0) return;
    for (const path of news) fold.unclear.add(path);
    // Up to three paths are listed by name; four become "4 files".
    const target = news.length > 3 ? `${news.length} files` : news.join(", ");
    const verb = "Also changed while its commands ran, it can't be told by whom:";
    addRow(speaker, { type: "sys", icon: "question", verb, target, isReport: true });
  },
  // An operation may come as two events, one in flight and one with its outcome. The first adds a
  // row and remembers it on the speaker; the second fills in that row. An outcome without a
  // matching start gets a row of its own.
  operation(fold, event, speaker) {
    // `path` has to stand before `target`, whose default reads it.
    const { tool: kind = "other", path, target = path ?? "", icon, verb = "" } = event;
    const { symbol, ok, inflight, add, del } = event;
    // `add` and `del` are left out when undefined, so that assigning the outcome doesn't wipe
    // counts the row already has.
    const outcome = {
      target,
      ok,
      inflight,
      ...(add !== undefined && { add }),
      ...(del !== undefined && { del }),
    };
    fold.liveLabel = inflight ? `${progressiveVerb(verb)} ${target}`.trim() : "";
    const begun = speaker.operation;
    // Matches by verb and kind, not by target, so the outcome may bring a different target, which
    // then replaces the first.
    if (begun && !inflight && begun.verb === verb && begun.kind === kind) {
      speaker.operation = undefined;
      Object.assign(editRow(begun.node), outcome);
      return;
    }
    const node = addRow(speaker, {
      type: "action",
      kind,
      icon: icon || classifyToolName(kind).icon,
      verb,
      symbol,
      ...outcome,
      ...(path && hasExtension(path) && { path }),
    });
    if (inflight) speaker.operation = { node, verb, kind };
    // The return above skips this for the outcome of a known start, so an operation told in two
    // events adds its file only once.
    if (path && (kind === "create" || kind === "edit")) addFileRow(speaker.files, path, node);
  },
  apply_state(_fold, { symbol, uri, from_lines = 0, to_lines = 0 }, speaker) {
    const label = symbol || (uri && shortenPath(uri));
    addNote(speaker, "edit", describeLineReplacement(from_lines, to_lines, label), uri);
  },
  todos(_fold, { items = [], done, total, current }, speaker) {
    const card: TodosCard = {
      kind: "todos",
      items,
      done: done ?? items.filter(({ status }) => status === "completed").length,
      total: total ?? items.length,
      current,
    };
    if (speaker.todos) editRow(speaker.todos).card = card;
    else speaker.todos = appendRow(speaker.list, cardRow(card));
  },
  terminal: foldTerminal,
  // Gives the helper a card with an inner list and a speaker that writes into it. From then on
  // foldEvent sends events whose `agent_id` is this id there instead of to the main speaker.
  explore_start(fold, { id, subagent, description, model }, speaker) {
    flush(speaker);
    if (!subagent) return;
    const node = appendRow(
      speaker.list,
      cardRow({ kind: "explore", name: subagent, description, model, children: [], done: false }),
    );
    // The owner leads back from the inner list to the card, which explore_end needs to mark it
    // done.
    node.inner = { nodes: [], owner: node };
    fold.helpers.set(id, newSpeaker(node.inner));
  },
  explore_end(fold, { id, ok }) {
    const helper = fold.helpers.get(id);
    if (!helper) return;
    // The helper is flushed while it is still at hand; once deleted, later events with its id go
    // to the main speaker.
    flush(helper);
    fold.helpers.delete(id);
    // Where no such card is found, the changes go into a throwaway object and nothing happens. The
    // other handlers that resolve a request do the same.
    Object.assign(editCard(helper.list.owner, "explore") ?? {}, { done: true, ok });
  },
  confirm_request(fold, { id, title, detail, risk, command, tool, args, options, agent_id }, speaker) {
    // A request that brings no arguments shows those last noted for the same agent and tool.
    const called = tool ? fold.latestArgs.get(callKey(agent_id, tool)) : undefined;
    const request = { id, title, detail, risk, command, tool, args: args ?? called, options };
    addRequest(fold, speaker, { kind: "confirm", ...request }, agent_id);
  },
  confirm_resolved(fold, { id, choice }) {
    Object.assign(editCard(fold.requests.get(id), "confirm") ?? {}, { resolved: choice });
  },
  question: (fold, { id, prompts = [], agent_id }, speaker) =>
    addRequest(fold, speaker, { kind: "question", id, prompts, answered: false }, agent_id),
  question_answered(fold, { id, answers }) {
    const card = editCard(fold.requests.get(id), "question");
    if (!card) return;
    card.answered = true;
    // Answers that can't be normalized leave the card's earlier ones in place, though it still
    // counts as answered.
    card.answers = normalizeQuestionAnswers(answers) ?? card.answers;
  },
  mcp_elicit: (fold, { id, server, message, schema }, speaker) =>
    addRequest(fold, speaker, { kind: "elicit", id, server, message, schema }),
  mcp_elicit_resolved(fold, { id, action, content }) {
    const changes = { resolved: action, ...(content && { sent: content }) };
    Object.assign(editCard(fold.requests.get(id), "elicit") ?? {}, changes);
  },
  iterate_request: (fold, { id, reason }, speaker) =>
    addRequest(fold, speaker, { kind: "iterate", id, reason }),
  iterate_resolved(fold, { id, choice }) {
    Object.assign(editCard(fold.requests.get(id), "iterate") ?? {}, { resolved: choice });
  },
};

/**
 * Picks the speaker as well as the handler: the helper with the event's `agent_id` if one is
 * running, otherwise the main speaker. The cast is needed because the lookup loses the tie between
 * an event's type and its handler.
 */
export function foldEvent(fold: ThreadFold, event: SessionEvent): void {
  const handle = HANDLERS[event.type] as ((...args: unknown[]) => void) | undefined;
  handle?.(fold, event, (event.agent_id && fold.helpers.get(event.agent_id)) || fold.main);
}

/** Nothing of it goes on, and nobody waits any more for what it has asked. */
function endAttempt(fold: ThreadFold): void {
  replaceRows(fold.main.list, (rows) => endRows(rows, { completed: false, hearsAnswers: false }));
  fold.waitingCalls.clear();
  // A late answer to a request of the ended attempt then finds no row to change.
  fold.requests.clear();
}

/**
 * Keeps the new row under the card's id, where the handlers for answers look it up. The asking
 * agent is named only if agent_spawned has made its name known.
 */
function addRequest(fold: ThreadFold, speaker: Speaker, card: RequestCard, from?: string | null): void {
  const agent = from ? fold.names.get(from) : undefined;
  fold.requests.set(card.id, addRow(speaker, cardRow(agent ? { ...card, agent } : card)));
}

const lineCountText = (count: number) => `${count} line${count === 1 ? "" : "s"}`;

const describeLineReplacement = (from: number, to: number, label?: string): string =>
  `Replacing ${lineCountText(from)} with ${lineCountText(to)}${label ? ` in ${label}` : ""}`;

function foldThinking(
  fold: ThreadFold,
  { text, duration_ms, done }: SessionEventOf<"thinking">,
  speaker: Speaker,
): void {
  if (text) {
    addReasoningLines(fold, text);
    const { thought } = speaker;
    // Text joins the open thought only while that is still the last row; after any other row it
    // starts a new one, so the order of events stays visible.
    if (thought && thought === speaker.list.nodes.at(-1)) {
      const row = editRow(thought);
      row.text = (row.text ?? "") + text;
    } else {
      speaker.thought = addRow(speaker, { type: "reasoning", icon: "", verb: "", target: "", text });
    }
    fold.liveLabel = "Thinking";
  }
  // A duration or an end without an open thought has no row to go to.
  if (!speaker.thought) return;
  if (typeof duration_ms === "number") {
    const row = editRow(speaker.thought);
    // The time never shrinks: 1600 ms gives 2 seconds, and a later 900 ms leaves it at 2.
    row.secs = Math.max(row.secs ?? 0, Math.round(duration_ms / 1000));
  }
  if (done) {
    // A thought that ends without a duration gets 0, so `secs` is set on every thought closed
    // here.
    editRow(speaker.thought).secs ??= 0;
    speaker.thought = undefined;
  }
}

/**
 * Blank lines divide the thoughts, and the first piece continues an open line. With "Look at"
 * open, the text " a.ts" followed by a blank line and "Then b" leaves "Look at a.ts" and "Then b".
 */
function addReasoningLines(fold: ThreadFold, text: string): void {
  const [first = "", ...others] = text.split(/\n{2,}/);
  if (fold.isLineOpen && fold.thinking.length > 0) fold.thinking.push(`${fold.thinking.pop()}${first}`);
  else fold.thinking.push(first);
  fold.thinking.push(...others);
  fold.isLineOpen = true;
}
