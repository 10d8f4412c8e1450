import http, { type Server } from "node:http";
import https from "node:https";

/** All that an agent's model client asks for. The token opens much more, so nothing else is passed on. */
const MODEL_CALLS = new Set(["/v1/chat/completions", "/v1/models"]);

/**
 * The model gateway as a service on another computer sees it: with this user's token, which never leaves this
 * computer.
 */
export function createModelDoor(modelsUrl: string, token: string): Server {
  const base = modelsUrl.endsWith("/v1") ? modelsUrl : `${modelsUrl}/v1`;
  const { request: send } = base.startsWith("https:") ? https : http;
  return http.createServer((request, response) => {
    const address = request.url ?? "/";
    if (!MODEL_CALLS.has(address.replace(/\?.*/, ""))) return void response.writeHead(404).end();
    const { host: _host, authorization: _none, ...headers } = request.headers;
    const upstream = send(base + address.slice("/v1".length), {
      method: request.method,
      headers: { ...headers, ...(token && { authorization: `Bearer ${token}` }) },
    });
    request.pipe(upstream);
    response.on("close", () => upstream.destroy());
    upstream.on("error", () => (response.headersSent ? response.destroy() : response.writeHead(502).end()));
    upstream.on("response", (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.on("error", () => response.destroy());
      answer.pipe(response);
    });
  });
}
