/**
 * Reads an answer's text, once and from front to back: what the model thinks, says and calls, where its server leaves all
 * of that in one text, with the marks of the model's own language.
 */
import { isInFence } from "../fences.ts";
import { MarkFinder } from "./markFinder.ts";

export type Spoken =
  | { text: string }
  | { thinking: string }
  /** What seemed to be the answer so far were thoughts; they follow. */
  | { retracted: true };

type Meaning =
  /** Thoughts begin, up to the second mark. */
  | "thought"
  /** Thoughts, but behind the answer's first words an element of a file that the model writes. */
  | "element"
  /** A call begins. */
  | "call"
  /** Before the answer: it says no more than that one begins. */
  | "header"
  /** What follows is a turn that the model made up. */
  | "end"
  /** Elements of files are named alike: it ends a turn only where nothing but another mark follows. */
  | "last"
  /** The mark stands around a part of the answer. */
  | "frame"
  /** Whoever writes this into an answer writes a template, or a web page: there, such marks are the text. */
  | "subject";

/** All that is known of models' marks. That of a new model is one line here. */
const MARKS: readonly [Meaning, mark: string, close?: string][] = [
  ["thought", "<think>", "</think>"],
  ["thought", "<thinking>", "</thinking>"],
  ["element", "<thought>", "</thought>"],
  ["thought", "<seed:think>", "</seed:think>"],
  ["element", "<reasoning>", "</reasoning>"],
  ["thought", "[THINK]", "[/THINK]"],
  ["thought", "◁think▷", "◁/think▷"],
  ["thought", "<mm:think>", "</mm:think>"],
  ["thought", "<|START_THINKING|>", "<|END_THINKING|>"],
  ["thought", "<|begin_of_thought|>", "<|end_of_thought|>"],
  ["thought", "<|inner_prefix|>", "<|inner_suffix|>"],
  ["thought", "<unused94>", "<unused95>"],
  ["thought", "<|channel>thought", "<channel|>"],
  // Channels: whatever isn't the final one was said to nobody.
  ["thought", "<|channel|>analysis<|message|>", "<|end|>"],
  ["thought", "<|channel|>commentary<|message|>", "<|end|>"],
  ["call", "<tool_call>"],
  ["call", "<function="],
  ["call", "<function_calls>"],
  ["call", "<invoke name="],
  ["call", "<start_function_call>"],
  ["call", "<minimax:tool_call>"],
  ["call", "[TOOL_CALLS]"],
  ["call", "<|python_tag|>"],
  ["call", "<|tool_call"],
  ["call", "<｜tool▁call"],
  ["call", "<｜DSML｜"],
  ["call", "<|channel|>commentary to="],
  ["call", "<|START_ACTION|>"],
  ["header", "<|im_start|>assistant"],
  ["header", "<|start_header_id|>assistant<|end_header_id|>"],
  ["header", "<start_of_turn>model"],
  ["header", "<|assistant|>"],
  ["header", "<｜Assistant｜>"],
  ["header", "<|start|>assistant"],
  ["header", "<|channel|>final"],
  ["header", "<|constrain|>json"],
  ["header", "<|message|>"],
  ["end", "<|im_end|>"],
  ["end", "<|eot_id|>"],
  ["end", "<|eom_id|>"],
  ["end", "<|endoftext|>"],
  ["end", "<|end_of_text|>"],
  ["end", "<|end_of_turn|>"],
  ["end", "<|END_OF_TURN_TOKEN|>"],
  ["end", "<|end|>"],
  ["end", "<|return|>"],
  ["end", "<|user|>"],
  ["end", "<|observation|>"],
  ["end", "<end_of_turn>"],
  ["end", "<turn|>"],
  ["end", "<eos>"],
  ["end", "<｜end▁of▁sentence｜>"],
  ["last", "</s>"],
  ["last", "[/INST]"],
  ["last", "</answer>"],
  ["frame", "<|begin_of_box|>"],
  ["frame", "<|end_of_box|>"],
  ["frame", "<|begin_of_solution|>"],
  ["frame", "<|end_of_solution|>"],
  ["frame", "<|START_RESPONSE|>"],
  ["frame", "<|END_RESPONSE|>"],
  ["frame", "<|START_TEXT|>"],
  ["frame", "<|END_TEXT|>"],
  ["subject", "<|im_start|>"],
  ["subject", "<|start_header_id|>"],
  ["subject", "<|begin_of_text|>"],
  ["subject", "<start_of_turn>"],
  ["subject", "<|system|>"],
  ["subject", "<bos>"],
  ["subject", "<s>"],
  ["subject", "<answer>"],
  ["subject", "[INST]"],
];
/** A channel of thoughts whose marks a server has dropped. Only its end shows that it was one. */
const BARE_CHANNEL = { open: "analysis", close: "assistantfinal" };
/** The whole answer may be the record of a call, fenced or not. */
const BARE_CALLS = ["{", "```json", "```tool_call"];

