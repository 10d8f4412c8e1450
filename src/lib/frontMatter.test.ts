import { expect, test } from "vitest";
import { listEntry, parseFrontMatter } from "./frontMatter.ts";

test.each([
  ['---\na: 1\nlist:\n  - x\nb-c: "two"\r\n---\n\nBody ', { a: "1", list: "x", "b-c": "two" }, "Body"],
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
  [
    "---\nglobs:\n  - '**/*.{ts,tsx}' # code\n  - \"*.md\"\ntools:\n- Read\n- Grep\n---\n",
    { globs: "**/*.{ts,tsx}, *.md", tools: "Read, Grep" },
    "",
  ],
  [
    '---\nglobs: ["a", \'b\', *.{c,d}]\nalwaysApply: true # always\nname: "a # b" # c\ndescription: Mends #12 in C#\n---\n',
    { globs: "a, b, *.{c,d}", alwaysApply: "true", name: "a # b", description: "Mends #12 in C#" },
    "",
  ],
  [
    "---\nglobs: [\n  '*.ts',\n  \"*.md\", # texts\n]\nname: x\n---\n",
    { globs: "*.ts, *.md", name: "x" },
    "",
  ],
  [
    "---\nglobs: # code\n  # not texts\n  - '*.ts'\n# both\n  - '*.js'\ndescription: |\n  One\n  # Two\n---\n",
    { globs: "*.ts, *.js", description: "One # Two" },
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

test("a list's commas in braces belong to its patterns, quotes around an item don't", () => {
  expect(listEntry(parseFrontMatter(`---\nglobs: "*.ts", '*.js'\n---`).data.globs)).toEqual(["*.ts", "*.js"]);
  expect(listEntry("**/*.{ts,tsx}, a , ,b{c,d}e,{x")).toEqual(["**/*.{ts,tsx}", "a", "b{c,d}e", "{x"]);
});
