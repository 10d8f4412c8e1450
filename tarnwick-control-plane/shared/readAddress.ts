/** Reads an address that somebody else has named: it may lead into this server's own network, or to endless data. */
import type { LookupAddress } from "node:dns";
import { get as getPlain, type IncomingMessage } from "node:http";
import { get as getSafely } from "node:https";
import { isIP } from "node:net";
import { buffer } from "node:stream/consumers";
import { lookupOnly } from "./publicAddress.ts";

interface ReadOptions {
  /** Judges the address that a name stands for: "203.0.113.7". */
  isAllowed(address: LookupAddress["address"]): boolean;
  /** Said of one that isn't allowed. */
  refusal: string;
  maxBytes: number;
  signal: AbortSignal;
  headers?: Record<string, string>;
  /** How often it may send on to another address. Default: never, as that one would get the headers too. */
  redirects?: number;
}

export async function readAddress(
  url: URL,
  options: ReadOptions,
): Promise<{ contentType: string; content: Buffer }> {
  const { isAllowed, refusal, maxBytes, signal, headers = {}, redirects = 0 } = options;
  const host = url.hostname.replace(/^\[|\]$/g, "");
  // Only names are looked up.
  if (isIP(host) && !isAllowed(host)) throw new Error(refusal);
  const get = url.protocol === "https:" ? getSafely : getPlain;
  const reply = await new Promise<IncomingMessage>((resolve, reject) => {
    get(url, { headers, lookup: lookupOnly(isAllowed, refusal), signal }, resolve).on("error", reject);
  });
  const { statusCode = 0, headers: replied } = reply;
  if (statusCode !== 200) {
    reply.destroy();
    if (statusCode < 300 || statusCode >= 400) throw new Error(`It answered ${statusCode}.`);
    const next = URL.parse(replied.location ?? "", url);
    if (redirects === 0 || !next || !/^https?:$/.test(next.protocol)) {
      throw new Error("It sends on to another address. Enter that one.");
    }
    return readAddress(next, { ...options, redirects: redirects - 1 });
  }
  let bytes = 0;
  reply.on("data", (piece: Buffer) => {
    bytes += piece.length;
    if (bytes > maxBytes) reply.destroy(new Error("The reply is too large."));
  });
  return { contentType: replied["content-type"] ?? "", content: await buffer(reply) };
}
