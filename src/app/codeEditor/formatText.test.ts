/*
 * Formats short texts under different file names and compares the whole result. Besides the
 * languages themselves, the rows cover code within pages and notes, and unfinished texts that must
 * come back exactly as they were.
 */
import { expect, test } from "vitest";
import { formatText } from "./formatText.ts";

// Each row holds a file name, the text and the result. A note with one "```" would come out with
// two, so it stays untouched, while a list item without its end tag may get one, as HTML lets it
// go without. A first line "---" is a rule only when a blank line follows; with "a:   1" below, it
// begins settings.
test.each([
  ["a.ts", "const a:number=1", "const a: number = 1;\n"],
  ["a.ts", "const a = <T>(b: T) => b", "const a = <T>(b: T) => b;\n"],
  ["a.tsx", "const a = <T,>(b: T) => b", "const a = <T,>(b: T) => b;\n"],
  [".prettierrc", '{"a": [1],\n"b": 2}', '{ "a": [1], "b": 2 }\n'],
  ["a.js", "f( 'x' )", 'f("x");\n'],
  ["a.json", '{"a":1}', '{ "a": 1 }\n'],
  ["package.json", '{"files":["a"]}', '{\n  "files": [\n    "a"\n  ]\n}\n'],
  ["a.scss", "a{b{c:d}}", "a {\n  b {\n    c: d;\n  }\n}\n"],
  ["a.html", "<p><script>f( 1)</script>", "<p>\n  <script>\n    f(1);\n  </script>\n</p>\n"],
  [
    "a.vue",
    '<script lang="ts">let a:number</script>\n<template><Img/></template>',
    '<script lang="ts">\nlet a: number;\n</script>\n<template><Img /></template>\n',
  ],
  ["a.component.html", "@if(a){<b>{{a|b}}</b>}", "@if (a) {\n  <b>{{ a | b }}</b>\n}\n"],
  ["a.md", "*  a\n```js\nf( 1)\n```", "- a\n\n```js\nf(1);\n```\n"],
  ["a.md", "*  a\n```js\nf( 1)\n\nbelow", "*  a\n```js\nf( 1)\n\nbelow"],
  ["a.md", "- ```js\n  f( 1)\n  ```", "- ```js\n  f(1);\n  ```\n"],
  ["a.md", "*  a\n\n> ```js\n> f( 1)", "*  a\n\n> ```js\n> f( 1)"],
  ["a.md", "*  a\n\n$$\nb", "*  a\n\n$$\nb"],
  ["a.md", "---\na:   1\n\n*  b", "---\na:   1\n\n*  b"],
  ["a.md", "---\n\n*  b", "***\n\n- b\n"],
  ["a.html", "<ul><li>a</ul>", "<ul>\n  <li>a</li>\n</ul>\n"],
  ["a.html", "<div><p>a</p>\n<p>below</p>", "<div><p>a</p>\n<p>below</p>"],
  ["a.yaml", "a:   [1,2]", "a: [1, 2]\n"],
])("formats %s", async (filepath, code, formatted) => {
  // No parser is named, so the language follows from the file name alone.
  const options = { filepath, semi: true, singleQuote: false, tabWidth: 2 };
  expect(await formatText(code, options)).toBe(formatted);
});
