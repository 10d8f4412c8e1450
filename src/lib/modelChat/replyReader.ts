/** The one reader of model answers: whatever a server with the common chat interface sends, and however. */
import { createSseParser } from "../sse.ts";
import { AnswerText, type Spoken } from "./answerText.ts";
import { argumentsText, CallGatherer, newCallId, type ToolCall } from "./calls.ts";
import { EndWatch } from "./endless.ts";
import { type Members, mergeMembers } from "./members.ts";
import { errorInReply, serverErrorText } from "./serverError.ts";
import { readUsage, type Usage } from "./usage.ts";
import {
  beginsCall,
  callsBeforeWords,
  callsBetweenWords,
  callsInThoughts,
  looksLikeCall,
  readWrittenCalls,
  type WrittenCall,
  type WrittenText,
} from "./writtenCalls.ts";

export const BROKEN_OFF = "The model stopped in the middle of its answer.";
const ENDLESS =
  "The model's answer went on without an end, so it was stopped. Ask in other words, or choose another model.";
const NO_PARSER =
  "This server doesn't hand on the model's tool calls. Switch on its tool parser, or choose another model.";

/** Why no whole answer came. */
export class ReplyFailure extends Error {
  /**
   * "refused": the server says that it failed. "broken": the answer ended in the middle. "foreign": it is no model's
   * answer at all. "unparsed": calls came as text that can't be read. "withheld": a filter kept the rest back. "endless":
   * it was stopped here, or would only have gone round in a circle. "unseen": the model sees too little at once for the
   * request. "blind": it doesn't take images. "unfinished": it reached its limit, or ended in its thoughts.
   */
  readonly kind:
    | "refused"
    | "broken"
    | "foreign"
    | "unparsed"
    | "withheld"
    | "endless"
    | "unseen"
    | "blind"
    | "unfinished";

  constructor(kind: ReplyFailure["kind"], message: string, options?: ErrorOptions) {
    super(message, options);
    this.kind = kind;
  }
}

/** The model's message as it belongs into the conversation. */
export interface ReplyMessage extends Members {
  role: "assistant";
  content: string | null;
  tool_calls?: ToolCall[];
}

export interface ReaderOptions {
  /** Names of the tools that the model may call. Also calls written as text are then taken for calls. */
  tools?: readonly string[];
  /** Earlier answers of this model began with thoughts that nothing marked. */
  startsThinking?: boolean;
  /** The request's messages. */
  asked?: readonly unknown[];
  /** A bare record of a call in the text is one, without doubt. Else see `mayCall`. */
  writesCalls?: boolean;
  /** The end of the body is as good as a word about the end. */
  endsSilently?: boolean;
  /** The answer is a piece of work: words that the server marks as a refusal are none. */
  isWork?: boolean;
  /** The model's, in tokens, where it is known. */
  window?: number;
}

/** A list of typed parts, where others send a text. */
type Part = { text?: string; thinking?: string | Part[] };
type Content = string | Part | Part[] | null;
type CallPiece = Parameters<CallGatherer["add"]>[0];
interface Delta extends Members {
  content?: Content;
  refusal?: string | null;
  tool_calls?: CallPiece | CallPiece[] | null;
  function_call?: { name?: string; arguments?: unknown } | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
}
interface Choice {
  delta?: Delta;
  message?: Delta;
  finish_reason?: string | null;
}

function readContent(content: Content | undefined): { text: string; thinking: string } {
  if (typeof content === "string" || !content) return { text: content ?? "", thinking: "" };
  if (!Array.isArray(content)) return readContent([content]);
  const thoughts = content.map(({ thinking }) => readContent(thinking).text);
  return { text: content.map(({ text }) => text ?? "").join(""), thinking: thoughts.join("") };
}

const CUT_OFF = /length|max_?(output_?)?tokens/i;
const FAILED =
  /error|fail|abort|cancel|malformed|unexpected|insufficient|overload|time.?out|window_exceeded|interrupt/i;
const WITHHELD = /filter|safety|sensitive|recitation|block|prohibited|refus|violation|guardrail/i;

export class ReplyReader {
  readonly #options: ReaderOptions;
  readonly #events = createSseParser({ lines: true });
  readonly #answer: AnswerText;
  readonly #calls: CallGatherer;
  readonly #others: Members = {};
  /** The body, as long as it may be one record instead of a stream. */
  #whole: string | null = "";
  readonly #written: EndWatch;
  #text = "";
  #thought = "";
  #refusal = "";
  #finish = "";
  #spokeOn = false;
  #usage: Usage | null = null;
  #hasEnded = false;
  #comesInPieces = false;
  #callsApart = false;
  #unsure: WrittenText | null = null;
  /** The server's own name for the model; "" when it tells none. */
  model = "";

