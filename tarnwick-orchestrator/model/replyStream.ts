import type OpenAI from "openai";
import { Stream } from "openai/streaming";

type Chunk = OpenAI.ChatCompletionChunk;

/** What came instead of an answer, such as the login page of a proxy. */
export class NoModelReply extends Error {}

export interface ReplyStream {
  chunks: AsyncIterable<Chunk>;
  /** The stream has said that it is complete, which for some servers is the only sign of it. */
  isComplete(): boolean;
}

const LAST_LINE = /(^|\n)data: ?\[DONE\]/;

/** Reads an answer in pieces, or one that comes as a whole though pieces were asked for. */
export function readReply(response: Response, controller: AbortController): ReplyStream {
  const type = response.headers.get("content-type") ?? "text/event-stream";
  if (type.includes("json")) return { chunks: wholeReply(response), isComplete: () => true };
  if (type.includes("html")) throw new NoModelReply("A web page came instead of a model's answer.");
  let end = "";
  const decoder = new TextDecoder();
  const watched = response.body?.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, next) {
        end = (end + decoder.decode(bytes, { stream: true })).slice(-200);
        next.enqueue(bytes);
      },
    }),
  );
  return {
    chunks: Stream.fromSSEResponse<Chunk>(new Response(watched ?? null, response), controller),
    isComplete: () => LAST_LINE.test(end),
  };
}

async function* wholeReply(response: Response): AsyncGenerator<Chunk> {
  const { choices, ...reply } = (await response.json()) as OpenAI.ChatCompletion;
  const [choice] = choices ?? [];
  if (!choice) throw new NoModelReply("The model server's answer holds no message.");
  const { message, finish_reason } = choice;
  const tool_calls = message.tool_calls?.map((call, index) => ({ ...call, index }));
  yield {
    ...reply,
    object: "chat.completion.chunk",
    choices: [{ index: 0, delta: { ...message, tool_calls }, finish_reason }],
  } as Chunk;
}
