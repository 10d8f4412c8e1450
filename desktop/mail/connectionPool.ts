/** One IMAP connection for each account, kept open between requests. */
import { setTimeout as delay } from "node:timers/promises";
import type { ImapFlow } from "imapflow";
import { reasonOf } from "../../system/mail/reasonOf.ts";
import { imapClient } from "../../system/mail/servers.ts";
import { type MailLogin, signInRefused } from "./accounts.ts";

const REAPER_MS = 60_000;
/**
 * Idleness is looked at once a minute, so a connection ends between five and six minutes after its
 * last request.
 */
const IDLE_MS = 5 * 60_000;
/** While the computer slept or changed its network, a connection may have died without a sign. */
const TRUSTED_MS = 10_000;
const SIGN_OF_LIFE_MS = 5000;

/** Whatever was asked for may have been done. */
export class BrokenOffError extends Error {
  constructor(cause: unknown) {
    super("The connection to the mail server broke off. Refresh to see how things stand.", { cause });
  }
}

interface Connection {
  client: ImapFlow;
  ready: Promise<void>;
  /** Whether the server answered after the latest pause. */
  isAlive: Promise<boolean>;
  /**
   * Set on opening, when a sign of life is asked for, and when a request ends.
   */
  used: number;
  /**
   * Requests under way; above zero, the connection is neither checked for life nor dropped as
   * idle.
   */
  requests: number;
}

export interface ConnectionPool {
  use<T>(login: MailLogin, action: (client: ImapFlow) => Promise<T>): Promise<T>;
  drop(accountId: string): Promise<void>;
  close(): Promise<void>;
}

function whyClosed(error: unknown, { account }: MailLogin): Error {
  const { host } = account.imap;
  if ((error as { authenticationFailed?: boolean }).authenticationFailed) return signInRefused(host, error);
  return new Error(`${host} can't be reached: ${reasonOf(error)}`, { cause: error });
}

/**
 * Resolves to false instead of rejecting. A dead connection may leave the question unanswered,
 * hence the race against five seconds; the timer doesn't keep the process running.
 */
const givesSignOfLife = (client: ImapFlow): Promise<boolean> =>
  Promise.race([
    client.noop().then(
      () => client.usable,
      () => false,
    ),
    delay(SIGN_OF_LIFE_MS, false, { ref: false }),
  ]);

export function createConnectionPool(): ConnectionPool {
  const pool = new Map<string, Connection>();
  let reaper: NodeJS.Timeout | undefined;

  // Nothing is awaited between the lookup and the entry in the pool, so requests that come
  // together share one connection.
  function connectionOf(login: MailLogin): Connection {
    const { id } = login.account;
    const pooled = pool.get(id);
    if (pooled) return pooled;

    const client = imapClient(login);
    const isAlive = Promise.resolve(true);
    const connection = { client, ready: client.connect(), isAlive, used: Date.now(), requests: 0 };
    const forget = () => forgetConnection(id, connection);
    client.on("close", forget);
    client.on("error", forget);
    // Also marks a failed connect as handled before use gets to await it, and lets the next
    // request try afresh.
    connection.ready.catch(forget);
    pool.set(id, connection);
    reaper ??= setInterval(dropIdle, REAPER_MS).unref();
    return connection;
  }

  // The comparison matters when an old client reports its end late: its successor under the same
  // account must stay.
  function forgetConnection(id: string, connection: Connection): void {
    if (pool.get(id) === connection) pool.delete(id);
  }

  // After 11 seconds without a request the server is asked first, after 9 it isn't. Setting the
  // time at once makes a second request await the same check instead of starting another. When the
  // check fails, the first to notice opens the replacement and the others find it in the pool.
  async function livingConnectionOf(login: MailLogin): Promise<Connection> {
    const connection = connectionOf(login);
    if (connection.requests === 0 && Date.now() - connection.used > TRUSTED_MS) {
      connection.used = Date.now();
      connection.isAlive = givesSignOfLife(connection.client);
    }
    if (await connection.isAlive) return connection;
    forgetConnection(login.account.id, connection);
    connection.client.close();
    return connectionOf(login);
  }

  function dropIdle(): void {
    for (const [id, { requests, used }] of pool) {
      if (requests === 0 && Date.now() - used > IDLE_MS) void drop(id);
    }
  }

  // Leaves the pool before logging out, so a request arriving meanwhile opens a new connection. If
  // connecting or logging out fails, the client is simply closed.
  async function drop(accountId: string): Promise<void> {
    const connection = pool.get(accountId);
    pool.delete(accountId);
    await connection?.ready.then(() => connection.client.logout()).catch(() => connection.client.close());
  }

  return {
    async use(login, action) {
      const connection = await livingConnectionOf(login);
      connection.requests++;
      try {
        await connection.ready.catch((error: unknown) => {
          throw whyClosed(error, login);
        });
        return await action(connection.client).catch((error: unknown) => {
          // With a usable client the error is the server's answer; otherwise nobody knows how far
          // the action got.
          if (connection.client.usable) throw error;
          throw new BrokenOffError(error);
        });
      } finally {
        connection.requests--;
        connection.used = Date.now();
      }
    },
    drop,
    async close() {
      clearInterval(reaper);
      reaper = undefined;
      // The keys are copied first, since drop deletes from the map.
      await Promise.all([...pool.keys()].map(drop));
    },
  };
}
