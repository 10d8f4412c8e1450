/** One IMAP connection for each account, kept open between requests. */
import type { ImapFlow } from "imapflow";
import { reasonOf } from "../../system/mail/reasonOf.ts";
import { imapClient } from "../../system/mail/servers.ts";
import { type MailLogin, passwordRefused } from "./accounts.ts";

const REAPER_MS = 60_000;
const IDLE_MS = 5 * 60_000;

/** Whatever was asked for may have been done. */
export class BrokenOffError extends Error {
  constructor(cause: unknown) {
    super("The connection to the mail server broke off. Refresh to see how things stand.", { cause });
  }
}

interface Connection {
  client: ImapFlow;
  ready: Promise<void>;
  used: number;
  requests: number;
}

export interface ConnectionPool {
  use<T>(login: MailLogin, action: (client: ImapFlow) => Promise<T>): Promise<T>;
  drop(accountId: string): Promise<void>;
  close(): Promise<void>;
}

function whyClosed(error: unknown, { account }: MailLogin): Error {
  const { host } = account.imap;
  if ((error as { authenticationFailed?: boolean }).authenticationFailed) return passwordRefused(host, error);
  return new Error(`${host} can't be reached: ${reasonOf(error)}`, { cause: error });
}

export function createConnectionPool(): ConnectionPool {
  const pool = new Map<string, Connection>();
  let reaper: NodeJS.Timeout | undefined;

  function connectionOf(login: MailLogin): Connection {
    const { id } = login.account;
    const pooled = pool.get(id);
    if (pooled) return pooled;

    const client = imapClient(login);
    const connection = { client, ready: client.connect(), used: Date.now(), requests: 0 };
    const forget = () => {
      if (pool.get(id) === connection) pool.delete(id);
    };
    client.on("close", forget);
    client.on("error", forget);
    connection.ready.catch(forget);
    pool.set(id, connection);
    reaper ??= setInterval(dropIdle, REAPER_MS).unref();
    return connection;
  }

  function dropIdle(): void {
    for (const [id, { requests, used }] of pool) {
      if (requests === 0 && Date.now() - used > IDLE_MS) void drop(id);
    }
  }

  async function drop(accountId: string): Promise<void> {
    const connection = pool.get(accountId);
    pool.delete(accountId);
    await connection?.ready.then(() => connection.client.logout()).catch(() => connection.client.close());
  }

  return {
    async use(login, action) {
      const connection = connectionOf(login);
      connection.requests++;
      try {
        await connection.ready.catch((error: unknown) => {
          throw whyClosed(error, login);
        });
        return await action(connection.client).catch((error: unknown) => {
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
      await Promise.all([...pool.keys()].map(drop));
    },
  };
}
