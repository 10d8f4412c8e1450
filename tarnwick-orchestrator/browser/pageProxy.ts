import http, { type IncomingMessage, type Server, type ServerResponse } from "node:http";
import https from "node:https";
import { type AddressInfo, connect } from "node:net";
import { connect as connectSecure } from "node:tls";
import { RequestError } from "../requestError.ts";
import { LOOPBACK_HOSTS } from "../settings.ts";
import { PAGE_RECORDER } from "./pageRecorder.ts";

const MAX_SITES = 20;

/** They forbid showing the page in a frame, or running the recorder. */
const DROPPED_HEADERS = [
  "content-security-policy",
  "content-security-policy-report-only",
  "x-frame-options",
  "cross-origin-opener-policy",
  "cross-origin-embedder-policy",
  "strict-transport-security",
];

interface ProxiedSite {
  server: Server;
  origin: string;
}

function withRecorder(html: string): string {
  const place = /<head[^>]*>|<html[^>]*>|<!doctype[^>]*>/i.exec(html);
  const at = place ? place.index + place[0].length : 0;
  return html.slice(0, at) + PAGE_RECORDER + html.slice(at);
}

/** The site's own address in a header becomes the proxy's, and the other way round. */
const swap = (value: string | undefined, from: string, to: string) =>
  value?.startsWith(from) ? to + value.slice(from.length) : value;

async function relay(
  request: IncomingMessage,
  response: ServerResponse,
  target: URL,
  own: string,
): Promise<void> {
  const headers = {
    ...request.headers,
    host: target.host,
    "accept-encoding": "identity",
    ...(request.headers.origin && { origin: swap(request.headers.origin, own, target.origin) }),
    ...(request.headers.referer && { referer: swap(request.headers.referer, own, target.origin) }),
  };
  const { request: send } = target.protocol === "https:" ? https : http;
  const upstream = send(new URL(request.url ?? "/", target.origin), { method: request.method, headers });
  request.pipe(upstream);
  upstream.on("error", (error) => {
    if (!response.headersSent) response.writeHead(502, { "content-type": "text/plain; charset=utf-8" });
    response.end(`${target.origin} doesn't answer: ${error.message}`);
  });
  response.on("close", () => upstream.destroy());
  upstream.on("response", async (answer) => {
    const sent = { ...answer.headers };
    for (const name of DROPPED_HEADERS) delete sent[name];
    if (sent.location) sent.location = swap(sent.location, target.origin, own);
    // A cookie for the site's own name or for https alone would be refused here.
    sent["set-cookie"] = sent["set-cookie"]?.map((cookie) =>
      cookie.replaceAll(/;\s*(domain=[^;]*|secure)/gi, ""),
    );
    if (!sent["set-cookie"]) delete sent["set-cookie"];
    if (!sent["content-type"]?.includes("text/html")) {
      response.writeHead(answer.statusCode ?? 502, sent);
      answer.pipe(response);
      return;
    }
    const chunks: Buffer[] = [];
    for await (const chunk of answer) chunks.push(chunk as Buffer);
    delete sent["content-length"];
    delete sent["transfer-encoding"];
    response.writeHead(answer.statusCode ?? 502, sent);
    // Latin 1 keeps every byte; the recorder is plain ASCII.
    response.end(withRecorder(Buffer.concat(chunks).toString("latin1")), "latin1");
  });
}

/** Development servers push changes through a socket. */
function relaySocket(
  request: IncomingMessage,
  client: import("node:stream").Duplex,
  head: Buffer,
  target: URL,
): void {
  const isSecure = target.protocol === "https:";
  const port = Number(target.port) || (isSecure ? 443 : 80);
  const host = target.hostname.replace(/^\[|\]$/g, "");
  const upstream = isSecure ? connectSecure({ host, port, servername: host }) : connect({ host, port });
  const headers = Object.entries({ ...request.headers, host: target.host, origin: target.origin });
  upstream.write(`${request.method} ${request.url} HTTP/1.1\r\n`);
  upstream.write(`${headers.map(([name, value]) => `${name}: ${value}`).join("\r\n")}\r\n\r\n`);
  upstream.write(head);
  upstream.on("error", () => client.destroy());
  client.on("error", () => upstream.destroy());
  upstream.pipe(client).pipe(upstream);
}

/**
 * Shows web sites in a frame of the application. Each site gets an address of its own on this computer, so that it works
 * as it does elsewhere and is a stranger to the service.
 */
export class PageProxy {
  readonly #sites = new Map<string, Promise<ProxiedSite>>();

  /** The address at which the page can be framed. */
  async addressOf(page: string): Promise<string> {
    const url = URL.parse(page);
    if (!url || !/^https?:$/.test(url.protocol))
      throw new RequestError(400, "Only http and https pages can be shown.");
    const site = this.#sites.get(url.origin) ?? this.#start(url);
    this.#sites.delete(url.origin);
    this.#sites.set(url.origin, site);
    if (this.#sites.size > MAX_SITES) await this.#stop([...this.#sites.keys()][0] as string);
    return (await site).origin + url.pathname + url.search + url.hash;
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#sites.keys()].map((origin) => this.#stop(origin)));
  }

  #start(target: URL): Promise<ProxiedSite> {
    return new Promise((resolve, reject) => {
      let origin = "";
      const isOwn = (request: IncomingMessage) =>
        LOOPBACK_HOSTS.has(URL.parse(`http://${request.headers.host}`)?.hostname ?? "");
      const server = http.createServer((request, response) => {
        if (isOwn(request)) void relay(request, response, target, origin).catch(() => response.destroy());
        else response.writeHead(403).end();
      });
      server.on("upgrade", (request, socket, head) => {
        if (isOwn(request)) relaySocket(request, socket, head, target);
        else socket.destroy();
      });
      server.on("error", reject);
      server.listen(0, "127.0.0.1", () => {
        origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
        resolve({ server, origin });
      });
    });
  }

  async #stop(origin: string): Promise<void> {
    const site = this.#sites.get(origin);
    this.#sites.delete(origin);
    const server = (await site)?.server;
    server?.close();
    server?.closeAllConnections();
  }
}
