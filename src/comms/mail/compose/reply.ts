/** What a reply or a forwarded mail begins with. */

import type { MailAccount, MailAddress, MailMessage } from "../../../lib/bridgeTypes.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import type { MailDraft } from "../backend.ts";
import { addressDisplayName, formatAddressList } from "../texts.ts";

export type ReplyKind = "reply" | "all" | "forward";

/**
 * Counts the answered mail's own id too, so at most 19 older ones go along.
 */
const MAX_REFERENCES = 20;
const MAX_QUOTED_LINES = 400;
/**
 * `keptTail` spells this line out again in its pattern, hyphens counted, so both must change
 * together.
 */
const FORWARDED = "---------- Forwarded message ----------";

export function mailReplyDraft(
  message: MailMessage,
  kind: ReplyKind,
  account: Pick<MailAccount, "id" | "email">,
): MailDraft {
  const subject = replySubject(message.subject, kind === "forward" ? "forward" : "reply");
  if (kind === "forward") {
    // Carries neither `inReplyTo` nor `references`, so a forwarded mail begins a thread of its
    // own.
    return { account: account.id, to: "", cc: "", subject, text: forwardedText(message) };
  }
  const { to, cc } = replyRecipients(message, account.email, kind === "all");
  return {
    account: account.id,
    to: formatAddressList(to),
    cc: formatAddressList(cc),
    subject,
    text: quoteForReply(message),
    inReplyTo: message.messageId,
    references: replyReferences(message),
  };
}

export function replyRecipients(
  message: Pick<MailMessage, "from" | "replyTo" | "to" | "cc">,
  me: string,
  all: boolean,
): { to: MailAddress[]; cc: MailAddress[] } {
  // Only the user's address is lowercased here. Those in the message are compared as they stand
  // and are expected in lower case.
  const own = me.toLowerCase();
  const answered = message.replyTo.length > 0 ? message.replyTo : [message.from];
  // True when an answer would go back to the user, as for a mail from Sent. The people it was
  // written to are answered then.
  const isOwnMessage = answered.every(({ address }) => address === own);
  // Can come out empty, for instance for a mail that the user sent to nobody but themselves.
  const to = withoutRepeats(isOwnMessage ? message.to : answered, [own]);
  // Whoever is in To must not turn up in Cc again.
  const known = [own, ...to.map(({ address }) => address)];
  return { to, cc: all ? withoutRepeats([...message.to, ...message.cc], known) : [] };
}

function withoutRepeats(addresses: readonly MailAddress[], without: readonly string[]): MailAddress[] {
  // The empty string is in the set from the start, which drops entries without an address.
  const seen = new Set(["", ...without]);
  // `add` returns the set, which is truthy, so the first occurrence is noted and kept in one go.
  return addresses.filter(({ address }) => !seen.has(address) && seen.add(address));
}

export function replySubject(subject: string, kind: "reply" | "forward"): string {
  const plain = subject.trim();
  if (kind === "forward") return /^fwd?:/i.test(plain) ? plain : `Fwd: ${plain}`;
  return /^re:/i.test(plain) ? plain : `Re: ${plain || "(no subject)"}`;
}

function quoteForReply({ date, from, text }: Pick<MailMessage, "date" | "from" | "text">): string {
  // Trimmed at the end, so that closing blank lines don't become rows of empty quotation marks.
  const lines = text.trimEnd().split("\n");
  const quoted = lines.slice(0, MAX_QUOTED_LINES);
  // Compared before the mark is added: 401 lines give 400 and the mark, exactly 400 give no mark.
  if (lines.length > quoted.length) quoted.push("[…]");
  const intro = `On ${formatDateTime(date)}, ${addressDisplayName(from)} wrote:`;
  // The two empty strings leave room for the user's words, and make the blank line by which
  // `keptTail` finds the quotation.
  return ["", "", intro, ...quoted.map((line) => `> ${line}`)].join("\n");
}

const forwardedText = ({ from, subject, text, attachments }: MailMessage): string => {
  const files = attachments.map(({ filename }) => filename).join(", ");
  const head = [FORWARDED, `From: ${formatAddressList([from])}`, `Subject: ${subject}`];
  // Both sides should know of what stays behind.
  return ["", "", ...head, ...(files ? [`Not included: ${files}`] : []), "", text].join("\n");
};

/**
 * A mail without an id adds nothing, and the oldest references are the ones cut.
 */
export const replyReferences = ({ references, messageId }: Pick<MailMessage, "references" | "messageId">) =>
  [...references, messageId].filter(Boolean).slice(-MAX_REFERENCES);

/** The part below the user's own words: the quotation, or the forwarded mail. Empty when there is none. */
export function keptTail(text: string): string {
  // Asks for the quoted line after the intro, so a paragraph that merely begins with "On" is
  // passed over.
  const start = text.search(/\n\n(?:On .* wrote:\n>|-{10} Forwarded message -{10}\n)/);
  // When the user has edited the intro and the pattern fails, the first paragraph beginning with
  // "On " is taken as the start.
  const at = start < 0 ? text.indexOf("\n\nOn ") : start;
  return at < 0 ? "" : text.slice(at);
}
