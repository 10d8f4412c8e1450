/** How every request to a server with an OpenAI-compatible interface is made, whatever is asked of it. */
import type { HTTPException } from "hono/http-exception";
import { type ListedModel, readModelList } from "../../src/lib/modelChat/listedModels.ts";
import { reasonInBody } from "../../src/lib/modelChat/serverError.ts";
import { patientFetch } from "../../system/wayOut.ts";
import { isLocalName } from "../settings.ts";
import { failure, isBusy, PassingFailure } from "../shared/errors.ts";

export interface ServerAddress {
  /** For people: "Ollama". Without it, the host. */
  name?: string;
  /** With or without "/v1". */
  url: string;
  key: string;
  /** Being entered in the settings, where nobody has to be sent. */
  isTried?: boolean;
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

export function openServerDoor({ url, key, ...options }: ServerAddress): ServerDoor {
  const base = normalizeUrl(url);
  const { hostname, host: nameAndPort } = new URL(base);
  const name = options.name ?? nameAndPort;

  const request = async (path: string, init: RequestInit, signed = bearer(key)) => {
    const headers = { ...signed };
    // The type of a form names the boundary between its fields, which only `fetch` knows.
    if (!(init.body instanceof FormData)) headers["content-type"] = "application/json";
    if (/[^\x20-\x7e]/.test(key))
      throw failure(424, `The key for ${name} holds a sign that no key has. Copy it once more.`);
    let address = new URL(base + path);
    for (let hops = 0; ; hops++) {
      const reply = await patientFetch(address, { ...init, headers, redirect: "manual" }).catch(
        (error: unknown) => {
          if (init.signal?.aborted) throw error;
          // The same request would take as long again.
          const code = String(((error as Error).cause as { code?: unknown } | undefined)?.code);
          if (code === "UND_ERR_HEADERS_TIMEOUT")
            throw failure(424, `${name} said nothing for half an hour. A smaller model answers sooner.`);
          if (code === "ERR_SSL_WRONG_VERSION_NUMBER")
            throw failure(424, `${name} speaks http, not https. Enter its address with http:// instead.`);
          if (/CERT|SIGNATURE/.test(code))
            throw failure(
              424,
              `This computer doesn't trust the certificate of the model server ${name} (${code}).`,
            );
          const advice = isLocalName(hostname)
            ? ` Start it, or choose another${options.isTried ? "" : " under Settings → Models"}.`
            : "";
          // Agents then wait for it longer than a network is usually away.
          throw new PassingFailure(503, `The model server ${name} doesn't answer.${advice}`, "1");
        },
      );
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

  const reasonOf = async (reply: Response) => {
    const text = reasonInBody(await reply.text());
    return key ? text.replaceAll(key, "•••") : text;
  };

  return {
    name,
    host: hostname.replace(/^\[|\]$/g, ""),
    request,
    async models() {
      const list = (signed?: Headers) =>
        request("/models", { signal: AbortSignal.timeout(LIST_MS) }, signed).catch((error: Error) => {
          if (error.name !== "TimeoutError") throw error;
          throw failure(
            504,
            `The model server ${name} says nothing. Check the address, and whether it is on.`,
          );
        });
      const first = await list();
      const response = isRefused(first) && key ? await list(claudeKey(key)) : first;
      if (isRefused(response))
        throw failure(424, `The model server ${name} ${key ? "refuses this key" : "asks for a key"}.`);
      if (!response.ok) {
        const reason = (await reasonOf(response)) || response.status;
        const advice = isBusy(response.status)
          ? "Try again in a moment."
          : "Check the address, or name a model.";
        throw failure(502, `The model server ${name} doesn't list its models (${reason}). ${advice}`);
      }
      return readModelList(await response.json().catch(() => null));
    },
    reasonOf,
    refusal(reply, reason) {
      // The model server's 401 is about the gateway's key. Passed on, it would read as "you are signed out".
      if (isRefused(reply)) {
        // A 502 would make clients try again, in vain.
        const refused = options.isTried ? "this key" : "the key that is set under Settings → Models";
        return failure(424, `The model server ${name} refuses ${refused}. ${reason}`.trim());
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

/** A list is at hand, unless nobody is there. */
const LIST_MS = 5000;

type Headers = Record<string, string>;
const bearer = (key: string): Headers => (key ? { authorization: `Bearer ${key}` } : {});
/** Claude's server takes the usual form for chats, but not for its list of models. */
const claudeKey = (key: string): Headers => ({ "x-api-key": key, "anthropic-version": "2023-06-01" });
const isRefused = ({ status }: Response) => status === 401 || status === 403;

const MOST_HOPS = 5;
const isMoved = ({ status }: Response) => [301, 302, 307, 308].includes(status);

/** Azure's portal shows the addresses of an older interface, each with a version and a model in it. */
const AZURE = /\.(openai|cognitiveservices|services\.ai)\.azure\.com$/;

/** Of usual servers that have the interface elsewhere than others: few people type more than the host. */
const PATHS: Readonly<Record<string, string>> = {
  "api.fireworks.ai": "/inference/v1",
  "api.groq.com": "/openai/v1",
  "api.z.ai": "/api/paas/v4",
  "dashscope-intl.aliyuncs.com": "/compatible-mode/v1",
  "dashscope.aliyuncs.com": "/compatible-mode/v1",
  "generativelanguage.googleapis.com": "/v1beta/openai",
  "openrouter.ai": "/api/v1",
};

/** Ollama's own interface, which its pages show first, stands beside the common one. */
const OLLAMA_PORT = "11434";

/** What people copy is often the address of one of the calls. */
const CALL = /\/chat\/completions$|(?<=\/v\d+)\/(chat|completions|responses|models)$/;

/** Accepts "http://host:port", with the whole way to the interface, a part of it or none. */
function normalizeUrl(url: string): string {
  const { origin, hostname, port, pathname } = new URL(url);
  if (AZURE.test(hostname)) return `${origin}/openai/v1`;
  if (port === OLLAMA_PORT) return `${origin}/v1`;
  const path = pathname.replace(/\/+$/, "").replace(CALL, "");
  const usual = PATHS[hostname] ?? "/v1";
  return origin + (usual.startsWith(`${path}/`) ? usual : path);
}
