/** Parts what a model thinks from what it says, where its server leaves both in one text. */
import { CALL_MARKS } from "./callMarks.ts";
import { firstMark, unfinishedMark } from "./heldText.ts";

export type Spoken =
  | { text: string }
  | { thinking: string }
  /** What seemed to be the answer so far were thoughts; they follow. */
  | { retracted: true };

const TAGS: [open: string, close: string][] = [
  ["<think>", "</think>"],
  ["<thinking>", "</thinking>"],
  ["<thought>", "</thought>"],
  ["<seed:think>", "</seed:think>"],
  ["<reasoning>", "</reasoning>"],
  ["[THINK]", "[/THINK]"],
  ["◁think▷", "◁/think▷"],
  ["<mm:think>", "</mm:think>"],
  ["<|START_THINKING|>", "<|END_THINKING|>"],
  ["<|begin_of_thought|>", "<|end_of_thought|>"],
  ["<|inner_prefix|>", "<|inner_suffix|>"],
  ["<unused94>", "<unused95>"],
  ["<|channel>thought", "<channel|>"],
  // Channels: whatever isn't the final one was said to nobody.
  ["<|channel|>analysis<|message|>", "<|end|>"],
  ["<|channel|>commentary<|message|>", "<|end|>"],
];
/** Behind the first words, these are parts of a file that the model writes. */
const ELEMENTS = ["<reasoning>", "<thought>"];
/** Marks of a chat template that say no more than that the answer begins. */
const HEADERS = [
  "<|im_start|>assistant",
  "<|start_header_id|>assistant<|end_header_id|>",
  "<start_of_turn>model",
  "<|assistant|>",
  "<｜Assistant｜>",
  "<|start|>assistant",
  "<|channel|>final",
  "<|constrain|>json",
  "<|message|>",
];
/** The same channels where a server dropped their marks. Only the end shows that it was one. */
const BARE_CHANNEL: (typeof TAGS)[number] = ["analysis", "assistantfinal"];
const OPENINGS = TAGS.map(([open]) => open);
/** Only the ends of thoughts are heard where a template opens them. */
const CLOSES = TAGS.map(([, close]) => close).filter((close) => close !== "<|end|>");
const STARTS = [...CLOSES, ...OPENINGS, BARE_CHANNEL[0]];

/** Whether somebody writes about the mark instead of using it. */
export const isQuoted = (before: string): boolean => quoteBefore(before) !== "" || isInFence(before);

/** The sign that may open a quotation, not the end of a fence. */
export const quoteBefore = (text: string): string => /(?<!``)[`"']$/.exec(text)?.[0] ?? "";

export const isInFence = (before: string): boolean => (before.match(/^\s*```/gm)?.length ?? 0) % 2 === 1;

/** What models write into a call is a file, or a command. Thoughts about calls name their marks within a sentence. */
const isInCall = (before: string): boolean =>
  CALL_MARKS.some((mark) => {
    const at = before.lastIndexOf(mark);
    return at >= 0 && beginsLine(before.slice(0, at)) && !before.includes("</tool_call>", at);
  });

const beginsLine = (before: string): boolean => /(^|\n)[ \t]*$/.test(before);

const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);

export class ThoughtSplitter {
  /** "start": only blanks so far, so that thoughts may begin. */
  #state: "start" | "thinking" | "text" = "start";
  #held = "";
  #closes = CLOSES;
  #said = "";
  #hasThought = false;
  /** The request as JSON. Marks that stand in there may be what this is about. */
  readonly #asked: string;
  /** Behind the first words, thoughts begin with these. */
  readonly #openings: typeof TAGS;
  /** The mark that began the thoughts, and what has come of them. */
  #opening = "";
  #thought = "";
  #isBehindMark = false;
  /** Nobody said that these are thoughts; models that begin so were seen. */
  #isAssumed: boolean;
  /** What may be thoughts, if their end comes, or else text; null when there is no doubt. */
  #doubtful: string | null = null;
  /** The model's template begins the thoughts, so that only their end is heard. */
  opensUnheard = false;
  /** The server sends thoughts by themselves, so that none are in the text. */
  thinksApart = false;

