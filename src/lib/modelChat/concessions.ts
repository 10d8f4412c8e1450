/** Servers refuse parts of a request that they don't know. What can be left out is, and that is remembered. */
import type { Members } from "./members.ts";
import { type ChatMessage, plainMessage } from "./messages.ts";
import { plainSchema } from "./plainSchema.ts";
import { FAULTY_TOOL } from "./serverError.ts";
import type { Usage } from "./usage.ts";

export interface ChatBody extends Members {
  model: string;
  messages: ChatMessage[];
}

interface Concession {
  /** What a server says that needs it. */
  refusal: RegExp;
  /** The request without what was refused; the same one when it has nothing of it. */
  change(body: ChatBody): ChatBody;
  /** Said without a name, a refusal of unknown members may mean this one. */
  isExtra?: boolean;
}

function without(body: ChatBody, ...names: string[]): ChatBody {
  const present = names.filter((name) => body[name] !== undefined);
  if (present.length === 0) return body;
  return { ...body, ...Object.fromEntries(present.map((name) => [name, undefined])) };
}

function withMessages(body: ChatBody, change: (messages: ChatMessage[]) => ChatMessage[]): ChatBody {
  const messages = change(body.messages);
  return JSON.stringify(messages) === JSON.stringify(body.messages) ? body : { ...body, messages };
}

const asParts = (content: unknown): unknown[] =>
  Array.isArray(content) ? content : [{ type: "text", text: String(content ?? "") }];

function joinContents(first: unknown, second: unknown): unknown {
  return typeof first === "string" && typeof second === "string"
    ? `${first}\n\n${second}`
    : [...asParts(first), ...asParts(second)];
}

/** Strict templates want question and answer in turn, and a word of the model between a tool's result and the user. */
function inTurn(messages: readonly ChatMessage[]): ChatMessage[] {
  const turns: ChatMessage[] = [];
  for (const message of messages) {
    const last = turns.at(-1);
    if (message.role === "user" && last?.role === "user")
      turns[turns.length - 1] = { ...last, content: joinContents(last.content, message.content) };
    else if (message.role === "user" && last?.role === "tool")
      turns.push({ role: "assistant", content: "I have the results." }, message);
    else turns.push(message);
  }
  return turns;
}

function systemIntoFirstQuestion([first, ...others]: ChatMessage[]): ChatMessage[] {
  if (first?.role !== "system") return first ? [first, ...others] : [];
  return inTurn([{ ...first, role: "user" }, ...others]);
}

/** Each call with its result, one after the other. */
function oneByOne(messages: readonly ChatMessage[]): ChatMessage[] {
  const inTurns = messages.flatMap((message, index) => {
    const calls = message.tool_calls ?? [];
    if (calls.length < 2) return [message];
    // Servers may use a call's name again, so only the next results count.
    const results = messages.slice(index + 1, index + 1 + calls.length);
    return calls.flatMap((call, at) => [
      { ...(at === 0 ? message : { role: "assistant", content: null }), tool_calls: [call] },
      ...results.filter(({ tool_call_id }) => tool_call_id === call.id),
    ]);
  });
  // The results stood behind the calls, too.
  return [...new Set(inTurns)];
}

function withToolNames(messages: readonly ChatMessage[]): ChatMessage[] {
  const names = new Map<unknown, unknown>();
  return messages.map((message) => {
    for (const call of message.tool_calls ?? [])
      names.set(call.id, (call.function as Members | undefined)?.name);
    return message.role === "tool" ? { ...message, name: names.get(message.tool_call_id) } : message;
  });
}

const UNSIGNED = "skip_thought_signature_validator";

function changeFirstCalls(body: ChatBody, change: (call: Members) => Members): ChatBody {
  return withMessages(body, (messages) =>
    messages.map((message) => {
      const [first, ...others] = message.tool_calls ?? [];
      return first ? { ...message, tool_calls: [change(first), ...others] } : message;
    }),
  );
}

const REFUSED = "(un(supported|known|expected|recognized)|not (supported|permitted|allowed)|extra|invalid)";
const refused = (name: string): RegExp =>
  new RegExp(`${name}.{0,60}${REFUSED}|${REFUSED}.{0,60}${name}`, "is");

