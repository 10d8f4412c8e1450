/** How every call to the cloud control plane is made: address, token, transport and error text. */
import type { TarnwickBridge } from "../../lib/bridge.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { controlPlaneToken } from "../account.ts";
import { getDesktopBridge } from "../desktopBridge.ts";

export const controlPlaneBase = (): string => buildSettings.controlPlaneBase.replace(/\/$/, "");
export const webAppBase = (): string => buildSettings.webAppBase.replace(/\/$/, "");

export function controlPlaneHeaders(): Record<string, string> {
  const token = controlPlaneToken();
  return {
    "content-type": "application/json",
    ...(token ? { authorization: `Bearer ${token}` } : {}),
  };
}

/**
 * One-shot HTTP request. In the desktop shell it travels through the shell's guarded fetch, which reads
 * the whole reply before it answers: streamed replies need the page's own `fetch`.
 */
export function cpFetch(url: string | URL, init: RequestInit = {}): Promise<Response> {
  const bridge = getDesktopBridge();
  return bridge ? bridgeFetch(bridge, url, init) : fetch(url, init);
}

const STATUSES_WITHOUT_BODY = [204, 205, 304];

async function bridgeFetch(bridge: TarnwickBridge, url: string | URL, init: RequestInit): Promise<Response> {
  const { body, status, statusText, headers } = await bridge.fetch(String(url), {
    method: init.method ?? "GET",
    headers: Object.fromEntries(new Headers(init.headers)),
    body: init.body == null ? null : String(init.body),
  });
  return new Response(STATUSES_WITHOUT_BODY.includes(status) ? null : body, { status, statusText, headers });
}

/** What a refused request says to the user: the reply's `detail`, else its text, else the fallback. */
export function cloudErrorText(body: string, fallback: string): string {
  return cloudErrorDetail(body) ?? (body || fallback);
}

function cloudErrorDetail(body: string): string | null {
  try {
    const detail = (JSON.parse(body) as { detail?: unknown } | null)?.detail;
    return typeof detail === "string" && detail ? detail : null;
  } catch {
    return null;
  }
}

export class CloudError extends Error {
  override name = "CloudError";
  readonly status: number;
  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export interface CloudRequest {
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal;
  /** Operation named in the error of a refusal that says nothing itself: "credit checkout". */
  operation?: string;
  /** Text of a refusal, where it is not the usual one. */
  errorText?: (status: number, body: string) => string;
  /** `fetch` for calls that are made often or must be abortable. */
  transport?: typeof cpFetch;
}

/** The request convention of every cloud call; `path` begins with "/v1". A refusal becomes a CloudError. */
export async function sendCloudRequest(path: string, request: CloudRequest = {}): Promise<Response> {
  const { method = "GET", body, signal, operation = "request", transport = cpFetch } = request;
  const reply = await transport(controlPlaneBase() + path, {
    method,
    headers: controlPlaneHeaders(),
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
  });
  if (reply.ok) return reply;
  const text = await reply.text();
  const message =
    request.errorText?.(reply.status, text) ?? cloudErrorText(text, `${operation} failed (${reply.status})`);
  throw new CloudError(message, reply.status);
}

/** The same, answering the reply's JSON; a 204 gives undefined. */
export async function cloudRequest<T>(path: string, request: CloudRequest = {}): Promise<T> {
  const reply = await sendCloudRequest(path, request);
  return (reply.status === 204 ? undefined : await reply.json()) as T;
}
