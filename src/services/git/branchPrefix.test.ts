/*
 * Holds the prefix check against the installed git: for each sample, the field's verdict must
 * agree with `git check-ref-format --branch`.
 */
import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";
import { branchPrefixProblem, withBranchPrefix } from "./branchPrefix.ts";

const SOUND = ["varo/", "team/ada//", " x ", "", "a.", "@", "übung", "a-b_c.d", 'a"b'];
const UNSOUND = ["bad ..name~/", "a b", "a\tb", "a..b", "a//b", "/a", "-a", ".a", "a/.b", "a.lock", "a@{b"];
const SIGNS = [..."~^:?*[\\\x7f"].map((sign) => `a${sign}b`);

test.each([...SOUND, ...UNSOUND, ...SIGNS])(
  "git takes the branches of prefix %j, or the field says why not",
  (prefix) => {
    const isTaken = (name: string) => spawnSync("git", ["check-ref-format", "--branch", name]).status === 0;
    const plain = prefix.trim().replace(/\/+$/, "");
    expect(branchPrefixProblem(prefix) === "").toBe(isTaken(plain ? `${plain}/mend-it` : "mend-it"));
    // A refused prefix is dropped whole: "a..b" gives plain "mend-it", which git takes.
    expect(isTaken(withBranchPrefix(prefix, "mend-it"))).toBe(true);
  },
);
