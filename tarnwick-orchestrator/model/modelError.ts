import { ReplyFailure } from "../../src/lib/modelChat/replyReader.ts";
import {
  FAULTY_TOOL,
  FILTERED,
  LIMITS_TOKENS,
  MISCALLED,
  minutesAllowance,
  PASSES,
  reasonInBody,
  saysNoImages,
  saysOutOfMoney,
  saysTooLong,
  waitInWords,
} from "../../src/lib/modelChat/serverError.ts";
import { retryAfterMs } from "../../src/lib/retryAfter.ts";
import { isServerAway, SERVER_AWAY } from "../../src/lib/serverAway.ts";

interface Facts {
  temporary?: boolean;
  retryAfterMs?: number;
  tooLong?: boolean;
  tooHeavy?: boolean;
  allowance?: number;
  overMinute?: boolean;
  refused?: boolean;
  broke?: boolean;
  noImages?: boolean;
  faultyTool?: boolean;
  filtered?: boolean;
  lasting?: boolean;
  endless?: boolean;
  unavailable?: boolean;
}

/** A model call that failed, in words for the user. */
export class ModelError extends Error {
  /** Worth the same request again. */
  readonly temporary: boolean;
  readonly retryAfterMs: number;
  readonly tooLong: boolean;
  /** Too many bytes, of which images have the most. */
  readonly tooHeavy: boolean;
  /** Tokens that the server allows by the minute: no patience helps a longer request. Infinite when it doesn't tell. */
  readonly allowance: number;
  /** Refused for the tokens of a minute, without a number: this request's, or those of others. */
  readonly overMinute: boolean;
  /** The request itself was refused, for a reason that nobody here understands. */
  readonly refused: boolean;
  /** The server has failed at it, for a reason that nobody here understands: it is down, or this is too much for it. */
  readonly broke: boolean;
  /** The model can't see, and the conversation holds images. */
  readonly noImages: boolean;
  /** The server dislikes how a tool is described, or how many there are. */
  readonly faultyTool: boolean;
  /** The server's filter dislikes something in the conversation. */
  readonly filtered: boolean;
  /** Another request would fare no better: it is about the key, the money, the model or the connection. */
  readonly lasting: boolean;
  /** What the model wrote had no end. It is nothing to go on from. */
  readonly endless: boolean;
  /** Another model may answer: this one is unknown, refused or at its limit. */
  readonly unavailable: boolean;

  constructor(message: string, facts: Facts = {}) {
    super(message);
    this.temporary = facts.temporary ?? false;
    this.retryAfterMs = facts.retryAfterMs ?? 0;
    this.tooLong = facts.tooLong ?? false;
    this.tooHeavy = facts.tooHeavy ?? false;
    this.allowance = facts.allowance || Number.POSITIVE_INFINITY;
    this.overMinute = facts.overMinute ?? false;
    this.refused = facts.refused ?? false;
    this.broke = facts.broke ?? false;
    this.noImages = facts.noImages ?? false;
    this.faultyTool = facts.faultyTool ?? false;
    this.filtered = facts.filtered ?? false;
    this.endless = facts.endless ?? false;
    this.unavailable = facts.unavailable ?? false;
    this.lasting = facts.lasting ?? this.temporary;
  }
}

const TEMPORARY_STATUS = new Set([408, 409, 425, 429, 500, 502, 503, 504, 529]);
const NO_ENTRY_STATUS = new Set([401, 402, 403]);
const REFUSED_STATUS = new Set([400, 404, 415, 422, 500, 502]);
const UNAVAILABLE_STATUS = new Set([403, 404, 429]);
/** Some servers say so with another status, or in the midst of an answer. */
const UNAVAILABLE = /unknown model|model_not_found|rate limit|\b429\b/i;
const NO_TOOLS =
  /support.{0,20}\btools?\b|tool.?choice|\btools?\b.{0,30}(not supported|unsupported)|function calling/i;
/** Whoever asks for more patience than this is out of service. */
const MOST_PATIENCE_MS = 5 * 60_000;