  constructor(startsThinking = false, asked = "") {
    this.#asked = asked;
    this.#openings = TAGS.filter(([open]) => !ELEMENTS.includes(open) && !asked.includes(open));
    this.#isAssumed = startsThinking;
    if (!startsThinking) return;
    this.#state = "thinking";
    this.#doubtful = "";
  }

  add(text: string): Spoken[] {
    this.#held += text;
    const spoken: Spoken[] = [];
    while (this.#step(spoken));
    return spoken;
  }

  /** `isCutOff`: more would have come. */
  end(isCutOff: boolean): Spoken[] {
    const rest = this.#held;
    this.#held = "";
    if (this.#state === "start") return rest ? [{ text: this.#begin(rest) }] : [];
    if (this.#state === "text") return rest ? [{ text: rest }] : [];
    if (this.#doubtful !== null && !isCutOff) {
      const text = this.#doubtful + rest;
      if (!this.#isAssumed) return [{ text }];
      const anew = new ThoughtSplitter(false, this.#asked);
      const spoken = [...anew.add(text), ...anew.end(isCutOff)];
      if (anew.isThinking) this.#doubtful = null;
      return spoken;
    }
    return rest ? [{ thinking: rest }] : [];
  }

  /** At the end: the thoughts never ended. */
  get isThinking(): boolean {
    return this.#state === "thinking" && this.#doubtful === null;
  }

  /** Goes one part further; false when more text is needed. */
  #step(spoken: Spoken[]): boolean {
    if (this.#state === "start") return this.#findStart();
    return this.#state === "thinking" ? this.#think(spoken) : this.#speak(spoken);
  }

  #findStart(): boolean {
    const start = this.#held.trimStart();
    const tag = [...TAGS, BARE_CHANNEL].find(([open]) => start.startsWith(open));
    if (tag && !(this.thinksApart && this.#asked.includes(tag[0]))) {
      this.#open(tag, start.slice(tag[0].length), tag === BARE_CHANNEL);
      return true;
    }
    const headers = this.#hasThought ? [...HEADERS, "<answer>"] : HEADERS;
    const header = headers.find((mark) => start.startsWith(mark));
    if (header) {
      this.#held = start.slice(header.length);
      this.#isBehindMark = true;
      return true;
    }
    // Some servers take the thoughts out, but not their end.
    const close = CLOSES.find((mark) => start.startsWith(mark));
    if (close) {
      this.#endThought(start.slice(close.length));
      return true;
    }
    if ([...STARTS, ...headers].some((mark) => mark.startsWith(start))) return false;
    this.#held = this.#begin(this.#held);
    this.#state = "text";
    return true;
  }

  #think(spoken: Spoken[]): boolean {
    const end = firstMark(this.#held, this.#closes);
    const ready = end?.at ?? this.#held.length - unfinishedMark(this.#held, this.#closes);
    const thinking = this.#held.slice(0, ready);
    if (thinking) spoken.push({ thinking });
    if (this.#doubtful !== null) this.#doubtful += thinking;
    this.#thought += thinking;
    this.#held = this.#held.slice(ready);
    if (!end) return false;
    if (this.#isGivenBack(this.#opening, this.#thought, end.mark)) {
      const text = this.#opening + this.#thought + end.mark;
      this.#held = this.#held.slice(end.mark.length);
      if (this.#isAssumed) {
        this.#thought = text;
        this.#doubtful += end.mark;
        spoken.push({ thinking: end.mark });
      } else {
        this.#said = text;
        this.#state = "text";
        this.#doubtful = null;
        spoken.push({ text });
      }
      return true;
    }
    this.opensUnheard ||= this.#isAssumed;
    this.#endThought(this.#held.slice(end.mark.length));
    return true;
  }

  #speak(spoken: Spoken[]): boolean {
    const mayHaveThought = !this.#hasThought && !this.thinksApart;
    const end = mayHaveThought ? firstMark(this.#held, CLOSES) : undefined;
    const tag = this.#nextOpening();
    if (tag && (!end || tag.at < end.at)) {
      const text = this.#held.slice(0, tag.at);
      if (text) spoken.push({ text });
      this.#open(tag.tag, this.#held.slice(tag.at + tag.tag[0].length), true);
      return true;
    }
    const before = this.#said + this.#held.slice(0, end?.at ?? 0);
    // Thoughts may end with a quotation, but then a line ends with them.
    const next = end && quoteBefore(before) ? this.#held[end.at + end.mark.length] : "\n";
    if (next === undefined) return false;
    if (end && next === "\n" && !isInFence(before) && !this.#isPartOfText(before, end.mark)) {
      if (this.#said) spoken.push({ retracted: true });
      if (before.trim()) {
        spoken.push({ thinking: before });
        this.opensUnheard = true;
      }
      this.#endThought(this.#held.slice(end.at + end.mark.length));
      return true;
    }
    const ready = end
      ? end.at + end.mark.length
      : this.#held.length - unfinishedMark(this.#held, [...CLOSES, ...OPENINGS]);
    const text = this.#held.slice(0, ready);
    this.#held = this.#held.slice(ready);
    if (text) spoken.push({ text });
    this.#said += text;
    return end !== undefined;
  }

  #open([open, close]: (typeof TAGS)[number], rest: string, isDoubtful: boolean): void {
    this.#closes = [close];
    this.#opening = open;
    this.#thought = "";
    this.#held = rest;
    this.#state = "thinking";
    this.#doubtful = isDoubtful ? open : null;
  }

  /** Some think again between two parts of the answer. Such thoughts begin a line. */
  #nextOpening(): { tag: (typeof TAGS)[number]; at: number } | undefined {
    if (this.thinksApart) return undefined;
    return this.#openings
      .map((tag) => ({ tag, at: this.#held.indexOf(tag[0]) }))
      .filter(({ at }) => {
        if (at < 0) return false;
        const before = this.#said + this.#held.slice(0, at);
        return beginsLine(before) && !isQuoted(before) && !isInCall(before);
      })
      .sort((a, b) => a.at - b.at)[0];
  }

  /** Files have such elements too, with a beginning of their own. Thoughts often name the most usual one. */
  #isPartOfText(before: string, close: string): boolean {
    const open = close.replace("/", "");
    const isOnLine = before.slice(before.lastIndexOf("\n") + 1).includes(open);
    const isElement =
      before.includes(open) && (close !== "</think>" || isOnLine || this.#asked.includes(open));
    return isElement || isInCall(before) || this.#isGivenBack("", before, close);
  }

  /** The first or the last line of what seems to be a thought stands in the request, with the mark beside it. */
  #isGivenBack(open: string, thought: string, close: string): boolean {
    const words = thought.trimEnd();
    if (!words || !this.#asked.includes(close)) return false;
    const [first = ""] = /^\s*.*/.exec(thought) ?? [];
    const last = thought.slice(words.lastIndexOf("\n") + 1);
    const edges = [open && open + first, last + close];
    return edges.some((edge) => edge && this.#asked.includes(inJson(edge)));
  }

  #endThought(rest: string): void {
    this.#held = rest;
    this.#hasThought = true;
    this.#isBehindMark = true;
    this.#isAssumed = false;
    this.#doubtful = null;
    this.#said = "";
    this.#state = "start";
  }

  /** The blank lines between thoughts and answer belong to neither; an indentation does. */
  #begin(text: string): string {
    return this.#isBehindMark ? text.replace(/^(\s*\n)+/, "") : text;
  }
}