/** The limit of an answer in tokens, where one must be named. Models of today allow as many, and files fit into it. */
const SAFE_LIMIT = 8192;
const LEAST_LIMIT = 1024;
const WANTS_LIMIT = /max_tokens.{0,20}(required|missing)|(missing|requires?).{0,40}max_tokens/i;
/** A server may refuse the limit itself, or that it and the conversation together are more than the model's window. */
const REFUSES_LIMIT = /\btokens\b|_tokens|context|too (long|large)/i;

interface Limited {
  model: string;
  max_tokens?: unknown;
  max_completion_tokens?: unknown;
}
const namesLimit = ({ max_tokens, max_completion_tokens }: Limited): boolean =>
  max_tokens !== undefined || max_completion_tokens !== undefined;
/** Some models take tools only while they don't think. Without a word they do. */
const TOOLS_OR_THOUGHTS = /\btools with reasoning_effort\b|reasoning_effort to \W?none\b/i;

const CONCESSIONS: readonly Concession[] = [
  {
    refusal: TOOLS_OR_THOUGHTS,
    change: (body) =>
      body.tools && body.reasoning_effort !== "none" ? { ...body, reasoning_effort: "none" } : body,
  },
  {
    refusal: /stream_options|include_usage/i,
    change: (body) => without(body, "stream_options"),
    isExtra: true,
  },
  {
    refusal: new RegExp(
      `^(?!.*(${TOOLS_OR_THOUGHTS.source})).*(reasoning.?effort|(reasoning|think) value|budget_tokens|start with a thinking block|\\beffort\\b|support.{0,20}(think|reason)|(think|reason)\\w*.{0,30}support)`,
      "is",
    ),
    change: (body) => without(body, "reasoning_effort"),
    isExtra: true,
  },
  {
    refusal: /max_completion_tokens/i,
    change: (body) =>
      body.max_tokens === undefined
        ? body
        : { ...without(body, "max_tokens"), max_completion_tokens: body.max_tokens },
  },
  { refusal: /temperature/i, change: (body) => without(body, "temperature") },
  {
    refusal: new RegExp(
      `${refused("(reasoning\\w*|extra_content|signature|thinking_blocks)").source}|signature.{0,20}required`,
      "is",
    ),
    change: (body) => withMessages(body, (messages) => messages.map(plainMessage)),
    isExtra: true,
  },
  {
    // Calls of another model came without one, and this says so.
    refusal: /thought_signature/i,
    change: (body) =>
      changeFirstCalls(body, (call) =>
        call.extra_content ? call : { ...call, extra_content: { google: { thought_signature: UNSIGNED } } },
      ),
  },
  {
    // Gateways look for it elsewhere, and may have kept the real one.
    refusal: /thought_signature/i,
    change: (body) =>
      changeFirstCalls(body, (call) => {
        const called = call.function as Members;
        const isTold = call.extra_content !== undefined && called.thought_signature === undefined;
        return isTold ? { ...call, function: { ...called, thought_signature: UNSIGNED } } : call;
      }),
  },
  {
    // Calls of another model came without thoughts.
    refusal: /(missing|required).{0,60}reasoning_content|reasoning_content.{0,60}(missing|required)/is,
    change: (body) =>
      withMessages(body, (messages) =>
        messages.map((message) =>
          message.tool_calls && !message.reasoning_content ? { ...message, reasoning_content: " " } : message,
        ),
      ),
  },
  {
    refusal:
      /\bstream(ing)?\b.{0,60}(verified|not support|unsupported)|verified to stream|not supported (in|with|when) stream|unsupported.{0,20}\bstream\b/i,
    change: (body) => without(body, "stream", "stream_options"),
  },
  {
    refusal:
      /system (role|messages?|prompt)\W.{0,30}(not|un)\s?(be )?supported|system role|role\W.{0,30}not support.{0,5}system|developer instruction/i,
    change: (body) => withMessages(body, systemIntoFirstQuestion),
  },
  {
    refusal:
      /function_response\.name|tool\b.{0,40}\bname\b.{0,30}(empty|missing|required)|tool\b.{0,20}must have a name/i,
    change: (body) => withMessages(body, withToolNames),
  },
  {
    refusal: /(single|one) tool.?calls?\b.{0,20}\b(once|time|supported)|parallel tool.?calls?.{0,30}not/i,
    change: (body) => withMessages(body, oneByOne),
  },
  {
    refusal: FAULTY_TOOL,
    change: (body) => {
      const tools = (body.tools as { function: Members }[] | undefined)?.map((tool) => ({
        ...tool,
        function: { ...tool.function, parameters: plainSchema(tool.function.parameters) },
      }));
      return !tools || JSON.stringify(tools) === JSON.stringify(body.tools) ? body : { ...body, tools };
    },
  },
  {
    refusal: /must alternate|after (the )?(role )?\W?tool|unexpected role|role\W.{0,30}\bafter\b/i,
    change: (body) => withMessages(body, inTurn),
  },
  {
    refusal: /content.{0,60}(null|none\b|must be a string|required|valid string)/i,
    change: (body) =>
      withMessages(body, (messages) =>
        messages.map((message) => (message.content === null ? { ...message, content: "" } : message)),
      ),
  },
];
const UNKNOWN_MEMBER =
  /(unrecognized|unknown|unsupported|extra|unexpected).{0,40}(argument|parameter|field|inputs?|key|propert)/i;
