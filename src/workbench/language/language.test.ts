/*
 * Checks that `endOfComment` finds the spot where an issue number still falls inside the comment,
 * before its closing mark.
 */
import { expect, test } from "vitest";
import { endOfComment } from "./githubReferences.ts";

test.each([
  ["// TODO: fix", "// TODO: fix (#7)"],
  ["  /* TODO: fix */", "  /* TODO: fix (#7) */"],
  ["<!-- TODO: fix -->  ", "<!-- TODO: fix (#7) -->  "],
])("the number of its issue comes into the comment: %s", (line, numbered) => {
  const end = endOfComment(line);
  expect(`${line.slice(0, end)} (#7)${line.slice(end)}`).toBe(numbered);
});
