import { randomUUID } from "node:crypto";
import { INTERRUPTED, MORE_FOLLOWS, NOT_BEGUN, RAN_IN_PART } from "../../src/lib/agentWords.ts";
import type { EventImage } from "../../src/lib/sessionEvents.ts";
import type { PlannedEdit } from "../changes/plannedEdit.ts";
import { type AssistantMessage, type Message, userMessage } from "../model/conversation.ts";
import type { Standing } from "./instructions.ts";
import { transcript } from "./transcript.ts";

/** A message, with what of it are the user's own words: they outlast every shortening. `prompt` names a prompt. */
export type Entry = Message & { said?: string[]; prompt?: string };

export interface Task {
  title: string;
  status: string;
}

export interface CallResult {
  output: string;
  images?: EventImage[] | undefined;
}

/** All that is known of an agent's work at one moment. */
export interface HistoryState {
  entries: Entry[];
  /** What the user has said and the agent hasn't heard yet. */
  waiting: string[];
  /** The answer that the model is giving, as far as it has come. */
  writing: string;
  /** Calls of the last answer: how many were begun, and what came of them, by their place in it. */
  begun: number;
  results: Map<number, CallResult>;
  /** What the call that was begun last is about to write. */
  edit: PlannedEdit | null;
  /** That call may change any file, and tells what it has changed at its end. */
  isChanging: boolean;
  tasks: Task[];
  changed: string[];
  /** What the agent was told before the conversation. */
  standing: Standing | null;
  /** Agents that work on a part and haven't reported yet. */
  parts: Map<string, { name: string; state: HistoryState }>;
}

/** One change of the state, as it is stored. */
export interface HistoryStep {
  /** How many of the entries stay, before others are added. */
  keep?: number;
  add?: Entry[];
  waiting?: string[];
  /** More of the answer; null when it begins anew. */
  writing?: string | null;
  begun?: number;
  result?: CallResult & { call: number };
  edit?: PlannedEdit;
  changing?: true;
  /** The answer's calls are through; the text is a hint for the model, or "". */
  close?: string;
  tasks?: Task[];
  /** Further files. */
  changed?: string[];
  standing?: Standing | null;
  /** Null: this agent has reported. */
  part?: { id: string /** For a new one. */; name?: string; step: HistoryStep | null };
}

const ACCOUNT_LIMIT = 8000;

export const emptyHistory = (entries: Entry[] = []): HistoryState => ({
  entries,
  waiting: [],
  writing: "",
  begun: 0,
  results: new Map(),
  edit: null,
  isChanging: false,
  tasks: [],
  changed: [],
  standing: null,
  parts: new Map(),
});

/**
 * A message of the user's side after what is there. Many servers refuse one that follows another or a tool's
 * result, so the agent says a word between them.
 */
export const asNext = (entries: readonly Entry[], message: Entry): Entry[] =>
  entries.length === 0 || entries.at(-1)?.role === "assistant"
    ? [message]
    : [{ role: "assistant", content: MORE_FOLLOWS }, message];

function openCalls({ entries }: HistoryState): NonNullable<AssistantMessage["tool_calls"]> {
  const last = entries.at(-1);
  return (last?.role === "assistant" && last.tool_calls) || [];
}

/** The tool whose result are the user's words. */
export const ASK_USER = "ask_user";

const nameOf = (call: NonNullable<AssistantMessage["tool_calls"]>[number]) =>
  call.type === "function" ? call.function.name : "";

/** The results in the order of their calls, as the protocol has them. */
function closeCalls(state: HistoryState, hint: string): void {
  const calls = openCalls(state);
  const { entries, results, begun } = state;
  for (const [index, call] of calls.entries()) {
    const answer = results.get(index)?.output;
    const content = answer ?? (index < begun ? RAN_IN_PART : NOT_BEGUN);
    const isLast = index === calls.length - 1;
    entries.push({
      role: "tool",
      tool_call_id: call.id,
      content: isLast && hint ? `${content}\n\n(${hint})` : content,
      // What the user answers to a question is said like any message.
      ...(answer && nameOf(call) === ASK_USER && { said: [answer] }),
    });
  }
  // The protocol has no images in tool results.
  const images = calls.flatMap((_, index) => results.get(index)?.images ?? []);
  if (images.length > 0) {
    const message = userMessage("The images from the tools above:", images);
    entries.push(...asNext(entries, message));
  }
  state.begun = 0;
  state.results = new Map();
}

