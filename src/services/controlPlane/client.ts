/** How every call to the cloud control plane is made: address, token, transport and error text. */
import type { TarnwickBridge } from "../../lib/bridge.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { createListeners } from "../../lib/listeners.ts";
import { REPEAT_HEADER } from "../../lib/repeatedRequests.ts";
import { failureOnTheWay, isServerAway, SERVER_AWAY } from "../../lib/serverAway.ts";
import { controlPlaneToken, noteSignInEnded } from "../account.ts";
import { getDesktopBridge } from "../desktopBridge.ts";

export const controlPlaneBase = (): string => buildSettings.controlPlaneBase.replace(/\/$/, "");

/** Whether this computer runs the control plane for itself, which then ends with the application. */
export const isOwnControlPlane = (): boolean =>
  /^(localhost|127\.0\.0\.1|\[::1\])$/.test(URL.parse(controlPlaneBase())?.hostname ?? "");
export const webAppBase = (): string => buildSettings.webAppBase.replace(/\/$/, "");

export function controlPlaneHeaders(contentType: string | null = "application/json"): Record<string, string> {
  const token = controlPlaneToken();
  return {
    ...(contentType && { "content-type": contentType }),
    ...(token && { authorization: `Bearer ${token}` }),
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
export function cloudErrorText(body: string, fallback: string, detail = readDetail(body)): string {
  return typeof detail === "string" && detail ? detail : body || fallback;
}

function readDetail(body: string): unknown {
  try {
    return (JSON.parse(body) as { detail?: unknown } | null)?.detail;
  } catch {
    return undefined;
  }
}

export class CloudError extends Error {
  override name = "CloudError";
  readonly status: number;
  /** The reply's `detail` as it came: a text, a list of problems or an object. */
  readonly detail: unknown;
  constructor(message: string, status: number, detail?: unknown) {
    super(message);
    this.status = status;
    this.detail = detail;
  }
}

/** Nobody has answered, or a server that is starting or has no room: the same may work a little later. */
export const mayPass = (error: unknown): boolean => !(error instanceof CloudError) || error.status > 501;

/** What the control plane answers when it refuses a change because somebody else has changed the same. */
export interface Conflict<T> {
  /** Says so to the user. */
  detail: string;
  now: T;
  /** `now`, with the caller's own changes in it. */
  yours: T;
}
export const conflictIn = <T>(error: unknown): Conflict<T> | undefined =>
  error instanceof CloudError ? readConflict<T>(error.status, error.detail) : undefined;

const readConflict = <T>(status: number, detail: unknown): Conflict<T> | undefined =>
  status === 409 && typeof detail === "object" && detail && "yours" in detail
    ? (detail as Conflict<T>)
    : undefined;

export interface CloudRequest {
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** Sent as JSON; a form goes out as it is, by the page's own fetch. */
  body?: unknown;
  /** For a body that is text already: "text/csv". */
  contentType?: string;
  signal?: AbortSignal;
  /** Operation named in the error of a refusal that says nothing itself: "credit checkout". */
  operation?: string;
  /** The reply is a file in a text format. Default: JSON. */
  answersText?: true;
  /** Text of a refusal, where it is not the usual one. */
  errorText?: (status: number, body: string, detail: unknown) => string;
  /** `fetch` for calls that are made often, are streamed or must be abortable. */
  transport?: typeof cpFetch;
}

/** After a sleep or a change of network, a dead connection says nothing for minutes. */
const SILENCE_MS = 10_000;
/** A longer wait would go on for as long again once the line is back. */
const LONGEST_SILENCE_MS = 20_000;
/** Longer requests aren't sent again: they may still be on their way. */
const LONGEST_REPEATED = 100_000;

const endsOfSilence = createListeners();
let answeredAt = 0;
function noteAnswer(): void {
  const silence = Date.now() - answeredAt;
  answeredAt = Date.now();
  if (silence >= SILENCE_MS) endsOfSilence.notify();
}

/**
 * While no answer comes, asks again on another connection: now and then, and at once when another question was answered
 * after a silence. A server that answers others is busy with this one, and asked less and less often. The first outcome
 * counts.
 */
async function askUntilAnswered(ask: () => Promise<Response>): Promise<Response> {
  const { promise, resolve, reject } = Promise.withResolvers<Response>();
  let timer: ReturnType<typeof setTimeout>;
  let stopListening: (() => void) | undefined;
  const askNow = (patience: number) => {
    const askedAt = Date.now();
    clearTimeout(timer);
    timer = setTimeout(() => {
      stopListening ??= endsOfSilence.add(() => askNow(SILENCE_MS));
      askNow(answeredAt > askedAt ? 2 * patience : Math.min(2 * patience, LONGEST_SILENCE_MS));
    }, patience);
    ask().then(resolve, reject);
  };
  askNow(SILENCE_MS);
  const reply = await promise.finally(() => {
    clearTimeout(timer);
    stopListening?.();
  });
  noteAnswer();
  return reply;
}

/** Long enough for a control plane that is started again on a busy machine. */
const REPEAT_AFTER_MS = [0, 300, 1000, 2000, 4000];

/** A name, or what gives one to the text that is sent. */
type RequestName = string | ((content: string) => string);
let nextName: RequestName | undefined;

/**
 * The first change that `work` asks for, before it waits, goes out under this name: asked for again, also after a crash
 * of the window, it is still made once.
 */
export function askUnderName<T>(name: RequestName, work: () => T): T {
  nextName = name;
  try {
    return work();
  } finally {
    nextName = undefined;
  }
}

/**
 * The service may have made a change whose answer got lost. So it is sent again at once, under the id by which the
 * service knows it; whoever presses a second time wants a second change.
 */
async function sendOnce(
  content: unknown,
  send: (headers: Record<string, string>) => Promise<Response>,
): Promise<Response> {
  const name = typeof nextName === "function" ? typeof content === "string" && nextName(content) : nextName;
  const headers = { [REPEAT_HEADER]: name || crypto.randomUUID() };
  nextName = undefined;
  for (const pause of REPEAT_AFTER_MS) {
    const reply = await send(headers).catch(() => null);
    // Said by a proxy that got no answer either.
    if (reply && reply.status !== 502 && reply.status !== 504) return reply;
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
  return send(headers);
}

/** The request convention of every cloud call; `path` begins with "/v1". A refusal becomes a CloudError. */
export async function sendCloudRequest(path: string, request: CloudRequest = {}): Promise<Response> {
  const { method = "GET", body, contentType, signal, operation = "request" } = request;
  const isForm = body instanceof FormData;
  const { transport = isForm ? fetch : cpFetch } = request;
  const token = controlPlaneToken();
  const content = isForm || contentType ? (body as FormData | string) : JSON.stringify(body);
  const send = (repeat: Record<string, string> = {}) =>
    transport(controlPlaneBase() + path, {
      method,
      // The browser adds the type of a form: it names the boundary between the fields.
      headers: { ...controlPlaneHeaders(isForm ? null : contentType), ...repeat },
      body: content,
      signal,
    });
  const isLong = content instanceof FormData || (content && content.length > LONGEST_REPEATED);
  const ask: typeof send = (repeat) => (isLong ? send(repeat) : askUntilAnswered(() => send(repeat)));
  const isReading = method === "GET";
  const reply = await (isReading ? ask() : signal ? send() : sendOnce(content, ask)).catch((error) => {
    throw failureOnTheWay(error);
  });
  if (reply.ok) return reply;
  if (reply.status === 401) noteSignInEnded(token);
  const text = await reply.text();
  if (isServerAway(reply.status, text)) throw new CloudError(SERVER_AWAY, reply.status);
  const detail = readDetail(text);
  const message =
    readConflict(reply.status, detail)?.detail ??
    request.errorText?.(reply.status, text, detail) ??
    cloudErrorText(text, `${operation} failed (${reply.status})`, detail);
  throw new CloudError(message, reply.status, detail);
}

/** Sends a cloud request and answers the reply's content; a 204 gives undefined. */
export async function cloudRequest<T>(path: string, request: CloudRequest = {}): Promise<T> {
  const reply = await sendCloudRequest(path, request);
  if (reply.status === 204) return undefined as T;
  return (await (request.answersText ? reply.text() : reply.json())) as T;
}

export interface ModuleSentences {
  /** Said whatever the cloud says, by status. */
  always?: Record<number, string>;
  /** Said when the cloud says nothing, by status. */
  otherwise?: Record<number, string>;
  /** Said when the cloud says nothing, for every other status. Default: "Something went wrong (<status>)." */
  unknown?: (status: number) => string;
}

export type ModuleRequest = <T = void>(path: string, request?: CloudRequest) => Promise<T>;

/** The request function of a team module: the path of its endpoints, and what it says of refusals. */
export function moduleRequest(base: string, sentences: ModuleSentences = {}): ModuleRequest {
  const errorText = moduleErrorText(sentences);
  return (path, request) => cloudRequest(base + path, { errorText, ...request });
}

export function moduleErrorText({
  always,
  otherwise,
  unknown = (status) => `Something went wrong (${status}).`,
}: ModuleSentences): NonNullable<CloudRequest["errorText"]> {
  return (status, _body, detail) =>
    always?.[status] ?? (sentenceIn(detail) || (otherwise?.[status] ?? unknown(status)));
}

/** Fails with the cloud's own sentence, else with "<operation> failed: <status>". */
export const cloudCall = <T = unknown>(operation: string, path: string, request?: CloudRequest) =>
  cloudRequest<T>(path, {
    ...request,
    errorText: moduleErrorText({ unknown: (status) => `${operation} failed: ${status}` }),
  });

/** Only the status tells how it went. */
export const cloudRemoval = async (operation: string, path: string): Promise<void> =>
  void (await sendCloudRequest(path, {
    method: "DELETE",
    errorText: (status) => `${operation} failed: ${status}`,
  }));

/** A refusal's detail is a sentence, or a record with the sentence in it. */
function sentenceIn(detail: unknown): string {
  if (typeof detail === "string") return detail;
  const { problems, detail: inner, error } = (detail ?? {}) as Record<string, unknown>;
  if (Array.isArray(problems) && problems.length > 0) return problems.join(". ");
  return [inner, error].find((text): text is string => typeof text === "string") ?? "";
}

/** "?name=value&…" for a path, without what isn't given; empty when nothing is. */
export function queryString(values: Record<string, string | number | boolean | null | undefined>): string {
  const given = Object.entries(values).filter(([, value]) => value != null && value !== "");
  return given.length ? `?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}` : "";
}