/** What a reason given in words means, wherever it was given. */
function factsIn(reason: string): Facts {
  const tooLong = saysTooLong(reason);
  const allowance = minutesAllowance(reason);
  const overMinute = allowance === 0 && LIMITS_TOKENS.test(reason);
  const noImages = !tooLong && saysNoImages(reason);
  return { tooLong, noImages, allowance, overMinute, unavailable: UNAVAILABLE.test(reason) };
}

const NO_SUCH_MODEL = /\bmodel\b.{0,80}(not found|not exist|not available|no such)|no models? loaded/i;

function adviceFor(reason: string): string {
  const end = /[.!?]$/.test(reason) ? " " : ". ";
  if (/--jinja|--enable-auto-tool/.test(reason))
    return `${end}Start the model's server so: agents need tools.`;
  if (NO_TOOLS.test(reason))
    return `${end}Agents need a model that can use tools: choose another one. Chats work with this one.`;
  return NO_SUCH_MODEL.test(reason)
    ? `${end}Choose a model that the server has under Settings → Models.`
    : "";
}

export async function refusalOf(response: Response): Promise<ModelError> {
  const { status, headers } = response;
  const body = await response.text().catch(() => "");
  const isAway = isServerAway(status, body);
  const reason = isAway ? "" : reasonInBody(body);
  const isGatewaysSentence = body.includes('"control_plane_error"');
  // The gateway's own sentence on what the user can mend.
  if (status === 424) return new ModelError(reason, { lasting: true });
  const facts = factsIn(reason);
  const told = waitInWords(reason);
  const wait = retryAfterMs(headers.get("retry-after")) || told;
  const faultyTool = REFUSED_STATUS.has(status) && !facts.tooLong && FAULTY_TOOL.test(reason);
  const passes = REFUSED_STATUS.has(status) && (MISCALLED.test(reason) || PASSES.test(reason));
  const isOver = saysOutOfMoney(reason) || wait > MOST_PATIENCE_MS || adviceFor(reason) !== "";
  const sentence = isGatewaysSentence
    ? reason
    : isAway
      ? SERVER_AWAY
      : `The model server answered with an error (${status})${reason && `: ${reason}`}`;
  const pause =
    wait > MOST_PATIENCE_MS && !told ? ` It asks to wait for ${Math.ceil(wait / 60_000)} minutes.` : "";
  const temporary = passes || (TEMPORARY_STATUS.has(status) && !facts.tooLong && !isOver && !faultyTool);
  return new ModelError(sentence + adviceFor(reason) + pause, {
    temporary,
    lasting: temporary || isOver || NO_ENTRY_STATUS.has(status),
    retryAfterMs: wait,
    ...facts,
    tooLong: status === 413 || facts.tooLong === true,
    tooHeavy: status === 413,
    // Others are about the model, the key or the money.
    faultyTool,
    filtered: REFUSED_STATUS.has(status) && FILTERED.test(reason),
    refused: (status === 400 || status === 422) && adviceFor(reason) === "",
    broke: (status === 500 || status === 502) && reason !== "" && temporary && !passes,
    noImages: REFUSED_STATUS.has(status) && facts.noImages === true,
    unavailable: UNAVAILABLE_STATUS.has(status) || facts.unavailable === true,
  });
}

/** The gateway has answered, so that nobody looks for the fault there. */
export function readingError(error: unknown): ModelError {
  if (!(error instanceof ReplyFailure)) return new ModelError(String((error as Error).message ?? error));
  const { kind, message } = error;
  if (kind === "foreign")
    return new ModelError(`${message} The server's address is set under Settings → Models.`);
  if (kind === "endless") return new ModelError(message, { endless: true });
  if (kind === "unparsed" || kind === "withheld") return new ModelError(message);
  if (kind === "broken") return new ModelError(message, { temporary: true });
  const facts = factsIn(message);
  return new ModelError(`The model stopped answering: ${message}`, {
    ...facts,
    temporary: !facts.tooLong && !saysOutOfMoney(message),
  });
}
