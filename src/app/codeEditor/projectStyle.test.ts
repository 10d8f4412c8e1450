// @vitest-environment jsdom
import { expect, test } from "vitest";
import { writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import type { FormatterOptions } from "./formatText.ts";
import { projectStyle } from "./projectStyle.ts";

const workspace = await openTestWorkspace();
const fallback: FormatterOptions = { semi: true, singleQuote: false, tabWidth: 2, useTabs: false };

test("the nearest settings of a project decide how its files are formatted", async () => {
  writeFiles(workspace.folder, {
    ".editorconfig": "root = true\n[*]\nindent_size = 8\n[*.{md,py}]\nindent_style = tab # wide\n",
    "web/.prettierrc":
      '{"semi": false, "singleQuote": true, "tabWidth": 4, "overrides": [{"files": "*.md", "options": {"tabWidth": 3}}]}',
    "web/src/a.ts": "",
    "yaml/.prettierrc":
      "semi: false\nprintWidth: 100 # columns\noverrides:\n  - files: '*.md'\n    semi: true\n",
    "manifest/package.json": '{"prettier": {"useTabs": true}}',
    "other/biome.json": "{}",
    "other/package.json": "{}",
  });
  const style = (path: string) => projectStyle({ path, root: workspace.folder }, fallback);
  expect(await style("web/src/a.ts")).toEqual({
    semi: false,
    singleQuote: true,
    tabWidth: 4,
    useTabs: false,
  });
  expect(await style("web/deep/b.md")).toMatchObject({ tabWidth: 3 });
  expect(await style("yaml/a.ts")).toMatchObject({ semi: false, printWidth: 100, tabWidth: 2 });
  expect(await style("manifest/src/a.ts")).toMatchObject({ useTabs: true });
  expect(await style("other/src/a.ts")).toBeNull();
  expect(await style("plain/notes.md")).toEqual({ ...fallback, tabWidth: 8, useTabs: true });
  expect(await style("a.ts")).toEqual({ ...fallback, tabWidth: 8 });
});
