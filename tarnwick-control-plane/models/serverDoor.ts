/** How every request to a server with an OpenAI-compatible interface is made, whatever is asked of it. */
import type { HTTPException } from "hono/http-exception";
import { z } from "zod";
import { failure, isBusy, PassingFailure } from "../shared/errors.ts";

export interface ServerAddress {
  /** For people: "Ollama". Without it, the host. */
  name?: string;
  /** With or without "/v1". */
  url: string;
  key: string;
}

export interface ServerDoor {
  name: string;
  /** Where it stands, without the port. */
  host: string;
  /** Whatever it replies. Fails when it doesn't answer, or sends on to another host. */
  request(path: string, init: RequestInit): Promise<Response>;
  models(): Promise<ListedModel[]>;
  /** What a refusal says, without the key. */
  reasonOf(reply: Response): Promise<string>;
  /** The failure with which such a refusal is passed on. */
  refusal(reply: Response, reason: string): HTTPException;
}

const modelList = z.object({
  data: z.array(z.looseObject({ id: z.string() })),
});
type ListedModel = z.output<typeof modelList>["data"][number];

export function openServerDoor({ url, key, ...options }: ServerAddress): ServerDoor {
  const base = normalizeUrl(url);
  const { hostname, host: nameAndPort } = new URL(base);
  const name = options.name ?? nameAndPort;

  const request = async (path: string, init: RequestInit) => {
    const headers: Record<string, string> = {};
    // The type of a form names the boundary between its fields, which only `fetch` knows.
    if (!(init.body instanceof FormData)) headers["content-type"] = "application/json";
    if (key) headers.authorization = `Bearer ${key}`;
    let address = new URL(base + path);
    for (let hops = 0; ; hops++) {
      const reply = await fetch(address, { ...init, headers, redirect: "manual" }).catch((error: unknown) => {
        if (init.signal?.aborted) throw error;
        throw new PassingFailure(503, `The model server ${name} doesn't answer.`);
      });
      const next = isMoved(reply) && URL.parse(reply.headers.get("location") ?? "", address.href);
      if (!next) return reply;
      await reply.body?.cancel();
      // Another host would get what was asked, and could be one that only this computer reaches.
      const isSafe = next.protocol === "https:" || next.protocol === address.protocol;
      if (next.hostname !== hostname || !isSafe || hops === MOST_HOPS) {
        throw failure(
          502,
          `The model server ${name} sends on to ${next.origin}. Enter that address instead.`,
        );
      }
      address = next;
    }
  };

  return {
    name,
    host: hostname.replace(/^\[|\]$/g, ""),
    request,
    async models() {
      const response = await request("/models", { signal: AbortSignal.timeout(5000) });
      if (response.status === 401 || response.status === 403)
        throw failure(424, `The model server ${name} refuses this key.`);
      if (!response.ok)
        throw failure(502, `The model server ${name} doesn't list its models (${response.status}).`);
      return modelList.parse(await response.json()).data;
    },
    async reasonOf(reply) {
      const text = errorText(await reply.text());
      return key ? text.replaceAll(key, "•••") : text;
    },
    refusal(reply, reason) {
      // Its 401 is about the gateway's key. Passed on, it would read as "you are signed out".
      if (reply.status === 401 || reply.status === 403) {
        // Nor is it worth another try, as a 502 would be.
        return failure(
          424,
          `The model server ${name} refuses the key that is set under Settings → Models. ${reason}`.trim(),
        );
      }
      const status = ([400, 402, 404, 413, 422, 429] as const).find((known) => known === reply.status) ?? 502;
      const sentence = reason
        ? `${name}: ${reason}`
        : `${name} answered with an error (${reply.status}). Try again in a moment.`;
      return isBusy(reply.status)
        ? new PassingFailure(status, sentence, reply.headers.get("retry-after"))
        : failure(status, sentence);
    },
  };
}

const MOST_HOPS = 5;
const isMoved = ({ status }: Response) => [301, 302, 307, 308].includes(status);

/** Accepts "http://host:port", with or without "/v1". */
function normalizeUrl(url: string): string {
  const parsed = new URL(url);
  const path = parsed.pathname.replace(/\/+$/, "").replace(/\/chat\/completions$/, "");
  return parsed.origin + (path || "/v1");
}

const errorBody = z.union([
  z.object({ error: z.object({ message: z.string() }) }).transform(({ error }) => error.message),
  z.object({ error: z.string() }).transform(({ error }) => error),
  z.object({ detail: z.string() }).transform(({ detail }) => detail),
]);

function errorText(body: string): string {
  try {
    return errorBody.parse(JSON.parse(body));
  } catch {
    const text = body.trim();
    // What stands in the way of a server answers with a page for browsers.
    return text.startsWith("<") ? "" : text.slice(0, 500);
  }
}
