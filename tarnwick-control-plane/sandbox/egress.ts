/** The only way from a sandbox into the network: a proxy that holds the list of hosts. */
import http, { type IncomingMessage, type Server } from "node:http";
import { connect, isIP } from "node:net";
import { messageOf } from "../../src/lib/messageOf.ts";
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
  const refusal = (host: string) => `${host} isn't among the hosts that may be reached from here.`;

  const server = http.createServer((request, response) => {
    const refuse = (status: number, text: string) => {
      if (response.headersSent) response.destroy();
      else response.writeHead(status).end(`${text}\n`);
    };
    const url = URL.parse(request.url ?? "");
    if (url?.protocol !== "http:") return refuse(400, "This is a proxy.");
    const host = hostOf(url);
    if (!isOpen(host, Number(url.port || 80))) return refuse(403, refusal(host));
    // Node.js throws at much of what either side may send, and nobody else would catch it.
    try {
      const upstream = http.request(url, { method: request.method, headers: endToEnd(request), lookup });
      request.pipe(upstream);
      response.on("close", () => upstream.destroy());
      upstream.on("error", (error) => refuse(502, error.message));
      upstream.on("response", (answer) => {
        answer.on("error", () => response.destroy());
        try {
          response.writeHead(answer.statusCode ?? 0, endToEnd(answer));
          answer.pipe(response);
        } catch (error) {
          upstream.destroy(error as Error);
        }
      });
    } catch (error) {
      refuse(400, messageOf(error));
    }
  });

  server.on("connect", (request: IncomingMessage, client, head: Buffer) => {
    const target = URL.parse(`http://${request.url}`);
    const host = target ? hostOf(target) : "";
    // An address with the scheme's own port shows none.
    const port = Number(target?.port || 80);
    client.on("error", () => client.destroy());
    if (!target || !isOpen(host, port)) {
      client.end(`HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n${refusal(host)}\n`);
      return;
    }
    const upstream = connect({ host, port, lookup });
    let isConnected = false;
    upstream.once("connect", () => {
      isConnected = true;
      client.write("HTTP/1.1 200 Connection established\r\n\r\n");
      if (head.length > 0) upstream.write(head);
      client.pipe(upstream).pipe(client);
    });
    upstream.on("error", () => {
      if (isConnected) client.destroy();
      else client.end("HTTP/1.1 502 Bad Gateway\r\nconnection: close\r\n\r\n");
    });
    client.on("close", () => upstream.destroy());
  });
  return server;
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, "").toLowerCase();

/** What belongs to the connection with the proxy stays here. Trailers don't pass, so none are announced. */
function endToEnd({ headers }: IncomingMessage): http.OutgoingHttpHeaders {
  const { "proxy-authorization": _secret, "proxy-connection": _kind, trailer: _names, ...others } = headers;
  return others;
}
