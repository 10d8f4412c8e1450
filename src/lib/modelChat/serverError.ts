/** What model servers say when they can't answer, in all the forms that they use. */
import { isRecord } from "../isRecord.ts";

/** The sentence in an error's record; "" when there is none. */
export function serverErrorText(value: unknown): string {
  if (typeof value === "string") return value.trim();
  if (Array.isArray(value)) return [...new Set(value.map(serverErrorText))].filter(Boolean).join("; ");
  if (!isRecord(value)) return "";
  const { error, message, detail, errors, status_msg, msg = status_msg, metadata, loc } = value;
  if (typeof msg === "string") return Array.isArray(loc) ? `${loc.at(-1)}: ${msg}` : msg;
  // Whoever only passes a request on puts the reason behind words such as "Provider returned error".
  const behind = isRecord(metadata) ? reasonInBody(String(metadata.raw ?? "")) : "";
  const own = [error, message, detail, errors].map(serverErrorText).find(Boolean) ?? "";
  return behind && !own.includes(behind) ? `${own}: ${behind}`.replace(/^: /, "") : own;
}

/** The reason in the body of a refusal, which may be a plain text. Pages for browsers say nothing. */
export function reasonInBody(body: string): string {
  const text = body.trim();
  try {
    const found = serverErrorText(JSON.parse(text));
    if (found) return found;
  } catch {
    // A plain text.
  }
  return text.startsWith("<") ? "" : text.slice(0, 500);
}

/** The failure that a piece of an answer tells of, as the record to read it from. */
export function errorInReply(reply: Record<string, unknown>): unknown {
  if (reply.error) return reply.error;
  const [choice] = Array.isArray(reply.choices) ? (reply.choices as Record<string, unknown>[]) : [];
  if (choice?.error) return choice.error;
  const { base_resp: state } = reply;
  if (isRecord(state) && state.status_code) return state;
  const isAnswer = Array.isArray(reply.choices) || "usage" in reply;
  const isError =
    reply.object === "error" ||
    reply.type === "error" ||
    ["detail", "message", "msg"].some((name) => name in reply);
  return !isAnswer && isError ? reply : null;
}

const TOO_LONG = [
  /context.?(length|window|size|limit)|\binput length\b/i,
  /too many tokens|reduce the length|\b(prompt|input|request|payload|conversation|messages?)\b.{0,20}too (long|large)/i,
  /(maximum|max\.?|limit of|exceeds?|longer than).{0,60}(context|prompt|tokens?)\b/i,
  /(prompt|context|tokens?)\b.{0,60}(exceeds?|must be <=|must be less|maximum)/i,
  /\bKV cache slot|\b(slot|free space)\b.{0,20}\b(KV cache|batch)\b/i,
];
/** Limits of use, or of the answer's own length, are no matter of the conversation. */
const OTHER_LIMIT =
  /per (minute|hour|day|second)|\b[tr]p[md]\b|rate.?limit|quota|billing|credit|image|unsupported|completion tokens|^\W?max_\w+\W/i;

/** More than a whole minute's allowance: no patience helps, only a shorter conversation. */
const NEVER_ALLOWED = /request too large\b.*\blimit:? [\d,]+, requested:? [\d,]+/is;

/** Whether a refusal means that the conversation is too long. No two servers say it alike. */
export const saysTooLong = (reason: string): boolean =>
  NEVER_ALLOWED.test(reason) ||
  (!OTHER_LIMIT.test(reason) && TOO_LONG.some((pattern) => pattern.test(reason)));

/** What helps where a server cuts off what is too long, and says nothing. */
export const MORE_CONTEXT =
  "give the model a larger context in its server (for Ollama: OLLAMA_CONTEXT_LENGTH=32768, or “Context length” in its settings).";

/** What is refused may be an image: to some, that is no more than a content that isn't a text. */
export const saysNoImages = (reason: string): boolean =>
  /\bimages?\b|image_url|vision|multi-?modal|(must|should) be (a|of type|a valid) string/i.test(reason);

/** Tokens of input that a server says to allow by the minute; 0 when it doesn't. A longer request is refused for ever. */
export function minutesAllowance(reason: string): number {
  const [, before, behind = before] =
    /([\d,]+) (?:input )?tokens per min|tokens per min[^:]*: limit:? ([\d,]+)/i.exec(reason) ?? [];
  return Number(behind?.replaceAll(",", "") ?? 0);
}

/** The words for a limit of tokens by servers that name no number. */
export const LIMITS_TOKENS = /\btokens? rate limit|\btokens per min/i;

/** The model, not the request, was at fault: the next answer may be better. */
export const MISCALLED =
  /failed to call a function|tool call validation failed|(pars|decod)ing tool call|failed to parse (the )?(tool|function) call/i;

/** Local servers load a model when it is asked, and may lose it; they call that a bad request. */
export const PASSES =
  /\b(currently|still|being) load(ing|ed)\b|\bmodel (is |was |has (been )?)?(unloaded|reloaded|crashed)\b/i;

/** How a tool is described, or that there are so many, is what a server refuses. */
export const FAULTY_TOOL = new RegExp(
  `^(?!.*(${MISCALLED.source})).*(schema|function_declarations|tools?\\.function|\\bgrammar\\b|\\btools\\b\\W{0,3}[[.]\\d|\\btools\\b\\W{1,3}array too long|too many (tools|functions)|(maximum|at most|more than).{0,20}\\b(tools|functions)\\b)`,
  "is",
);

/** What somebody has written or read is refused, whoever asks. */
export const FILTERED =
  /content.?(filter|management policy|policy)|responsible.?ai|(prompt|request|input|content)\b.{0,40}\b(was |been )?(filtered|flagged|blocked)|safety (filter|system|policy)/i;

const UNIT_MS = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 };

/** How long a refusal asks to wait in its words, such as "Please try again in 1m7.5s"; 0 when it doesn't. */
export function waitInWords(reason: string): number {
  const [, time = ""] = /try (?:again )?in ((?:[\d.]+ ?(?:ms|s|m(?!illi)|h) ?)+)/i.exec(reason) ?? [];
  const parts = [...time.matchAll(/([\d.]+) ?(ms|s|m|h)/gi)];
  return parts.reduce(
    (sum, [, count, unit = ""]) => sum + Number(count) * UNIT_MS[unit.toLowerCase() as keyof typeof UNIT_MS],
    0,
  );
}

/** Waiting a little doesn't bring money. Limits by the minute are told in the same words, but with a time. */
export const saysOutOfMoney = (reason: string): boolean =>
  waitInWords(reason) === 0 &&
  /insufficient.?(quota|balance|credit|funds)|exceeded your current quota|out of credits?|billing/i.test(
    reason,
  );
