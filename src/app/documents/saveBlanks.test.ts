/*
 * Lets Prettier format short pieces of TypeScript and compares what withBlanks makes of the result
 * with what the editor should show, where a bar marks the caret.
 */
import { format } from "prettier";
import { expect, it } from "vitest";
import { withBlanks } from "./saveBlanks.ts";

// In the row where another list goes on, the comma behind 1 is two brackets deep and the one
// behind "]" only one, so the depth keeps the second from passing for the first.
it.each([
  ["in a fresh line", "{\n  on();\n  |\n}\n", "{\n  on();\n  |\n}\n"],
  ["in an empty block", "if (a) {\n  |\n}\n", "if (a) {\n  |\n}\n"],
  ["below a blank line", "a;\n\n|\nb;\n", "a;\n\n|\nb;\n"],
  ["in one of several blank lines", "a;\n|\n\n\nb;\n", "a;\n|\nb;\n"],
  ["at the end of the text", "a;\n|", "a;\n|"],
  ["behind a word and a blank", "a;\nb = |\n1;\n", "a;\nb = |\n1;\n"],
  ["behind a whole statement", "f(1)|\n", "f(1);\n"],
  ["in the middle of a line", "f( 1| )\n", "f(1);\n"],
  ["behind a comma that goes", "f(1, |)\n", null],
  ["behind a comma that goes, where another list goes on", "f([\n  1,\n  |\n], 2);\n", null],
  ["behind a comma that stays", "const a = {\n  b:1,\n  |\n};\n", "const a = {\n  b: 1,\n  |\n};\n"],
])("leaves what one types on behind: %s", async (_, text, shown) => {
  const caret = text.indexOf("|");
  const code = text.replace("|", "");
  const formatted = await format(code, { parser: "typescript" });
  expect(withBlanks(code, formatted, caret)).toBe(shown?.replace("|", "") ?? null);
});
