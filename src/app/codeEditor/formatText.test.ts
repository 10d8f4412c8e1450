import { expect, test } from "vitest";
import { formatText } from "./formatText.ts";

test.each([
  ["typescript", "const a:number=1", "const a: number = 1;\n"],
  ["babel", "f( 'x' )", 'f("x");\n'],
  ["json", '{"a":1}', '{ "a": 1 }\n'],
  ["json-stringify", '{"files":["a"]}', '{\n  "files": [\n    "a"\n  ]\n}\n'],
  ["scss", "a{b{c:d}}", "a {\n  b {\n    c: d;\n  }\n}\n"],
  ["html", "<p><script>f( 1)</script>", "<p>\n  <script>\n    f(1);\n  </script>\n</p>\n"],
  [
    "vue",
    '<script lang="ts">let a:number</script>\n<template><Img/></template>',
    '<script lang="ts">\nlet a: number;\n</script>\n<template><Img /></template>\n',
  ],
  ["angular", "@if(a){<b>{{a|b}}</b>}", "@if (a) {\n  <b>{{ a | b }}</b>\n}\n"],
  ["markdown", "*  a\n```js\nf( 1)\n```", "- a\n\n```js\nf(1);\n```\n"],
  ["markdown", "*  a\n```js\nf( 1)\n\nbelow", "*  a\n```js\nf( 1)\n\nbelow"],
  ["markdown", "- ```js\n  f( 1)\n  ```", "- ```js\n  f(1);\n  ```\n"],
  ["markdown", "*  a\n\n> ```js\n> f( 1)", "*  a\n\n> ```js\n> f( 1)"],
  ["markdown", "*  a\n\n$$\nb", "*  a\n\n$$\nb"],
  ["markdown", "---\na:   1\n\n*  b", "---\na:   1\n\n*  b"],
  ["markdown", "---\n\n*  b", "***\n\n- b\n"],
  ["html", "<ul><li>a</ul>", "<ul>\n  <li>a</li>\n</ul>\n"],
  ["html", "<div><p>a</p>\n<p>below</p>", "<div><p>a</p>\n<p>below</p>"],
  ["yaml", "a:   [1,2]", "a: [1, 2]\n"],
])("formats %s", async (parser, code, formatted) => {
  const options = { parser, semi: true, singleQuote: false, tabWidth: 2 };
  expect(await formatText(code, options)).toBe(formatted);
});
