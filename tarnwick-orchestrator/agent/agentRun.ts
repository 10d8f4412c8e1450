import { setTimeout as pause } from "node:timers/promises";
import { textTokens } from "../../src/lib/modelChat/usage.ts";
import {
  type AssistantMessage,
  contextShares,
  hasImages,
  type Message,
  messageText,
  messageTokens,
  type ToolDefinition,
  userMessage,
  withoutImages,
  withReadableCalls,
} from "../model/conversation.ts";
import type { ModelChoice, ModelClient, ModelReply, ModelUse } from "../model/modelClient.ts";
import { ModelError } from "../model/modelError.ts";
import { compactConversation } from "./compaction.ts";
import { Repetition } from "./repetition.ts";
import { TextStream } from "./textStream.ts";
import type { Tool, ToolContext } from "./tool.ts";
import { answerToolCalls } from "./toolCalls.ts";

const DEFAULT_WINDOW = 128_000;
/** About a minute in all: limits of use are mostly counted by the minute. */
const MAX_ATTEMPTS = 7;
const MAX_SHORTENINGS = 3;
/** How much smaller than a refused request the next one must be: nobody tells the real limit. */
const REFUSED_SHARE = 0.6;
const LONGEST_PAUSE_MS = 30_000;
/** Kept free for the model's answer. */
const reservedTokens = (window: number): number => Math.min(16_000, Math.floor(window * 0.15));

export interface AgentSetup {
  model: ModelClient;
  choice: ModelChoice;
  /** The user's limit for the context; 0 for the model's own. */
  contextSize: number;
  system: string;
  tools: readonly Tool[];
  context: ToolContext;
  /** Words of the user that arrive while the agent works. */
  inbox: string[];
  /** Several agents in one thread report whole paragraphs: their pieces would mix. */
  speaksInPieces: boolean;
  firstRetryMs: number;
  /** Books what a model call cost; the agent goes on when it settles. */
  onSpent: (call: { costUsd: number; tokens: number }) => Promise<{ totalUsd: number; totalTokens: number }>;
  /** The conversation is complete up to here. */
  onStep: (messages: readonly Message[]) => void;
}

/** One agent at work: asks the model, does what it wants, and again until it has nothing more to do. */
class AgentRun {
  readonly #setup: AgentSetup;
  readonly #definitions: ToolDefinition[];
  #messages: Message[];
  #window: number;
  /** What the model has refused as too long. */
  #refusedTokens = Number.POSITIVE_INFINITY;
  /** Instructions and tools, which every request holds. */
  readonly #fixedTokens: number;
  readonly #repetition = new Repetition();
  /** Tokens of the request and answer that the model counted last, and the messages they covered. */
  #counted: { tokens: number; messages: number };

  constructor(setup: AgentSetup, messages: readonly Message[]) {
    this.#setup = setup;
    this.#definitions = setup.tools.map((tool) => tool.definition);
    this.#messages = [...messages];
    this.#window = setup.contextSize > 0 ? setup.contextSize : DEFAULT_WINDOW;
    this.#fixedTokens = textTokens(setup.system) + textTokens(JSON.stringify(this.#definitions));
    this.#counted = { tokens: this.#fixedTokens, messages: 0 };
  }

  async run(): Promise<string> {
    const { context, inbox, onStep } = this.#setup;
    let answer = "";
    let hasWorked = false;
    let wasSilent = false;
    for (;;) {
      for (const text of inbox.splice(0)) this.#messages.push(userMessage(text));
      const reply = await this.#askModel();
      this.#messages.push(withReadableCalls(reply.message));
      const text = messageText(reply.message);
      if (reply.message.tool_calls?.length) {
        if (!this.#setup.speaksInPieces && text) context.emit("intent", { text });
        await this.#doCalls(reply.message);
        answer = "";
        hasWorked = true;
        wasSilent = false;
        continue;
      }
      answer += text;
      if (reply.cutOff && text) {
        this.#messages.push(userMessage("Your answer was cut off. Go on exactly where it stopped."));
        continue;
      }
      if (!answer.trim()) {
        this.#messages.pop();
        if (wasSilent && !hasWorked) throw new Error("The model gave no answer, not even when asked again.");
        if (!wasSilent) {
          wasSilent = true;
          this.#messages.push(
            userMessage("Go on. If everything is done, say in a few sentences what you did."),
          );
          continue;
        }
        answer = "The model ended without a word about what it did.";
        this.#messages.push({ role: "assistant", content: answer });
      }
      onStep(this.#messages);
      // Without a pause between this look and the end, nothing that was accepted can be lost.
      if (inbox.length === 0) return answer.trim();
      context.emit("round_summary", {});
      answer = "";
    }
  }

  async #doCalls(message: AssistantMessage): Promise<void> {
    const { tools, context, onStep } = this.#setup;
    const started = Date.now();
    const answers = await answerToolCalls(message, tools, context);
    const calls = message.tool_calls?.map((call) => call.type === "function" && call.function);
    const results = answers.map((answer) => answer.content);
    const hint = this.#repetition.note(JSON.stringify([calls, results]), Date.now() - started);
    // Behind a tool's result, many servers let only the model speak.
    const last = answers.findLast(({ role }) => role === "tool");
    if (hint && last) last.content = `${messageText(last)}\n\n${hint}`;
    this.#messages.push(...answers);
    onStep(this.#messages);
  }

  /** Makes the conversation fit for the model, as far as the model's own complaints tell how. */
  async #askModel(): Promise<ModelReply> {
    for (let shortenings = 0; ; ) {
      try {
        await this.#makeRoom();
        return await this.#persist(() => this.#callModel());
      } catch (error) {
        if (!(error instanceof ModelError)) throw error;
        if (error.noImages && this.#messages.some(hasImages)) {
          this.#messages = this.#messages.map(withoutImages);
          continue;
        }
        // Not every server says what it dislikes. A long conversation may be it.
        const mayBeTooLong = error.refused && shortenings === 0 && this.#tokens() > this.#window / 2;
        if ((error.tooLong || mayBeTooLong) && shortenings < MAX_SHORTENINGS) {
          shortenings += 1;
          this.#refusedTokens = Math.min(this.#refusedTokens * REFUSED_SHARE, this.#tokens());
          this.#fitWindow(this.#window);
        } else throw error;
      }
    }
  }

