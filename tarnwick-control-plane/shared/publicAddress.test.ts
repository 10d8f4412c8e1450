/*
 * Checks `isOwnAddress` against the addresses of this machine's network interfaces, and against
 * two public ones, of IPv4 and IPv6.
 */
import { networkInterfaces } from "node:os";
import { expect, test } from "vitest";
import { isOwnAddress } from "./publicAddress.ts";

test("every address of this computer is its own, also the one that others know", () => {
  const addresses = Object.values(networkInterfaces()).flatMap((found = []) =>
    found.map(({ address }) => address),
  );
  // Comparing the filtered list with an empty one makes a failure name the addresses that were
  // missed.
  expect(addresses.filter((address) => !isOwnAddress(address))).toEqual([]);
  expect(["1.1.1.1", "2606:4700::1111"].filter(isOwnAddress)).toEqual([]);
});
