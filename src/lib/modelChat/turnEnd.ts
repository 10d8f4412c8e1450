/** Marks of chat templates that a server left in an answer: what ends a turn, and what only frames a part of it. */
import { HeldText } from "./heldText.ts";
import { isInFence, quoteBefore } from "./thoughts.ts";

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
  readonly #held = new HeldText();
  #state: "open" | "ended" | "untouched" = "open";

  /** `asked`: what the model was asked. Marks that stand in there are what this is about. */
  constructor(asked = "") {
    this.#marks = MARKS.filter((mark) => !asked.includes(mark));
  }

  add(text: string): string {
    const held = this.#held;
    held.text += text;
    let ready = "";
    while (this.#state === "open") {
      const next = held.upTo(this.#marks);
      ready += next.ready;
      const { mark } = next;
      if (!mark) return ready;
      const behind = held.text.slice(mark.length);
      if (LAST.includes(mark)) {
        const rest = behind.trimStart();
        if (this.#marks.some((other) => other.startsWith(rest))) return ready;
        if (!this.#marks.some((other) => rest.startsWith(other))) {
          ready += held.release(mark.length);
          continue;
        }
      }
      const [line = "", ...others] = behind.split("\n");
      const quote = quoteBefore(held.before);
      const isQuoted = quote !== "" && line.includes(quote);
      if (SUBJECTS.includes(mark)) this.#state = "untouched";
      else if (isQuoted || isInFence(held.before)) ready += held.release(mark.length);
      // An answer may also end with a quotation.
      else if (quote && others.length === 0) return ready;
      else if (FRAMES.includes(mark)) held.drop(mark.length);
      else this.#state = "ended";
    }
    return ready + this.end();
  }

  /** What was kept back. */
  end(): string {
    const { text, before } = this.#held;
    const isLast = this.#state === "open" && [...ENDS, ...LAST].some((mark) => text.startsWith(mark));
    const isEnd = this.#state === "ended" || (isLast && !isInFence(before));
    const rest = this.#held.drop();
    return isEnd ? "" : rest;
  }
}
