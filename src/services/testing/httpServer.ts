/** A small real HTTP server for tests of the clients: answers by a function, remembers what was asked. */

import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { listen } from "../../../system/testing/listen.ts";

export interface RecordedRequest {
  method: string;
  /** Path and query, as sent. */
  url: string;
  headers: IncomingMessage["headers"];
  /** Parsed JSON, else the text. */
  body: unknown;
}

export interface TestServer {
  url: string;
  requests: RecordedRequest[];
  close(): Promise<void>;
}

/** Answers a value as JSON, or takes the response into its own hands and answers undefined. */
export type TestHandler = (request: RecordedRequest, response: ServerResponse) => unknown;

export async function startTestServer(handler: TestHandler): Promise<TestServer> {
  const requests: RecordedRequest[] = [];
  const server = createServer(async (incoming, response) => {
    // Pages of another origin ask first; the shell does this for the real services.
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("access-control-allow-headers", "*, authorization");
    response.setHeader("access-control-allow-methods", "*");
    response.setHeader("access-control-expose-headers", "*");
    if (incoming.method === "OPTIONS") return response.end();
    const request: RecordedRequest = {
      method: incoming.method ?? "GET",
      url: incoming.url ?? "/",
      headers: incoming.headers,
      body: await readBody(incoming),
    };
    requests.push(request);
    try {
      const answer = await handler(request, response);
      if (answer !== undefined && !response.headersSent) sendJson(response, 200, answer);
    } catch (error) {
      sendJson(response, 500, { detail: String(error) });
    }
  });
  return { ...(await listen(server)), requests };
}

export function sendJson(response: ServerResponse, status: number, body: unknown): undefined {
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(body));
}

async function readBody(incoming: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk as Buffer);
  const text = Buffer.concat(chunks).toString("utf8");
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
