import { domainToASCII } from "node:url";
import type { AddressObject, EmailAddress } from "mailparser";
import parseAddresses from "nodemailer/lib/addressparser/index.js";

export interface MailAddress {
  name: string;
  /** In lower case. */
  address: string;
}

/** Without the marks that turn the reading direction: with them, "fdp.exe" reads as "exe.pdf". */
export const withoutTurns = (text: string): string => text.replace(/[\u202a-\u202e\u2066-\u2069]/g, "");

/** In other scripts a domain can look like one that it isn't, so these are written out, as "xn--…". */
export function writtenOut(address: string): string {
  const at = address.lastIndexOf("@") + 1;
  const domain = at > 0 && domainToASCII(address.slice(at));
  return (domain ? address.slice(0, at) + domain : address).toLowerCase();
}

export function toAddress(given: { name?: string; address?: string } | undefined): MailAddress {
  const address = writtenOut(given?.address ?? "");
  const name = withoutTurns(given?.name ?? "").trim();
  // A name that is somebody else's address would stand where the true one is looked for.
  return { name: otherIn(name, address) ? "" : name, address };
}

/** Another address that stands within the name. */
function otherIn(name: string, address: string): string | undefined {
  // "ceo＠example.com" and "ceo @ example.com" read like an address as well.
  const plain = name.normalize("NFKC").replace(/\s*@\s*(?=\S+\.)/g, "@");
  const [claimed] = /[^\s<>"'()]+@[^\s<>"'()]+/.exec(plain) ?? [];
  return claimed?.toLowerCase() === address.toLowerCase() ? undefined : claimed;
}

/** Every address of a header, those inside named groups included. */
export function addressesOf(header: AddressObject | AddressObject[] | undefined): MailAddress[] {
  const listed: EmailAddress[] = [header ?? []].flat().flatMap((part) => part.value);
  return listed.flatMap((address) => address.group ?? address).map(toAddress);
}

/** The mail would go out to the others only, and nobody would notice. */
export function checkAddresses(...lists: string[]): void {
  const addresses = lists.flatMap((list) => parseAddresses(list, { flatten: true }));
  for (const { name, address } of addresses) {
    const [first, second] = `${name} ${address}`.match(/[^\s<>"'()]+@[^\s<>"'()]+/g) ?? [];
    const problem = second
      ? `Put a comma between “${first}” and “${second}”.`
      : /^\S+@\S+$/.test(address)
        ? ""
        : `“${address || name}” isn't an email address.`;
    if (problem) throw new Error(`${problem} The mail hasn't been sent to anybody.`);
  }
}

/** Receivers drop the second of two mails with one ID, as after a connection that broke at the very end. */
export const messageIdOf = (id: string, sender: string): string | undefined =>
  /^[\w-]{1,100}$/.test(id) ? `<${id}@${sender.split("@").at(-1)}>` : undefined;
