import { createHash } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { WORKING } from "../../src/lib/agentWords.ts";
import { textTokens } from "../../src/lib/modelChat/textTokens.ts";
import { requestTokens } from "../../src/lib/modelChat/usage.ts";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import {
  type AssistantMessage,
  contextShares,
  hasImages,
  type Message,
  messageText,
  messageTokens,
  readArguments,
  type ToolDefinition,
  userMessage,
  withoutImages,
  withReadableCalls,
} from "../model/conversation.ts";
import type { ModelChoice, ModelClient, ModelReply, ModelUse } from "../model/modelClient.ts";
import { ModelError } from "../model/modelError.ts";
import { compactConversation, cutTexts } from "./compaction.ts";
import { FILTER_NOTICE, FILTERED_RESULT, FilteredResults } from "./filteredResults.ts";
import { asNext, type Entry, type History } from "./history.ts";
import { ANY_ROOM, serversTokens, type ToolRoom, withinRoom } from "./moreTools.ts";
import { Repetition } from "./repetition.ts";
import { crampedNotice, cutNotice, SilentCut } from "./silentCut.ts";
import { mostToolsIn, toolsToSpare } from "./sparedTools.ts";
import { TextStream } from "./textStream.ts";
import { definitionsOf, type Tool, type ToolContext, toolName } from "./tool.ts";
import { runToolCalls } from "./toolCalls.ts";

const DEFAULT_WINDOW = 128_000;
/** About a minute in all: limits of use are mostly counted by the minute. */
const MAX_ATTEMPTS = 7;
/** Servers that say when to come back may have many to serve. */
const MOST_WAITED_MS = 10 * 60_000;
/**
 * About three minutes. Who is refused for so long for the tokens of a minute, without a number, asks for too many at
 * once.
 */
const HOPELESS_PAUSES = 180;
/** Estimates of a request's length are a little wrong. */
const SURELY_ALLOWED = 0.9;
const MAX_SHORTENINGS = 3;
/** How much smaller than a refused request the next one must be: nobody tells the real limit. */
const REFUSED_SHARE = 0.6;
/** Further parts of one answer, which are asked for because the model stops at its limit. */
const MAX_CONTINUATIONS = 3;
const NO_ANSWER = "The model gave no answer, not even when asked again.";
const ONLY_THOUGHT =
  "The model reached the limit of its answer before it said anything. Choose less reasoning, another model, or a longer answer in its server's settings.";
const SHORTENED_MESSAGE =
  "Your message is too long for the model's context. The agent sees its beginning and end, and can read the rest in parts.";
const LONGEST_PAUSE_MS = 30_000;
/** Share of the model's window for the tools of servers: the work needs the rest. */
const TOOLS_SHARE = 0.3;
/** Kept free for the model's answer. */
const reservedTokens = (window: number): number => Math.min(16_000, Math.floor(window * 0.15));

/** What stands before the conversation in every request. Servers keep it as long as it stays the same. */
export interface Instructions {
  system: string;
  /** May name tools that can't be used at the moment. */
  tools: ToolDefinition[];
}

export interface AgentSetup {
  model: ModelClient;
  choice: ModelChoice;
  /** The user's limit for the context; 0 for the model's own. */
  contextSize: number;
  instructions: Instructions;
  /** What it may use now. */
  tools: () => readonly Tool[];
  context: ToolContext;
  /** Several agents in one thread report whole paragraphs: their pieces would mix. */
  speaksInPieces: boolean;
  firstRetryMs: number;
  /** Books what a model call cost; the agent goes on when `mayGoOn` settles. */
  onSpent: (call: { costUsd: number; tokens: number }) => {
    totalUsd: number;
    totalTokens: number;
    mayGoOn: Promise<void>;
  };
  /** Gives the instructions as they are now. What the conversation told of changes is gone when it is shortened. */
  renewInstructions: () => Instructions;
}

const instructionTokens = ({ system, tools }: Instructions): number =>
  textTokens(system) + textTokens(JSON.stringify(tools));

const isOver = ({ allowance }: ModelError, tokens: number): boolean => tokens > allowance * SURELY_ALLOWED;

