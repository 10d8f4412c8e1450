/** Addresses and dates as people read them. */
import type { MailAddress } from "../../lib/bridgeTypes.ts";

/** Characters that would end a name, or turn a part of it into one more recipient. */
const NEEDS_QUOTES = /[",;:<>()[\]\\@]/;

/** Can be sent to as it stands, whatever the names hold. */
export const formatAddressList = (addresses: readonly MailAddress[]): string =>
  addresses.map(formatAddress).join(", ");

function formatAddress({ name, address }: MailAddress): string {
  const plain = name.replace(/\s+/g, " ").trim();
  if (!plain) return address;
  const safe = NEEDS_QUOTES.test(plain) ? `"${plain.replace(/["\\]/g, "\\$&")}"` : plain;
  return `${safe} <${address}>`;
}

export const addressDisplayName = ({ name, address }: MailAddress): string =>
  name.trim() || address || "No sender";

/** The time for today's mail, else the day, with its year when that isn't this one. */
export function formatMailDate(date: string): string {
  const then = new Date(date);
  if (Number.isNaN(then.getTime())) return "";
  const now = new Date();
  const year = then.getFullYear() === now.getFullYear() ? undefined : "numeric";
  return then.toDateString() === now.toDateString()
    ? then.toLocaleTimeString([], { hour: "numeric", minute: "2-digit" })
    : then.toLocaleDateString([], { month: "short", day: "numeric", year });
}

/** Servers list the latest last, which decides between mails of the same second. */
export const sortByDateDesc = <T extends { date: string }>(list: readonly T[]): T[] =>
  list
    .map((entry) => ({ entry, time: Date.parse(entry.date) || 0 }))
    .reverse()
    .sort((a, b) => b.time - a.time)
    .map(({ entry }) => entry);
