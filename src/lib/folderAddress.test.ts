/*
 * Checks that host and path survive being joined into one address and split again, and that path
 * comparisons keep equal paths on different hosts apart.
 */
import { expect, it, test } from "vitest";
import { addressBeside, folderAddress, hostOfFolder, pathOnHost } from "./folderAddress.ts";
import { holdsFile, pathWithin } from "./paths.ts";

it("names a folder by its computer and its path", () => {
  const address = folderAddress("ada@devbox:2222", "/home/ada/shop");
  expect([hostOfFolder(address), pathOnHost(address)]).toEqual(["ada@devbox:2222", "/home/ada/shop"]);
  // An empty host adds no prefix, so a local address is the bare path.
  expect(folderAddress("", "/w/shop")).toBe("/w/shop");
  expect([hostOfFolder("/w/shop"), pathOnHost("/w/shop")]).toEqual(["", "/w/shop"]);
  expect(addressBeside(address, "/etc/hosts")).toBe("ssh://ada@devbox:2222/etc/hosts");
  expect(addressBeside("/w/shop", "/etc/hosts")).toBe("/etc/hosts");
  // Without a leading slash the path is returned as it came and gains no host.
  expect(addressBeside(address, "src/a.ts")).toBe("src/a.ts");
});

// A bare path under a remote root still gets its relative name, yet doesn't count as held by that
// root.
test.each([
  ["ssh://box/w/shop", "ssh://box/w/shop/a.ts", "a.ts", true],
  ["ssh://box/w/shop", "/w/shop/a.ts", "a.ts", false],
  ["ssh://box/w/shop", "ssh://other/w/shop/a.ts", null, false],
  ["/w/shop", "ssh://box/w/shop/a.ts", null, false],
  ["/w/shop", "/w/shop/a.ts", "a.ts", true],
  ["github://o/r@main", "github://o/r@main/src/a.ts", "src/a.ts", true],
])("in %s the file %s is %s", (root, file, within, isInside) => {
  expect(pathWithin(root, file)).toBe(within);
  expect(holdsFile(root, file)).toBe(isInside);
});
