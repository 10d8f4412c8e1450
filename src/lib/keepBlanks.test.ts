/*
 * Checks that blanks before the caret survive formatting; a bar marks the caret in the typed text.
 */
import { expect, it } from "vitest";
import { keepBlanks } from "./keepBlanks.ts";

// The last three rows keep the formatter's text: no blank before the caret, more text behind it,
// or nothing above it.
it.each([
  ["f() {\n  a();\n  |\n}\n", "f() {\n  a();\n}\n", "f() {\n  a();\n  \n}\n"],
  ["def f(b):\n    a = 0\n    |\n", "def f(b):\n    a = 0\n", "def f(b):\n    a = 0\n    \n"],
  ["a:\n  b: 1\n  |", "a:\n  b: 1\n", "a:\n  b: 1\n  \n"],
  ["a = 1\n\n  |\nb\n", "a = 1;\n\nb;\n", "a = 1;\n  \nb;\n"],
  ["key: |\n", "key:\n", "key: \n"],
  ["Hello world |", "Hello world\n", "Hello world \n"],
  ["  return |\n}\n", "  return;\n}\n", "  return ;\n}\n"],
  ["a|\nb  \n", "a;\nb\n", "a;\nb\n"],
  ["a = |b  \n", "a = b\n", "a = b\n"],
  ["|\na\n", "a\n", "a\n"],
])("leaves the blanks at whose end somebody types: %j", (typed, formatted, kept) => {
  const caret = typed.indexOf("|");
  expect(keepBlanks(typed.replace("|", ""), formatted, caret)).toBe(kept);
});