const marksOf = (...meanings: Meaning[]): string[] =>
  MARKS.flatMap(([meaning, mark]) => (meanings.includes(meaning) ? [mark] : []));

export const CALL_MARKS = marksOf("call");
const HEADERS = marksOf("header");
const THOUGHTS = MARKS.flatMap(([, open, close]) => (close ? [{ open, close }] : []));
/** Only the ends of thoughts are heard where a template opens them. */
const CLOSES = THOUGHTS.map(({ close }) => close).filter((close) => close !== "<|end|>");
const OPENING_OF = new Map(THOUGHTS.map(({ open, close }) => [close, open]));
const MEANINGS = new Map<string, Meaning | "close">([
  ...CLOSES.map((close) => [close, "close"] as const),
  ...MARKS.flatMap(([meaning, mark]) => (meaning === "header" ? [] : [[mark, meaning] as const])),
]);

const IN_TEXT = new MarkFinder([...MEANINGS.keys()]);
const WITHOUT_CALLS = new MarkFinder([...MEANINGS.keys()].filter((mark) => !CALL_MARKS.includes(mark)));
const ANY_CLOSE = new MarkFinder(CLOSES);
const FINDERS = new Map(
  [...THOUGHTS, BARE_CHANNEL].map(({ close }) => [close, new MarkFinder([close])] as const),
);

/** How far behind a mark its quotation may end. */
const QUOTED_LENGTH = 300;
const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);

export interface AnswerOptions {
  /** Earlier answers of this model began with thoughts that nothing marked. */
  startsThinking?: boolean | undefined;
  /** The request as JSON. Marks that stand in there may be what this is about. */
  asked?: string;
  /** Calls are looked for. */
  mayCall?: boolean;
}

export class AnswerText {
  /** "start": only blanks so far, so that thoughts may begin. "call": all that follows may be calls. */
  #state: "start" | "thinking" | "text" | "call" | "over" = "start";
  readonly #asked: string;
  readonly #mayCall: boolean;
  /** What has come and isn't read yet. */
  #held = "";
  /** What was said since the last thoughts, and the line on which that ends. */
  #said = "";
  #line = "";
  #isFenced = false;
  /** Nothing more comes, so that nothing has to be waited for. */
  #isWhole = false;
  #isAboutTemplates = false;
  #hasThought = false;
  #isBehindMark = false;
  /** The mark with which the present thoughts began. */
  #opening = "";
  #thought = "";
  #closes = ANY_CLOSE;
  /** The present text counts as thoughts only if their end comes. */
  #isDoubtful = false;
  /** Nobody said that these are thoughts; models that begin so were seen. */
  #isAssumed = false;
  /** The model's template begins the thoughts, so that only their end is heard. */
  opensUnheard = false;
  /** Such thoughts were expected, and none came. */
  speaksAtOnce = false;
  /** The server sends thoughts by themselves, so that none are in the text. */
  thinksApart = false;
  /** What began like a call, at the beginning of a line, and is more or less than calls. */
  unread = "";

  constructor({ startsThinking = false, asked = "", mayCall = false }: AnswerOptions = {}) {
    this.#asked = asked;
    this.#mayCall = mayCall;
    if (!startsThinking) return;
    this.#state = "thinking";
    this.#isDoubtful = true;
    this.#isAssumed = true;
  }

  add(text: string): Spoken[] {
    this.#held += text;
    return this.#read();
  }

