/** A model gateway that answers each one-shot request with the next of the given texts. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";

export interface TestGateway {
  /** Taken in order; an empty text when there is none left. */
  answers: string[];
  /** System and user text of each request. */
  asked: { system: string; user: string }[];
  close(): Promise<void>;
}

export async function startTestGateway(): Promise<TestGateway> {
  const gateway: TestGateway = { answers: [], asked: [], close: () => server.close() };
  const server = await startTestServer(({ url, body }, response) => {
    if (url !== "/v1/chat") return response.writeHead(404).end() && undefined;
    const [system, user] = (body as { messages: { content: string }[] }).messages;
    gateway.asked.push({ system: system?.content ?? "", user: user?.content ?? "" });
    response.end(`data: ${JSON.stringify({ delta: gateway.answers.shift() ?? "" })}\n\ndata: [DONE]\n\n`);
  });
  buildSettings.controlPlaneBase = server.url;
  return gateway;
}
