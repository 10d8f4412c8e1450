import { createServer, type ServerResponse } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import type OpenAI from "openai";
import { listen } from "../../system/testing/listen.ts";

export interface ScriptedReply {
  thinking?: string;
  text?: string;
  /** Name and arguments. */
  calls?: [string, object][];
  /** Pieces of the answer just as a certain server sends them. */
  deltas?: object[];
  status?: number;
  error?: string;
  promptTokens?: number;
  /** "" for servers that don't tell why an answer ends. */
  finish?: string;
  /** The whole answer as one body of this type. */
  whole?: { type: string; body: string };
  /** Between the pieces of the text. */
  delayMs?: number;
  /** The connection breaks after the text. */
  breaksOff?: boolean;
}

export type ModelBody = OpenAI.ChatCompletionCreateParamsStreaming & Record<string, unknown>;

export interface ScriptedModel {
  url: string;
  requests: ModelBody[];
  stop: () => Promise<void>;
}

async function answer(response: ServerResponse, body: ModelBody, reply: ScriptedReply): Promise<void> {
  if (reply.whole) {
    response.writeHead(reply.status ?? 200, { "content-type": reply.whole.type });
    response.end(reply.whole.body);
    return;
  }
  if (reply.status) {
    response.writeHead(reply.status, { "content-type": "application/json" });
    response.end(JSON.stringify({ error: { message: reply.error ?? "refused" } }));
    return;
  }
  response.writeHead(200, { "content-type": "text/event-stream" });
  const send = (delta: object, finish_reason: string | null = null) =>
    response.write(
      `data: ${JSON.stringify({ model: body.model, choices: [{ index: 0, delta, finish_reason }] })}\n\n`,
    );
  if (reply.thinking) send({ reasoning_content: reply.thinking });
  for (const piece of reply.text?.match(/[\s\S]{1,12}/g) ?? []) {
    if (reply.delayMs) await pause(reply.delayMs);
    send({ content: piece });
  }
  if (reply.breaksOff) {
    await new Promise((sent) => response.write("\n", sent));
    response.destroy();
    return;
  }
  for (const [index, [name, args]] of (reply.calls ?? []).entries()) {
    const text = JSON.stringify(args);
    const half = Math.floor(text.length / 2);
    send({
      tool_calls: [
        { index, id: `call-${Date.now()}-${index}`, function: { name, arguments: text.slice(0, half) } },
      ],
    });
    send({ tool_calls: [{ index, function: { arguments: text.slice(half) } }] });
  }
  for (const delta of reply.deltas ?? []) send(delta);
  if (reply.finish !== "") send({}, reply.finish ?? (reply.calls ? "tool_calls" : "stop"));
  const usage = { prompt_tokens: reply.promptTokens ?? 1000, completion_tokens: 100, total_tokens: 1100 };
  response.write(`data: ${JSON.stringify({ model: body.model, choices: [], usage })}\n\n`);
  response.end("data: [DONE]\n\n");
}

/** A model server of the OpenAI protocol that answers by a script: what it says is decided by what it was sent. */
export async function startScriptedModel(
  script: (body: ModelBody, index: number) => ScriptedReply,
): Promise<ScriptedModel> {
  const requests: ModelBody[] = [];
  const server = createServer(async (request, response) => {
    if (request.url === "/v1/models") {
      const models = [{ id: "priced", input_per_m: 1000, output_per_m: 0, context: 50_000 }];
      response.end(JSON.stringify({ models }));
      return;
    }
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const body = JSON.parse(Buffer.concat(chunks).toString()) as ModelBody;
    requests.push(body);
    await answer(response, body, script(body, requests.length - 1));
  });
  const { url, close: stop } = await listen(server);
  return { url, requests, stop };
}

/** Replies given one after the other. */
export const inOrder =
  (...replies: ScriptedReply[]) =>
  (_: ModelBody, index: number): ScriptedReply =>
    replies[index] ?? { text: "Nothing more to say." };
