/** Parts what a model thinks from what it says, where its server leaves both in one text. */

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
  // Channels: whatever isn't the final one was said to nobody.
  ["<|channel|>analysis", "<|channel|>final<|message|>"],
  ["<|start|>assistant<|channel|>analysis", "<|channel|>final<|message|>"],
  ["<|channel|>final<|message|>", ""],
];
/** The same channels where a server dropped their marks. Only the end shows that it was one. */
const BARE_CHANNEL: (typeof TAGS)[number] = ["analysis", "assistantfinal"];
const OPENINGS = TAGS.map(([open]) => open);
const LONE_CLOSE = "</think>";

/** How much of the end could be the beginning of `mark`. */
export function unfinishedMark(text: string, mark: string): number {
  for (let length = Math.min(mark.length - 1, text.length); length > 0; length--)
    if (mark.startsWith(text.slice(-length))) return length;
  return 0;
}

/** Whether somebody writes about the mark instead of using it. */
export const isQuoted = (before: string): boolean =>
  /[`"']$/.test(before) || (before.match(/^\s*```/gm)?.length ?? 0) % 2 === 1;

export class ThoughtSplitter {
  /** "start": only blanks so far, so that thoughts may begin. */
  #state: "start" | "thinking" | "text" = "start";
  #held = "";
  #close = LONE_CLOSE;
  #said = "";
  #hasThought = false;
  /** Nobody said that these are thoughts; models that begin so were seen. */
  #isAssumed: boolean;
  /** What may be thoughts, if their end comes, or else text; null when there is no doubt. */
  #doubtful: string | null = null;
  /** The model's template begins the thoughts, so that only their end is heard. */
  opensUnheard = false;
  /** The server sends thoughts by themselves, so that none are in the text. */
  thinksApart = false;

  constructor(startsThinking = false) {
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
    if (this.#doubtful !== null && !isCutOff) return [{ text: this.#doubtful + rest }];
    return rest ? [{ thinking: rest }] : [];
  }

  /** Goes one part further; false when more text is needed. */
  #step(spoken: Spoken[]): boolean {
    if (this.#state === "start") return this.#findStart();
    return this.#state === "thinking" ? this.#think(spoken) : this.#speak(spoken);
  }

  #findStart(): boolean {
    const start = this.#held.trimStart();
    const tag = [...TAGS, BARE_CHANNEL].find(([open]) => start.startsWith(open));
    if (tag) {
      this.#open(tag, start.slice(tag[0].length), tag === BARE_CHANNEL);
      return true;
    }
    // Some servers take the thoughts out, but not their end.
    if (start.startsWith(LONE_CLOSE)) {
      this.#held = start;
      this.#close = LONE_CLOSE;
      this.#endThought();
      return true;
    }
    if ([LONE_CLOSE, ...OPENINGS, BARE_CHANNEL[0]].some((mark) => mark.startsWith(start))) return false;
    this.#held = this.#begin(this.#held);
    this.#state = "text";
    return true;
  }

  #think(spoken: Spoken[]): boolean {
    const end = this.#held.indexOf(this.#close);
    const ready = end >= 0 ? end : this.#held.length - unfinishedMark(this.#held, this.#close);
    const thinking = this.#held.slice(0, ready);
    if (thinking) spoken.push({ thinking });
    if (this.#doubtful !== null) this.#doubtful += thinking;
    this.#held = this.#held.slice(ready);
    if (end < 0) return false;
    this.opensUnheard ||= this.#isAssumed;
    this.#endThought();
    return true;
  }

  #speak(spoken: Spoken[]): boolean {
    const mayHaveThought = !this.#hasThought && !this.thinksApart;
    const end = mayHaveThought ? this.#held.indexOf(LONE_CLOSE) : -1;
    const tag = this.#nextOpening();
    if (tag && (end < 0 || tag.at < end)) {
      const text = this.#held.slice(0, tag.at);
      if (text) spoken.push({ text });
      this.#open(tag.tag, this.#held.slice(tag.at + tag.tag[0].length), true);
      return true;
    }
    const before = this.#said + this.#held.slice(0, Math.max(end, 0));
    if (end >= 0 && !isQuoted(before)) {
      if (this.#said) spoken.push({ retracted: true });
      if (before.trim()) {
        spoken.push({ thinking: before });
        this.opensUnheard = true;
      }
      this.#held = this.#held.slice(end);
      this.#close = LONE_CLOSE;
      this.#endThought();
      return true;
    }
    const ready =
      end >= 0
        ? end + LONE_CLOSE.length
        : this.#held.length -
          Math.max(...[LONE_CLOSE, ...OPENINGS].map((mark) => unfinishedMark(this.#held, mark)));
    const text = this.#held.slice(0, ready);
    this.#held = this.#held.slice(ready);
    if (text) spoken.push({ text });
    this.#said += text;
    return end >= 0;
  }

  #open([open, close]: (typeof TAGS)[number], rest: string, isDoubtful: boolean): void {
    this.#close = close;
    this.#held = rest;
    this.#state = "thinking";
    this.#doubtful = isDoubtful ? open : null;
  }

  /** Some think again between two parts of the answer. Such thoughts begin a line. */
  #nextOpening(): { tag: (typeof TAGS)[number]; at: number } | undefined {
    if (this.thinksApart) return undefined;
    return TAGS.map((tag) => ({ tag, at: this.#held.indexOf(tag[0]) }))
      .filter(({ at }) => {
        if (at < 0) return false;
        const before = this.#said + this.#held.slice(0, at);
        return /(^|\n)[ \t]*$/.test(before) && !isQuoted(before);
      })
      .sort((a, b) => a.at - b.at)[0];
  }

  #endThought(): void {
    this.#held = this.#held.slice(this.#close.length);
    this.#hasThought = true;
    this.#isAssumed = false;
    this.#doubtful = null;
    this.#said = "";
    this.#state = "start";
  }

  /** The blank lines between thoughts and answer belong to neither; an indentation does. */
  #begin(text: string): string {
    return this.#hasThought ? text.replace(/^(\s*\n)+/, "") : text;
  }
}
