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
  /** Names the message: the key is the same when the service sends it once more. */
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
  /** The messages that a text becomes there. */
  split(text: string): string[];
  send(credentials: Credentials, replyTo: string, message: string): Promise<void>;
  disconnect?(credentials: Credentials): Promise<void>;
}

export const notFromService = (name: string) => failure(403, `This request doesn't come from ${name}.`);