/** One agent at work: asks the model, does what it wants, and again until it has nothing more to do. */
class AgentRun {
  readonly #setup: AgentSetup;
  readonly #history: History;
  #instructions: Instructions;
  /** Messages whose images the model's server has refused. */
  readonly #unseen = new Set<Entry>();
  readonly #filtered = new FilteredResults();
  /** Tools that the model's server refuses. */
  readonly #spared = new Set<string>();
  /** For tools, once they were too many for the server or too long for the window. */
  #toolRoom = ANY_ROOM;
  #window: number;
  /** The user knows that the window hardly holds the instructions. */
  #isCramped = false;
  /** What the model has refused as too long. */
  #refusedTokens = Number.POSITIVE_INFINITY;
  /** What the server lets through in a minute, once it has refused more. */
  #allowance = 0;
  /** Instructions and tools, which every request holds. */
  #fixedTokens: number;
  /** The model's answer broke off: it stands until the next try says something, for there may be none. */
  #isHalfSaid = false;
  readonly #silentCut = new SilentCut();
  readonly #repetition = new Repetition();
  /** Tokens of the request and answer that the model counted last, and the messages they covered. */
  #counted: { tokens: number; messages: number };

  constructor(setup: AgentSetup) {
    this.#setup = setup;
    this.#history = setup.context.history;
    this.#instructions = setup.instructions;
    this.#window = setup.contextSize > 0 ? setup.contextSize : DEFAULT_WINDOW;
    this.#fixedTokens = instructionTokens(setup.instructions);
    this.#counted = { tokens: this.#fixedTokens, messages: 0 };
  }

  async run(): Promise<string> {
    const history = this.#history;
    const { context, model, choice } = this.#setup;
    this.#fitWindow(await model.window(choice));
    let answer = "";
    let continuations = 0;
    let hasWorked = false;
    let wasSilent = false;
    for (;;) {
      history.hear();
      const { message, cutOff, lacksCalls } = await this.#askModel();
      const text = messageText(message);
      if (text || message.tool_calls?.length) history.add(withReadableCalls(message));
      if (message.tool_calls?.length) {
        if (!this.#setup.speaksInPieces && text) context.emit("intent", { text });
        await this.#doCalls(message);
        answer = "";
        continuations = 0;
        hasWorked = true;
        wasSilent = false;
        continue;
      }
      answer += text;
      if (cutOff && text) {
        if (continuations === MAX_CONTINUATIONS)
          throw new Error(
            "The model's answer didn't come to an end, so it was stopped. Send a message to go on.",
          );
        continuations += 1;
        this.#tell("Your answer was cut off. Go on exactly where it stopped.");
        continue;
      }
      if (lacksCalls && text && !wasSilent) {
        wasSilent = true;
        this.#tell("You wanted to call a tool, but no call came. Go on.");
        context.emit("round_summary", {});
        answer = "";
        continue;
      }
      if (!answer.trim()) {
        if (wasSilent && !hasWorked) throw new Error(cutOff ? ONLY_THOUGHT : NO_ANSWER);
        if (!wasSilent) {
          wasSilent = true;
          this.#tell("Go on. If everything is done, say in a few sentences what you did.");
          continue;
        }
        answer = "The model ended without a word about what it did.";
        history.add({ role: "assistant", content: answer });
      }
      // Without a pause between this look and the end, nothing that was accepted can be lost.
      if (!history.hasNews) return answer.trim();
      context.emit("round_summary", {});
      answer = "";
      continuations = 0;
    }
  }

  #tell(text: string): void {
    this.#history.add(...asNext(this.#history.entries, userMessage(text)));
  }

  async #doCalls(message: AssistantMessage): Promise<void> {
    const { context } = this.#setup;
    const tools = this.#usable();
    const started = Date.now();
    context.files.beginStep(this.#history.entries.at(-1) as Entry);
    await runToolCalls(message, tools, context);
    this.#history.close(this.#repetition.note(this.#whatWasDone(message, tools)));
    this.#repetition.end(Date.now() - started);
    // Without news, the thread would show the last call as if it went on.
    context.emit("status", { label: WORKING });
  }

