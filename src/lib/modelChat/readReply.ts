import type { Spoken } from "./answerText.ts";
import { BROKEN_OFF, ReplyFailure, type ReplyReader } from "./replyReader.ts";

/** Some servers keep the connection open behind their last word; only counts may still come. */
const MOST_QUIET_MS = 5000;

/**
 * An answer as it arrives; its whole message is with the reader afterwards. Fails when the answer isn't whole. Leaving
 * the loop ends the request.
 */
export async function* readReply(
  response: Response,
  reader: ReplyReader,
  /** Something came, if only a sign of life. */
  onBytes?: () => void,
): AsyncGenerator<Spoken, void, undefined> {
  const body = response.body?.getReader();
  const decoder = new TextDecoder();
  try {
    while (body && !reader.isClosed) {
      const next = body.read().catch((error: unknown) => {
        // Nothing is missing when the connection breaks behind the last word.
        if (reader.isComplete) return { done: true, value: undefined };
        throw new ReplyFailure("broken", BROKEN_OFF, { cause: error });
      });
      const piece = await (reader.hasFinished ? unlessQuiet(next) : next);
      if (piece.done) break;
      onBytes?.();
      yield* reader.push(decoder.decode(piece.value, { stream: true }));
    }
    yield* reader.end();
  } finally {
    body?.cancel().catch(() => {});
  }
}

async function unlessQuiet<T>(next: Promise<T>): Promise<T | { done: true; value: undefined }> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const quiet = new Promise<{ done: true; value: undefined }>((resolve) => {
    timer = setTimeout(() => resolve({ done: true, value: undefined }), MOST_QUIET_MS);
  });
  try {
    return await Promise.race([next, quiet]);
  } finally {
    clearTimeout(timer);
  }
}
