import { expect, it } from "vitest";
import { keepUnfinished } from "./keepUnfinished.ts";

it.each([
  ["a=1\nb();\nf() {\n  |\n}\n", "a = 1;\nb();\nf() {}\n", "a = 1;\nb();\nf() {\n  |\n}\n"],
  ["f(1, |)\nb\n", "f(1);\nb;\n", "f(1, |)\nb;\n"],
  ["[1, 2, |]\n", "[1, 2]\n", "[1, 2, |]\n"],
  ["a\nb();\n\n|\nc();\nd\n", "a;\nb();\n\nc();\nd;\n", "a;\nb();\n\n|\nc();\nd;\n"],
  ["{\n  a: 1,\n  |\n}\n", "{\n  a: 1\n}\n", "{\n  a: 1,\n  |\n}\n"],
  ["Hello |", "Hello\n", "Hello |"],
  ["key: |\n", "key:\n", "key: |\n"],
  ["a|\nb  \n", "a;\nb\n", "a|;\nb\n"],
  ["a |\n", "a other\n", "a |other\n"],
  ["a = |1\n", "a = -1\n", "a = |-1\n"],
])("leaves the lines in which somebody is about to type on: %j", (typed, formatted, kept) => {
  const caret = typed.indexOf("|");
  expect(keepUnfinished(typed.replace("|", ""), formatted, caret)).toBe(kept.replace("|", ""));
});
