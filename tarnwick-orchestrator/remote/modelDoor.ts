import http, { type IncomingMessage, type Server, type ServerResponse } from "node:http";
import https from "node:https";
import { json } from "node:stream/consumers";
import { folderAddress } from "../../src/lib/folderAddress.ts";
import type { CloudPlace } from "../codeIndex/indexCalls.ts";

/** All that the service asks for. The tokens open much more, so nothing else is passed on. */
const MODEL_CALLS = new Set(["/v1/chat/completions", "/v1/models"]);
const INDEX_CALLS = new Set(["/v1/index/files", "/v1/index/upload", "/v1/index/cut"]);

/** What goes on to this computer's side, with the token that belongs there. */
interface Errand {
  place: CloudPlace;
  /** With its query. */
  address: string;
  /** In place of the caller's own. */
  body?: string;
}

/**
 * The model gateway and the code index as a service on another computer sees them: with this user's tokens, which
 * never leave this computer. Of the index, it gets at its own folders only.
 */
export function createModelDoor(models: CloudPlace, cloud: CloudPlace, host: string): Server {
  const isOwn = (id: unknown) => typeof id === "string" && id.startsWith(folderAddress(host, "/"));

  /** Written anew from what was checked, so that nobody reads it in another way. */
  async function indexErrand(request: IncomingMessage, url: URL): Promise<Errand | null> {
    if (!cloud.token) return null;
    if (request.method === "GET") {
      const id = url.searchParams.get("repo_id");
      const query = new URLSearchParams({ repo_id: id ?? "" });
      return isOwn(id) ? { place: cloud, address: `${url.pathname}?${query}` } : null;
    }
    const body = (await json(request)) as { repo_id?: unknown } | null;
    return isOwn(body?.repo_id) ? { place: cloud, address: url.pathname, body: JSON.stringify(body) } : null;
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const address = request.url ?? "/";
    const path = address.replace(/\?.*/, "");
    const errand = MODEL_CALLS.has(path)
      ? { place: models, address }
      : INDEX_CALLS.has(path)
        ? await indexErrand(request, new URL(address, "http://door"))
        : null;
    if (errand) passOn(errand, request, response);
    else response.writeHead(404).end();
  }
  return http.createServer((request, response) => {
    answer(request, response).catch(() => response.destroy());
  });
}

function passOn({ place, address, body }: Errand, request: IncomingMessage, response: ServerResponse): void {
  const { url, token } = place;
  const base = url.endsWith("/v1") ? url : `${url}/v1`;
  const { request: send } = base.startsWith("https:") ? https : http;
  const { host: _host, authorization: _none, ...headers } = request.headers;
  if (body !== undefined) {
    delete headers["transfer-encoding"];
    headers["content-length"] = String(Buffer.byteLength(body));
  }
  const upstream = send(base + address.slice("/v1".length), {
    method: request.method,
    headers: { ...headers, ...(token && { authorization: `Bearer ${token}` }) },
  });
  if (body === undefined) request.pipe(upstream);
  else upstream.end(body);
  response.on("close", () => upstream.destroy());
  upstream.on("error", () => (response.headersSent ? response.destroy() : response.writeHead(502).end()));
  upstream.on("response", (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.on("error", () => response.destroy());
    answer.pipe(response);
  });
}
