import { setTimeout as pause } from "node:timers/promises";
import {
  contextShares,
  type Message,
  messageText,
  messageTokens,
  type ToolDefinition,
  textTokens,
  userMessage,
} from "../model/conversation.ts";
import { type ModelChoice, type ModelClient, ModelError, type ModelReply } from "../model/modelClient.ts";
import { compactConversation } from "./compaction.ts";
import { TextStream } from "./textStream.ts";
import type { Tool, ToolContext } from "./tool.ts";
import { answerToolCalls } from "./toolCalls.ts";

const DEFAULT_WINDOW = 128_000;
const MAX_ATTEMPTS = 5;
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
  onSpent: (reply: ModelReply) => Promise<{ totalUsd: number }>;
  /** The conversation is complete up to here. */
  onStep: (messages: readonly Message[]) => void;
}

/** One agent at work: asks the model, does what it wants, and again until it has nothing more to do. */
class AgentRun {
  readonly #setup: AgentSetup;
  readonly #definitions: ToolDefinition[];
  #messages: Message[];
  #window: number;
  /** Tokens of the request and answer that the model counted last, and the messages they covered. */
  #counted = { tokens: 0, messages: 0 };

  constructor(setup: AgentSetup, messages: readonly Message[]) {
    this.#setup = setup;
    this.#definitions = setup.tools.map((tool) => tool.definition);
    this.#messages = [...messages];
    this.#window = setup.contextSize > 0 ? setup.contextSize : DEFAULT_WINDOW;
  }

  async run(): Promise<string> {
    const { context, inbox, onStep, tools } = this.#setup;
    let answer = "";
    let isEmpty = false;
    for (;;) {
      for (const text of inbox.splice(0)) this.#messages.push(userMessage(text));
      await this.#makeRoom();
      const reply = await this.#askModel();
      this.#messages.push(reply.message);
      const text = messageText(reply.message);
      if (reply.message.tool_calls?.length) {
        if (!this.#setup.speaksInPieces && text) context.emit("intent", { text });
        this.#messages.push(...(await answerToolCalls(reply.message, tools, context)));
        answer = "";
        onStep(this.#messages);
        continue;
      }
      answer += text;
      if (reply.cutOff && text) {
        this.#messages.push(userMessage("Your answer was cut off. Go on exactly where it stopped."));
        continue;
      }
      if (!answer.trim() && !isEmpty) {
        isEmpty = true;
        this.#messages.pop();
        this.#messages.push(
          userMessage("Go on. If everything is done, say in a few sentences what you did."),
        );
        continue;
      }
      onStep(this.#messages);
      // Without a pause between this look and the end, nothing that was accepted can be lost.
      if (inbox.length === 0) return answer.trim() || "The model ended without an answer.";
      context.emit("round_summary", {});
      answer = "";
    }
  }

  async #askModel(): Promise<ModelReply> {
    const { signal, emit } = this.#setup.context;
    for (let attempt = 1; ; attempt++) {
      try {
        return await this.#callModel();
      } catch (error) {
        signal.throwIfAborted();
        if (!(error instanceof ModelError)) throw error;
        if (error.tooLong && attempt === 1) {
          await this.#compact();
          continue;
        }
        if (!error.temporary || attempt === MAX_ATTEMPTS) throw error;
        const wait = Math.min(
          error.retryAfterMs || this.#setup.firstRetryMs * 2 ** (attempt - 1),
          LONGEST_PAUSE_MS,
        );
        // Closes what was said so far: the next attempt says it again.
        emit("round_summary", {});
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
      });
    } finally {
      endThought();
      spoken.flush();
    }
    const limits = [this.#setup.contextSize, reply.window].filter((limit) => limit > 0);
    this.#window = limits.length > 0 ? Math.min(...limits) : DEFAULT_WINDOW;
    const input = reply.inputTokens || messages.reduce((sum, message) => sum + messageTokens(message), 0);
    const output = reply.outputTokens || messageTokens(reply.message);
    this.#counted = { tokens: input + output, messages: this.#messages.length + 1 };
    const { totalUsd } = await onSpent(reply);
    emit("usage", {
      model: reply.model,
      input_tokens: input,
      output_tokens: output,
      total_tokens: input + output,
      context_tokens: input + output,
      context_window: this.#window,
      spend_usd: totalUsd,
      reserved_tokens: reservedTokens(this.#window),
      ...contextShares([...messages, reply.message], this.#definitions, input + output),
    });
    return reply;
  }

  /** Shortens the conversation before the next request would no longer fit. */
  async #makeRoom(): Promise<void> {
    const news = this.#messages.slice(this.#counted.messages);
    const tokens = this.#counted.tokens + news.reduce((sum, message) => sum + messageTokens(message), 0);
    if (tokens > this.#window - reservedTokens(this.#window)) await this.#compact();
  }

  async #compact(): Promise<void> {
    const { model, choice, system, context, onSpent, onStep } = this.#setup;
    context.emit("status", { label: "Shortening the conversation to make room…" });
    this.#messages = await compactConversation(this.#messages, this.#window, async (prompt) => {
      const request = { choice, messages: [userMessage(prompt)], tools: [], signal: context.signal };
      const reply = await model.complete(request);
      await onSpent(reply);
      return messageText(reply.message);
    });
    const fixed = textTokens(system) + textTokens(JSON.stringify(this.#definitions));
    const tokens = this.#messages.reduce((sum, message) => sum + messageTokens(message), fixed);
    this.#counted = { tokens, messages: this.#messages.length };
    onStep(this.#messages);
  }
}

/** Gives the agent's last words. */
export const runAgent = (setup: AgentSetup, messages: readonly Message[]): Promise<string> =>
  new AgentRun(setup, messages).run();
