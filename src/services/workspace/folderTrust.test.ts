// @vitest-environment jsdom
import { expect, test } from "vitest";
import { isTrustedRoot, mayAskGit, noteOwnRepository, trustRoot } from "./folderTrust.ts";
import { setWorkspaceRoot } from "./root.ts";

test("trust in a folder holds for all below it, but lets a shell start only in the project and its copies", () => {
  trustRoot("/code/");
  trustRoot("/code/shop");
  noteOwnRepository("/elsewhere/clone");
  setWorkspaceRoot("/code/shop");
  const folders = ["/code", "/code/shop", "/code/shop/api", "/code/shop/.tarnwick/worktrees/one/api"];
  const others = ["/code/unpacked", "/codes"];
  // "/codes" begins like "/code" but has no slash after it, so it is not below it.
  expect([...folders, ...others].map(isTrustedRoot)).toEqual([true, true, true, true, true, false]);
  // "/code/unpacked" has its trust only from "/code", which is not enough here. The clone passes
  // as an own repository, without any trust.
  expect([...folders, "/elsewhere/clone/api", ...others].map(mayAskGit)).toEqual([
    ...[true, true, true, true, true],
    ...[false, false],
  ]);
});
