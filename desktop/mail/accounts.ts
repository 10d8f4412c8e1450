/** The connected mail accounts and their passwords, which never leave the shell. */
import { randomUUID } from "node:crypto";
import type { MailAccount, MailAccountInput, MailServer } from "../../src/lib/bridgeTypes.ts";
import { createJsonFile } from "../../system/jsonFile.ts";
import { writtenOut } from "../../system/mail/addresses.ts";
import { reasonOf } from "../../system/mail/reasonOf.ts";
import { KeychainError, type SafeStorage } from "../../system/safeStorage.ts";

const MAX_NAME = 120;
const ALREADY_CONNECTED = "That address is already connected.";

/** Servers refuse a sign-in for many reasons, and few say whether the password was one. */
export const signInRefused = (host: string, error: unknown): Error =>
  new Error(
    `${host} refused the sign-in (${reasonOf(error)}). If your password has changed, click the lock beside the account's address.`,
    { cause: error },
  );

interface StoredMailAccount extends MailAccount {
  /** The encrypted password in Base64. */
  secret: string;
}

export interface MailLogin {
  account: MailAccount;
  password: string;
}

export interface MailAccounts {
  list(): Promise<MailAccount[]>;
  add(input: unknown): Promise<MailAccount>;
  /** Takes the new password of an account once the servers take it. */
  renewPassword(id: unknown, password: unknown): Promise<void>;
  remove(id: string): Promise<void>;
  /** Fails for an account that is no longer connected. */
  login(id: unknown): Promise<MailLogin>;
}

/**
 * Passwords reach the file only through seal, which asks the servers first. The checks of the
 * account list are repeated inside the file's update, because a sign-in takes long enough for the
 * list to change meanwhile.
 */
export function createMailAccounts(
  file: string,
  safeStorage: SafeStorage,
  checkSignIn: (login: MailLogin) => Promise<void>,
): MailAccounts {
  const stored = createJsonFile<StoredMailAccount[]>(file, {
    empty: () => [],
    isValid: (value): value is StoredMailAccount[] => Array.isArray(value),
    mode: 0o600,
  });

  // Shared by add and renewPassword. A refused sign-in throws before anything is encrypted or
  // stored, so a renewal that fails leaves the former secret in place. Base64 lets the encrypted
  // bytes stand in a JSON file.
  async function seal(login: MailLogin): Promise<string> {
    await checkSignIn(login);
    return Buffer.from(await safeStorage.encrypt(login.password)).toString("base64");
  }

  async function find(id: unknown): Promise<StoredMailAccount> {
    const account = (await stored.read()).find((entry) => entry.id === id);
    if (!account) throw new Error("That mail account isn't connected any more.");
    return account;
  }

  return {
    list: async () => (await stored.read()).map(publicView),

    async add(input) {
      // Comes before the input is parsed and the servers are asked, since without a keychain the
      // rest would be in vain. A locked keychain keeps its own error; other failures become one
      // plain sentence.
      await safeStorage.unlock().catch((error: KeychainError) => {
        if (error.isLocked) throw error;
        throw new Error("This computer has no secure keychain to keep the password in.");
      });
      const { account, password } = parseInput(input);
      // The new address was written out by parseInput, so the stored ones need the same form to be
      // comparable.
      const isConnected = (accounts: MailAccount[]) =>
        accounts.some(({ email }) => writtenOut(email) === account.email);
      // Spares the servers a sign-in for an address that is known already; the check inside the
      // update is the one that decides.
      if (isConnected(await stored.read())) throw new Error(ALREADY_CONNECTED);
      const secret = await seal({ account, password });
      await stored.update((accounts) => {
        // Another window may have connected this address while the servers were asked.
        if (isConnected(accounts)) throw new Error(ALREADY_CONNECTED);
        return [...accounts, { ...account, secret }];
      });
      return account;
    },

    async renewPassword(id, given) {
      const account = publicView(await find(id));
      const secret = await seal({ account, password: requirePassword(given) });
      // If the account was removed while the servers were asked, no entry matches and the list
      // stays as it is.
      await stored.update((accounts) =>
        accounts.map((entry) => (entry.id === id ? { ...entry, secret } : entry)),
      );
    },

    remove: (id) => stored.update((accounts) => accounts.filter((account) => account.id !== id)),

    async login(id) {
      const account = await find(id);
      try {
        const password = await safeStorage.decrypt(Buffer.from(account.secret, "base64"));
        return { account: publicView(account), password };
      } catch (error) {
        // Trouble with the keychain itself isn't cured by typing the password again, so that error
        // passes unchanged. Other failures concern this one secret and ask for a new password.
        if (error instanceof KeychainError) throw error;
        throw new Error(
          `The saved password of ${account.email} can't be read. Click the lock beside the account's address to enter it anew.`,
        );
      }
    },
  };
}

/**
 * Names the fields to give out instead of taking the secret away, so a field added to the stored
 * entry stays inside until it is listed here.
 */
function publicView({ id, email, name, user, imap, smtp }: StoredMailAccount): MailAccount {
  return { id, email: writtenOut(email), name, user, imap, smtp };
}

/**
 * Input of any shape is accepted and checked field by field, the first bad one throwing the
 * message to show. A blank name or user becomes the email address.
 */
function parseInput(input: unknown): MailLogin {
  const fields = (input ?? {}) as Partial<Record<keyof MailAccountInput, unknown>>;
  const email = writtenOut(text(fields.email).trim());
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw new Error("Enter an email address.");
  const password = requirePassword(fields.password);
  const account = {
    id: randomUUID(),
    email,
    name: text(fields.name).trim().slice(0, MAX_NAME) || email,
    user: text(fields.user).trim() || email,
    imap: server(fields.imap, "incoming (IMAP)"),
    smtp: server(fields.smtp, "outgoing (SMTP)"),
  };
  return { account, password };
}

/**
 * Not trimmed, since spaces may belong to a password.
 */
function requirePassword(value: unknown): string {
  const password = text(value);
  if (!password) throw new Error("Enter the password or app password.");
  return password;
}

/**
 * The port may come as text: "993" becomes 993, while 70000, 1.5 and a missing one are refused. A
 * missing secure counts as false.
 */
function server(value: unknown, what: string): MailServer {
  const fields = (value ?? {}) as Partial<Record<keyof MailServer, unknown>>;
  const host = text(fields.host).trim();
  if (!/^[A-Za-z0-9.-]{1,253}$/.test(host)) throw new Error(`Enter the ${what} server name.`);
  const port = Number(fields.port);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new Error(`Enter the ${what} port.`);
  return { host, port, secure: Boolean(fields.secure) };
}

/**
 * Makes other types look like a blank field, so they meet the same messages instead of failing at
 * trim.
 */
function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}
