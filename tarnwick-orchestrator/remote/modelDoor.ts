import http, { type Server } from "node:http";
import https from "node:https";
import type { CloudPlace } from "../codeIndex/indexCalls.ts";

/** All that the service asks for. The tokens open much more, so nothing else is passed on. */
const MODEL_CALLS = new Set(["/v1/chat/completions", "/v1/models"]);
const INDEX_CALLS = new Set(["/v1/index/files", "/v1/index/upload", "/v1/index/cut"]);

/**
 * The model gateway and the code index as a service on another computer sees them: with this user's tokens, which
 * never leave this computer.
 */
export function createModelDoor(models: CloudPlace, cloud: CloudPlace): Server {
  const placeOf = (path: string): CloudPlace | undefined => {
    if (MODEL_CALLS.has(path)) return models;
    return INDEX_CALLS.has(path) && cloud.token ? cloud : undefined;
  };
  return http.createServer((request, response) => {
    const address = request.url ?? "/";
    const place = placeOf(address.replace(/\?.*/, ""));
    if (!place) return void response.writeHead(404).end();
    const { url, token } = place;
    const base = url.endsWith("/v1") ? url : `${url}/v1`;
    const { request: send } = base.startsWith("https:") ? https : http;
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
