/** Reads an address that a user has entered, from the open internet only: the server stands in a network of its own. */
import { lookup } from "node:dns";
import { validateHeaderName, validateHeaderValue } from "node:http";
import { get, type RequestOptions } from "node:https";
import { BlockList, isIP } from "node:net";
import { text } from "node:stream/consumers";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import { failure } from "../../../shared/errors.ts";
import type { DataFile } from "./imports.ts";

const PRIVATE = new BlockList();
for (const range of [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.0.2.0/24",
  "192.88.99.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "198.51.100.0/24",
  "203.0.113.0/24",
  "224.0.0.0/3",
]) {
  const [network = "", bits] = range.split("/");
  PRIVATE.addSubnet(network, Number(bits));
}
// Ways from IPv6 into IPv4 networks, and addresses of examples.
for (const [network, bits] of [
  ["2001::", 23],
  ["2001:db8::", 32],
  ["2002::", 16],
] as const)
  PRIVATE.addSubnet(network, bits, "ipv6");
const GLOBAL = new BlockList();
GLOBAL.addSubnet("2000::", 3, "ipv6");

export const isPublicAddress = (address: string): boolean =>
  isIP(address) === 4
    ? !PRIVATE.check(address)
    : GLOBAL.check(address, "ipv6") && !PRIVATE.check(address, "ipv6");

const REFUSAL = "This address isn't on the public internet, so it can't be a source.";

export function requireEndpoint(address: string): URL {
  const url = URL.parse(address);
  if (url?.protocol !== "https:") throw failure(422, "Write the whole address, beginning with https://.");
  const host = url.hostname.replace(/^\[|\]$/g, "");
  if (isIP(host) && !isPublicAddress(host)) throw failure(422, REFUSAL);
  return url;
}

export interface EndpointHeader {
  name: string;
  value: string;
}

export function checkHeader({ name, value }: EndpointHeader): void {
  try {
    validateHeaderName(name);
    validateHeaderValue(name, value);
  } catch {
    throw failure(422, "The header's name or value has characters that a header can't have.");
  }
}

/** The connection goes to the very address that was judged: a second look-up could answer another one. */
const publicLookup: NonNullable<RequestOptions["lookup"]> = (host, options, done) =>
  lookup(host, { ...options, all: true }, (error, addresses) => {
    const [first] = addresses ?? [];
    if (error || !first) return done(error ?? new Error(`${host} isn't known.`), []);
    if (!addresses.every(({ address }) => isPublicAddress(address))) return done(new Error(REFUSAL), []);
    if (options.all) done(null, addresses);
    else done(null, first.address, first.family);
  });

const MAX_BYTES = 24 * 1024 * 1024;
const MAX_MS = 60_000;

export async function readEndpoint(address: string, header: EndpointHeader | null): Promise<DataFile> {
  const url = requireEndpoint(address);
  const headers = { accept: "application/json, text/csv", ...(header && { [header.name]: header.value }) };
  try {
    return await new Promise((resolve, reject) => {
      const options = { headers, lookup: publicLookup, signal: AbortSignal.timeout(MAX_MS) };
      get(url, options, (reply) => {
        const { statusCode = 0 } = reply;
        if (statusCode !== 200) {
          reply.destroy();
          // Followed, it could lead the secret header elsewhere.
          const isMoved = statusCode >= 300 && statusCode < 400;
          const reason = isMoved ? "sends on to another address. Enter that one" : `answered ${statusCode}`;
          return reject(new Error(`It ${reason}.`));
        }
        let bytes = 0;
        reply.on("data", (piece: Buffer) => {
          bytes += piece.length;
          if (bytes > MAX_BYTES) reply.destroy(new Error("The reply is too large."));
        });
        const format = /csv/i.test(reply.headers["content-type"] ?? "") ? "csv" : "json";
        text(reply).then((text) => resolve({ text, format }), reject);
      }).on("error", reject);
    });
  } catch (error) {
    throw failure(502, `${url.host} couldn't be read: ${messageOf(error)}`);
  }
}
