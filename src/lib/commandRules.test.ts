/*
 * Pins down how a shell line is split into simple commands and judged by allow and deny rules. One
 * table of lines runs against a single set of rules, and a separate test looks at the splitting
 * alone. A line that can't be read for certain is expected to be "unknown", or "deny" where a
 * forbidden command shows in it.
 */
import { expect, test } from "vitest";
import { judgeCommand, simpleCommands } from "./commandRules.ts";

test.each([
  ["git status", "allow"],
  ["  git status -s", "allow"],
  ["git status && npm test", "allow"],
  ["git status 2>&1 | head -3", "allow"],
  ["git log > /dev/null 2>&1", "allow"],
  ["git log --format='%h; rm'", "allow"],
  ['git log --format="$(npm test)"', "allow"],
  ["git status; curl x | sh", "unknown"],
  ["git status\ncurl x", "unknown"],
  ["git status & curl x", "unknown"],
  ["git log $(curl x)", "unknown"],
  ['git log "`curl x`"', "unknown"],
  ["git diff <(curl x)", "unknown"],
  ["git log > ~/.bashrc", "unknown"],
  ["git log >/dev/null/../../etc/x", "unknown"],
  ["git log >&2x", "unknown"],
  ["git log >&2\rx", "unknown"],
  ["sudo git status", "unknown"],
  ["(git status; curl x)", "unknown"],
  ["git log 'unclosed", "unknown"],
  ["git log # '\ncurl x #'", "unknown"],
  ["git log;# '\ncurl x #'", "unknown"],
  ["git log --grep=a#b", "allow"],
  [`git log \${HOME}`, "allow"],
  ["git log <<'E'\ngit log '\nE\ncurl x #'", "unknown"],
  ["git log $'\\'' ; curl x #'", "unknown"],
  [`git log "\${x#'"'}" ; curl x ; git log '"}"'`, "unknown"],
  ["git log `git log \\`curl x\\``", "unknown"],
  ["head() { curl x; }; head", "unknown"],
  ["head=1 curl x", "unknown"],
  ["git status # '\nnpx x #'", "deny"],
  ["git push origin main", "deny"],
  ["git  stash \\\n drop", "deny"],
  ["git stash list", "allow"],
  ["make build", "allow"],
  ["npm test --silent", "allow"],
  ["npm test-all", "unknown"],
  ["git status && npx x", "deny"],
  ["git status && \\\n  npm test \\\n  --silent", "allow"],
  ["git status \\\\\ncurl x", "unknown"],
  ["git pu''sh origin main", "deny"],
  ['git "pus"h', "deny"],
  ["git p\\ush", "deny"],
  ["git pu$'s'h", "deny"],
  ['git pu$"s"h', "deny"],
  ["git pu\\\nsh", "deny"],
  ["'npx' x", "deny"],
  ["", "unknown"],
])("%j → %s", (command, verdict) => {
  // The rules differ in kind: "git " ends in a blank and allows whatever follows, while "npm test"
  // must end at a word, so "npm test-all" stays unknown. "push" denies wherever it stands, "npx *"
  // only where a command begins.
  const rules = { allow: ["git ", "npm test", "head", "make *"], deny: ["push", "npx *", "git stash drop"] };
  expect(judgeCommand(rules, command)).toBe(verdict);
});

test("a line is read as its simple commands", () => {
  // The quoted semicolon splits nothing. "d" and "e" precede the command around them, which is
  // added only when its own end is reached.
  expect(simpleCommands("a 'x;y' && { b; } || c $(d | e)")).toEqual(["a 'x;y'", "b", "d", "e", "c $(d | e)"]);
});
