/** The only way from a sandbox into the network: a proxy that holds the list of hosts. */
import http, { type IncomingMessage, type Server } from "node:http";
import { connect, isIP } from "node:net";
import { lookupOnly } from "../shared/publicAddress.ts";

export interface EgressRules {
  /** "example.com", "*.example.com" for everything below it, and with a port only that one. */
  hosts: readonly string[];
  /** Judges where a name leads. The computer's own services must never be reached this way. */
  mayReach(address: string): boolean;
  onBlocked?(host: string): void;
}

export const isListed = (hosts: readonly string[], host: string, port: number): boolean =>
  hosts.some((entry) => {
    const [listed = "", listedPort = port] = entry.trim().toLowerCase().split(":");
    const isHost = listed.startsWith("*.") ? host.endsWith(listed.slice(1)) : listed === host;
    return isHost && Number(listedPort) === port;
  });

export function createEgressProxy({ hosts, mayReach, onBlocked }: EgressRules): Server {
  const lookup = lookupOnly(mayReach, "This host leads to a network that can't be reached from here.");
  const isOpen = (host: string, port: number) => {
    const isAllowed = isListed(hosts, host, port) && (isIP(host) === 0 || mayReach(host));
    if (!isAllowed) onBlocked?.(host);
    return isAllowed;
  };
  const refusal = (host: string) => `${host} isn't among the hosts that may be reached from here.\n`;

  const server = http.createServer((request, response) => {
    const url = URL.parse(request.url ?? "");
    if (url?.protocol !== "http:") return void response.writeHead(400).end("This is a proxy.\n");
    const host = hostOf(url);
    if (!isOpen(host, Number(url.port || 80))) return void response.writeHead(403).end(refusal(host));
    const upstream = http.request(url, { method: request.method, headers: endToEnd(request), lookup });
    request.pipe(upstream);
    response.on("close", () => upstream.destroy());
    upstream.on("error", (error) => {
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end(`${error.message}\n`);
    });
    upstream.on("response", (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.on("error", () => response.destroy());
      answer.pipe(response);
    });
  });

  server.on("connect", (request: IncomingMessage, client, head: Buffer) => {
    const target = URL.parse(`http://${request.url}`);
    const host = target ? hostOf(target) : "";
    // An address with the scheme's own port shows none.
    const port = Number(target?.port || 80);
    client.on("error", () => client.destroy());
    if (!target || !isOpen(host, port)) {
      client.end(`HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n${refusal(host)}`);
      return;
    }
    const upstream = connect({ host, port, lookup });
    const end = () => {
      client.destroy();
      upstream.destroy();
    };
    upstream.once("connect", () => {
      client.write("HTTP/1.1 200 Connection established\r\n\r\n");
      if (head.length > 0) upstream.write(head);
      client.pipe(upstream).pipe(client);
    });
    upstream.on("error", () =>
      upstream.connecting ? client.end("HTTP/1.1 502 Bad Gateway\r\n\r\n") : end(),
    );
    upstream.on("close", end);
    client.on("close", end);
  });
  return server;
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, "").toLowerCase();

/** What belongs to the connection with the proxy stays here. */
function endToEnd({ headers }: IncomingMessage): http.OutgoingHttpHeaders {
  const { "proxy-authorization": _secret, "proxy-connection": _kind, ...others } = headers;
  return others;
}