  constructor(options: ReaderOptions = {}) {
    this.#options = options;
    this.#written = new EndWatch(options.window);
    this.#calls = new CallGatherer(options.tools);
    this.#answer = new AnswerText({
      startsThinking: options.startsThinking,
      asked: options.asked ? JSON.stringify(options.asked) : "",
      mayCall: Boolean(options.tools?.length),
    });
  }

  /** What this part of the body says. */
  push(text: string): Spoken[] {
    if (this.#whole === null) return this.#readEvents(text);
    this.#whole += text;
    const start = this.#whole.trimStart();
    if (start.startsWith("<"))
      throw new ReplyFailure("foreign", "A web page came instead of a model's answer.");
    if (!start || start.startsWith("{") || start.startsWith("[")) return [];
    this.#whole = null;
    return this.#readEvents(start);
  }

  /** Nothing more comes. Fails unless the answer is whole. */
  end(): Spoken[] {
    const spoken = this.#whole?.trim()
      ? this.#readWhole(this.#whole)
      : this.#events.end().flatMap((event) => this.#read(event));
    if (this.#events.isDamaged && !this.#options.endsSilently)
      throw new ReplyFailure("broken", "The model server's answer isn't valid JSON.");
    if (!this.isComplete && !this.#options.endsSilently) throw new ReplyFailure("broken", BROKEN_OFF);
    this.#expectGoodEnd();
    if (this.isCutOff && this.#written.isCircling) throw new ReplyFailure("endless", ENDLESS);
    return [...spoken, ...this.#endText()];
  }

  /** At the end: the text holds the record of a call. Whether it is one or only shows one, the model must say. */
  get mayCall(): boolean {
    return this.#unsure !== null;
  }

  /** Takes the doubtful text for a call. */
  callWritten(): Spoken[] {
    return this.#unsure ? this.#take(this.#unsure) : [];
  }

  /** The server has said that this is all, in whatever way. */
  get isComplete(): boolean {
    return this.#events.done || this.#hasEnded || this.#finish !== "";
  }

  /** The server has named the end, and nothing came since: some name it with every piece, and counts may come in the middle. */
  get hasFinished(): boolean {
    return this.#events.done || (this.#finish !== "" && !this.#spokeOn);
  }

  /** The server has closed the stream by its last word. */
  get isClosed(): boolean {
    return this.#events.done;
  }

  /** The answer reached the model's limit. */
  get isCutOff(): boolean {
    return CUT_OFF.test(this.#finish);
  }

  /** The model ended to call tools, and called none. */
  get lacksCalls(): boolean {
    return /^(tool_calls?|function_call|tool_use)$/.test(this.#finish) && this.#calls.calls().length === 0;
  }

  /** Adds the model to those that begin with unmarked thoughts, or takes it out, as this answer has shown. */
  noteStart(startThinking: Set<string>, model: string): void {
    if (this.#answer.opensUnheard) startThinking.add(model);
    else if (this.#answer.speaksAtOnce) startThinking.delete(model);
  }

  /** Nothing came but thoughts, and they have no end. */
  get onlyThought(): boolean {
    return this.#text === "" && this.#answer.isThinking;
  }

  /** What the server counted; null when it doesn't, or not yet. */
  get counted(): Usage | null {
    return this.#usage;
  }

  /** Something of an answer has come, which has its price. */
  get hasSpoken(): boolean {
    return this.#written.length > 0 || this.#usage !== null;
  }

  /** About how many tokens have come. */
  get writtenTokens(): number {
    return Math.ceil(this.#written.length / 4);
  }

  message(): ReplyMessage {
    const calls = this.#calls.calls();
    // What a model thought belongs to its calls; without any, servers refuse to see it again.
    const others = calls.length > 0 ? { ...this.#others, tool_calls: calls } : {};
    // Servers refuse to see a text again that is nothing but blanks.
    return { ...others, role: "assistant", content: this.#text.trim() ? this.#text : null };
  }

  /** Some tell only by the reason of its end that an answer is none. */
  #expectGoodEnd(): void {
    if (this.#refusal) throw new ReplyFailure("withheld", this.#refusal);
    if (this.isCutOff) return;
    if (FAILED.test(this.#finish))
      throw new ReplyFailure("refused", `The model server broke off the answer (${this.#finish}).`);
    if (WITHHELD.test(this.#finish)) {
      throw new ReplyFailure(
        "withheld",
        `The model server's filter stopped the answer (${this.#finish}). Put the request in other words, or choose another model.`,
      );
    }
  }

  #readWhole(text: string): Spoken[] {
    let value: unknown;
    try {
      value = JSON.parse(text);
    } catch {
      // Pieces without the usual word before them.
      const events = text.includes("\n") ? [...this.#events.push(text), ...this.#events.end()] : [];
      if (events.length > 0) return events.flatMap((event) => this.#read(event));
      throw new ReplyFailure("broken", "The model server's answer isn't valid JSON.");
    }
    const reply = (Array.isArray(value) ? value[0] : value) as Members;
    const spoken = this.#read(reply ?? {});
    if (!Array.isArray(reply?.choices) || reply.choices.length === 0)
      throw new ReplyFailure("foreign", "The model server's answer holds no message.");
    this.#hasEnded = true;
    return spoken;
  }

  #readEvents(text: string): Spoken[] {
    return this.#events.push(text).flatMap((event) => this.#read(event));
  }

  #read(event: Members): Spoken[] {
    const failure = errorInReply(event);
    if (failure) throw new ReplyFailure("refused", serverErrorText(failure) || "The model server failed.");
    this.model = (typeof event.model === "string" && event.model) || this.model;
    const elsewhere = event.x_groq as Members | undefined;
    // Some send the counts so far with every piece.
    this.#usage = readUsage(event.usage ?? elsewhere?.usage) ?? this.#usage;
    const [choice, ...others] = (event.choices ?? []) as Choice[];
    if (!choice) {
      // Others begin with the counts of the request.
      this.#hasEnded ||= Boolean(event.usage) && this.#written.length > 0;
      return [];
    }
    const [hadFinished, length] = [this.#finish !== "", this.#written.length];
    if (choice.finish_reason !== "null") this.#finish = choice.finish_reason || this.#finish;
    if (choice.delta) this.#comesInPieces = true;
    // Some send the whole message once more behind its pieces.
    const partOf = ({ delta, message }: Choice): Delta =>
      delta ?? (this.#comesInPieces ? null : message) ?? {};
    const spoken = this.#hear(partOf(choice));
    // Nobody asks for several answers: some put the calls beside the words.
    for (const other of others) this.#hear({ tool_calls: partOf(other).tool_calls ?? null });
    this.#spokeOn ||= hadFinished && this.#written.length > length;
    return spoken;
  }

  #hear({ role: _, content, refusal, tool_calls, function_call, ...others }: Delta): Spoken[] {
    const calls = [tool_calls ?? [], function_call ? { function: function_call } : []].flat();
    this.#callsApart ||= calls.length > 0;
    for (const call of calls) this.#calls.add(call);
    mergeMembers(this.#others, others);
    const { text, thinking } = readContent(content);
    const apart = others.reasoning_content || others.reasoning || thinking;
    const called = calls.map(({ function: call }) => (call?.name ?? "") + argumentsText(call?.arguments));
    if (!this.#written.add([apart, text, refusal, ...called].join("")))
      throw new ReplyFailure("endless", ENDLESS);
    if (apart) this.#answer.thinksApart = true;
    this.#thought += apart;
    if (this.#options.isWork) this.#refusal += refusal ?? "";
    const said = text || (!this.#options.isWork && refusal) || "";
    return [...(apart ? [{ thinking: apart }] : []), ...this.#listen(said ? this.#answer.add(said) : [])];
  }

  #listen(spoken: Spoken[]): Spoken[] {
    for (const part of spoken) {
      if ("retracted" in part) this.#text = "";
      else if ("text" in part) this.#text += part.text;
      else this.#thought += part.thinking;
    }
    return spoken;
  }

  /** The rest of the text, and the calls that stand in it. */
  #endText(): Spoken[] {
    const { tools = [], writesCalls } = this.#options;
    const hasSpoken = this.#text !== "";
    const isCall = (text: string) =>
      beginsCall(text) &&
      (this.isCutOff ? looksLikeCall(text, tools) !== "" : readWrittenCalls(text, tools) !== null);
    const rest = this.#listen(this.#answer.end(this.isCutOff, isCall));
    const kept = this.#answer.calls;
    if (kept) {
      // Told to be unreadable, the model writes it anew in smaller parts.
      const cut = { name: looksLikeCall(kept, tools), arguments: kept };
      this.#call(this.isCutOff ? [cut] : (readWrittenCalls(kept, tools) ?? []));
      return rest;
    }
    if (tools.length === 0 || this.#callsApart) return rest;
    if (!this.#text.trim()) {
      if (!this.isCutOff) this.#call(callsInThoughts(this.#thought, tools));
      return rest;
    }
    const calls = readWrittenCalls(this.#text, tools);
    const written = calls ? { calls, words: "" } : this.#callsAmongWords(tools);
    if (written && writesCalls) {
      const thoughts = rest.filter((part) => !("text" in part));
      return [...thoughts, ...this.#take(written, hasSpoken)];
    }
    const { unread } = this.#answer;
    // Who only writes about a call goes on with words.
    const attempt = /[>\]}]\s*$/.test(unread) ? unread : this.#text;
    if (!written && looksLikeCall(attempt, tools)) throw new ReplyFailure("unparsed", NO_PARSER);
    this.#unsure = written;
    return rest;
  }

  #callsAmongWords(tools: readonly string[]): WrittenText | null {
    const { unread } = this.#answer;
    const first = callsBeforeWords(unread, tools);
    if (!first) return callsBetweenWords(this.#text, tools);
    const written = unread.slice(0, unread.length - first.words.length);
    return { calls: first.calls, words: this.#text.replace(written, () => "") };
  }

  /** The words are what is left of the text. */
  #take({ calls, words }: WrittenText, hasSpoken = true): Spoken[] {
    this.#text = words;
    this.#call(calls);
    return [...(hasSpoken ? [{ retracted: true } as const] : []), ...(words ? [{ text: words }] : [])];
  }

  #call(calls: readonly WrittenCall[]): void {
    for (const call of calls) this.#calls.add({ id: newCallId(), function: call });
  }
}