  /** Asks again when the model is busy or can't be reached for the moment. */
  async #persist<T>(call: () => Promise<T>): Promise<T> {
    const { signal, emit } = this.#setup.context;
    for (let attempt = 1; ; attempt++) {
      try {
        return await call();
      } catch (error) {
        signal.throwIfAborted();
        if (!(error instanceof ModelError) || !error.temporary || attempt === MAX_ATTEMPTS) throw error;
        const wait = Math.min(
          error.retryAfterMs || this.#setup.firstRetryMs * 2 ** (attempt - 1),
          LONGEST_PAUSE_MS,
        );
        // The next attempt begins the answer anew.
        emit("round_summary", { retracted: true });
        emit("status", { label: `${error.message} Trying again in ${Math.ceil(wait / 1000)} s…` });
        await pause(wait, undefined, { signal });
      }
    }
  }

  async #callModel(): Promise<ModelReply> {
    const { model, choice, system, context, speaksInPieces, onSpent } = this.#setup;
    const { emit, signal } = context;
    const spoken = new TextStream((text) => emit("token", { text }));
    const thought = new TextStream((text) => emit("thinking", { text }));
    let thinkingSince = 0;
    const endThought = () => {
      if (!thinkingSince) return;
      thought.flush();
      emit("thinking", { text: "", duration_ms: Date.now() - thinkingSince, done: true });
      thinkingSince = 0;
    };
    const book = ({ costUsd, inputTokens, outputTokens }: ModelUse) =>
      onSpent({ costUsd, tokens: inputTokens + outputTokens });
    const messages: Message[] = [{ role: "system", content: system }, ...this.#messages];
    let reply: ModelReply;
    try {
      reply = await model.complete({
        choice,
        messages,
        tools: this.#definitions,
        signal,
        onThinking: (text) => {
          thinkingSince ||= Date.now();
          if (speaksInPieces) thought.add(text);
        },
        onText: (text) => {
          endThought();
          if (speaksInPieces) spoken.add(text);
        },
        onRetracted: () => {
          spoken.flush();
          emit("round_summary", { retracted: true });
        },
        onLost: (use) => void book(use),
      });
    } finally {
      endThought();
      spoken.flush();
    }
    this.#fitWindow(reply.window);
    const { inputTokens: input, outputTokens: output } = reply;
    this.#counted = { tokens: input + output, messages: this.#messages.length + 1 };
    const { totalUsd, totalTokens } = await book(reply);
    emit("usage", {
      model: reply.model,
      input_tokens: input,
      output_tokens: output,
      total_tokens: totalTokens,
      context_tokens: input + output,
      context_window: this.#window,
      spend_usd: totalUsd,
      reserved_tokens: reservedTokens(this.#window),
      ...contextShares([...messages, reply.message], this.#definitions, input + output),
    });
    return reply;
  }

  /** The smallest of all limits that are known. */
  #fitWindow(modelWindow: number): void {
    const limits = [this.#setup.contextSize, modelWindow].filter((limit) => limit > 0);
    const known = limits.length > 0 ? Math.min(...limits) : DEFAULT_WINDOW;
    this.#window = Math.floor(Math.min(known, this.#refusedTokens * REFUSED_SHARE));
  }

  /** Of the next request, as far as it can be told. */
  #tokens(): number {
    const news = this.#messages.slice(this.#counted.messages);
    return this.#counted.tokens + news.reduce((sum, message) => sum + messageTokens(message), 0);
  }

  /** Shortens the conversation before the next request would no longer fit. */
  async #makeRoom(): Promise<void> {
    if (this.#tokens() <= this.#window - reservedTokens(this.#window)) return;
    const { model, choice, context, onSpent, onStep } = this.#setup;
    context.emit("status", { label: "Shortening the conversation to make room…" });
    this.#messages = await compactConversation(this.#messages, this.#window, async (prompt) => {
      const request = { choice, messages: [userMessage(prompt)], tools: [], signal: context.signal };
      const reply = await this.#persist(() => model.complete(request));
      const { costUsd, inputTokens, outputTokens } = reply;
      await onSpent({ costUsd, tokens: inputTokens + outputTokens });
      return messageText(reply.message);
    });
    this.#counted = { tokens: this.#fixedTokens, messages: 0 };
    onStep(this.#messages);
  }
}

/** Gives the agent's last words. */
export const runAgent = (setup: AgentSetup, messages: readonly Message[]): Promise<string> =>
  new AgentRun(setup, messages).run();
