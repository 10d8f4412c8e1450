/*
 * Turns the address headers that mailparser delivers into plain pairs of name and address, with
 * missing parts as empty strings and the address in lower case.
 */
import type { AddressObject, EmailAddress } from "mailparser";
import type { MailAddress } from "../../src/lib/bridgeTypes.ts";

export function toAddress(address: { name?: string; address?: string } | undefined): MailAddress {
  return { name: address?.name ?? "", address: (address?.address ?? "").toLowerCase() };
}

/** Every address of a header, those inside named groups included. */
export function addressesOf(header: AddressObject | AddressObject[] | undefined): MailAddress[] {
  // An absent, a single and a repeated header all become one flat list here.
  const listed: EmailAddress[] = [header ?? []].flat().flatMap((part) => part.value);
  return listed.flatMap((address) => address.group ?? address).map(toAddress);
}
