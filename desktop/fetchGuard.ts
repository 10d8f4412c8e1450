/** The shell's fetch for its pages: free of cross-origin rules, so kept away from the machine's own metadata. */
import type { FetchInit, FetchResult } from "../src/lib/bridgeTypes.ts";
import { CHECK_CONNECTION } from "../src/lib/messageOf.ts";

const BLOCKED_HOST_EXACT = new Set(["metadata.google.internal", "metadata"]);
const MAX_REDIRECTS = 20;
/** Unpacked: a few megabytes on the way can be gigabytes of text. */
const MAX_BODY = 50 * 1024 * 1024;
const MAX_MS = 5 * 60_000;
const REDIRECT_STATUS = new Set([301, 302, 303, 307, 308]);
const CREDENTIAL_HEADERS = ["authorization", "proxy-authorization", "cookie"];
const BODY_HEADERS = [
  "content-type",
  "content-length",
  "content-encoding",
  "content-language",
  "content-location",
];

/** Judges the text of the address only: no name is resolved. */
export function assertFetchAllowed(url: string): void {
  const parsed = URL.parse(url);
  if (!parsed) throw new Error("net:fetch blocked: invalid URL");
  if (parsed.protocol !== "http:" && parsed.protocol !== "https:") {
    throw new Error(`net:fetch blocked: scheme ${parsed.protocol} not allowed`);
  }
  const host = parsed.hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, "")
    .replace(/\.$/, "");
  if (BLOCKED_HOST_EXACT.has(host)) throw new Error("net:fetch blocked: cloud-metadata host");
  if (isLinkLocalIpv4(host) || isMappedLinkLocal(host) || host.startsWith("fe80")) {
    throw new Error("net:fetch blocked: link-local/metadata address");
  }
}

function isLinkLocalIpv4(host: string): boolean {
  return /^169\.254\.\d{1,3}\.\d{1,3}$/.test(host);
}

/** 169.254.x.y written as an IPv6 address; URL parsing has already brought it into this form. */
function isMappedLinkLocal(host: string): boolean {
  return /^::ffff:a9fe:[0-9a-f]{1,4}$/.test(host);
}

/** Follows redirects by hand, because an allowed address may answer with the way to a refused one. */
export async function guardedFetch(url: string, init: FetchInit = {}): Promise<FetchResult> {
  let address = url;
  let method = (init.method || "GET").toUpperCase();
  let body = init.body ?? null;
  const headers = new Headers(init.headers);
  const signal = AbortSignal.timeout(MAX_MS);

  for (let hops = 0; ; hops++) {
    assertFetchAllowed(address);
    const response = await fetchOrExplain(address, { method, headers, body, redirect: "manual", signal });
    const location = REDIRECT_STATUS.has(response.status) ? response.headers.get("location") : null;
    if (location === null) return toResult(response);

    await response.body?.cancel();
    if (hops === MAX_REDIRECTS)
      throw new Error(`The server at ${new URL(url).host} redirects too many times.`);
    const next = URL.parse(location, address);
    if (!next) throw new Error("net:fetch blocked: invalid URL");
    if (next.origin !== new URL(address).origin) drop(headers, CREDENTIAL_HEADERS);
    if (turnsIntoGet(response.status, method)) {
      method = "GET";
      body = null;
      drop(headers, BODY_HEADERS);
    }
    address = next.href;
  }
}

/** As browsers do it: 303 always asks for a page, 301 and 302 after a form was sent. */
function turnsIntoGet(status: number, method: string): boolean {
  if (status === 303) return method !== "GET" && method !== "HEAD";
  return (status === 301 || status === 302) && method === "POST";
}

function drop(headers: Headers, names: string[]): void {
  for (const name of names) headers.delete(name);
}

const NO_ANSWER =
  /^(ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT|UND_ERR_SOCKET)$/;

/** A failed fetch that names the server and the reason. */
export async function fetchOrExplain(url: string, init: RequestInit): Promise<Response> {
  try {
    return await fetch(url, init);
  } catch (error) {
    // The message is always "fetch failed"; the reason stands in the cause.
    const cause = error instanceof Error && error.cause instanceof Error ? error.cause : null;
    if (!cause) throw error;
    const isUnanswered = "code" in cause && NO_ANSWER.test(String(cause.code));
    const reason = isUnanswered ? `. ${CHECK_CONNECTION}` : `: ${cause.message}`;
    throw new Error(`Couldn't reach ${new URL(url).host}${reason}`, { cause: error });
  }
}

async function toResult(response: Response): Promise<FetchResult> {
  return {
    ok: response.ok,
    status: response.status,
    statusText: response.statusText,
    headers: Object.fromEntries(response.headers),
    body: await readText(response),
  };
}

async function readText(response: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  let length = 0;
  for await (const piece of response.body ?? []) {
    length += piece.length;
    // Leaving the loop ends the download.
    if (length > MAX_BODY) throw new Error(`The reply of ${new URL(response.url).host} is too large.`);
    text += decoder.decode(piece, { stream: true });
  }
  return text + decoder.decode();
}
