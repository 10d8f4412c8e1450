/**
 * Shows web sites in a frame of the application.
 *
 * Each site gets a host name of its own under "localhost", which browsers lead to this computer: its cookies and
 * storage stay its own, and it is a stranger to the service.
 */
import { createHash } from "node:crypto";
import http, { type IncomingMessage, type Server, type ServerResponse } from "node:http";
import https from "node:https";
import { type AddressInfo, connect } from "node:net";
import type { Duplex } from "node:stream";
import { connect as connectSecure } from "node:tls";
import { FRAMED_PAGE_HEADER, framedHostLabel, RELAYED_PAGE } from "../../src/lib/framedPage.ts";
import { policyInPane } from "../../src/lib/framedPolicy.ts";
import { failurePage, pageRecorder } from "../../src/lib/pageRecorder.ts";
import { refuseOtherUsers } from "../../system/tcpOwner.ts";
import { RequestError } from "../requestError.ts";
import { LOOPBACK_HOSTS } from "../settings.ts";

/** Headers that forbid showing the page in a frame. */
const DROPPED_HEADERS = [
  "content-security-policy-report-only",
  "x-frame-options",
  "cross-origin-opener-policy",
  "cross-origin-embedder-policy",
  "cross-origin-resource-policy",
  "strict-transport-security",
];

export interface PageProxyOptions {
  /** Pages that may frame the sites. */
  origins: readonly string[];
  /** Taken when it is free: what a site stores belongs to the port too. */
  preferredPort(): number;
}

const labelOf = (origin: string) => framedHostLabel(createHash("sha256").update(origin).digest("hex"));
const bareHost = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, "");
/** Development servers sign their own certificates. */
const trustsAnyone = (target: URL) => LOOPBACK_HOSTS.has(bareHost(target));

/** The site's own address in a header becomes the proxy's, and the other way round. */
const swap = (value: string | undefined, from: string, to: string) =>
  value?.startsWith(from) ? to + value.slice(from.length) : value;

/** The site's name, and the wish for https, would have the cookie refused; without the rest it isn't sent in a frame. */
const framedCookie = (cookie: string) =>
  `${cookie.replaceAll(/;\s*(domain=[^;]*|secure|samesite=[^;]*)/gi, "")}; SameSite=None; Secure`;

/** Cookies were opened up for the frame, so requests that other pages make in the site's name are told apart here. */
function isForeign({ method, headers }: IncomingMessage): boolean {
  const isVisit = method === "GET" && headers["sec-fetch-mode"] === "navigate";
  return headers["sec-fetch-site"] === "cross-site" && !isVisit;
}

/** Whether the page comes into a window of its own, which a page in a frame has opened. */
const isForWindow = ({ headers }: IncomingMessage) => headers["sec-fetch-dest"] === "document";

/** Of the script in an element, as policies name it. */
const hashOf = (element: string) =>
  `'sha256-${createHash("sha256").update(element.slice("<script>".length, -"</script>".length)).digest("base64")}'`;

function withRecorder(html: string, recorder: string): string {
  const place = /<head(\s[^>]*)?>|<html[^>]*>|<!doctype[^>]*>/i.exec(html);
  const at = place ? place.index + place[0].length : 0;
  return html.slice(0, at) + recorder + html.slice(at);
}

export class PageProxy {
  readonly #options: PageProxyOptions;
  readonly #sites = new Map<string, URL>();
  #listening: Promise<Server> | null = null;
  #port = 0;

  constructor(options: PageProxyOptions) {
    this.#options = options;
  }

  /** The address at which the page can be framed. */
  async addressOf(page: string): Promise<string> {
    const url = URL.parse(page);
    if (!url || !/^https?:$/.test(url.protocol))
      throw new RequestError(400, "Only http and https pages can be shown.");
    this.#listening ??= this.#listen();
    await this.#listening;
    return this.#ownAddress(url);
  }

  async stopAll(): Promise<void> {
    const server = await this.#listening?.catch(() => null);
    server?.close();
    server?.closeAllConnections();
  }

