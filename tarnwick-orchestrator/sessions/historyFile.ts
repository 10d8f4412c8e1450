import path from "node:path";
import {
  applyStep,
  emptyHistory,
  History,
  type HistoryState,
  type HistoryStep,
  isUnfinished,
} from "../agent/history.ts";
import type { Message } from "../model/conversation.ts";
import { messageText } from "../model/conversation.ts";
import { LineFile } from "./lineFile.ts";

/** The history of a session's agent, with a file that holds each step before the next one begins. */
export class HistoryFile {
  readonly history: History;
  readonly #lines: LineFile;
  /** While an agent works: it may do nothing more when a step can't be kept. */
  isStrict = false;
  /** The name of the prompt that came last; "" where none has one. */
  newestPrompt = "";

  /** A new file begins with `earlier`. */
  constructor(folder: string, earlier: HistoryStep = {}) {
    const lines = new LineFile(path.join(folder, "history.jsonl"));
    lines.mend();
    const state = emptyHistory();
    const apply = (step: HistoryStep) => {
      applyStep(state, step);
      this.newestPrompt = step.add?.findLast(({ prompt }) => prompt)?.prompt ?? this.newestPrompt;
    };
    const record = (step: HistoryStep) => {
      lines.append(JSON.stringify(step));
      apply(step);
      if (this.isStrict && lines.problem) throw new Error(lines.problem);
    };
    const steps = lines.read();
    for (const step of steps) apply(JSON.parse(step));
    if (steps.length === 0) record(earlier);
    this.history = new History(state, record);
    this.#lines = lines;
  }

  get isUnfinished(): boolean {
    return isUnfinished(this.history.state);
  }

  /** Whether the disk holds the whole history. */
  get isKept(): boolean {
    return !this.#lines.problem;
  }

  /** What was before that prompt, whatever has been shortened since. Null when it never came here. */
  before(prompt: string): HistoryStep | null {
    const state = emptyHistory();
    for (const line of this.#lines.read()) {
      const step = JSON.parse(line) as HistoryStep;
      const at = step.add?.findIndex((entry) => entry.prompt === prompt) ?? -1;
      applyStep(state, at === -1 ? step : { ...step, add: step.add?.slice(0, at) ?? [] });
      if (at !== -1) return copyOf(state);
    }
    return null;
  }

  /** Closes the file until the next step. */
  close(): void {
    this.#lines.close();
  }
}

/** What another session can begin with. */
export const copyOf = ({ entries, tasks, changed, standing }: HistoryState): HistoryStep => ({
  add: [...entries],
  tasks,
  changed,
  standing,
});

/** Records of earlier versions hold the conversation themselves, without telling what the user said. */
export const fromMessages = (messages: readonly Message[] = []): HistoryStep => ({
  add: messages.map((message) =>
    message.role === "user" ? { ...message, said: [messageText(message)] } : message,
  ),
});