/** Other refusals are about who asks, or how often. */
const isAboutRequest = (status: number): boolean => [400, 413, 422].includes(status) || status >= 500;

export class Concessions {
  readonly #byModel = new Map<string, Set<Concession>>();
  /** The limit to name for each model's answers; 0 where the last request could have none. */
  readonly #limits = new Map<string, number>();
  /** What each model's last answer used that reached a limit. */
  readonly #cuts = new Map<string, Usage>();

  /** The request as this server takes it, as far as it has said so. */
  fit(body: ChatBody): ChatBody {
    const limit = this.#limits.get(body.model);
    const limited = limit && !namesLimit(body) ? { ...body, max_tokens: limit } : body;
    return [...(this.#byModel.get(body.model) ?? [])].reduce((fitted, { change }) => change(fitted), limited);
  }

  /**
   * An answer has reached a limit. Some servers end all of them early unless a request names one: that shows when two
   * end after the same number of tokens. Where the model's window was full, it is another each time.
   */
  noteCutOff(body: Limited, usage: Usage): void {
    if (namesLimit(body)) return;
    const before = this.#cuts.get(body.model);
    this.#cuts.set(body.model, usage);
    const isOwnLimit =
      before?.output_tokens === usage.output_tokens && before.input_tokens !== usage.input_tokens;
    if (isOwnLimit && usage.output_tokens < SAFE_LIMIT) this.#limits.set(body.model, SAFE_LIMIT);
  }

  #learnLimit(body: ChatBody, reason: string): boolean {
    if (namesLimit(body)) return false;
    const limit = this.#limits.get(body.model);
    if (limit === undefined && WANTS_LIMIT.test(reason)) this.#limits.set(body.model, SAFE_LIMIT);
    else if (limit && REFUSES_LIMIT.test(reason))
      this.#limits.set(body.model, limit > LEAST_LIMIT ? limit / 2 : 0);
    else return false;
    return true;
  }

  /** The request as it is sent. A text that was cut may end with half a character, which servers can't read. */
  write(body: ChatBody): string {
    return JSON.stringify(this.fit(body), (_, value) =>
      typeof value === "string" ? value.toWellFormed() : value,
    );
  }

  /** Whether there is another way to ask after this refusal; `fit` then takes it. */
  learn(body: ChatBody, status: number, reason: string): boolean {
    if (!isAboutRequest(status)) return false;
    const fitted = this.fit(body);
    const known = this.#byModel.get(body.model) ?? new Set();
    this.#byModel.set(body.model, known);
    // Each is tried once: one may undo another for ever.
    const helps = (concession: Concession) => !known.has(concession) && concession.change(fitted) !== fitted;
    const named = CONCESSIONS.filter(({ refusal }) => refusal.test(reason)).filter(helps);
    if (named.length === 0 && this.#learnLimit(body, reason)) return true;
    const extras = UNKNOWN_MEMBER.test(reason)
      ? CONCESSIONS.filter(({ isExtra }) => isExtra).filter(helps)
      : [];
    const found = named.length > 0 ? named : extras;
    for (const concession of found) known.add(concession);
    return found.length > 0;
  }

  /** The server's answer. After a refusal, what it said decides whether there is another way to ask. */
  async ask(
    body: ChatBody,
    send: (text: string) => Promise<Response>,
    refusalOf: (response: Response) => Promise<{ reason: string; error: Error }>,
  ): Promise<Response> {
    for (;;) {
      const response = await send(this.write(body));
      if (response.ok) return response;
      const { reason, error } = await refusalOf(response);
      if (!this.learn(body, response.status, reason)) throw error;
    }
  }
}
