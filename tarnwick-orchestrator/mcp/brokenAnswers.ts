/**
 * Web servers answer with a stream of events. When one breaks off before the answer has come, the library would wait for
 * it as long as for a slow tool.
 */
import { ErrorCode } from "@modelcontextprotocol/sdk/types.js";

export type Ask = (url: string | URL, init?: RequestInit) => Promise<Response>;

/** The library takes a stream up again whose events have names. */
const NAMED_EVENT = /[\r\n]id: ?[^\r\n]/;
const LONGEST_BEGINNING = 5;

function withEnd(stream: ReadableStream<Uint8Array>, end: string): ReadableStream<Uint8Array> {
  const reader = stream.getReader();
  let text = "\n";
  let isNamed = false;
  return new ReadableStream({
    async pull(controller) {
      const next = await reader.read().catch((error: unknown) => {
        if (isNamed) throw error;
        return { value: undefined };
      });
      if (next.value) {
        text = text.slice(-LONGEST_BEGINNING) + Buffer.from(next.value).toString("latin1");
        isNamed ||= NAMED_EVENT.test(text);
        return controller.enqueue(next.value);
      }
      if (!isNamed) controller.enqueue(Buffer.from(end));
      controller.close();
    },
    cancel: (reason) => reader.cancel(reason),
  });
}

/**
 * Ends each such stream with an error for its request; one that was answered by then is past caring. `onLost`: the server
 * doesn't let a stream be taken up again.
 */
export const tellingBreaks =
  (ask: Ask, onLost: () => void): Ask =>
  async (url, init) => {
    if (new Headers(init?.headers).has("last-event-id")) {
      const resumed = await ask(url, init).catch((error: unknown) => {
        onLost();
        throw error;
      });
      if (!resumed.ok) onLost();
      return resumed;
    }
    const reply = await ask(url, init);
    const isStream = reply.headers.get("content-type")?.startsWith("text/event-stream");
    if (init?.method !== "POST" || !isStream || !reply.body) return reply;
    const { id } = JSON.parse(String(init.body));
    const error = {
      code: ErrorCode.ConnectionClosed,
      message: "The server broke off before it had answered.",
    };
    const end = `\n\ndata: ${JSON.stringify({ jsonrpc: "2.0", id, error })}\n\n`;
    return new Response(withEnd(reply.body, end), reply);
  };