export function applyStep(state: HistoryState, step: HistoryStep): void {
  const { part } = step;
  if (part) {
    if (part.name !== undefined) state.parts.set(part.id, { name: part.name, state: emptyHistory() });
    // A helper that was given up may still have something to tell.
    const known = state.parts.get(part.id);
    if (known && part.step) applyStep(known.state, part.step);
    if (!part.step) state.parts.delete(part.id);
  }
  if (step.close !== undefined) closeCalls(state, step.close);
  if (step.keep !== undefined) state.entries = state.entries.slice(0, step.keep);
  if (step.add) {
    state.entries.push(...step.add);
    state.writing = "";
  }
  if (step.writing !== undefined) state.writing = step.writing === null ? "" : state.writing + step.writing;
  if (step.result) state.results.set(step.result.call, step.result);
  if (step.begun !== undefined || step.result || step.close !== undefined) {
    state.edit = null;
    state.isChanging = false;
  }
  state.edit = step.edit ?? state.edit;
  state.isChanging ||= step.changing === true;
  state.begun = step.begun ?? state.begun;
  state.waiting = step.waiting ?? state.waiting;
  state.tasks = step.tasks ?? state.tasks;
  state.standing = step.standing ?? state.standing;
  if (step.changed) state.changed = [...new Set([...state.changed, ...step.changed])];
}

/** Whether the agent was at work when the state was stored. */
export const isUnfinished = (state: HistoryState): boolean =>
  state.entries.length > 0 &&
  (state.entries.at(-1)?.role !== "assistant" ||
    openCalls(state).length > 0 ||
    state.writing !== "" ||
    state.waiting.length > 0 ||
    state.parts.size > 0);

/** Whether files may have changed without a word of it, by this agent or one that works on a part. */
export const hasUntoldChanges = ({ isChanging, parts }: HistoryState): boolean =>
  isChanging || [...parts.values()].some(({ state }) => hasUntoldChanges(state));

/** What an agent did that can't report any more. */
function account({ name, state }: { name: string; state: HistoryState }): string {
  if (openCalls(state).length > 0) closeCalls(state, "");
  const inner = [...state.parts.values()].map(account);
  return [
    `The agent ${name} worked on a part of this. What it did:`,
    transcript(state.entries.slice(1), ACCOUNT_LIMIT) || "nothing.",
    ...inner,
  ].join("\n\n");
}

/** An edit whose call was cut off before it could say what came of it. */
export interface CutEdit {
  /** "" for a call of another agent. */
  tool: string;
  edit: PlannedEdit;
  /** The file has it: the call counts as done. */
  finish: () => void;
}

export interface Part {
  id: string;
  history: History;
  /** What was done, for whoever gets no report. */
  giveUp: () => string;
  end: () => void;
}

/** What happened to an agent: each step is kept for good before the next one begins. */
export class History {
  readonly state: HistoryState;
  readonly #record: (step: HistoryStep) => void;
  readonly #parent: History | null;

  /** `record` applies the step to the state and stores it. */
  constructor(state: HistoryState, record: (step: HistoryStep) => void, parent: History | null = null) {
    this.state = state;
    this.#record = record;
    this.#parent = parent;
  }

  get entries(): readonly Entry[] {
    return this.state.entries;
  }

  get hasNews(): boolean {
    return this.state.waiting.length > 0;
  }

  /** A history for an agent that works on a part. It is kept until the agent's report tells enough. */
  part(name: string): Part {
    const id = randomUUID();
    this.#record({ part: { id, name, step: {} } });
    const { state } = this.state.parts.get(id) as { state: HistoryState };
    return {
      id,
      history: this.#historyOf(id, state),
      giveUp: () => account({ name, state }),
      end: () => this.#record({ part: { id, step: null } }),
    };
  }

