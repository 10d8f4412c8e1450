/*
 * Checks that comments and trailing commas go while strings stay whole, and which paths may hold
 * them.
 */
import { expect, test } from "vitest";
import { parseJsonc, stripJsonc, takesComments } from "./jsonc.ts";

// A comment leaves a pending comma pending, so the one before it still goes. An escaped backslash
// uses up its pair, so the quote after it ends the string.
test.each([
  ["line comment at the end", '{"a": 1} // done', { a: 1 }],
  ["block comment between members", '{"a": 1, /* b,} */ "b": 2}', { a: 1, b: 2 }],
  [
    "trailing commas, also before comments",
    '{"a": [1, 2, ], // x\n "b": {"c": 3, /* y */ }, }',
    { a: [1, 2], b: { c: 3 } },
  ],
  [
    "markers and commas inside strings",
    '{"url": "http://x/*y*/", "t": "a,}", "q": "\\",]"}',
    { url: "http://x/*y*/", t: "a,}", q: '",]' },
  ],
  ["backslash before the closing quote", '{"a": "\\\\", }', { a: "\\" }],
])("reads %s", (_name, text, value) => {
  expect(parseJsonc(text)).toEqual(value);
});

test("an unterminated block comment swallows the rest", () => {
  expect(stripJsonc('{"a": 1} /* more')).toBe('{"a": 1} ');
});

// In the last row tsconfig is a folder: the pattern allows no slash between that name and the
// ending.
test.each([
  ["/w/tsconfig.app.json", true],
  ["/w/.vscode/settings.json", true],
  ["/w/.eslintrc", true],
  ["/w/wrangler.jsonc", true],
  ["/w/package.json", false],
  ["/w/tsconfig/data.json", false],
])("%s may hold comments: %s", (path, may) => {
  expect(takesComments(path)).toBe(may);
});
