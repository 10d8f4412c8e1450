/** Marks of chat templates that a server left in an answer: what ends a turn, and what only frames a part of it. */
import { isInFence, quoteBefore, unfinishedMark } from "./thoughts.ts";

/** What follows is a turn that the model made up. */
const ENDS = [
  "<|im_end|>",
  "<|eot_id|>",
  "<|eom_id|>",
  "<|endoftext|>",
  "<|end_of_text|>",
  "<|end_of_turn|>",
  "<|END_OF_TURN_TOKEN|>",
  "<|end|>",
  "<|return|>",
  "<|user|>",
  "<|observation|>",
  "<end_of_turn>",
  "<turn|>",
  "<eos>",
  "<｜end▁of▁sentence｜>",
];
/** Elements of files are named alike: these end a turn only where nothing but another mark follows. */
const LAST = ["</s>", "[/INST]", "</answer>"];
const FRAMES = [
  "<|begin_of_box|>",
  "<|end_of_box|>",
  "<|begin_of_solution|>",
  "<|end_of_solution|>",
  "<|START_RESPONSE|>",
  "<|END_RESPONSE|>",
  "<|START_TEXT|>",
  "<|END_TEXT|>",
];
/** Somebody who writes these into an answer writes a template, or a web page: there, the marks are the text. */
const SUBJECTS = [
  "<|im_start|>",
  "<|start_header_id|>",
  "<|begin_of_text|>",
  "<start_of_turn>",
  "<|system|>",
  "<bos>",
  "<s>",
  "<answer>",
  "[INST]",
];
const MARKS = [...ENDS, ...LAST, ...FRAMES, ...SUBJECTS];

export class TurnEnd {
  readonly #marks: readonly string[];
  #held = "";
  #before = "";
  #state: "open" | "ended" | "untouched" = "open";

  /** `asked`: what the model was asked. Marks that stand in there are what this is about. */
  constructor(asked = "") {
    this.#marks = MARKS.filter((mark) => !asked.includes(mark));
  }

  add(text: string): string {
    this.#held += text;
    let ready = "";
    while (this.#state === "open") {
      const next = this.#marks
        .map((mark) => ({ mark, at: this.#held.indexOf(mark) }))
        .filter(({ at }) => at >= 0)
        .sort((a, b) => a.at - b.at)[0];
      if (!next) {
        const open = Math.max(0, ...this.#marks.map((mark) => unfinishedMark(this.#held, mark)));
        return ready + this.#release(this.#held.length - open);
      }
      ready += this.#release(next.at);
      if (LAST.includes(next.mark)) {
        const rest = this.#held.slice(next.mark.length).trimStart();
        if (this.#marks.some((mark) => mark.startsWith(rest))) return ready;
        if (!this.#marks.some((mark) => rest.startsWith(mark))) {
          ready += this.#release(next.mark.length);
          continue;
        }
      }
      const [line = "", ...others] = this.#held.slice(next.mark.length).split("\n");
      const quote = quoteBefore(this.#before);
      const isQuoted = quote !== "" && line.includes(quote);
      if (SUBJECTS.includes(next.mark)) this.#state = "untouched";
      else if (isQuoted || isInFence(this.#before)) ready += this.#release(next.mark.length);
      // An answer may also end with a quotation.
      else if (quote && others.length === 0) return ready;
      else if (FRAMES.includes(next.mark)) this.#held = this.#held.slice(next.mark.length);
      else this.#state = "ended";
    }
    return ready + this.end();
  }

  /** What was kept back. */
  end(): string {
    const isLast = this.#state === "open" && [...ENDS, ...LAST].some((mark) => this.#held.startsWith(mark));
    const isEnd = this.#state === "ended" || (isLast && !isInFence(this.#before));
    const rest = isEnd ? "" : this.#held;
    this.#held = "";
    return rest;
  }

  #release(length: number): string {
    const text = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    this.#before += text;
    return text;
  }
}
