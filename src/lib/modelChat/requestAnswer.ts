/** The one way to a model's answer in words, for the gateway and for chats that go straight to this computer's models. */
import { messageOf } from "../messageOf.ts";
import type { Spoken } from "./answerText.ts";
import type { ChatBody } from "./concessions.ts";
import type { Manners } from "./manners.ts";
import { readReply } from "./readReply.ts";
import { ReplyFailure, ReplyReader } from "./replyReader.ts";
import { type Conversation, showsImages, withoutImagesBefore } from "./saidBefore.ts";
import { MORE_CONTEXT, saysNoImages, saysTooLong } from "./serverError.ts";
import { requestTokens, type Usage, usageOf } from "./usage.ts";

export interface AskedRequest extends Conversation {
  model: string;
}

export interface AnsweringServer<Request> {
  /** For people: "Ollama", "api.example.com". */
  name: string;
  manners: Manners;
  /** The reply as it comes. Fails with what the server says when it refuses. */
  complete(request: Request, signal: AbortSignal): Promise<Response>;
  /** See `SEEN_HEADER`; 0 for others. It is known once the model has begun to answer. */
  seenTokens?(model: string): Promise<number>;
}

/** Pays for an answer, once. One that isn't whole has its price too. */
export type BookAnswer = (usage: Usage, isWhole: boolean) => void;

export interface AnswerOptions<Request> {
  /** An answer that reaches its limit is good enough, and told of here. */
  onCutOff?: () => void;
  /** What was said can't be taken back. A model's first answer then comes whole: it may turn out to begin with thoughts. */
  isFinal?: boolean;
  /** Asked when the model finds the request too long: a shorter one, or null when nothing can be left out. */
  shorten?: (request: Request) => Request | null;
  /** See `ReaderOptions`. */
  endsSilently?: boolean;
}

/** Answers once the server has accepted the request. Whatever is wrong with the answer is a `ReplyFailure`. */
export async function requestAnswer<Request extends AskedRequest>(
  server: AnsweringServer<Request>,
  request: Request,
  signal: AbortSignal,
  book: BookAnswer,
  options: AnswerOptions<Request> = {},
): Promise<AsyncGenerator<Spoken>> {
  for (let next = request; ; ) {
    try {
      const response = await completeUncut(server, next, signal);
      return readAnswer(server, next, response, signal, book, options);
    } catch (error) {
      const reason = messageOf(error);
      const isTooLong = (error instanceof ReplyFailure && error.kind === "unseen") || saysTooLong(reason);
      const isBlind = !isTooLong && saysNoImages(reason);
      const lighter = isTooLong ? options.shorten?.(next) : isBlind ? withoutImagesBefore(next) : null;
      if (!lighter) throw isBlind && next.messages.some(showsImages) ? blindness(reason) : error;
      next = lighter;
    }
  }
}

const blindness = (reason: string): ReplyFailure =>
  new ReplyFailure(
    "blind",
    `This model doesn't take the image. Choose another one, or ask in words. (${reason})`,
  );

/** Share of what a model sees that a request may take: the answer needs room, too. */
const ASKED_SHARE = 0.9;

/** Some servers cut off the beginning of what is too long, with all instructions: no answer to that is worth anything. */
async function completeUncut<Request extends AskedRequest>(
  server: AnsweringServer<Request>,
  request: Request,
  signal: AbortSignal,
): Promise<Response> {
  const { model } = request;
  const expectSeen = async () => {
    const seen = (await server.seenTokens?.(model)) ?? 0;
    if (seen && requestTokens(request) > seen * ASKED_SHARE) {
      const window = seen.toLocaleString("en-US");
      throw new ReplyFailure(
        "unseen",
        `${model} sees only ${window} tokens at once, which is too few for this. Ask about less, choose another model, or ${MORE_CONTEXT}`,
      );
    }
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

async function* readAnswer<Request extends AskedRequest>(
  { name, manners }: AnsweringServer<Request>,
  request: Request,
  response: Response,
  signal: AbortSignal,
  book: BookAnswer,
  { onCutOff, isFinal, endsSilently = false }: AnswerOptions<Request>,
): AsyncGenerator<Spoken> {
  const reader = new ReplyReader({
    startsThinking: manners.startThinking.has(request.model),
    asked: request.messages,
    endsSilently,
    isWork: isFinal ?? false,
  });
  const usage = () => usageOf(request as unknown as ChatBody, reader);
  let isWhole = false;
  try {
    const parts = readReply(response, reader);
    yield* isFinal && !manners.known.has(request.model) ? settled(parts) : parts;
    signal.throwIfAborted();
    if (reader.isCutOff) {
      manners.concessions.noteCutOff(request, usage());
      if (onCutOff) onCutOff();
      else
        throw new ReplyFailure(
          "unfinished",
          `${name} broke off its answer at its limit. Ask for less at once, or for the rest.`,
        );
    }
    if (reader.onlyThought && !onCutOff)
      throw new ReplyFailure(
        "unfinished",
        `${name} stopped while it was thinking, and gave no answer. Try again.`,
      );
    isWhole = true;
    // What was cut off may have been nothing but thoughts.
    if (!reader.isCutOff) manners.known.add(request.model);
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    reader.noteStart(manners.startThinking, request.model);
    if (isWhole || reader.hasSpoken || signal.aborted) book(usage(), isWhole);
  }
}

async function* settled(parts: AsyncIterable<Spoken>): AsyncGenerator<Spoken> {
  const text = await wholeText(parts);
  if (text) yield { text };
}

export async function wholeText(events: AsyncIterable<Spoken>): Promise<string> {
  let text = "";
  for await (const event of events) {
    if ("retracted" in event) text = "";
    else if ("text" in event) text += event.text;
  }
  return text;
}
