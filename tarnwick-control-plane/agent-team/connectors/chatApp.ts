import { failure } from "../../shared/errors.ts";

export type Credentials = Record<string, string>;

/** A request of the service that carries the messages, as it came. */
export interface HookRequest {
  /** The address that was called, as the service knows it. */
  url: string;
  header(name: string): string | undefined;
  body: string;
}

export interface IncomingMessage {
  /** The same when the service sends the message once more. */
  key: string;
  sender: string;
  text: string;
  /** Where the answer goes, in the words of the service. */
  replyTo: string;
}

/** What differs between the services through which people write to agents. */
export interface ChatApp {
  name: string;
  /** Keys of the credentials that the user enters. */
  fields: readonly string[];
  /** Anybody could write to the agent, and each message costs money. */
  needsSenders: boolean;
  /** Tries the credentials. Answers how the connection is called, and what the user still has to do. */
  connect(
    credentials: Credentials,
    hook: { url: string; secret: string },
  ): Promise<{ label: string; setup: string[] }>;
  /** Fails unless the service itself has sent the request. Null: there is nothing to answer. */
  read(
    request: HookRequest,
    credentials: Credentials,
    secret: string,
  ): IncomingMessage | { reply: object } | null;
  send(credentials: Credentials, replyTo: string, text: string): Promise<void>;
  disconnect?(credentials: Credentials): Promise<void>;
}

export const notFromService = (name: string) => failure(403, `This request doesn't come from ${name}.`);

const PATIENCE_MS = 15_000;

/** A call to the service, whose answer is JSON. */
export async function callService<T>(
  name: string,
  url: string,
  init: RequestInit,
): Promise<{ ok: boolean; body: T }> {
  const reply = await fetch(url, { ...init, signal: AbortSignal.timeout(PATIENCE_MS) }).catch(() => {
    throw failure(502, `${name} can't be reached. Try again.`);
  });
  const body = (await reply.json().catch(() => ({}))) as T;
  return { ok: reply.ok, body };
}

/** Services cut off what is too long; at a line end it hurts least. */
export function splitText(text: string, limit: number): string[] {
  const parts: string[] = [];
  let rest = text.trim();
  while (rest.length > limit) {
    const end = rest.lastIndexOf("\n", limit);
    // Not within a pair that makes one character.
    const cut = end > limit / 2 ? end : /[\uD800-\uDBFF]/.test(rest[limit - 1] ?? "") ? limit - 1 : limit;
    parts.push(rest.slice(0, cut));
    rest = rest.slice(cut).trimStart();
  }
  return [...parts, rest];
}
