import { HTTPException } from "hono/http-exception";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { ChatBody } from "../../src/lib/modelChat/concessions.ts";
import { readReply } from "../../src/lib/modelChat/readReply.ts";
import { ReplyFailure, ReplyReader } from "../../src/lib/modelChat/replyReader.ts";
import {
  MORE_CONTEXT,
  saysNoImages,
  saysOutOfMoney,
  saysTooLong,
} from "../../src/lib/modelChat/serverError.ts";
import type { Spoken } from "../../src/lib/modelChat/thoughts.ts";
import { requestTokens, type Usage, usageOf } from "../../src/lib/modelChat/usage.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import type { ChatRequest, ModelServer } from "./modelServer.ts";
import { showsImages, withoutImagesBefore } from "./saidBefore.ts";

/** Pays for an answer, once. One that isn't whole has its price too. */
export type BookAnswer = (usage: Usage, isWhole: boolean) => void;

interface AnswerOptions {
  /** An answer that reaches its limit is good enough, and told of here. */
  onCutOff?: () => void;
  /** What was said can't be taken back. A model's first answer then comes whole: it may turn out to begin with thoughts. */
  isFinal?: boolean;
  /** Asked when the model finds the request too long: a shorter one, or null when nothing can be left out. */
  shorten?: (request: ChatRequest) => ChatRequest | null;
}

/** Answers once the server has accepted the request, so that a refusal can still become the reply's status. */
export async function requestModelEvents(
  server: ModelServer,
  request: ChatRequest,
  signal: AbortSignal,
  book: BookAnswer,
  options: AnswerOptions = {},
): Promise<AsyncGenerator<Spoken>> {
  for (let next = request; ; ) {
    try {
      const response = await completeUncut(server, next, signal);
      return readEvents(server, next, response, signal, book, options);
    } catch (error) {
      const reason = messageOf(error);
      const isTooLong = error instanceof CutRequest || saysTooLong(reason);
      const isBlind = !isTooLong && saysNoImages(reason);
      const lighter = isTooLong ? options.shorten?.(next) : isBlind ? withoutImagesBefore(next) : null;
      if (!lighter) throw isBlind && next.messages.some(showsImages) ? blindness(reason) : error;
      next = lighter;
    }
  }
}

const blindness = (reason: string): HTTPException =>
  failure(400, `This model doesn't take the image. Choose another one, or ask in words. (${reason})`);

class CutRequest extends HTTPException {
  constructor(model: string, seen: number) {
    const window = seen.toLocaleString("en-US");
    const message = `${model} sees only ${window} tokens at once, which is too few for this. Ask about less, choose another model, or ${MORE_CONTEXT}`;
    super(424, { message });
  }
}

/** Of what a model sees, for a request: the answer needs room, too. */
const ASKED_SHARE = 0.9;

/** Some servers cut off the beginning of what is too long, with all instructions: no answer to that is worth anything. */
async function completeUncut(
  server: ModelServer,
  request: ChatRequest,
  signal: AbortSignal,
): Promise<Response> {
  const expectSeen = async () => {
    const seen = (await server.seenTokens?.(request.model)) ?? 0;
    if (seen && requestTokens(request) > seen * ASKED_SHARE) throw new CutRequest(request.model, seen);
    return seen > 0;
  };
  const isKnown = await expectSeen();
  const response = await server.complete(request, signal);
  if (!isKnown) {
    // Only now the model is loaded.
    await expectSeen().catch(async (error: unknown) => {
      await response.body?.cancel();
      throw error;
    });
  }
  return response;
}

async function* readEvents(
  { name, manners }: ModelServer,
  request: ChatRequest,
  response: Response,
  signal: AbortSignal,
  book: BookAnswer,
  { onCutOff, isFinal }: AnswerOptions,
): AsyncGenerator<Spoken> {
  const reader = new ReplyReader({
    startsThinking: manners.startThinking.has(request.model),
    asked: request.messages,
  });
  let isWhole = false;
  try {
    const parts = readReply(response, reader);
    yield* isFinal && !manners.known.has(request.model) ? settled(parts) : parts;
    signal.throwIfAborted();
    if (reader.isCutOff) {
      manners.concessions.noteCutOff(request, usageOf(request as unknown as ChatBody, reader));
      if (onCutOff) onCutOff();
      else
        throw failure(
          502,
          `${name} broke off its answer at its limit. Ask for less at once, or for the rest.`,
        );
    }
    if (reader.onlyThought && !onCutOff)
      throw failure(502, `${name} stopped while it was thinking, and gave no answer. Try again.`);
    isWhole = true;
    // What was cut off may have been nothing but thoughts.
    if (!reader.isCutOff) manners.known.add(request.model);
  } catch (error) {
    signal.throwIfAborted();
    throw error instanceof ReplyFailure ? toFailure(error, name) : error;
  } finally {
    if (reader.opensUnheard) manners.startThinking.add(request.model);
    if (isWhole || reader.hasSpoken || signal.aborted)
      book(usageOf(request as unknown as ChatBody, reader), isWhole);
  }
}

async function* settled(parts: AsyncIterable<Spoken>): AsyncGenerator<Spoken> {
  const text = await wholeText(parts);
  if (text) yield { text };
}

function toFailure({ kind, message }: ReplyFailure, name: string): Error {
  if (kind === "broken") return new PassingFailure(502, `${name} broke off in the middle of its answer.`);
  const stays = kind !== "refused" || saysTooLong(message) || saysOutOfMoney(message);
  return stays ? failure(502, `${name}: ${message}`) : new PassingFailure(502, `${name}: ${message}`);
}

/** What is said, without the thoughts, for places where it can't be taken back. */
export async function* textOnly(events: AsyncIterable<Spoken>): AsyncGenerator<string> {
  for await (const event of events) {
    // The next answer of this model is heard rightly.
    if ("retracted" in event)
      throw new PassingFailure(502, "The model thought aloud instead of answering. Try again.");
    if ("text" in event) yield event.text;
  }
}

export async function wholeText(events: AsyncIterable<Spoken>): Promise<string> {
  let text = "";
  for await (const event of events) {
    if ("retracted" in event) text = "";
    else if ("text" in event) text += event.text;
  }
  return text;
}
