/*
 * Composes a draft into raw bytes, hands them to the SMTP server and then sees to the copy in the
 * Sent folder. The same bytes serve for sending, for the copy kept on disk and for the one
 * appended over IMAP. An error in composing or handing over rejects, while a copy that can't be
 * filed, or not in time, only marks the result as isUnfiled.
 */
import { Readable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { createTransport, type SendMailOptions } from "nodemailer";
import type { MailAccount, MailSent } from "../../src/lib/bridgeTypes.ts";
import { checkAddresses, messageIdOf } from "../../system/mail/addresses.ts";
import { isOutOfReach, reasonOf } from "../../system/mail/reasonOf.ts";
import { smtpTransport } from "../../system/mail/servers.ts";
import { type MailLogin, signInRefused } from "./accounts.ts";
import type { ConnectionPool } from "./connectionPool.ts";
import { fileOne, type Unfiled } from "./unfiled.ts";

/** Who sends a mail doesn't wait longer for its copy, which goes on by itself. */
const FILING_MS = 10_000;

type Envelope = SendMailOptions["envelope"];

export async function sendMail(
  pool: ConnectionPool,
  unfiled: Unfiled,
  login: MailLogin,
  draft: Record<string, unknown>,
): Promise<MailSent> {
  const { envelope, message } = await compose(login.account, draft);
  const answer = await handOver(login, envelope, message);
  // Nodemailer resolves as soon as one receiver was accepted, so a partly refused mail ends up
  // here: with two receivers and one refusal, the result is still ok and lists one refused
  // address.
  const refused = (answer.rejectedErrors ?? []).map((error) => ({
    address: (error as { recipient?: string }).recipient ?? "",
    reason: error.response ?? error.message,
  }));
  const sent: MailSent = { ok: true, ...(refused.length > 0 && { refused }) };
  if (filesSentMail(login.account.imap.host)) return sent;
  // The mail is out; a missing copy must not make the person send it twice.
  const { id } = login.account;
  // Kept on disk before the server is tried, so that the copy outlasts a failed or slow filing. If
  // even that fails, fileOne works from the bytes in memory.
  const isKept = await succeeds(unfiled.keep(id, message));
  const filing = pool.use(login, (client) => (isKept ? unfiled.file(id, client) : fileOne(client, message)));
  // The delay yields false after ten seconds but doesn't cancel the filing, and its unreferenced
  // timer doesn't hold the process open.
  const isFiled = await Promise.race([succeeds(filing), delay(FILING_MS, false, { ref: false })]);
  return isFiled ? sent : { ...sent, isUnfiled: true };
}

async function handOver(login: MailLogin, envelope: Envelope, message: Buffer) {
  const transport = smtpTransport(login);
  // A stream, because its readableEnded tells the catch block whether the mail was read to its
  // end.
  const raw = Readable.from([message]);
  try {
    return await transport.sendMail({ envelope, raw });
  } catch (error) {
    const { host } = login.account.smtp;
    if ((error as { code?: string }).code === "EAUTH") throw signInRefused(host, error);
    const isAnswered = (error as { responseCode?: number }).responseCode !== undefined;
    const mayBeOut = raw.readableEnded;
    // A response code means that the server has decided, so its error goes on unchanged. Without
    // one, a connection lost after the last byte was read leads to the "may be out" message, and
    // one that failed before to "can't be reached".
    if (isAnswered || !(mayBeOut || isOutOfReach(error))) throw error;
    throw new Error(
      mayBeOut
        ? `${host} got the whole mail but didn't confirm it, so it may be out already. Ask a receiver before you send it again.`
        : `${host} can't be reached, so the mail hasn't been sent: ${reasonOf(error)}`,
      { cause: error },
    );
  } finally {
    transport.close();
  }
}

/**
 * Handles the rejection too, so work that fails after the race is over doesn't become an unhandled
 * rejection.
 */
const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

/** Composed once, so that the copy in the Sent folder is byte for byte what was sent. */
async function compose(account: MailAccount, draft: Record<string, unknown>) {
  const [to, cc] = [text(draft.to), text(draft.cc)];
  if (!to.trim()) throw new Error("Add at least one recipient.");
  checkAddresses(to, cc);
  const references = Array.isArray(draft.references) ? draft.references.map(text).filter(Boolean) : [];
  // This transport only builds the mail and sends nothing. The buffer option makes the cast to
  // Buffer below hold, and the Windows line ends matter to fileOne, which looks for CRLF CRLF to
  // find the end of the headers.
  const composer = createTransport({ streamTransport: true, buffer: true, newline: "windows" });
  const { envelope, message } = await composer.sendMail({
    from: { name: account.name, address: account.email },
    messageId: messageIdOf(text(draft.id), account.email),
    to,
    cc: cc || undefined,
    subject: text(draft.subject),
    text: text(draft.text),
    inReplyTo: text(draft.inReplyTo) || undefined,
    references: references.length ? references : undefined,
  });
  return { envelope, message: message as Buffer };
}

/** Gmail keeps a copy of everything that goes out through it. */
function filesSentMail(imapHost: string): boolean {
  return /(^|\.)gmail\.com$|googlemail\.com$/i.test(imapHost);
}

function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}
