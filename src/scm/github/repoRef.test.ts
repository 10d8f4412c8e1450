/*
 * Runs parseRepoRef over a table of typed texts and compares each result, folded into one string,
 * with the expected reading or null.
 */
import { expect, it } from "vitest";
import { parseRepoRef } from "./repoRef.ts";

it.each([
  ["ada/engine", "ada/engine"],
  [" ada/engine.git @ feature/x ", "ada/engine@feature/x"],
  ["https://github.com/ada/engine/tree/main/src", "ada/engine"],
  ["https://GitHub.com/ada/engine.git", "ada/engine"],
  ["github.com/ada/engine#readme", "ada/engine"],
  ["git@github.com:ada/engine.git", "ada/engine"],
  ["engine", null],
  ["a/b/c", null],
  ["@ada/engine", null],
  ["https://gitlab.com/ada/engine", null],
  ["https://notgithub.com/ada/engine", null],
  ["", null],
])("reads %j", (text, expected) => {
  const found = parseRepoRef(text);
  // Null passes through as null, and an empty ref adds nothing, so rows without a branch expect a
  // bare owner/repo.
  expect(found && `${found.owner}/${found.repo}${found.ref && `@${found.ref}`}`).toBe(expected);
});
