/** Lists, reads, flags and archives the messages of one account. */
import type { FetchMessageObject, FetchQueryObject, ImapFlow } from "imapflow";
import type { ParsedMail } from "mailparser";
import type { MailMessage, MailSummary } from "../../src/lib/bridgeTypes.ts";
import { escapeHtmlText } from "../../src/lib/escapeHtml.ts";
import { addressesOf, toAddress, withoutTurns } from "../../system/mail/addresses.ts";
import { isForged, parseMail, shownPage } from "../../system/mail/parseMail.ts";
import { type Box, boxPath, ensureBox, withBox } from "./folders.ts";
import { invitationText } from "./invitation.ts";

const DEFAULT_LIMIT = 50;
const MAX_LIMIT = 200;
const MAX_QUERY = 200;
/** Other requests of the account wait for one step of a search at most. A quick server gets longer ones. */
const FIRST_STEP = 200;
const QUICK_MS = 250;
/** Large providers let no larger mail through. */
const MAX_SOURCE = 50 * 1024 * 1024;
/** Other requests of the account wait for one piece of a message at most. A quick line gets larger ones. */
const SMALLEST_PIECE = 256 * 1024;
const LARGEST_PIECE = 2 * 1024 * 1024;
const PIECE_MS = 1000;
const MAX_TEXT = 500_000;
/** Stands in the text itself, so that replies and forwarded mails say it as well. */
const CUT_TEXT = "\n\n[The rest of this message is missing here: it is too long.]";
const MAX_HTML = 2_000_000;
const SUMMARY: FetchQueryObject = {
  uid: true,
  envelope: true,
  flags: true,
  internalDate: true,
  headers: ["subject", "from", "to"],
};

interface Folder {
  account: string;
  box: Box;
}

export interface MessageRef extends Folder {
  uid: number;
  validity?: string;
}

export async function listMessages(
  client: ImapFlow,
  folder: Folder,
  options: { limit: unknown; query: unknown },
): Promise<MailSummary[]> {
  if (!(await boxPath(client, folder.box))) return [];
  const limit = Math.min(MAX_LIMIT, Math.max(1, Math.trunc(Number(options.limit)) || DEFAULT_LIMIT));
  const query = String(options.query ?? "")
    .trim()
    .slice(0, MAX_QUERY);
  const found = query ? await searchBack(client, folder.box, query, limit) : null;
  return withBox(client, folder.box, async () => {
    const messages = await (found ? fetchFound(client, found) : fetchNewest(client, limit));
    const place = { ...folder, validity: validityOf(client) };
    return Promise.all(
      messages.map(async (message) => ({ ...summaryOf(message, place), ...(await readDoubtful(message)) })),
    );
  });
}

/** Counts the unseen mails of the inbox. */
export async function countUnseen(client: ImapFlow): Promise<number> {
  const { unseen = 0 } = (await client.status("INBOX", { unseen: true })) || {};
  return unseen;
}

/** The numbers of the newest messages that match, step by step from the end of the box. */
async function searchBack(client: ImapFlow, box: Box, query: string, limit: number): Promise<number[]> {
  const anywhere = { or: [{ subject: query }, { from: query }, { to: query }, { body: query }] };
  // Messages deleted meanwhile move the others up, so that a step may meet some again.
  const found = new Set<number>();
  let last = Number.POSITIVE_INFINITY;
  for (let step = FIRST_STEP; last > 0 && found.size < limit; ) {
    await withBox(client, box, async () => {
      const end = Math.min(last, countOf(client));
      last = Math.max(0, end - step);
      if (end === 0) return;
      const start = performance.now();
      const uids = await client.search({ ...anywhere, seq: `${last + 1}:${end}` }, { uid: true });
      if (!uids) throw new Error("The mail server couldn't run that search.");
      for (const uid of uids) found.add(uid);
      if (performance.now() - start < QUICK_MS) step *= 2;
    });
  }
  return [...found].sort((one, other) => one - other).slice(-limit);
}

const fetchFound = async (client: ImapFlow, uids: number[]): Promise<FetchMessageObject[]> =>
  uids.length ? client.fetchAll(uids, SUMMARY, { uid: true }) : [];

async function fetchNewest(client: ImapFlow, limit: number): Promise<FetchMessageObject[]> {
  const count = countOf(client);
  return count ? client.fetchAll(`${Math.max(1, count - limit + 1)}:${count}`, SUMMARY) : [];
}

function countOf({ mailbox }: ImapFlow): number {
  // A connection that has ended holds no folder, which doesn't make it an empty one.
  if (!mailbox) throw new Error("The mail server closed the folder.");
  return mailbox.exists;
}

/**
 * A server's own summary of a message has lost letters that nothing declares, and says that
 * "ceo@example.com <other@example.org>" comes from the first.
 */
async function readDoubtful({ envelope, headers }: FetchMessageObject) {
  const isDoubtful = !envelope?.from?.[0]?.name || JSON.stringify(envelope).includes("\ufffd");
  return isDoubtful && headers ? namesOf(await parseMail(headers)) : null;
}

