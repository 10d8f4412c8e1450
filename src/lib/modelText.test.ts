import { expect, test } from "vitest";
import { commandInText, withoutAnnouncement, withoutCodeFence } from "./modelText.ts";

test.each([
  ["feat: add a table", "feat: add a table"],
  ["```\nfeat: add a table\n```", "feat: add a table"],
  ["Here is the commit message:\n\n```text\nfeat: add a table\n\n- one\n```", "feat: add a table\n\n- one"],
  ["Sure! Here's a message for this diff:\n\nfeat: add a table", "feat: add a table"],
  ["docs: tell how to start\n\n- Show it:\n```sh\nnpm start\n```", null],
])("the title is the first thing that is left of %j", (answer, title) => {
  expect(withoutCodeFence(withoutAnnouncement(answer))).toBe(title ?? answer);
});

test.each([
  ["```markdown\n# Rule\n```sh\nnpm test\n```\n```", "# Rule\n```sh\nnpm test\n```"],
  ["Here is the rule:\n\n```markdown\n# Rule\n```sh\nnpm test\n```\n```", "# Rule\n```sh\nnpm test\n```"],
  ["Always test:\n```sh\nnpm test\n```\nThen build:\n```sh\nnpm run build\n```", null],
  ["# Rule\n\nTest:\n```sh\nnpm test\n```", null],
])("of %j only what encloses the whole is taken off", (answer, text) => {
  expect(withoutCodeFence(answer)).toBe(text ?? answer);
});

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
