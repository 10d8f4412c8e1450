/*
 * Plays a chat model server whose replies are written by the test itself. Each chat request is
 * parsed, recorded and passed to the callback together with the raw reply, and the helpers below
 * write the usual event stream into it. The lists of models are answered directly and aren't
 * recorded.
 */
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { listen } from "../../system/testing/listen.ts";
import type { ChatRequest } from "../models/modelServer.ts";

export interface ReceivedRequest {
  body: ChatRequest;
  headers: IncomingHttpHeaders;
  /** Resolves when the other side hangs up. */
  closed: Promise<void>;
}

/** A small OpenAI-compatible server: `answer` writes each reply as it likes. */
export async function startModelServer(
  answer: (request: ReceivedRequest, reply: ServerResponse) => void | Promise<void>,
  models: object[] = [
    { id: "big-model", context_length: 64_000 },
    { id: "small-model" },
    { id: "nomic-embed" },
  ],
  /** What Ollama tells of the models that it has loaded. */
  loaded: () => object[] = () => [],
) {
  const requests: ReceivedRequest[] = [];
  const server = createServer(async (request, reply) => {
    if (request.url === "/v1/models") return void reply.end(JSON.stringify({ object: "list", data: models }));
    if (request.url === "/api/ps") return void reply.end(JSON.stringify({ models: loaded() }));
    // Listening starts before the body is read. The event also comes after a reply that ended
    // normally, so it alone doesn't prove that the caller hung up.
    const closed = new Promise<void>((resolve) => reply.once("close", resolve));
    const received = { body: JSON.parse(await text(request)), headers: request.headers, closed };
    requests.push(received);
    await answer(received, reply);
  });
  return { ...(await listen(server)), requests };
}

/**
 * One event of the stream. `rest` is spread last, so it can add fields such as usage or replace
 * `choices` altogether.
 */
export const chunk = (delta: object, rest: object = {}): string =>
  `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: null }], ...rest })}\n\n`;

export function streamText(reply: ServerResponse, ...pieces: string[]): void {
  reply.writeHead(200, { "content-type": "text/event-stream" });
  for (const piece of pieces) reply.write(chunk({ content: piece }));
  // With prices per million tokens, such a reply costs one input price plus half an output price.
  const usage = { prompt_tokens: 1_000_000, completion_tokens: 500_000, total_tokens: 1_500_000 };
  // Usage comes in an event of its own with no choices, so readers must not count on a first
  // choice.
  reply.write(`data: ${JSON.stringify({ choices: [], usage })}\n\n`);
  reply.end("data: [DONE]\n\n");
}
