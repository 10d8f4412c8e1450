import type { AddressObject, EmailAddress } from "mailparser";
import parseAddresses from "nodemailer/lib/addressparser/index.js";

export interface MailAddress {
  name: string;
  /** In lower case. */
  address: string;
}

export function toAddress(address: { name?: string; address?: string } | undefined): MailAddress {
  return { name: address?.name ?? "", address: (address?.address ?? "").toLowerCase() };
}

/** Every address of a header, those inside named groups included. */
export function addressesOf(header: AddressObject | AddressObject[] | undefined): MailAddress[] {
  const listed: EmailAddress[] = [header ?? []].flat().flatMap((part) => part.value);
  return listed.flatMap((address) => address.group ?? address).map(toAddress);
}

/** The mail would go out to the others only, and nobody would notice. */
export function checkAddresses(...lists: string[]): void {
  const addresses = lists.flatMap((list) => parseAddresses(list, { flatten: true }));
  const wrong = addresses.find(({ address }) => !/^\S+@\S+$/.test(address));
  if (!wrong) return;
  throw new Error(
    `“${wrong.address || wrong.name}” isn't an email address. The mail hasn't been sent to anybody.`,
  );
}

/** Receivers drop the second of two mails with one ID, as after a connection that broke at the very end. */
export const messageIdOf = (id: string, sender: string): string | undefined =>
  /^[\w-]{1,100}$/.test(id) ? `<${id}@${sender.split("@").at(-1)}>` : undefined;