  /** `isCutOff`: more would have come. `isCall`: all of a text can be read as calls. */
  end(isCutOff: boolean, isCall: (text: string) => boolean): Spoken[] {
    this.#isWhole = true;
    const spoken: Spoken[] = [];
    for (;;) {
      spoken.push(...this.#read());
      if (this.#state === "thinking" && this.#isDoubtful && !isCutOff) this.#takeForText(spoken);
      else if (this.#state === "call" && !isCall(this.#held)) this.#readOn(spoken);
      else return spoken;
    }
  }

  /** At the end: the calls with which the text ends. */
  get calls(): string {
    return this.#state === "call" ? this.#held : "";
  }

  /** At the end: the thoughts never ended. */
  get isThinking(): boolean {
    return this.#state === "thinking";
  }

  #read(): Spoken[] {
    const spoken: Spoken[] = [];
    while (this.#step(spoken));
    return spoken;
  }

  /** Goes one part further; false when more text is needed. */
  #step(spoken: Spoken[]): boolean {
    if (this.#state === "start") return this.#findStart();
    if (this.#state === "thinking") return this.#think(spoken);
    if (this.#state === "text") return this.#speak(spoken);
    if (this.#state === "over") this.#held = "";
    return false;
  }

  #findStart(): boolean {
    const start = this.#held.trimStart();
    const begins = (mark: string) => start.startsWith(mark);
    const thought = [...THOUGHTS, BARE_CHANNEL].find(({ open }) => begins(open));
    if (thought && !(this.thinksApart && this.#isAskedAbout(thought.open))) {
      this.#held = start.slice(thought.open.length);
      this.#open(thought, thought === BARE_CHANNEL);
      return true;
    }
    const headers = this.#hasThought ? [...HEADERS, "<answer>"] : HEADERS;
    const header = headers.find(begins);
    if (header) {
      this.#held = start.slice(header.length);
      this.#isBehindMark = true;
      return true;
    }
    // Some servers take the thoughts out, but not their end.
    const close = CLOSES.find(begins);
    if (close) {
      this.#held = start.slice(close.length);
      this.#endThought();
      return true;
    }
    const bare = this.#mayCall ? BARE_CALLS : [];
    const others = [...THOUGHTS.map(({ open }) => open), BARE_CHANNEL.open, ...headers, ...CLOSES, ...bare];
    if (!this.#isWhole && others.some((mark) => mark !== start && mark.startsWith(start))) return false;
    // The blank lines between thoughts and answer belong to neither; an indentation does.
    if (this.#isBehindMark) this.#held = this.#held.replace(/^(\s*\n)+/, "");
    this.#state = bare.some(begins) ? "call" : "text";
    return true;
  }

  #open({ open, close }: { open: string; close: string }, isDoubtful: boolean): void {
    this.#closes = FINDERS.get(close) ?? ANY_CLOSE;
    this.#opening = open;
    this.#thought = "";
    this.#isDoubtful = isDoubtful;
    this.#state = "thinking";
  }

  #think(spoken: Spoken[]): boolean {
    const end = this.#closes.first(this.#held);
    const thinking = this.#take(end?.at ?? this.#held.length - this.#waitsFor(this.#closes));
    if (thinking) spoken.push({ thinking });
    this.#thought += thinking;
    if (!end) return false;
    const next = this.#held[end.mark.length];
    const quote = /[`"']$/.exec(this.#thought)?.[0];
    if (quote && next === undefined && !this.#isWhole) return false;
    this.#take(end.mark.length);
    const isGivenBack = this.#isGivenBack(this.#opening, this.#thought, end.mark);
    if (isGivenBack && !this.#isAssumed) {
      this.#state = "text";
      this.#say(this.#opening + this.#thought + end.mark, spoken);
    } else if (isGivenBack || (quote && next === quote)) {
      this.#thought += end.mark;
      spoken.push({ thinking: end.mark });
    } else {
      this.opensUnheard ||= this.#isAssumed;
      this.#endThought();
    }
    return true;
  }

  #endThought(): void {
    this.#hasThought = true;
    this.#isBehindMark = true;
    this.#isAssumed = false;
    this.#begin("start");
  }

  #begin(state: "start" | "text"): void {
    this.#said = "";
    this.#line = "";
    this.#isFenced = false;
    this.#state = state;
  }

  /** The end of these thoughts never came: they were none. */
  #takeForText(spoken: Spoken[]): void {
    this.#held = this.#thought + this.#held;
    if (this.#isAssumed) {
      this.#isAssumed = false;
      this.speaksAtOnce = true;
      this.#begin("start");
    } else {
      this.#state = "text";
      this.#say(this.#opening, spoken);
    }
  }

  /** No call began here. */
  #readOn(spoken: Spoken[]): void {
    const mark = CALL_MARKS.find((known) => this.#held.startsWith(known)) ?? "";
    if (mark && this.#line.trim() === "") this.unread ||= this.#held;
    this.#state = "text";
    this.#say(this.#take(mark.length), spoken);
  }

  #speak(spoken: Spoken[]): boolean {
    const finder = this.#mayCall ? IN_TEXT : WITHOUT_CALLS;
    const next = finder.first(this.#held);
    this.#say(this.#take(next?.at ?? this.#held.length - this.#waitsFor(finder)), spoken);
    if (!next) return false;
    const { mark } = next;
    const meaning = this.#meaningOf(mark);
    if (meaning === null) return false;
    if (meaning === "call") {
      this.#state = "call";
      return false;
    }
    this.#take(mark.length);
    if (meaning === "text") this.#say(mark, spoken);
    else if (meaning === "end") this.#state = "over";
    else if (meaning === "thought")
      this.#open(THOUGHTS.find(({ open }) => open === mark) ?? BARE_CHANNEL, true);
    else if (meaning === "close") {
      if (this.#said) spoken.push({ retracted: true });
      if (this.#said.trim()) {
        spoken.push({ thinking: this.#said });
        this.opensUnheard = true;
      }
      this.#endThought();
    }
    return true;
  }

  /** Of the mark with which the held text begins: "text" when somebody writes about it. Null while that isn't known. */
  #meaningOf(mark: string): "text" | "call" | "thought" | "close" | "end" | "frame" | null {
    const meaning = MEANINGS.get(mark);
    const isFenced = isInFence(this.#line) !== this.#isFenced;
    if (meaning === "subject" && !this.#isAskedAbout(mark)) this.#isAboutTemplates = true;
    if (!meaning || meaning === "subject" || meaning === "element" || isFenced) return "text";
    const behind = this.#held.slice(mark.length);
    const isQuoted = this.#isQuoted(behind);
    if (isQuoted !== false) return isQuoted && "text";
    if (meaning === "call") return "call";
    if (meaning === "thought") {
      const isThought = this.#line.trim() === "" && !this.thinksApart && !this.#isAskedAbout(mark);
      return isThought ? "thought" : "text";
    }
    if (meaning === "close") {
      const mayEnd = !this.#hasThought && !this.thinksApart && !this.#isPartOfText(mark);
      return mayEnd ? "close" : "text";
    }
    if (this.#isAboutTemplates || this.#isAskedAbout(mark)) return "text";
    if (meaning !== "last") return meaning === "frame" ? "frame" : "end";
    const rest = behind.trimStart();
    if (IN_TEXT.first(rest)?.at === 0 || (this.#isWhole && rest === "")) return "end";
    return !this.#isWhole && IN_TEXT.unfinished(rest) === rest.length ? null : "text";
  }

  /** Whether a quotation that began on this line ends behind the mark. Null while that isn't known. */
  #isQuoted(behind: string): boolean | null {
    const line = this.#line.replaceAll("```", "");
    const open = ["`", '"'].filter((quote) => line.split(quote).length % 2 === 0);
    if (/(^|\W)'$/.test(line)) open.push("'");
    if (open.length === 0) return false;
    const [rest = "", ...others] = behind.slice(0, QUOTED_LENGTH).split("\n");
    if (open.some((quote) => rest.includes(quote))) return true;
    return this.#isWhole || others.length > 0 || behind.length >= QUOTED_LENGTH ? false : null;
  }

  /** Files have such elements too, with a beginning of their own. Thoughts often name the most usual one. */
  #isPartOfText(close: string): boolean {
    const open = OPENING_OF.get(close) ?? "";
    const isElement =
      this.#said.includes(open) &&
      (close !== "</think>" || this.#line.includes(open) || this.#isAskedAbout(open));
    return isElement || this.#isGivenBack("", this.#said, close);
  }

  /** The first or the last line of what seems to be a thought stands in the request, with the mark beside it. */
  #isGivenBack(open: string, thought: string, close: string): boolean {
    const words = thought.trimEnd();
    if (!words || !this.#isAskedAbout(close)) return false;
    const [first = ""] = /^\s*.*/.exec(thought) ?? [];
    const last = thought.slice(words.lastIndexOf("\n") + 1);
    const edges = [open && open + first, last + close];
    return edges.some((edge) => edge && this.#asked.includes(inJson(edge)));
  }

  readonly #askedAbout = new Map<string, boolean>();
  /** A request may be long, and an answer full of marks. */
  #isAskedAbout(mark: string): boolean {
    const known = this.#askedAbout.get(mark) ?? this.#asked.includes(mark);
    this.#askedAbout.set(mark, known);
    return known;
  }

  #waitsFor(finder: MarkFinder): number {
    return this.#isWhole ? 0 : finder.unfinished(this.#held);
  }

  #take(length: number): string {
    const taken = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    return taken;
  }

  #say(text: string, spoken: Spoken[]): void {
    if (!text) return;
    spoken.push({ text });
    this.#said += text;
    const [first = "", ...others] = text.split("\n");
    this.#line += first;
    for (const line of others) {
      if (isInFence(this.#line)) this.#isFenced = !this.#isFenced;
      this.#line = line;
    }
  }
}
