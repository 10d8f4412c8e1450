import { expect, test } from "vitest";
import { parseFrontMatter } from "./frontMatter.ts";

test.each([
  ['---\na: 1\nlist:\n  - x\nb-c: "two"\r\n---\n\nBody ', { a: "1", list: "", "b-c": "two" }, "Body"],
  ["---\nname: x\n--- rest", { name: "x" }, "rest"],
  ["---\n---\ntext", {}, "---\n---\ntext"],
  ["---\nname: x\n no end ", {}, "---\nname: x\n no end "],
  // As published skills are written.
  [
    "---\nname: pdf\ndescription: >-\n  Use when: the user\n\n  has a PDF.\nlicense: MIT\n---",
    { name: "pdf", description: "Use when: the user has a PDF.", license: "MIT" },
    "",
  ],
  [
    "---\r\ndescription: |\r\n  Reads.\r\n    - name: one\r\nname: pdf\r\n---\r\n",
    { description: "Reads. - name: one", name: "pdf" },
    "",
  ],
  [
    "---\ndescription: Reads PDFs,\n  and writes them\nname:\n  pdf\n---\n",
    { description: "Reads PDFs, and writes them", name: "pdf" },
    "",
  ],
  [
    '---\ndescription: "Reads PDFs.\n  Note: slowly"\nname: pdf\n---\n',
    { description: "Reads PDFs. Note: slowly", name: "pdf" },
    "",
  ],
  [
    "---\nname: pdf\nmetadata:\n  name: other\n  by:\n    name: third\nversion: 1\n---\n",
    { name: "pdf", metadata: "", version: "1" },
    "",
  ],
  // Flat lines may stand anywhere.
  [
    "---\n  name: pdf\n    globs: *.pdf\nalwaysApply: true\n---\n",
    { name: "pdf", globs: "*.pdf", alwaysApply: "true" },
    "",
  ],
])("front matter of %j", (text, data, body) => {
  expect(parseFrontMatter(text)).toEqual({ data, body });
});
