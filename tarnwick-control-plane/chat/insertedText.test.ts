/*
 * Checks what insertedText puts into a file for answers with fences, remarks or selection marks
 * around them. Each case runs through expectInserted, which cuts the answer into pieces of several
 * sizes and compares the joined result. The place decides how an answer is read: the language, the
 * text before it and the selection tell whether fences may belong to what is written.
 */
import { expect, test } from "vitest";
import { insertedText, type Place } from "./insertedText.ts";

const inPieces = (text: string, size: number) => text.match(new RegExp(`[\\s\\S]{1,${size}}`, "g")) ?? [];

/** In whatever pieces the answer comes. */
async function expectInserted(answer: string, place: Partial<Place>, expected: string): Promise<void> {
  for (const size of [1, 3, 1000]) {
    let found = "";
    // A case names only what matters to it. The selection has no default here, because a missing
    // one means that text is continued, not replaced.
    for await (const part of insertedText(inPieces(answer, size), { language: "", before: "", ...place }))
      found += part;
    expect(found, `${size} ${answer}`).toBe(expected);
  }
}

test.each([
  ["ts", "/**\n * Adds.\n * ```ts\n * add(1, 2);\n * ```\n */\nexport const add = (a, b) => a + b;"],
  ["python", 'def f():\n    """Gives one.\n\n    ```\n    f()\n    ```\n    """\n    return 1'],
  ["python", '"""Gives one.\n\n```\nf()\n```\n"""\nx = 1'],
  ["elixir", '@doc """\nGives one.\n\n```elixir\nf()\n```\n"""\ndef f, do: 1'],
  ["ts", "const a = 1;\n\nconst b = 2;"],
  ["sh", "rm -r dist/*"],
  ["sh", "cat > a.md <<EOF\n```\nls\n```\nEOF\nls"],
])("%s code keeps the fences in its comments and texts: %j", async (language, code) => {
  const fenced = `\`\`\`${language}\n${code}\n\`\`\``;
  // The sentence with "a = 1 in { a }" must still pass for a remark: it neither starts with an
  // assignment nor ends in a brace or semicolon. The block without a last fence stands for an
  // answer that simply stops.
  const answers = [
    code,
    fenced,
    `${fenced}\n`,
    `\`\`\`\`${language}\n${code}\n\`\`\`\``,
    `\`\`\`${language}\n${code}`,
    `<selection>\n${code}\n</selection>`,
    `<selection>${code}</selection>`,
    `Here it is:\n\n${fenced}\n\nThis does what you want.`,
    `I've replaced the loop with map(), so a = 1 in { a }\n${fenced}`,
    `${fenced}\nAnd elsewhere:\n\`\`\`ts\nb();\n\`\`\``,
    `${fenced}\nCall it as f({ a: 1 }); that prints:\n\`\`\`\n1\n\`\`\`\nDone.`,
  ];
  for (const answer of answers) await expectInserted(answer, { language }, code);
});

// In the last three cases the place makes the fences part of the text: an open comment before it,
// a line that so far holds only a comment mark, and a selection with a fence of its own.
test.each([
  ["an example behind the code", "def f():\n    return 1\n\nUse it so:\n```python\nf()\n```", {}],
  ["code that ends in a row of marks", "a = 1\n~~~\nb", {}],
  ["a description in YAML", "description: |\n  ```sh\n  ls\n  ```\nname: a", {}],
  ["the rest of a comment", "```\n */\nconst a = 1;", { before: "/**\n * ```ts\n * f();\n * " }],
  ["an example in a comment", "```\n/// f();\n/// ```", { before: "/// Calls.\n///\n/// " }],
  ["a template's blocks", "Run:\n\n```sh\nls -a\n```", { selection: "Run:\n\n```sh\nls\n```" }],
])("nothing is taken from %s", async (_, answer, place) => {
  await expectInserted(answer, place, answer);
});

const README = "# A\n\n```js\na\n```\n\nb";
// null stands for an answer that must come out unchanged.
test.each([
  [README, README],
  ["```sh\nls\n```", null],
  ["```sh\nls\n```\n\nThen that:\n\n```sh\ncd\n```", null],
  ["`ls` lists", null],
  [`\`\`\`markdown\n${README}\n\`\`\``, README],
  [`\`\`\`\`md\n${README}\n\`\`\`\``, README],
  [`\`\`\`markdown\n${README}\n\`\`\`\n\nIt is shorter now.`, README],
  ["```markdown\nRun:\n```\nls\n```\n```", "Run:\n```\nls\n```"],
  [`<selection>\n${README}\n</selection>`, README],
  [`Here's the \`README\`, shortened:\n\n\`\`\`markdown\n${README}\n\`\`\`\n\nIt is shorter now.`, README],
  [`Run:\n\n${README}`, null],
  ["Only a line:", null],
])("of the Markdown %j only a block around all of it is taken off", async (answer, text) => {
  // A selection without a Markdown block is given, since only then may a sentence announce the
  // block that is taken off.
  await expectInserted(answer, { language: "markdown", selection: "# A" }, text ?? answer);
});

test("an example of Markdown below a sentence stays where one stood, and where a text is continued", async () => {
  const answer = "Write it so:\n\n```md\n# A\n```";
  await expectInserted(answer, { language: "markdown", selection: answer }, answer);
  await expectInserted(answer, { language: "markdown" }, answer);
});

// The text before leaves a js block open. No other block can begin within it, so the labelled
// fence in the last case is only wrapping, while a bare one closes the open block and stays.
test.each([
  ["ends it", "```\n\nThen that.", null],
  ["only ends it", "```", null],
  ["goes on and ends it", "b();\n```", null],
  ["goes on in a block of its own", "```js\nb();\n```", "b();"],
])("within a block of Markdown, an answer %s", async (_, answer, text) => {
  await expectInserted(answer, { language: "markdown", before: "# A\n\n```js\na();\n" }, text ?? answer);
});
