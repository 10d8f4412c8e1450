/*
 * Fetches a text page from the web, following redirects by hand so that the caller's check runs
 * before each request. Failed connections, error statuses, other content types and too many
 * redirects become a ToolError, while the caller's own abort during a request passes through as it
 * is.
 */
import { ToolError } from "../agent/tool.ts";

const MAX_BYTES = 3_000_000;
const MAX_REDIRECTS = 5;
const TIMEOUT_MS = 20_000;

export interface LoadedPage {
  url: string;
  isHtml: boolean;
  text: string;
}

/**
 * Leaving the loop cancels the stream, so the rest isn't read. The last chunk may go past the
 * limit, hence the cut.
 */
async function readStart(body: ReadableStream<Uint8Array>): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MAX_BYTES) break;
  }
  return Buffer.concat(chunks).subarray(0, MAX_BYTES);
}

/** `mayAsk` is called for every site on the way, also for those that another one leads to. */
export async function loadPage(
  address: string,
  mayAsk: (url: URL) => Promise<void>,
  signal: AbortSignal,
): Promise<LoadedPage> {
  let url = new URL(address);
  // Step 0 is the address itself, so five redirects allow six requests, each with its own 20
  // seconds.
  for (let step = 0; step <= MAX_REDIRECTS; step += 1) {
    await mayAsk(url);
    const reply = await fetch(url, {
      redirect: "manual",
      headers: { "user-agent": "Mozilla/5.0 (Tarnwick)", accept: "text/html, text/*, application/json" },
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    }).catch((error: Error) => {
      signal.throwIfAborted();
      const { code } = (error.cause ?? {}) as NodeJS.ErrnoException;
      throw new ToolError(
        `${url.host} can't be reached${error.name === "TimeoutError" ? " in time" : code ? ` (${code})` : ""}.`,
      );
    });
    const next = reply.headers.get("location");
    // A 3xx reply without a location falls through and is refused below as not ok.
    if (reply.status >= 300 && reply.status < 400 && next) {
      await reply.body?.cancel();
      url = new URL(next, url);
      if (!/^https?:$/.test(url.protocol)) throw new ToolError(`${address} leads to no page of the web.`);
      continue;
    }
    const type = reply.headers.get("content-type") ?? "text/html";
    // Only the first alternative is tied to the beginning, so "application/xhtml+xml" passes too.
    if (!reply.ok || !/^text\/|json|xml/.test(type)) {
      await reply.body?.cancel();
      throw new ToolError(
        reply.ok ? `${url.href} is no text (${type}).` : `${url.href} answers with ${reply.status}.`,
      );
    }
    const bytes = reply.body ? await readStart(reply.body) : Buffer.alloc(0);
    return { url: url.href, isHtml: /html/.test(type), text: bytes.toString("utf8") };
  }
  throw new ToolError(`${address} leads on and on.`);
}
