/** How a mail begins that was shared from the mail page. */
const SHARED_MAIL = /^\*\*Email: /m;

/** What somebody has written in a message themselves: what they quote or share comes from others. */
export function ownWordsOf(body: string): string {
  const [own = ""] = body.split(SHARED_MAIL);
  if (!/^>/m.test(own)) return own === body ? body : own.trim();
  return own
    .split("\n")
    .filter((line) => !line.startsWith(">"))
    .join("\n")
    .trim();
}
