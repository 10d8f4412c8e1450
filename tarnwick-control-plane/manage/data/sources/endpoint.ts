/** Reads an address that a user has entered, from the open internet only: the server stands in a network of its own. */
import { validateHeaderName, validateHeaderValue } from "node:http";
import { isIP } from "node:net";
import { decodeText } from "../../../../src/lib/decodeText.ts";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import { failure } from "../../../shared/errors.ts";
import { isPublicAddress } from "../../../shared/publicAddress.ts";
import { readAddress } from "../../../shared/readAddress.ts";
import type { DataFile } from "./imports.ts";

const REFUSAL = "This address isn't on the public internet, so it can't be a source.";

/**
 * Refuses what can be told from the text alone. A host name passes, as only an address written in
 * digits can be judged here; readEndpoint hands isPublicAddress on to readAddress as well.
 */
export function requireEndpoint(address: string): URL {
  const url = URL.parse(address);
  if (url?.protocol !== "https:") throw failure(422, "Write the whole address, beginning with https://.");
  // A URL keeps the brackets around an IPv6 host, and isIP would not know [::1] as an address with
  // them.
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

const MAX_BYTES = 24 * 1024 * 1024;
const MAX_MS = 60_000;

/** Many servers send a CSV file as plain text or as bytes; a page or a sentence about a failure is none. */
function formatOf(contentType: string, text: string): DataFile["format"] {
  const named = /csv|json/i.exec(contentType)?.[0].toLowerCase();
  if (named) return named === "csv" ? "csv" : "json";
  const content = text.trimStart();
  // Without a line break indexOf gives -1 and the head is empty, so a lone sentence such as "Not
  // found, sorry" is not taken for CSV.
  const head = content.slice(0, Math.max(0, content.indexOf("\n")));
  return /^[^[{<]/.test(head) && /[,;\t]/.test(head) ? "csv" : "json";
}

export async function readEndpoint(address: string, header: EndpointHeader | null): Promise<DataFile> {
  // Stands outside the try so that its 422 isn't turned into the 502 below.
  const url = requireEndpoint(address);
  try {
    const { contentType, content } = await readAddress(url, {
      isAllowed: isPublicAddress,
      refusal: REFUSAL,
      maxBytes: MAX_BYTES,
      signal: AbortSignal.timeout(MAX_MS),
      headers: { accept: "application/json, text/csv", ...(header && { [header.name]: header.value }) },
    });
    // From text/csv; charset="iso-8859-1" this takes iso-8859-1; without a charset decodeText gets
    // undefined.
    const text = decodeText(content, /charset="?([^\s;"]+)/i.exec(contentType)?.[1]);
    return { text, format: formatOf(contentType, text) };
  } catch (error) {
    throw failure(502, `${url.host} couldn't be read: ${messageOf(error)}`);
  }
}
