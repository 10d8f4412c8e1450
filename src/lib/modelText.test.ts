/*
 * Checks how the part that was asked for is got out of a model's answer: a commit message, a title
 * with text, a document or a command. Each table feeds one function, and `%j` writes the answer
 * into the test's name as JSON, so line ends show as \n. Most rows guard one of two risks: leaving
 * chatter or fences in, or cutting into an answer that was fine as it stood.
 */
import { expect, test } from "vitest";
import { commandInText, commitMessageInText, documentInText, titledInText } from "./modelText.ts";

// A null row must come back unchanged. Quotation marks around a whole subject go, even with others
// inside: "`feat: put `a` before `b``" loses only the outer pair, while "`a` comes before `b`"
// keeps all, because what lies between its outer marks is no subject and holds the mark itself.
test.each([
  ["feat: add a table", null],
  ["feat(parser): read types such as:\n\n- a\n- b", null],
  ["Support these files:\n\n- a\n- b", null],
  ["Read empty files\n\nFix: no error\nTest: one more", null],
  ["docs: tell how to start\n\n- Show it:\n```sh\nnpm start\n```", null],
  ["```\nfeat: add a table\n```", "feat: add a table"],
  ["```\nAdd a table\n```", "Add a table"],
  ["`feat: add a table`", "feat: add a table"],
  ["**feat: add a table**\n\n- `one`", "feat: add a table\n\n- `one`"],
  ["Here is the commit message:\n\n```text\nfeat: add a table\n\n- one\n```", "feat: add a table\n\n- one"],
  ["**Commit message:**\n\nfeat: add a table", "feat: add a table"],
  ["Commit message: feat: add a table\n\n- one", "feat: add a table\n\n- one"],
  ["**Message:** `fix(ui): add a table`", "fix(ui): add a table"],
  ["Tell the message: no more errors", null],
  ["fix: send the message: docs: as it is", null],
  ['"feat: add a table"', "feat: add a table"],
  ['Revert "feat: add a table"', null],
  ["`feat: put `a` before `b``", "feat: put `a` before `b`"],
  ["`a` comes before `b`", null],
  ["Here it is.\n\n```\nfix!: add a table\n```\n\nIt says what is new.", "fix!: add a table"],
  ["Sure! Here's a message for this diff:\n\nfeat: add a table", "feat: add a table"],
])("the commit message in %j", (answer, message) => {
  expect(commitMessageInText(answer)).toBe(message ?? answer);
});

// A first line with a colon is dropped as an announcement unless "## " comes next: then it is the
// title, as in the second row.
test.each([
  ["Add tables\n\n## Summary\n- one", null],
  ["Support these files:\n\n## Summary\n- one", null],
  ["Here is the description:\n\nAdd tables\n\n## Summary\n- one", "Add tables\n\n## Summary\n- one"],
  [
    "Here it is:\n```\nAdd tables\n\n## Testing\n```sh\nls\n```\n```",
    "Add tables\n\n## Testing\n```sh\nls\n```",
  ],
])("the title and text in %j", (answer, text) => {
  expect(titledInText(answer)).toBe(text ?? answer);
});

// Blocks that are only a step within the document keep their fences, even right below a line that
// ends in a colon.
test.each([
  ["```markdown\n# Rule\n```sh\nnpm test\n```\n```", "# Rule\n```sh\nnpm test\n```"],
  ["```\n# Rule\n```sh\nnpm test\n```\n```", "# Rule\n```sh\nnpm test\n```"],
  ["```md\n# Rule\n```\nThis is a short one.", "# Rule"],
  ["Here is the rule:\n\n```markdown\n# Rule\n```sh\nnpm test\n```\n```", "# Rule\n```sh\nnpm test\n```"],
  ["Always test:\n```sh\nnpm test\n```\nThen build:\n```sh\nnpm run build\n```", null],
  ["Always test:\n```sh\nnpm test\n```", null],
  ["```sh\nnpm test\n```\nThen build:\n```sh\nnpm run build\n```", null],
  ["# Rule\n\nTest:\n```sh\nnpm test\n```", null],
])("of %j only what encloses the whole is taken off", (answer, text) => {
  expect(documentInText(answer)).toBe(text ?? answer);
});

// In the long row the "#" line is skipped and "ls \" is joined with "  -la" by one space.
test.each([
  "ls -la",
  "\nls -la\nand so on",
  "`ls -la`",
  "$ ls -la",
  "```bash\nls -la\n```",
  "Sure! This lists all files:\n\n```sh\n# with details\nls \\\n  -la\n```\nIt shows hidden ones too.",
  "Here is the command:\n\nls -la",
])("the command in %j is ls -la", (answer) => {
  expect(commandInText(answer)).toBe("ls -la");
});
