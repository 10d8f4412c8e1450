import { createTransport } from "nodemailer";
import type { MailAccount, MailSent } from "../../src/lib/bridgeTypes.ts";
import { checkAddresses, messageIdOf } from "../../system/mail/addresses.ts";
import { smtpTransport } from "../../system/mail/servers.ts";
import type { MailLogin } from "./accounts.ts";
import type { ConnectionPool } from "./connectionPool.ts";
import { fileOne, type Unfiled } from "./unfiled.ts";

export async function sendMail(
  pool: ConnectionPool,
  unfiled: Unfiled,
  login: MailLogin,
  draft: Record<string, unknown>,
): Promise<MailSent> {
  const { envelope, message } = await compose(login.account, draft);
  const transport = smtpTransport(login);
  const answer = await transport.sendMail({ envelope, raw: message }).finally(() => transport.close());
  const refused = (answer.rejectedErrors ?? []).map((error) => ({
    address: (error as { recipient?: string }).recipient ?? "",
    reason: error.response ?? error.message,
  }));
  const sent: MailSent = { ok: true, ...(refused.length > 0 && { refused }) };
  if (filesSentMail(login.account.imap.host)) return sent;
  // The mail is out; a missing copy must not make the person send it twice.
  const isFiled = await pool
    .use(login, (client) => fileOne(client, message))
    .then(
      () => true,
      () => false,
    );
  if (isFiled) return sent;
  await unfiled.keep(login.account.id, message);
  return { ...sent, isUnfiled: true };
}

/** Composed once, so that the copy in the Sent folder is byte for byte what was sent. */
async function compose(account: MailAccount, draft: Record<string, unknown>) {
  const [to, cc] = [text(draft.to), text(draft.cc)];
  if (!to.trim()) throw new Error("Add at least one recipient.");
  checkAddresses(to, cc);
  const references = Array.isArray(draft.references) ? draft.references.map(text).filter(Boolean) : [];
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
