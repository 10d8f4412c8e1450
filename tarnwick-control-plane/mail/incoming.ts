import type { ImapFlow } from "imapflow";
import type { ParsedMail } from "mailparser";
import { addressesOf, type MailAddress, toAddress } from "../../system/mail/addresses.ts";
import { headerOf, isForged, parseMail } from "../../system/mail/parseMail.ts";
import type { MailLogin } from "../../system/mail/servers.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { isVouched } from "./sender.ts";

export const mailMigrations: Migrations = {
  group: "mail",
  steps: [
    `CREATE TABLE mailboxes (
       name TEXT PRIMARY KEY,
       -- The server's numbering of messages, and the last one that was read:
       uid_validity TEXT NOT NULL,
       last_uid INTEGER NOT NULL
     );`,
  ],
};

export interface IncomingMail {
  messageId: string;
  /** Ids of earlier messages of the conversation. */
  references: string[];
  from: MailAddress;
  replyTo: MailAddress[];
  to: MailAddress[];
  cc: MailAddress[];
  subject: string;
  text: string;
  date: Date;
  /** From a machine (an absence note, a list): an answer could go back and forth forever. */
  isAutomatic: boolean;
  /** The mail server found that the sender isn't who the message says. */
  isForged: boolean;
  /** The mail server found that the sender is who the message says. */
  isVouched: boolean;
  attachments: { name: string; contentType: string; content: Buffer }[];
}

const MAX_BYTES = 50 * 1024 * 1024;

/**
 * Reads what came in since the last time, oldest first. What lay in the mailbox before the control plane first saw it
 * is left alone. A message counts as read when `take` has returned; `take` answers whether to mark it as seen.
 */
export async function readNewMail(
  db: Database,
  login: MailLogin,
  signal: AbortSignal,
  take: (mail: IncomingMail) => Promise<boolean>,
): Promise<void> {
  const { imapClient } = await import("../../system/mail/servers.ts");
  if (signal.aborted) return;
  const client = imapClient(login);
  const hangUp = () => client.close();
  signal.addEventListener("abort", hangUp);
  try {
    await client.connect();
    const mailbox = await client.mailboxOpen("INBOX");
    const name = `${login.account.user} ${login.account.imap.host}`;
    const [validity, newest] = [String(mailbox.uidValidity), mailbox.uidNext - 1];
    const known = db.get<{ uid_validity: string; last_uid: number }>(
      "SELECT uid_validity, last_uid FROM mailboxes WHERE name = ?",
      name,
    );
    const remember = (uid: number) =>
      db.run("INSERT OR REPLACE INTO mailboxes VALUES (?, ?, ?)", name, validity, uid);
    // A new numbering tells nothing about what is new.
    if (known && known.uid_validity !== validity) return void remember(newest);
    const last = known?.last_uid ?? (await lastBefore(client, newest));
    if (newest <= last) return void remember(newest);
    const range = `${last + 1}:${newest}`;
    const found = await client.fetchAll(range, { uid: true, size: true }, { uid: true });
    for (const { uid, size = 0 } of found.sort((one, other) => one.uid - other.uid)) {
      if (size <= MAX_BYTES) await readOne(client, uid, take);
      else console.error(`[control-plane] a mail of ${size} bytes was left unread in ${name}`);
      remember(uid);
    }
    remember(newest);
    await client.logout();
  } finally {
    signal.removeEventListener("abort", hangUp);
    client.close();
  }
}

/** People try a mailbox as soon as they have entered it, which is some time before it is first read. */
const JUST_NOW_MS = 120_000;
const MOST_JUST_NOW = 20;

/** The number of the newest mail from before the mailbox was entered here. */
async function lastBefore(client: ImapFlow, newest: number): Promise<number> {
  if (newest < 1) return newest;
  const range = `${Math.max(1, newest - MOST_JUST_NOW)}:${newest}`;
  const found = await client.fetchAll(range, { uid: true, internalDate: true }, { uid: true });
  const isNew = ({ internalDate }: { internalDate?: string | Date }) =>
    Date.now() - new Date(internalDate ?? 0).getTime() < JUST_NOW_MS;
  return Math.min(newest, ...found.filter(isNew).map(({ uid }) => uid - 1));
}

async function readOne(client: ImapFlow, uid: number, take: (mail: IncomingMail) => Promise<boolean>) {
  const message = await client.fetchOne(uid, { source: true }, { uid: true });
  const source = message ? message.source : undefined;
  // Deleted meanwhile.
  if (!source) return;
  const parsed = await parseMail(source).catch((error: Error) =>
    console.error(`[control-plane] a mail was left unread: ${error.message}`),
  );
  if (parsed && (await take(toIncoming(parsed)))) {
    await client.messageFlagsAdd(uid, ["\\Seen"], { uid: true });
  }
}

function toIncoming(parsed: ParsedMail): IncomingMail {
  const from = addressesOf(parsed.from)[0] ?? toAddress(undefined);
  return {
    messageId: parsed.messageId ?? "",
    references: [parsed.inReplyTo ?? [], parsed.references ?? []].flat(),
    from,
    replyTo: addressesOf(parsed.replyTo),
    to: addressesOf(parsed.to),
    cc: addressesOf(parsed.cc),
    subject: parsed.subject ?? "",
    text: parsed.text ?? "",
    date: parsed.date ?? new Date(),
    isAutomatic:
      headerOf(parsed, "auto-submitted").some((value) => !/^no\b/i.test(value)) ||
      headerOf(parsed, "precedence").some((value) => /^(bulk|junk|list|auto_reply)\b/i.test(value)),
    isForged: isForged(parsed),
    isVouched: isVouched(headerOf(parsed, "authentication-results"), from.address),
    attachments: parsed.attachments.map(({ filename, contentType, content }) => ({
      name: filename || "attachment",
      contentType,
      content,
    })),
  };
}