  /** Each call, with what came of it where that tells whether it got further. */
  #whatWasDone({ tool_calls = [] }: AssistantMessage, tools: readonly Tool[]): string[] {
    const { results } = this.#history.state;
    return tool_calls.map((call, index) => {
      const { name, arguments: args } =
        call.type === "function" ? call.function : { name: "", arguments: "" };
      const tool = tools.find((known) => toolName(known) === name);
      // Whatever else it says: nothing was done.
      if (!tool || !readArguments(args)) return name;
      const result =
        tool.goesOn &&
        createHash("sha256")
          .update(JSON.stringify(results.get(index)))
          .digest("hex");
      return JSON.stringify([name, args, result]);
    });
  }

  /** Makes the conversation fit for the model, as far as the model's own complaints tell how. */
  async #askModel(): Promise<ModelReply> {
    let undoGuess = () => {};
    let hasMissed = false;
    for (let shortenings = 0; ; ) {
      try {
        await this.#makeRoom();
        const { reply, isCut } = await this.#persist(() => this.#callModel(), this.#tokens());
        this.#dropFiltered(reply);
        if (!isCut || hasMissed || !this.#isMostlyConversation) return reply;
        // The model may not even have seen its task. From now on, the conversation is shortened before.
        hasMissed = true;
        this.#retract();
      } catch (error) {
        if (!(error instanceof ModelError)) throw error;
        if ((error.noImages || error.tooHeavy) && this.#hideImages()) continue;
        if (error.filtered && this.#filtered.addNewest(this.#history.entries)) continue;
        this.#filtered.clear();
        if (error.faultyTool && this.#spareTools(error.message)) continue;
        const isOverAllowance = isOver(error, this.#tokens());
        const isOverMinute = error.overMinute && this.#isMostlyConversation;
        const isTooLong = isOverAllowance || error.tooLong || isOverMinute;
        // Not every server says what it dislikes in words that are known. A long conversation may be it.
        const mayBeIt = !isTooLong && shortenings === 0 && this.#isMostlyConversation;
        const isGuess = mayBeIt && (error.refused || (error.broke && (await this.#answersLittle())));
        const canShorten = !this.#isShort || this.#areToolsHeavy(this.#tokens() * REFUSED_SHARE);
        if ((isTooLong || isGuess) && shortenings < MAX_SHORTENINGS && canShorten) {
          shortenings += 1;
          if (isGuess) undoGuess = this.#rememberWhole();
          if (isOverAllowance) this.#allowance = error.allowance;
          else this.#refusedTokens = Math.min(this.#refusedTokens * REFUSED_SHARE, this.#tokens());
          this.#fitWindow(this.#window);
        } else {
          if (error.refused || error.broke) undoGuess();
          throw error;
        }
      }
    }
  }

  /** A server that does isn't down. */
  async #answersLittle(): Promise<boolean> {
    const { model, choice, context } = this.#setup;
    const messages = [userMessage("Answer with one word: yes")];
    const request = { choice, messages, tools: [], signal: context.signal, onLost: this.#bookLost };
    const reply = await model.complete(request).catch(() => null);
    if (reply) await this.#book(reply);
    return reply !== null;
  }

  /** Shortening would help. */
  get #isMostlyConversation(): boolean {
    return this.#tokens() > this.#fixedTokens * 2;
  }

  /** There is nothing to shorten but a few words. */
  get #isShort(): boolean {
    return this.#history.entries.length === 1 && !this.#isMostlyConversation;
  }

  /** Gives how to undo a shortening that was for nothing. */
  #rememberWhole(): () => void {
    const { entries } = this.#history;
    const [window, refusedTokens] = [this.#window, this.#refusedTokens];
    return () => {
      this.#history.replace(0, [...entries]);
      this.#counted = { tokens: this.#fixedTokens, messages: 0 };
      [this.#window, this.#refusedTokens] = [window, refusedTokens];
    };
  }

  /**
   * Some servers see nothing, others refuse an image that is too large, or one too many. So the older ones go first, and
   * what tools have shown before what the user has. False when there is none left.
   */
  #hideImages(): boolean {
    const shown = this.#history.entries.filter((entry) => hasImages(entry) && !this.#unseen.has(entry));
    const older = shown.slice(0, -1);
    const next = [older.filter(({ said }) => !said), older, shown].find(({ length }) => length > 0) ?? [];
    for (const entry of next) this.#unseen.add(entry);
    return next.length > 0;
  }

  /** The answer to which a notice belongs is there already: it is said anew behind the notice. */
  #noteBefore({ message }: ModelReply, notice: string): void {
    const { context, speaksInPieces } = this.#setup;
    if (speaksInPieces) context.emit("round_summary", { retracted: true });
    context.emit("intent", { text: notice });
    const text = messageText(message);
    if (speaksInPieces && text) context.emit("token", { text });
  }

  #dropFiltered(reply: ModelReply): void {
    const entries = this.#filtered.take(this.#history.entries);
    if (!entries) return;
    this.#replaceAll(entries);
    this.#noteBefore(reply, FILTER_NOTICE);
  }

  /** False when nothing is left that the agent could do without. */
  #spareTools(refusal: string): boolean {
    const { context } = this.#setup;
    const most = mostToolsIn(refusal, this.#tools());
    if (most > 0 && most < this.#toolRoom.tools) {
      this.#limitTools({ tools: most });
      return true;
    }
    const tools = this.#usable();
    const names = toolsToSpare(this.#tools(), tools, refusal);
    if (names.length === 0) return false;
    for (const name of names) this.#spared.add(name);
    const shown = names.map((name) => tools.find((tool) => toolName(tool) === name)?.shownName ?? name);
    context.emit("intent", {
      text: `This goes on without ${shown.join(", ")}: the model's server refuses it. ${refusal}`,
    });
    return true;
  }

  #usable(): readonly Tool[] {
    const tools = this.#setup.tools();
    return this.#toolRoom === ANY_ROOM ? tools : withinRoom(tools, this.#toolRoom);
  }

  #limitTools(room: Partial<ToolRoom>): void {
    this.#toolRoom = { ...this.#toolRoom, ...room };
    this.#instruct(this.#instructions);
  }

  #instruct({ system, tools }: Instructions): void {
    const isWhole = this.#toolRoom === ANY_ROOM;
    this.#instructions = { system, tools: isWhole ? tools : definitionsOf(this.#usable()) };
    this.#fixedTokens = instructionTokens(this.#instructions);
    this.#counted = { tokens: this.#fixedTokens, messages: 0 };
  }

  #tools(): ToolDefinition[] {
    return this.#instructions.tools.filter((tool) => !this.#spared.has(tool.function.name));
  }

  /** Servers offer further ones while the agent works. Behind the others, so that what stands before stays. */
  #addNewTools(): void {
    const { system, tools } = this.#instructions;
    const known = new Set(tools.map((tool) => tool.function.name));
    const news = definitionsOf(this.#usable()).filter((tool) => !known.has(tool.function.name));
    if (news.length > 0) this.#instructions = { system, tools: [...tools, ...news] };
  }

  /** Asks again when the model is busy or can't be reached for the moment. `tokens`: about what the request holds. */
  async #persist<T>(call: () => Promise<T>, tokens: number): Promise<T> {
    const { signal } = this.#setup.context;
    const { firstRetryMs } = this.#setup;
    const patientUntil = Date.now() + MOST_WAITED_MS;
    const hopelessFrom = Date.now() + HOPELESS_PAUSES * firstRetryMs;
    for (let attempt = 1; ; attempt++) {
      try {
        return await call();
      } catch (error) {
        signal.throwIfAborted();
        if (!(error instanceof ModelError) || !error.temporary || isOver(error, tokens)) throw error;
        const isInLine = error.retryAfterMs > 0 && Date.now() + error.retryAfterMs < patientUntil;
        if (attempt >= MAX_ATTEMPTS && !isInLine) throw error;
        if (error.overMinute && Date.now() > hopelessFrom && this.#isMostlyConversation) throw error;
        // Sooner than the server asks for, the attempt would be for nothing.
        const wait = error.retryAfterMs
          ? Math.max(error.retryAfterMs, attempt < MAX_ATTEMPTS ? 0 : 5 * firstRetryMs)
          : Math.min(firstRetryMs * 2 ** (attempt - 1), LONGEST_PAUSE_MS);
        const problem = error.message.replace(/ Try again[^.]*\.$/, "").replace(/[^.!?…]$/, "$&.");
        const notice = `${problem} Trying again in ${Math.ceil(wait / 1000)} s…`;
        await this.#saying(notice, () => pause(wait, undefined, { signal }));
      }
    }
  }

  /** Says what holds the agent up, and only for as long: a notice stands until the next one, the answer may take long. */
  async #saying<T>(label: string, work: () => Promise<T>): Promise<T> {
    const { emit } = this.#setup.context;
    emit("status", { label });
    const result = await work();
    emit("status", { label: WORKING });
    return result;
  }

  /** What was said since the last step is said anew. */
  #retract(): void {
    this.#isHalfSaid = false;
    this.#history.writeAnew();
    this.#setup.context.emit("round_summary", { retracted: true });
  }

  async #callModel(): Promise<{ reply: ModelReply; isCut: boolean }> {
    const { model, choice, context, speaksInPieces } = this.#setup;
    const { emit, signal } = context;
    const spoken = new TextStream((text) => emit("token", { text }));
    const written = new TextStream((text) => this.#history.write(text));
    const thought = new TextStream((text) => emit("thinking", { text }));
    let thinkingSince = 0;
    const beginAnswer = () => {
      if (this.#isHalfSaid) this.#retract();
    };
    const endThought = () => {
      if (!thinkingSince) return;
      thought.flush();
      emit("thinking", { text: "", duration_ms: Date.now() - thinkingSince, done: true });
      thinkingSince = 0;
    };
    this.#addNewTools();
    const { system } = this.#instructions;
    const tools = this.#tools();
    const messages: Message[] = [{ role: "system", content: system }, ...this.#sent()];
    let reply: ModelReply;
    try {
      reply = await model.complete({
        choice,
        messages,
        tools,
        signal,
        onThinking: (text) => {
          beginAnswer();
          thinkingSince ||= Date.now();
          if (speaksInPieces) thought.add(text);
        },
        onText: (text) => {
          beginAnswer();
          endThought();
          written.add(text);
          if (speaksInPieces) spoken.add(text);
        },
        onRetracted: () => {
          spoken.flush();
          written.flush();
          this.#retract();
        },
        onLost: this.#bookLost,
      });
      beginAnswer();
    } catch (error) {
      written.flush();
      this.#isHalfSaid ||= this.#history.state.writing !== "";
      if (error instanceof ModelError && error.endless) {
        // A model that reads it goes on in the same way.
        this.#history.writeAnew();
      }
      throw error;
    } finally {
      endThought();
      spoken.flush();
      written.flush();
    }
    // What an image counts is for each server to say.
    const estimated = requestTokens({ messages: messages.map(withoutImages), tools });
    const isCut = this.#silentCut.note({ estimated, counted: reply.countedInput }, reply.seenTokens);
    if (isCut) this.#noteBefore(reply, cutNotice(reply.model, this.#silentCut.window));
    this.#fitWindow(reply.window);
    const { outputTokens: output } = reply;
    const input = isCut ? estimated : reply.inputTokens;
    this.#counted = { tokens: input + output, messages: this.#history.entries.length + 1 };
    await this.#book(reply, {
      model: reply.model,
      input_tokens: input,
      output_tokens: output,
      context_tokens: input + output,
      context_window: this.#window,
      reserved_tokens: reservedTokens(this.#window),
      ...contextShares([...messages, reply.message], tools, input + output),
    });
    return { reply, isCut };
  }

  /** `figures`: of an answer that belongs to the conversation. */
  #book(
    { costUsd, inputTokens, outputTokens }: ModelUse,
    figures: SessionEventFields<"usage"> = {},
  ): Promise<void> {
    const { context, onSpent } = this.#setup;
    const { totalUsd, totalTokens, mayGoOn } = onSpent({ costUsd, tokens: inputTokens + outputTokens });
    // Told at once: whoever stops the agent here sees what it has cost.
    context.emit("usage", { ...figures, total_tokens: totalTokens, spend_usd: totalUsd });
    return mayGoOn;
  }

  /** Whoever has had enough then ends the turn; nobody else waits for the user's answer. */
  readonly #bookLost = (use: ModelUse): void => void this.#book(use).catch(() => {});

  /** What the model gets of the conversation. */
  #sent(): Message[] {
    return this.#history.entries.map((entry) => {
      const { said: _, prompt: __, ...message } = entry;
      if (this.#filtered.has(entry)) return { ...message, content: FILTERED_RESULT } as Message;
      return this.#unseen.has(entry) ? withoutImages(message) : message;
    });
  }

  /** The smallest of all limits that are known. */
  #fitWindow(modelWindow: number): void {
    const { contextSize } = this.#setup;
    const limits = [contextSize, modelWindow, this.#silentCut.window, this.#allowance].filter(
      (limit) => limit > 0,
    );
    const known = limits.length > 0 ? Math.min(...limits) : DEFAULT_WINDOW;
    this.#window = Math.floor(Math.min(known, this.#refusedTokens * REFUSED_SHARE));
  }

  /** The tokens of the next request, as far as they can be told. */
  #tokens(): number {
    const news = this.#history.entries.slice(this.#counted.messages);
    return this.#counted.tokens + news.reduce((sum, message) => sum + messageTokens(message), 0);
  }

  /** Whether the tools of servers leave too little of such a window. */
  #areToolsHeavy(window: number): boolean {
    return serversTokens(this.#tools()) > window * TOOLS_SHARE;
  }

  /** Shortens what the next request would hold before it no longer fits. */
  async #makeRoom(): Promise<void> {
    if (this.#areToolsHeavy(this.#window)) this.#limitTools({ tokens: this.#window * TOOLS_SHARE });
    const limit = this.#window - reservedTokens(this.#window);
    const tokens = this.#tokens();
    if (tokens <= limit) return;
    await this.#shortenConversation(tokens);
    if (this.#tokens() <= limit || this.#isCramped) return;
    this.#isCramped = true;
    this.#setup.context.emit("intent", { text: crampedNotice(this.#window) });
  }

  async #shortenConversation(tokens: number): Promise<void> {
    const { model, choice, context, renewInstructions } = this.#setup;
    const before = this.#history.entries;
    const { entries, isEnough } = cutTexts(before, tokens, this.#window, context.texts.cut);
    if (entries.some((entry, index) => entry !== before[index])) this.#replaceAll(entries);
    if (entries.some((entry, index) => entry.role === "user" && entry.said && entry !== before[index]))
      context.emit("intent", { text: SHORTENED_MESSAGE });
    if (isEnough || this.#isShort) return;
    const summarise = async (prompt: string) => {
      const messages = [userMessage(prompt)];
      const request = { choice, messages, tools: [], signal: context.signal, onLost: this.#bookLost };
      const reply = await this.#persist(() => model.complete(request), textTokens(prompt));
      await this.#book(reply);
      return reply.cutOff ? "" : messageText(reply.message);
    };
    const summariseOrNot = (prompt: string) =>
      summarise(prompt).catch((error: unknown) => {
        // A filter may dislike the summary, which the user never asked for and can't put in other words.
        if (error instanceof ModelError && !error.lasting && !error.tooLong) return "";
        throw error;
      });
    const shortened = await this.#saying("Shortening the conversation to make room…", () =>
      compactConversation(this.#history.state, this.#window, context.texts, summariseOrNot),
    );
    this.#instruct(renewInstructions());
    this.#replaceAll(shortened);
  }

  #replaceAll(entries: Entry[]): void {
    this.#history.replace(0, entries);
    this.#counted = { tokens: this.#fixedTokens, messages: 0 };
    this.#setup.context.files.keepOnly(new Set(entries));
  }
}

/** Works on the conversation that the context holds, and gives the agent's last words. */
export const runAgent = (setup: AgentSetup): Promise<string> => new AgentRun(setup).run();
