/*
 * Holds the rule for which command lines count as plain remote git against examples, accepted ones
 * first, then those refused for another command, shell syntax, a foreign address or an option that
 * names a program.
 */
import { expect, it } from "vitest";
import { isPlainRemoteGit } from "./remoteCommand.ts";

// git also takes shortened long options, so "--upload-pa=" has to be refused just as the full word
// is.
it.each([
  ["git fetch", true],
  ["git pull --ff-only origin main", true],
  [" git push -u origin HEAD:refs/heads/varo/fix-1 ", true],
  ["git push origin :old", true],
  ["git status", false],
  ["git fetch && env", false],
  ["git fetch\nenv", false],
  ["git fetch $(env)", false],
  ["git fetch origin | cat", false],
  ["git push https://example.org/theirs.git", false],
  ["git push example.org:theirs.git", false],
  ["git fetch ../theirs", false],
  ["git fetch ext::sh", false],
  ["git fetch --upload-pack=./program origin", false],
  ["git fetch --upload-pack ./program origin", false],
  ["git fetch origin --upload-pa=./program", false],
  ["git -c core.sshCommand=./program fetch", false],
  ["GIT_TRACE=1 git fetch", false],
])("%j is a plain command for a remote: %s", (line, expected) => {
  expect(isPlainRemoteGit(line)).toBe(expected);
});
