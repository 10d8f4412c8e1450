/*
 * Pins down how `replaceText` finds a passage that was copied inexactly and fits the replacement
 * into the file. Indentation, blanks at line ends and kinds of line end may differ, and what is
 * written follows the file. Where the place or the indentation is in doubt, the edit is refused
 * with a reason that helps to correct it. The last argument asks for every occurrence instead of a
 * single one.
 */
import { expect, test } from "vitest";
import { replaceText } from "./textEdit.ts";

/**
 * `go();` stands here twice, at different depths, so alone it names no single place, but together
 * with the line after it does.
 */
const CODE = "function a() {\n    if (x) {\n        go();\n    }\n}\nfunction b() {\n    go();\n}\n";

// In the last case the expected text is made with a function, because `replace` would read `$&` in
// a string as the matched text and give "(x)" again.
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

// The second passage differs from the file only in `z` for `x`, so the reason quotes the lines
// that come closest.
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

// The wanted text has bare `\n` throughout. In the mixed file the untouched "a" keeps `\r\n`,
// while "x" and "y" both take the `\n` of the "b" they replace.
test.each([
  ["windows", "a\r\nb\r\nc\r\n", "a\r\nx\r\ny\r\nc\r\n"],
  ["mixed", "a\r\nb\nc\r\nd\n", "a\r\nx\ny\nc\r\nd\n"],
  ["no last", "a\r\nb\r\nc", "a\r\nx\r\ny\r\nc"],
])("line ends stay as they are: %s", (_, text, result) => {
  expect(replaceText(text, "a\nb\n", "a\nx\ny\n", false)).toEqual({ ok: true, text: result, count: 1 });
});

test("lines behind the last one end as the others do", () => {
  // "b" has no line end to copy, so the new ones come from the line before. The last line still
  // ends without one.
  const edit = replaceText("a\r\nb", "b", "b\nc\nd", false);
  expect(edit).toEqual({ ok: true, text: "a\r\nb\r\nc\r\nd", count: 1 });
});

const TABS = "def a():\n\tif x:\n\t\ty()\n\t\tw()\n";

// The step is worked out from the passage: with steps of 4 blanks, 8 become two tabs; with steps
// of 2, 4 blanks do and 6 become three. A passage copied from the margin is moved in as a whole.
test.each([
  [
    "as the file's, one step further",
    "    if x:\n        y()\n",
    "    if x:\n        y()\n        z()\n",
    "\t\ty()\n\t\tz()\n\t\tw()",
  ],
  ["one line with 4 blanks", "    if x:\n", "    if x:\n        v()\n", "\tif x:\n\t\tv()\n\t\ty()"],
  ["one line with 8 blanks", "        w()\n", "        if w:\n            w()\n", "\t\tif w:\n\t\t\tw()\n"],
  [
    "a step of 2 blanks",
    "  if x:\n    y()\n",
    "  if x:\n    if z:\n      y()\n",
    "\tif x:\n\t\tif z:\n\t\t\ty()\n",
  ],
  [
    "taken out of its place",
    "if x:\n    y()\n    w()",
    "while x:\n    y()\n    if z:\n        w()",
    "\twhile x:\n\t\ty()\n\t\tif z:\n\t\t\tw()",
  ],
])("a file with tabs keeps them: %s", (_, wanted, replacement, result) => {
  const edit = replaceText(TABS, wanted, replacement, false);
  expect(edit).toMatchObject({ ok: true, text: expect.stringContaining(result) });
  // Finds a blank in the indentation of a line, also behind tabs; not one may be left.
  expect(edit.ok && /^\t* /m.test(edit.text)).toBe(false);
});

test("new lines stand beside a line that was copied with less indentation", () => {
  const edit = replaceText(
    CODE,
    "    if (x) {\n        go();\n",
    "    if (x) {\n        go();\n        on();\n",
    false,
  );
  expect(edit).toMatchObject({
    ok: true,
    text: expect.stringContaining("        go();\n        on();\n    }"),
  });
  // The file has 8 blanks where the passage has 4, so each new line moves by 4: `if z:` from 4 to
  // 8, `go()` from 8 to 12.
  const nested = "a:\n        go()\n        rest()\n";
  expect(replaceText(nested, "    go()\n", "    if z:\n        go()\n", false)).toMatchObject({
    text: "a:\n        if z:\n            go()\n        rest()\n",
  });
});

// In the first case 4 blanks may be two steps of 2, or one step of 4 copied too shallow. The
// reason shows the line with its real tabs, so that it can be copied exactly.
test.each([
  ["    y()\n", "    if z:\n        y()\n", "\t\ty()"],
  ["y()", "if z:\n\ty()", "\t\ty()"],
  ["if x:", "if z:\n\tif x:", "\tif x:"],
])(
  "an edit is refused where it isn't clear how far its lines are to be indented: %j",
  (wanted, next, line) => {
    const edit = replaceText(TABS, wanted, next, false);
    expect(edit).toMatchObject({ ok: false, reason: expect.stringContaining(line) });
  },
);

test("a line at the margin stays there in a file with blanks", () => {
  // The tab stands for the 4 blanks of `y()`, but `z()` has no indentation and must not be drawn
  // in with it.
  const edit = replaceText("if x:\n    y()\n", "\ty()\n", "\ty()\nz()\n", false);
  expect(edit).toMatchObject({ text: "if x:\n    y()\nz()\n" });
});

test("the last line of a file is a place, though nothing ends it", () => {
  // The last "a" counts as well although no line end follows it, which makes two places.
  expect(replaceText("a\nb\na", "a\n", "c\n", false)).toMatchObject({ ok: false });
});

// Two equal rows fit at the first and at the second of three. A search that goes on behind each
// match would see only one place and edit it.
test("of two places that overlap none is taken", () => {
  const [row, edited] = ["[0, 0],\n", "[0, 0],\n[1, 1],\n"];
  expect(replaceText(row.repeat(3), row.repeat(2), edited, false)).toMatchObject({
    ok: false,
    reason: expect.stringContaining("2 places"),
  });
});
