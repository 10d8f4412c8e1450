/** What a mail becomes where it is handed on to. */
import type { MailMessage } from "../../../lib/bridgeTypes.ts";
import { clip } from "../../../lib/format/clip.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import type { NewItIssue } from "../../../lib/manage/it.ts";
import type { CapturedEmail, CaptureResult } from "../../../lib/manage/sales.ts";
import { addressDisplayName, formatAddressList } from "../texts.ts";

/**
 * Holds for the whole message, with note, title and source line included.
 */
const MAX_SHARED = 3800;

/**
 * Trimmed first, so that blank space around the text uses up none of the 1200 characters.
 */
const excerptOf = ({ text }: MailMessage) => clip(text.trim(), 1200);
const sourceOf = ({ from, date }: MailMessage) =>
  `From ${formatAddressList([from])}, ${formatDateTime(date)}`;

/** A message for Spaces. */
export function sharedText(message: MailMessage, note: string): string {
  const quote = excerptOf(message)
    .split("\n")
    .map((line) => `> ${line}`);
  // The note comes first and the quote last, so that clipping takes from the quote before anything
  // else. A blank note drops out together with its empty line.
  const text = [
    ...(note.trim() ? [note.trim(), ""] : []),
    `**Email: ${message.subject || "(no subject)"}**`,
    sourceOf(message),
    "",
    ...quote,
  ].join("\n");
  return clip(text, MAX_SHARED);
}

/** For the CRM: the mail, and the person at its other end; null when it has no receiver. */
export function capturedEmail(message: MailMessage, ownAddress: string): CapturedEmail | null {
  // Compared without regard to case, as servers and users may write the same address differently.
  // A mail to oneself counts as sent.
  const isSent = message.from.address.toLowerCase() === ownAddress.toLowerCase();
  // Of several receivers only the first is taken.
  const other = isSent ? message.to[0] : message.from;
  if (!other?.address) return null;
  return {
    email: other.address,
    name: other.name,
    subject: message.subject,
    excerpt: clip(excerptOf(message), 600),
    direction: isSent ? "sent" : "received",
  };
}

/**
 * The account is checked first, as both later sentences need its name. A known contact at a known
 * company gives "Logged email on Ann at Acme in the CRM."
 */
export function captureNote({ contact, account, created_contact, created_account }: CaptureResult): string {
  const begin = created_contact ? `Added ${contact.name}` : `Logged email on ${contact.name}`;
  if (!account) return `${begin} in the CRM.`;
  if (created_account) return `${begin} and a new company, ${account.name}, in the CRM.`;
  return `${begin} at ${account.name} in the CRM.`;
}

/**
 * Takes up to 20,000 characters of the text, not the short excerpt. The project is left for the
 * caller to add.
 */
export const issueOf = (message: MailMessage): Omit<NewItIssue, "project_id"> => ({
  title: clip(message.subject || `Email from ${addressDisplayName(message.from)}`, 200),
  description: `${sourceOf(message)}\n\n${clip(message.text.trim(), 20_000)}`,
  own_words: "",
});