  #ownOrigin(site: URL): string {
    return `http://${labelOf(site.origin)}.localhost:${this.#port}`;
  }

  #ownAddress(url: URL): string {
    this.#sites.set(labelOf(url.origin), new URL(url.origin));
    return this.#ownOrigin(url) + url.pathname + url.search + url.hash;
  }

  /** Only the names that were given out lead anywhere, so no web site can reach another one through this. */
  #siteOf(request: IncomingMessage): URL | undefined {
    if (request.headers[FRAMED_PAGE_HEADER] === RELAYED_PAGE) return undefined;
    const [label = "", rest] = (request.headers.host ?? "").split(".", 2);
    return rest === `localhost:${this.#port}` ? this.#sites.get(label) : undefined;
  }

  async #listen(): Promise<Server> {
    const server = http.createServer((request, response) => {
      const site = this.#siteOf(request);
      // "//other/x" and whole addresses would be requests to another site.
      if (site && /^\/(?!\/)/.test(request.url ?? "")) this.#relay(request, response, site);
      else response.writeHead(403).end();
    });
    server.on("connection", refuseOtherUsers);
    server.on("upgrade", (request, socket, head) => {
      const site = this.#siteOf(request);
      const { origin } = request.headers;
      // The site is told that its own page asks, so nobody else may.
      if (site && (!origin || origin === this.#ownOrigin(site))) relaySocket(request, socket, head, site);
      else socket.destroy();
    });
    const listen = (port: number) =>
      new Promise<void>((resolve, reject) => {
        server.once("error", reject);
        server.listen(port, "127.0.0.1", resolve);
      });
    await listen(this.#options.preferredPort()).catch(() => listen(0));
    this.#port = (server.address() as AddressInfo).port;
    return server;
  }

  #relay(request: IncomingMessage, response: ServerResponse, site: URL): void {
    const own = this.#ownOrigin(site);
    const headers = {
      ...request.headers,
      host: site.host,
      "accept-encoding": "identity",
      [FRAMED_PAGE_HEADER]: RELAYED_PAGE,
      ...(request.headers.origin && { origin: swap(request.headers.origin, own, site.origin) }),
      ...(request.headers.referer && { referer: swap(request.headers.referer, own, site.origin) }),
    };
    if (isForeign(request)) delete headers.cookie;
    const { request: send } = site.protocol === "https:" ? https : http;
    const upstream = send(new URL(request.url ?? "/", site.origin), {
      method: request.method,
      headers,
      rejectUnauthorized: !trustsAnyone(site),
    });
    request.pipe(upstream);
    response.on("close", () => upstream.destroy());
    upstream.on("error", (error) => {
      if (response.headersSent) response.destroy();
      else {
        const page = Buffer.from(failurePage(site.host, error.message, trustsAnyone(site)));
        this.#sendHtml(response, 502, {}, site, page, error.message);
      }
    });
    upstream.on("response", (answer) => {
      const sent = this.#framedHeaders(answer, site, isForWindow(request));
      const status = answer.statusCode ?? 502;
      if (!answer.headers["content-type"]?.includes("text/html")) {
        response.writeHead(status, sent);
        answer.on("error", () => response.destroy());
        answer.pipe(response);
        return;
      }
      answer
        .toArray()
        .then((chunks: Buffer[]) => this.#sendHtml(response, status, sent, site, Buffer.concat(chunks)))
        .catch(() => response.destroy());
    });
  }

  #framedHeaders({ headers }: IncomingMessage, site: URL, inWindow: boolean): http.OutgoingHttpHeaders {
    const sent: http.OutgoingHttpHeaders = { ...headers };
    for (const name of DROPPED_HEADERS) delete sent[name];
    const target = headers.location && URL.parse(headers.location, site.origin);
    // A site that sends its visitors on, to https for instance, stays in the frame. A window shows any other as it is.
    if (target && /^https?:$/.test(target.protocol) && (!inWindow || target.origin === site.origin))
      sent.location = this.#ownAddress(target);
    // What a page or file may do, scripts in a picture for instance, stays as its server says.
    const policy = headers["content-security-policy"];
    if (policy)
      sent["content-security-policy"] = String(policy)
        .replaceAll(/\bframe-ancestors\b[^;,]*/gi, "")
        .replaceAll(/(https?:\/\/)?([^\s;,/]+)/gi, (source, _scheme, host: string) =>
          host.toLowerCase() === site.host ? this.#ownOrigin(site) : source,
        );
    if (headers["set-cookie"]) sent["set-cookie"] = headers["set-cookie"].map(framedCookie);
    return sent;
  }

  #sendHtml(
    response: ServerResponse,
    status: number,
    headers: http.OutgoingHttpHeaders,
    site: URL,
    html: Buffer,
    failure?: string,
  ): void {
    const { origins } = this.#options;
    const {
      "content-length": _length,
      "transfer-encoding": _encoding,
      "content-security-policy": policy = "",
      ...rest
    } = headers;
    const recorder = pageRecorder({
      site: site.origin,
      origins,
      failure,
      inWindow: isForWindow(response.req),
    });
    response.writeHead(status, {
      "content-type": "text/html; charset=utf-8",
      ...rest,
      "content-security-policy": [
        `frame-ancestors 'self' ${origins.join(" ")}`,
        policyInPane(String(policy), { inline: hashOf(recorder) }),
      ]
        .filter(Boolean)
        .join(", "),
    });
    // Latin 1 keeps every byte; the recorder is plain ASCII.
    response.end(withRecorder(html.toString("latin1"), recorder), "latin1");
  }
}

/** Development servers push changes through a socket. */
function relaySocket(request: IncomingMessage, client: Duplex, head: Buffer, target: URL): void {
  const isSecure = target.protocol === "https:";
  const port = Number(target.port) || (isSecure ? 443 : 80);
  const host = bareHost(target);
  const upstream = isSecure
    ? connectSecure({ host, port, servername: host, rejectUnauthorized: !trustsAnyone(target) })
    : connect({ host, port });
  const headers = Object.entries({
    ...request.headers,
    host: target.host,
    origin: target.origin,
    [FRAMED_PAGE_HEADER]: RELAYED_PAGE,
  });
  upstream.write(`${request.method} ${request.url} HTTP/1.1\r\n`);
  upstream.write(`${headers.map(([name, value]) => `${name}: ${value}`).join("\r\n")}\r\n\r\n`);
  upstream.write(head);
  upstream.on("error", () => client.destroy());
  client.on("error", () => upstream.destroy());
  upstream.pipe(client).pipe(upstream);
}
