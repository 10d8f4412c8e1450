import { setTimeout } from "node:timers/promises";
import { messageOf } from "../../src/lib/messageOf.ts";

/**
 * A reply of server-sent events, each sent as soon as it is yielded.
 *
 * Written for the strictest reader: only line feeds, nothing before "data:", a blank line after the last block.
 * When the source fails, the reader gets the reason and then a broken connection, never a reply that looks whole.
 * Some readers see only the broken connection; for those that know error events, "end" closes the reply in order.
 */
export function eventStreamResponse(
  events: AsyncIterable<object>,
  headers: Record<string, string> = {},
  afterError: "break" | "end" = "break",
): Response {
  const encoder = new TextEncoder();
  const iterator = events[Symbol.asyncIterator]();
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const next = await iterator.next();
          controller.enqueue(
            encoder.encode(`data: ${next.done ? "[DONE]" : JSON.stringify(next.value)}\n\n`),
          );
          if (next.done) controller.close();
        } catch (error) {
          const text = messageOf(error);
          controller.enqueue(encoder.encode(`data: ${JSON.stringify({ kind: "error", error: text })}\n\n`));
          if (afterError === "end") {
            controller.enqueue(encoder.encode("data: [DONE]\n\n"));
            return controller.close();
          }
          // Breaking the connection at once would take the reason with it.
          await setTimeout(50);
          controller.error(Object.assign(new Error(text), { stack: undefined }));
        }
      },
      async cancel() {
        await iterator.return?.();
      },
    },
    { highWaterMark: 0 },
  );
  return new Response(body, {
    headers: { "content-type": "text/event-stream; charset=utf-8", "cache-control": "no-cache", ...headers },
  });
}
