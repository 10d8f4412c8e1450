/*
 * Checks how a path is read from the line of a fence, and which files come out of a whole answer.
 */
import { expect, test } from "vitest";
import { extractFileCodeBlocks, pathFromInfoString } from "./fileCodeBlocks.ts";

test.each([
  ["python src/app.py", "src/app.py"],
  ["rust path=lib/util.rs", "lib/util.rs"],
  ["python:main.py", "main.py"],
  ["src/app.py", undefined],
  ["ts", undefined],
])("the fence %j names %j", (info, path) => {
  expect(pathFromInfoString(info)).toBe(path);
});

test("blocks for files: the last for each, its own fences included, without the comment that names it", () => {
  // The last block has no closing fence and so runs to the end of the answer.
  const answer = `Here:
\`\`\`ts a.ts
old
\`\`\`
\`\`\`\`md README.md
# Use
\`\`\`sh
npm start
\`\`\`
end
\`\`\`\`
\`\`\`go
// filepath: cmd/b.go
package main


\`\`\`
\`\`\`js
no()
\`\`\`
\`\`\`ts a.ts
new
`;
  // The block for cmd/b.go ends in two empty lines, and only one line break is cut. The js block
  // names no file and is left out.
  expect(extractFileCodeBlocks(answer)).toEqual([
    { path: "a.ts", content: "new" },
    { path: "README.md", content: "# Use\n```sh\nnpm start\n```\nend" },
    { path: "cmd/b.go", content: "package main\n" },
  ]);
});