const namesOf = ({ subject, from, to }: ParsedMail) => ({
  subject: withoutTurns(subject ?? ""),
  from: addressesOf(from)[0] ?? toAddress(undefined),
  to: addressesOf(to),
});

const validityOf = ({ mailbox }: ImapFlow) => (mailbox ? String(mailbox.uidValidity) : "");

/** Runs the action where this number still names the same message, and that is there. */
function withMessage<T>(
  client: ImapFlow,
  ref: MessageRef,
  action: (path: string, size: number) => Promise<T>,
): Promise<T> {
  return withBox(client, ref.box, async (path) => {
    if (ref.validity && ref.validity !== validityOf(client))
      throw new Error("The mail server has numbered this folder anew. Refresh, then open the message again.");
    // Asked to change a message that another program has deleted, servers say that all went well.
    const found = await client.fetchOne(ref.uid, { size: true }, { uid: true });
    if (!found) throw new Error("That message is gone.");
    return action(path, found.size ?? 0);
  });
}

function summaryOf(message: FetchMessageObject, folder: Folder & { validity: string }): MailSummary {
  const { envelope, flags } = message;
  return {
    ...folder,
    uid: message.uid,
    messageId: envelope?.messageId ?? "",
    subject: withoutTurns(envelope?.subject ?? ""),
    from: toAddress(envelope?.from?.[0]),
    to: (envelope?.to ?? []).map(toAddress),
    date: isoDate(envelope?.date) ?? isoDate(message.internalDate) ?? new Date().toISOString(),
    seen: flags?.has("\\Seen") ?? false,
    flagged: flags?.has("\\Flagged") ?? false,
  };
}

/** Marks the message as read once all of it is there. */
async function fetchSource(client: ImapFlow, ref: MessageRef): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let start = 0;
  let maxLength = SMALLEST_PIECE;
  for (let isWhole = false; !isWhole; ) {
    await withMessage(client, ref, async (_path, size) => {
      if (size > MAX_SOURCE) throw new Error("That message is too large to open here.");
      const begin = performance.now();
      const message = await client.fetchOne(ref.uid, { source: { start, maxLength } }, { uid: true });
      const source = message ? message.source : undefined;
      if (!source) throw new Error("That message is gone.");
      pieces.push(source);
      start += source.length;
      isWhole = source.length < maxLength;
      if (isWhole) await client.messageFlagsAdd(ref.uid, ["\\Seen"], { uid: true });
      const isQuick = performance.now() - begin < PIECE_MS;
      maxLength = isQuick ? Math.min(maxLength * 2, LARGEST_PIECE) : Math.max(maxLength / 2, SMALLEST_PIECE);
    });
  }
  return Buffer.concat(pieces);
}

export async function readMessage(client: ImapFlow, ref: MessageRef): Promise<MailMessage> {
  const source = await fetchSource(client, ref);
  const parsed = await parseMail(source);
  const invitation = await invitationText(parsed.attachments);
  const text = [invitation, parsed.text].filter(Boolean).join("\n\n");
  const isTextCut = text.length > MAX_TEXT;
  const head = invitation && `<p style="white-space: pre-line">${escapeHtmlText(invitation)}</p>`;
  const shown = shownPage(parsed.html ? head + parsed.html : "", parsed.attachments, MAX_HTML);
  return {
    ...ref,
    messageId: parsed.messageId ?? "",
    inReplyTo: parsed.inReplyTo ?? "",
    references: [parsed.references ?? []].flat(),
    ...namesOf(parsed),
    date: isoDate(parsed.date) ?? "",
    replyTo: addressesOf(parsed.replyTo),
    cc: addressesOf(parsed.cc),
    text: isTextCut ? text.slice(0, MAX_TEXT - CUT_TEXT.length) + CUT_TEXT : text,
    html: shown.html,
    pictures: shown.pictures,
    ...(isForged(parsed) && { isForged: true }),
    ...((isTextCut || shown.isCut) && { isCut: true }),
    attachments: parsed.attachments.map(({ filename, size, contentType }) => ({
      filename: withoutTurns(filename || "attachment"),
      size,
      contentType,
    })),
  };
}

export function setFlags(
  client: ImapFlow,
  ref: MessageRef,
  change: { seen: unknown; flagged: unknown },
): Promise<void> {
  return withMessage(client, ref, async () => {
    for (const [flag, on] of [
      ["\\Seen", change.seen],
      ["\\Flagged", change.flagged],
    ] as const) {
      if (on === undefined || on === null) continue;
      const changed = on
        ? await client.messageFlagsAdd(ref.uid, [flag], { uid: true })
        : await client.messageFlagsRemove(ref.uid, [flag], { uid: true });
      if (!changed) throw new Error("The mail server refused to change that message.");
    }
  });
}

export async function archiveMessage(client: ImapFlow, ref: MessageRef): Promise<void> {
  const archive = await ensureBox(client, "archive");
  await withMessage(client, ref, async (path) => {
    if (path === archive) return;
    const moved = await client.messageMove(ref.uid, archive, { uid: true });
    if (moved) return;
    throw new Error("The mail server refused to move that message.");
  });
}

function isoDate(value: Date | string | undefined): string | null {
  const date = new Date(value ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}
