import { expect, test } from "vitest";
import { replaceText } from "./textEdit.ts";

const CODE = "function a() {\n    if (x) {\n        go();\n    }\n}\nfunction b() {\n    go();\n}\n";

test.each([
  ["one place", "go();\n    }\n", "stay();\n    }\n", CODE.replace("go();\n    }", "stay();\n    }")],
  [
    "with other indentation",
    "if (x) {\n    go();\n}",
    "if (y) {\n    go();\n}\n",
    CODE.replace("(x)", "(y)"),
  ],
  [
    "with blanks at the ends of lines",
    "function b() {  \n    go();\t",
    "function b() {\n    no();",
    CODE.replace("b() {\n    go", "b() {\n    no"),
  ],
  ["dollar signs mean themselves", "(x)", "($&)", CODE.replace("(x)", () => "($&)")],
])("a passage is replaced: %s", (_, wanted, replacement, result) => {
  expect(replaceText(CODE, wanted, replacement, false)).toEqual({ ok: true, text: result, count: 1 });
});

test.each([
  ["go();", "2 places"],
  ["function a() {\n    if (z) {\n        go();", "from line 1, reads:\nfunction a() {\n    if (x) {"],
  ["nothing of the kind", "Nothing in the file resembles it"],
  ["", "empty"],
])("a passage that names no single place is refused with help: %j", (wanted, help) => {
  expect(replaceText(CODE, wanted, "x", false)).toEqual({ ok: false, reason: expect.stringContaining(help) });
});

test("every occurrence is replaced when asked for", () => {
  expect(replaceText(CODE, "go()", "run()", true)).toEqual({
    ok: true,
    text: CODE.replaceAll("go()", "run()"),
    count: 2,
  });
});

test.each([
  ["windows", "a\r\nb\r\nc\r\n", "a\r\nx\r\ny\r\nc\r\n"],
  ["mixed", "a\r\nb\nc\r\nd\n", "a\r\nx\ny\nc\r\nd\n"],
  ["no last", "a\r\nb\r\nc", "a\r\nx\r\ny\r\nc"],
])("line ends stay as they are: %s", (_, text, result) => {
  expect(replaceText(text, "a\nb\n", "a\nx\ny\n", false)).toEqual({ ok: true, text: result, count: 1 });
});
