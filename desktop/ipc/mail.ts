/** The user's own mail over IMAP and SMTP. */
import path from "node:path";
import type { ImapFlow } from "imapflow";
import { handle } from "../bridge.ts";
import { createMailAccounts } from "../mail/accounts.ts";
import { type ConnectionPool, createConnectionPool } from "../mail/connectionPool.ts";
import { type Box, parseBox } from "../mail/folders.ts";
import { archiveMessage, listMessages, readMessage, setFlags } from "../mail/messages.ts";
import { sendMail } from "../mail/send.ts";
import type { Platform } from "../platform/types.ts";

let pool: ConnectionPool | null = null;

export function registerMailIpc(platform: Platform): void {
  const { ipc } = platform;
  const accounts = createMailAccounts(
    path.join(platform.app.folder("userData"), "mail-accounts.json"),
    platform.safeStorage,
  );
  const connections = createConnectionPool();
  pool = connections;

  async function withClient<T>(accountId: unknown, action: (client: ImapFlow) => Promise<T>): Promise<T> {
    return connections.use(await accounts.login(accountId), action);
  }

  handle(ipc, "mail:accounts", () => accounts.list());
  handle(ipc, "mail:add", (_event, input) => accounts.add(input));
  handle(ipc, "mail:remove", async (_event, id) => {
    void connections.drop(String(id));
    await accounts.remove(String(id));
    return true as const;
  });

  handle(ipc, "mail:list", (_event, request) => {
    const { account, box, limit, query } = fieldsOf(request);
    const folder = { account: String(account), box: parseBox(box) };
    return withClient(account, (client) => listMessages(client, folder, { limit, query }));
  });
  handle(ipc, "mail:read", (_event, request) => {
    const ref = messageRef(request);
    return withClient(ref.account, (client) => readMessage(client, ref));
  });
  handle(ipc, "mail:flags", async (_event, request) => {
    const ref = messageRef(request);
    const { seen, flagged } = fieldsOf(request);
    await withClient(ref.account, (client) => setFlags(client, ref, { seen, flagged }));
    return true as const;
  });
  handle(ipc, "mail:archive", async (_event, request) => {
    const ref = messageRef(request);
    await withClient(ref.account, (client) => archiveMessage(client, ref));
    return true as const;
  });
  handle(ipc, "mail:send", async (_event, request) => {
    const draft = fieldsOf(request);
    await sendMail(connections, await accounts.login(draft.account), draft);
    return { ok: true as const };
  });
}

/** Logs out of every server. */
export async function closeMail(): Promise<void> {
  await pool?.close();
}

function fieldsOf(request: unknown): Record<string, unknown> {
  return (request ?? {}) as Record<string, unknown>;
}

function messageRef(request: unknown): { account: string; box: Box; uid: number } {
  const { account, box, uid } = fieldsOf(request);
  return { account: String(account), box: parseBox(box), uid: Number(uid) };
}