  #historyOf(part: string, state: HistoryState): History {
    return new History(state, (step) => this.#record({ part: { id: part, step } }), this);
  }

  /** Puts something from the application, not the user, before the newest message. */
  preface(text: string): void {
    const last = this.entries.at(-1);
    if (!text || last?.role !== "user") return;
    const { content } = last;
    const all =
      typeof content === "string" ? `${text}\n\n${content}` : [{ type: "text" as const, text }, ...content];
    this.replace(this.entries.length - 1, [{ ...last, content: all }]);
  }

  add(...entries: Entry[]): void {
    this.#record({ add: entries });
  }

  /** Puts others in the place of all entries from this one on. */
  replace(from: number, entries: Entry[]): void {
    this.#record({ keep: from, add: entries });
  }

  /** The user's prompt. */
  ask(message: Message, words: string, name?: string): void {
    const prompt = { ...message, said: [words], ...(name && { prompt: name }) };
    this.add(...asNext(this.entries, prompt));
  }

  /** The user says something while the agent works. */
  say(words: string): void {
    this.#record({ waiting: [...this.state.waiting, words] });
  }

  /** The agent hears what the user has said meanwhile. */
  hear(): void {
    const { waiting, entries } = this.state;
    if (waiting.length === 0) return;
    const message = { ...userMessage(waiting.join("\n\n")), said: waiting };
    this.#record({ waiting: [], add: asNext(entries, message) });
  }

  write(text: string): void {
    this.#record({ writing: text });
  }

  writeAnew(): void {
    if (this.state.writing) this.#record({ writing: null });
  }

  /** Notes how many of the answer's calls are begun. */
  begin(calls: number): void {
    this.#record({ begun: calls });
  }

  /** `part`: the helper's history that ends with this result, which tells what the helper did. */
  finish(call: number, { output, images }: CallResult, part?: string): void {
    this.#record({
      result: { call, output, ...(images?.length && { images }) },
      ...(part && { part: { id: part, step: null } }),
    });
  }

  planEdit(edit: PlannedEdit): void {
    this.#record({ edit });
  }

  beginChanging(): void {
    this.#record({ changing: true });
  }

  close(hint: string): void {
    this.#record({ close: hint });
  }

  setStanding(standing: Standing): void {
    this.#record({ standing });
  }

  setTasks(tasks: Task[]): void {
    this.#record({ tasks });
  }

  /** What helpers change is also the work of who sent them. */
  noteChange(path: string): void {
    if (!this.state.changed.includes(path)) this.#record({ changed: [path] });
    this.#parent?.noteChange(path);
  }

  /** The edits of this agent, and of those that work on a part for it, that were cut off. */
  get cutEdits(): CutEdit[] {
    const { edit, begun, parts } = this.state;
    const call = openCalls(this.state)[begun - 1];
    const finish = () => edit && this.finish(begun - 1, { output: edit.output });
    return [
      ...(edit && call ? [{ tool: nameOf(call), edit, finish }] : []),
      ...[...parts].flatMap(([id, { state }]) =>
        this.#historyOf(id, state).cutEdits.map((cut) => ({ ...cut, tool: "" })),
      ),
    ];
  }

  /** After an end of any kind: leaves everything so that another turn can go on from it. */
  settle(): void {
    const { state } = this;
    if (!isUnfinished(state)) return;
    if (openCalls(state).length > 0) this.close("");
    if (state.waiting.length > 0) {
      if (state.writing) this.add({ role: "assistant", content: state.writing });
      this.hear();
    }
    const accounts = [...state.parts.values()].map(account);
    const content = [state.writing, INTERRUPTED, ...accounts].filter(Boolean).join("\n\n");
    this.add({ role: "assistant", content });
    for (const id of [...state.parts.keys()]) this.#record({ part: { id, step: null } });
  }
}
