/** Everything that the UI can do with the user's mail. Requests come unchecked from a page. */
import { randomUUID } from "node:crypto";
import path from "node:path";
import type { ImapFlow } from "imapflow";
import type { MailAccount, MailListing, MailMessage, MailSent } from "../../src/lib/bridgeTypes.ts";
import { checkSignIn } from "../../system/mail/servers.ts";
import type { SafeStorage } from "../../system/safeStorage.ts";
import { createMailAccounts } from "./accounts.ts";
import { BrokenOffError, createConnectionPool } from "./connectionPool.ts";
import { parseBox } from "./folders.ts";
import {
  archiveMessage,
  countUnseen,
  listMessages,
  type MessageRef,
  readMessage,
  setFlags,
} from "./messages.ts";
import { sendMail } from "./send.ts";
import { createUnfiled } from "./unfiled.ts";

export interface Mail {
  accounts(): Promise<MailAccount[]>;
  add(input: unknown): Promise<MailAccount>;
  renewPassword(request: unknown): Promise<void>;
  remove(id: unknown): Promise<void>;
  list(request: unknown): Promise<MailListing>;
  read(request: unknown): Promise<MailMessage>;
  flags(request: unknown): Promise<void>;
  archive(request: unknown): Promise<void>;
  send(request: unknown): Promise<MailSent>;
  /** Logs out of every server. */
  close(): Promise<void>;
}

/**
 * Builds the account store, the connection pool and the store of unfiled mails once, and the
 * returned methods share them. The map of sendings lives in memory alone, so it lasts as long as
 * this object.
 */
export function createMail(userDataFolder: string, safeStorage: SafeStorage): Mail {
  const file = path.join(userDataFolder, "mail-accounts.json");
  const accounts = createMailAccounts(file, safeStorage, checkSignIn);
  const connections = createConnectionPool();
  const unfiled = createUnfiled(path.join(userDataFolder, "unfiled-mail"));

  /** By the mail's own id: a window that was loaded anew meanwhile doesn't know what became of it. */
  const sendings = new Map<string, Promise<MailSent>>();

  // Looks up the login on each call, so a second attempt by withAnyClient also starts from the
  // login as it is stored then.
  async function withClient<T>(accountId: unknown, action: (client: ImapFlow) => Promise<T>): Promise<T> {
    return connections.use(await accounts.login(accountId), action);
  }

  /** Runs an action that may be repeated over a new connection. */
  async function withAnyClient<T>(accountId: unknown, action: (client: ImapFlow) => Promise<T>): Promise<T> {
    return withClient(accountId, action).catch((error: unknown) => {
      // One more attempt, and just for a connection that broke off. Its failure goes to the
      // caller, as do other errors at once. The action may have run partly before, so it must bear
      // being run twice.
      if (error instanceof BrokenOffError) return withClient(accountId, action);
      throw error;
    });
  }

  return {
    accounts: accounts.list,
    async add(input) {
      const account = await accounts.add(input);
      // Takes back the mails that remove() put under the address. The id to move them to exists
      // only once the account is added.
      await unfiled.move(account.email, account.id);
      return account;
    },
    async renewPassword(request) {
      const { account, password } = fieldsOf(request);
      await accounts.renewPassword(account, password);
      // Comes after the new password is stored: if that step throws, the connection isn't dropped.
      // Nothing waits for the drop.
      void connections.drop(String(account));
    },
    async remove(id) {
      void connections.drop(String(id));
      // Has to come before the removal, since the address is needed afterwards and is read from
      // the list.
      const account = (await accounts.list()).find((other) => other.id === id);
      await accounts.remove(String(id));
      // Nobody else may have these mails. They wait for the day when the address is connected again.
      if (account) await unfiled.move(account.id, account.email);
    },
    list(request) {
      const { account, box, limit, query } = fieldsOf(request);
      const folder = { account: String(account), box: parseBox(box) };
      return withAnyClient(account, async (client) => {
        // Awaited, so that mails filed now can appear in the listing that follows. A failure here
        // doesn't keep the folder from being listed.
        if (folder.box === "sent") await unfiled.file(folder.account, client).catch(() => undefined);
        const messages = await listMessages(client, folder, { limit, query });
        const unseen = folder.box === "inbox" ? await countUnseen(client) : 0;
        // For other folders the listing doesn't depend on the filing, so the answer doesn't wait
        // for it.
        if (folder.box !== "sent") void unfiled.file(folder.account, client).catch(() => undefined);
        const listed = messages.filter(({ seen }) => !seen).length;
        // Unseen mails of the inbox that the listing leaves out: with 7 unseen and 5 of them
        // listed, 2. The two numbers come from separate requests, so the difference could fall
        // below zero if mails change in between. Outside the inbox it is 0.
        return { messages, unseenBeside: Math.max(0, unseen - listed) };
      });
    },
    read(request) {
      const ref = messageRef(request);
      return withAnyClient(ref.account, (client) => readMessage(client, ref));
    },
    flags(request) {
      const ref = messageRef(request);
      const { seen, flagged } = fieldsOf(request);
      return withClient(ref.account, (client) => setFlags(client, ref, { seen, flagged }));
    },
    archive(request) {
      const ref = messageRef(request);
      // Not repeated after a break: if the move had already gone through, the second attempt would
      // no longer find the number in the folder and would report the message as gone.
      return withClient(ref.account, (client) => archiveMessage(client, ref));
    },
    send(request) {
      const draft = fieldsOf(request);
      const name = typeof draft.id === "string" ? draft.id : randomUUID();
      const known = sendings.get(name);
      // A second request with the same id gets the same promise, whether the sending is under way
      // or done, so the mail goes out once. A draft without a string id gets a random name and
      // never matches an earlier one.
      if (known) return known;
      const sending = accounts
        .login(draft.account)
        .then((login) => sendMail(connections, unfiled, login, draft));
      // Set before anything is awaited, so two requests in quick succession can't both find the
      // name free.
      sendings.set(name, sending);
      // What wasn't sent may be tried anew.
      sending.catch(() => sendings.delete(name));
      return sending;
    },
    close: connections.close,
  };
}

/**
 * Turns null and undefined into an empty object, so that destructuring yields undefined fields
 * instead of throwing. The cast checks nothing: callers convert or check the fields themselves.
 */
function fieldsOf(request: unknown): Record<string, unknown> {
  return (request ?? {}) as Record<string, unknown>;
}

function messageRef(request: unknown): MessageRef {
  const { account, box, uid, validity } = fieldsOf(request);
  const ref = { account: String(account), box: parseBox(box), uid: Number(uid) };
  // Without a validity, withMessage skips its comparison and takes the uid as it stands.
  return typeof validity === "string" ? { ...ref, validity } : ref;
}
