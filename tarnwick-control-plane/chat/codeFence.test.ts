/*
 * Checks that withoutFence gives exactly the code or text within an answer's outer fence, however
 * the stream is cut. The first test puts remarks and a second block around code; the second passes
 * true for isProse, where inner fences belong to the text.
 */
import { expect, test } from "vitest";
import { withoutFence } from "./codeFence.ts";

const inPieces = (text: string, size: number) => text.match(new RegExp(`[\\s\\S]{1,${size}}`, "g")) ?? [];

test.each([
  ["ts", "/**\n * Adds.\n * ```ts\n * add(1, 2);\n * ```\n */\nexport const add = (a, b) => a + b;"],
  ["python", 'def f():\n    """Gives one.\n\n    ```\n    f()\n    ```\n    """\n    return 1'],
  ["python", '"""Gives one.\n\n```\nf()\n```\n"""\nx = 1'],
  ["elixir", '@doc """\nGives one.\n\n```elixir\nf()\n```\n"""\ndef f, do: 1'],
  ["ts", "const a = 1;\n\nconst b = 2;"],
])("%s code keeps the fences in its comments, in whatever pieces it comes: %j", async (language, code) => {
  const fenced = `\`\`\`${language}\n${code}\n\`\`\``;
  const answers = [
    fenced,
    `${fenced}\n`,
    `Here it is:\n\n${fenced}\n\nThis does what you want.`,
    `${fenced}\nAnd elsewhere:\n\`\`\`ts\nb();\n\`\`\``,
  ];
  // Size 1 tears every fence apart, and 1000 brings each of these answers whole.
  for (const answer of answers)
    for (const size of [1, 2, 3, 1000]) {
      let found = "";
      for await (const part of withoutFence(inPieces(answer, size))) found += part;
      expect(found, `${size} ${answer}`).toBe(code);
    }
});

// The second text ends in a fence itself, so two equal marks close the answer. The first is held
// until the second follows and is then given out; the second is dropped.
test.each(["# A\n\n```js\na\n```\n\nb", "Run this:\n\n```sh\nls\n```"])(
  "a text with fences loses only the one around all of it: %j",
  async (text) => {
    for (const size of [1, 3, 1000]) {
      let found = "";
      for await (const part of withoutFence(inPieces(`\`\`\`markdown\n${text}\n\`\`\``, size), true))
        found += part;
      expect(found).toBe(text);
    }
  },
);
