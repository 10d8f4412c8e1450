import { createSseParser, type SseEvent, type SseParserOptions } from "../../lib/sse.ts";

/** The browser only says "network error". */
const CUT_OFF = "The connection broke in the middle of the answer.";

/**
 * The events of a streamed reply, as they arrive. An aborted signal ends the sequence, so that the caller
 * keeps what has come.
 */
export async function* sseEvents(
  reply: Response,
  signal?: AbortSignal,
  options?: SseParserOptions,
): AsyncGenerator<SseEvent, void, undefined> {
  if (!reply.body) return;
  const reader = reply.body.getReader();
  const decoder = new TextDecoder();
  const parser = createSseParser(options);
  try {
    while (!signal?.aborted && !parser.done) {
      const { done, value } = await reader.read().catch((error: unknown) => {
        throw signal?.aborted ? error : new Error(CUT_OFF, { cause: error });
      });
      if (done) return;
      yield* parser.push(decoder.decode(value, { stream: true }));
    }
  } finally {
    // When the caller stops reading, the server must not go on writing.
    reader.cancel().catch(() => {});
  }
}

/** An answer's pieces of text. Events with a `kind` also go to the callback; one that it fails on is skipped. */
export async function* sseDeltas(
  reply: Response,
  signal?: AbortSignal,
  onEvent?: (event: SseEvent) => void,
): AsyncGenerator<string, void, undefined> {
  for await (const event of sseEvents(reply, signal)) {
    if (event.kind && onEvent && !handled(event, onEvent)) continue;
    if (typeof event.delta === "string" && event.delta) yield event.delta;
  }
}

function handled(event: SseEvent, onEvent: (event: SseEvent) => void): boolean {
  try {
    onEvent(event);
    return true;
  } catch {
    return false;
  }
}
