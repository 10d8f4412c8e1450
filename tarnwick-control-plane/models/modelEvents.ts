import type { Spoken } from "../../src/lib/modelChat/answerText.ts";
import { ReplyFailure } from "../../src/lib/modelChat/replyReader.ts";
import { type AnswerOptions, type BookAnswer, requestAnswer } from "../../src/lib/modelChat/requestAnswer.ts";
import { saysOutOfMoney, saysTooLong } from "../../src/lib/modelChat/serverError.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import type { ChatRequest, ModelServer } from "./modelServer.ts";

/** Answers once the server has accepted the request, so that a refusal can still become the reply's status. */
export async function requestModelEvents(
  server: ModelServer,
  request: ChatRequest,
  signal: AbortSignal,
  book: BookAnswer,
  options?: AnswerOptions<ChatRequest>,
): Promise<AsyncGenerator<Spoken>> {
  try {
    return withStatus(await requestAnswer(server, request, signal, book, options), server.name);
  } catch (error) {
    throw toFailure(error, server.name);
  }
}

async function* withStatus(events: AsyncGenerator<Spoken>, name: string): AsyncGenerator<Spoken> {
  try {
    yield* events;
  } catch (error) {
    throw toFailure(error, name);
  }
}

function toFailure(error: unknown, name: string): unknown {
  if (!(error instanceof ReplyFailure)) return error;
  const { kind, message } = error;
  if (kind === "unseen") return failure(424, message);
  if (kind === "blind") return failure(400, message);
  if (kind === "unfinished") return failure(502, message);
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
