/** Reads an address that a user has entered, from the open internet only: the server stands in a network of its own. */
import { validateHeaderName, validateHeaderValue } from "node:http";
import { get } from "node:https";
import { isIP } from "node:net";
import { text } from "node:stream/consumers";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import { failure } from "../../../shared/errors.ts";
import { isPublicAddress, lookupOnly } from "../../../shared/publicAddress.ts";
import type { DataFile } from "./imports.ts";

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

const publicLookup = lookupOnly(isPublicAddress, REFUSAL);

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
