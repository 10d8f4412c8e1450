/** Which addresses lie on the open internet: what a user names may also lead into the server's own network. */
import { lookup } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { networkInterfaces } from "node:os";

const PRIVATE = new BlockList();
for (const range of [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.0.2.0/24",
  "192.88.99.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "198.51.100.0/24",
  "203.0.113.0/24",
  "224.0.0.0/3",
]) {
  const [network = "", bits] = range.split("/");
  PRIVATE.addSubnet(network, Number(bits));
}
// Ways from IPv6 into IPv4 networks, and addresses of examples.
for (const [network, bits] of [
  ["2001::", 23],
  ["2001:db8::", 32],
  ["2002::", 16],
] as const)
  PRIVATE.addSubnet(network, bits, "ipv6");
const GLOBAL = new BlockList();
GLOBAL.addSubnet("2000::", 3, "ipv6");

export const isPublicAddress = (address: string): boolean =>
  isIP(address) === 4
    ? !PRIVATE.check(address)
    : GLOBAL.check(address, "ipv6") && !PRIVATE.check(address, "ipv6");

const OWN = new BlockList();
OWN.addSubnet("127.0.0.0", 8);
OWN.addSubnet("0.0.0.0", 8);
OWN.addSubnet("169.254.0.0", 16);
OWN.addSubnet("::", 127, "ipv6");
OWN.addSubnet("fe80::", 10, "ipv6");

/** Services that this computer, or what it runs on, offers to itself. */
export const isOwnAddress = (address: string): boolean =>
  OWN.check(address, isIP(address) === 4 ? "ipv4" : "ipv6") ||
  Object.values(networkInterfaces()).some((found) => found?.some((own) => own.address === address));

/** The connection goes to the very address that was judged: a second look-up could answer another one. */
export const lookupOnly =
  (isAllowed: (address: string) => boolean, refusal: string): LookupFunction =>
  (host, options, done) =>
    lookup(host, { ...options, all: true }, (error, addresses) => {
      const [first] = addresses ?? [];
      if (error || !first) return done(error ?? new Error(`${host} isn't known.`), []);
      if (!addresses.every(({ address }) => isAllowed(address))) return done(new Error(refusal), []);
      if (options.all) done(null, addresses);
      else done(null, first.address, first.family);
    });
