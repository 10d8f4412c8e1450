/** How an account's two servers are reached. */
import { ImapFlow } from "imapflow";
import { createTransport } from "nodemailer";
import { reasonOf } from "./reasonOf.ts";

export interface MailServer {
  host: string;
  port: number;
  /** Encrypted from the first byte; otherwise the connection is upgraded. */
  secure: boolean;
}

export interface MailLogin {
  account: { user: string; imap: MailServer; smtp: MailServer };
  password: string;
}

const CONNECT_TIMEOUT_MS = 20_000;
/** A server that owes an answer for this long counts as gone, as after the computer slept. */
const ANSWER_TIMEOUT_MS = 60_000;
const LOOPBACK = new Set(["127.0.0.1", "localhost", "::1"]);

export function imapClient({ account, password }: MailLogin): ImapFlow {
  const client = new ImapFlow({
    ...account.imap,
    auth: { user: account.user, pass: password },
    logger: false,
    connectionTimeout: CONNECT_TIMEOUT_MS,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: ANSWER_TIMEOUT_MS,
    ...(mustUpgrade(account.imap) && { doSTARTTLS: true }),
    ...tlsOptions(account.imap),
  });
  // The request under way fails by itself; without a listener the event would end the shell.
  client.on("error", () => undefined);
  return client;
}

export function smtpTransport({ account, password }: MailLogin) {
  return createTransport({
    ...account.smtp,
    auth: { user: account.user, pass: password },
    connectionTimeout: CONNECT_TIMEOUT_MS,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: ANSWER_TIMEOUT_MS,
    requireTLS: mustUpgrade(account.smtp),
    ...tlsOptions(account.smtp),
  });
}

/** Signs in to both servers once. */
export async function checkSignIn(login: MailLogin): Promise<void> {
  const { imap, smtp } = login.account;
  const client = imapClient(login);
  try {
    await client.connect();
    await client.logout();
  } catch (error) {
    client.close();
    throw new Error(`Couldn't sign in to ${imap.host}: ${reasonOf(error)}`);
  }
  const transport = smtpTransport(login);
  try {
    await transport.verify();
  } catch (error) {
    throw new Error(`Signed in, but couldn't reach ${smtp.host} to send: ${reasonOf(error)}`);
  } finally {
    transport.close();
  }
}

const isLoopback = (server: MailServer) => LOOPBACK.has(server.host);
const mustUpgrade = (server: MailServer) => !server.secure && !isLoopback(server);

/** On this machine a plain connection is allowed, so an encrypted one needs no known certificate either. */
function tlsOptions(server: MailServer): { tls?: { rejectUnauthorized: false } } {
  return !server.secure && isLoopback(server) ? { tls: { rejectUnauthorized: false } } : {};
}
