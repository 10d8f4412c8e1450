/*
 * Asks isBetweenTags about the first letter of each row, once with code that parses and once with
 * two broken rows after it, which the parser has to leave out.
 */
import { expect, test } from "vitest";
import { isBetweenTags } from "./betweenTags.ts";

const CODE = `const size: number = 1;
export const Lamp = () => (
  <>
    <b
      title="lit"
    >lit</b>
    {size}
    warm
    {size && (
      <i />
    )}
  </>
);
`;

test.each([
  { name: "whole", code: CODE },
  { name: "unfinished elsewhere", code: `${CODE}const next = ;\nlight(\n` },
])(
  "what stands between tags is told from the code around and in them, also when it is $name",
  async ({ code }) => {
    const rows = CODE.split("\n");
    const between: string[] = [];
    for (const [index, row] of rows.entries()) {
      // Earlier rows, the line break after them, then the row's own indent.
      const offset =
        rows.slice(0, index).join("\n").length + (index ? 1 : 0) + (row.length - row.trimStart().length);
      if (await isBetweenTags({ code, offset, isTyped: true })) between.push(row.trim());
    }
    // An attribute, the end of an opening tag and a tag within braces are no direct children.
    expect(between).toEqual(["<b", "{size}", "warm", "{size && ("]);
  },
);
