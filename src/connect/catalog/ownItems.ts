/** Skills, rules, subagents and hooks that come with the application. */
import type { MarketplaceItem } from "./types.ts";

/**
 * Builds the text that an install writes: front matter between two `---` lines, a blank line, the
 * steps and a final newline. `skill("review-pr", …)` thus starts with `---` and `name: review-pr`.
 * Subagents use the same layout, so it serves them too. Name and description go in unquoted and
 * unescaped: each has to stay on one line and must not contain a colon followed by a space, which
 * YAML would read as another key. The name is the one inside the text and may differ from the
 * item's id, as "review-pr" does from "skill-review-pr".
 */
const skill = (name: string, description: string, steps: string) =>
  `---\nname: ${name}\ndescription: ${description}\n---\n\n${steps}\n`;

/**
 * The form of `body` follows `kind`: front matter and steps for a skill or subagent, plain text
 * for a rule, an object with `event` for a hook. The template texts start at column zero because
 * any indentation would end up in the installed text. These items are merged last into the
 * built-in catalog, so an id that a plugin or server already has would hide the one here. The hook
 * formats whatever git lists as modified or untracked, not just the file last written; `-z` with
 * `-0` keeps names with spaces whole, and `--no-install` stops npx from downloading prettier.
 */
export const OWN_ITEMS: readonly MarketplaceItem[] = [
  {
    id: "skill-review-pr",
    name: "Review Pull Request",
    kind: "skill",
    category: "Productivity",
    description: "A skill that performs a thorough PR review with a checklist.",
    body: skill(
      "review-pr",
      "Review a pull request or a branch before it is merged.",
      `1. Read the description and the whole diff against the base branch; open the files around each change.
2. Check, in this order:
   - Does it do what it says, and nothing beside it?
   - Which input, order of events or failure would break it?
   - Are the changed behaviours tested, and would those tests fail without the change?
   - Is anything unsafe: outside input in a command, query or path, a secret in the code?
   - Does it follow the names, structure and helpers that the code already has?
3. Run the tests and the type check where you can.
4. Report the findings, the gravest first, each with file, line, what happens and what you propose. Say plainly when there are none.`,
    ),
  },
  {
    id: "skill-refactor",
    name: "Safe Refactor",
    kind: "skill",
    category: "Productivity",
    description: "Refactor code in small, test-backed steps.",
    body: skill(
      "safe-refactor",
      "Refactor, restructure or clean up code without changing what it does.",
      `1. Run the tests that cover the code. Where there are none, write some that hold its present behaviour first.
2. Name the target in one sentence, and list the steps to it; each must leave the program working.
3. Take one step, run the tests, then take the next. Undo a step that breaks them instead of patching around it.
4. Keep behaviour, public names and stored formats as they are; report a fault that you find, don't mend it along the way.
5. End with what moved where, and the test run that proves it.`,
    ),
  },
  {
    id: "rule-conventional-commits",
    name: "Conventional Commits",
    kind: "rule",
    category: "Productivity",
    description: "Enforce conventional commit messages in generated commits.",
    body: `Write commit messages as Conventional Commits: \`type(scope): summary\`.
- Types: feat, fix, docs, style, refactor, perf, test, build, ci, chore, revert. The scope is optional.
- The summary is in the imperative, in lower case, without a full stop, at most 72 characters.
- A change that breaks callers has \`!\` before the colon and a \`BREAKING CHANGE:\` footer.`,
  },
  {
    id: "rule-no-secrets",
    name: "No Secrets In Source",
    kind: "rule",
    category: "Infrastructure",
    description: "Block writing credentials or tokens into tracked files.",
    body: `Never write passwords, tokens, private keys or connection strings with a password into files that git tracks, nor into logs or tests.
- Read them from the environment or the project's secret store, and name the variable in an example file without its value.
- When you find one in the code, say so and propose to replace it; don't repeat its value.`,
  },
  {
    id: "subagent-test-runner",
    name: "Test Runner",
    kind: "subagent",
    category: "Agent Orchestration",
    description: "A subagent that runs the test suite and reports failures.",
    body: skill(
      "test-runner",
      "Runs the test suite, or the part that was asked for, and reports the failures with their causes.",
      `You run tests; you change no files.
1. Find out how this project runs its tests: its scripts, its documentation, its CI files.
2. Run what you were asked for, else the whole suite.
3. For each failure read the test and the code it covers until you can name the cause.
4. Report: the command, how many passed and failed, and per failure the test, the message in one line, the cause with file and line. Say which failures seem to have been there before.`,
    ),
  },
  {
    id: "subagent-doc-writer",
    name: "Doc Writer",
    kind: "subagent",
    category: "Agent Orchestration",
    description: "A subagent specialized in writing and updating docs.",
    body: skill(
      "doc-writer",
      "Writes and updates documentation so that it matches the code.",
      `You write documentation; you change no code.
1. Read the code that the text is about, and the documentation that exists, for its tone and structure.
2. Correct what no longer holds before you add anything.
3. Write for somebody who wants to get something done: the purpose first, then the shortest way there, with an example that you have run.
4. Report which files you changed, and what in the code is unclear or seems wrong.`,
    ),
  },
  {
    id: "hook-format-on-save",
    name: "Format On Save",
    kind: "hook",
    category: "Productivity",
    description: "Run the formatter after each agent file write.",
    body: {
      event: "postToolUse",
      matcher: "edit_file|write_file",
      command:
        "git ls-files -z --modified --others --exclude-standard | xargs -0 npx --no-install prettier --write --ignore-unknown >&2",
    },
  },
];
