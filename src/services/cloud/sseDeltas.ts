import { createSseParser, type SseEvent } from "../../lib/sse.ts";

/**
 * The answer's pieces of text, as they arrive. Events with a `kind` also go to the callback; one that it
 * fails on is skipped. An aborted signal ends the sequence, so that the caller keeps what has come.
 */
export async function* sseDeltas(
  reply: Response,
  signal?: AbortSignal,
  onEvent?: (event: SseEvent) => void,
): AsyncGenerator<string, void, undefined> {
  if (!reply.body) return;
  const reader = reply.body.getReader();
  const decoder = new TextDecoder();
  const parser = createSseParser();
  try {
    while (!signal?.aborted && !parser.done) {
      const { done, value } = await reader.read();
      if (done) return;
      for (const event of parser.push(decoder.decode(value, { stream: true }))) {
        if (event.kind && onEvent && !handled(event, onEvent)) continue;
        if (typeof event.delta === "string" && event.delta) yield event.delta;
      }
    }
  } finally {
    // Also reached when the caller stops reading: the gateway must not go on writing.
    reader.cancel().catch(() => {});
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
