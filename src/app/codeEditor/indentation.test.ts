// @vitest-environment jsdom
import { beforeAll, expect, it } from "vitest";
import { writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { followIndentation } from "./indentation.ts";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

const { folder: root } = await openTestWorkspace();
beforeAll(loadTestCodeEditor, 120_000);

it("indents as the formatter's settings say, also where it needs plugins, and once they say something else", async () => {
  const { openDocument } = await import("../documents/documents.ts");
  // Each call replaces the whole settings file, so an option left out of the second call, such as
  // useTabs, is no longer set.
  const settings = (options: object) =>
    writeFiles(root, { ".prettierrc": JSON.stringify({ plugins: ["sorter"], ...options }) });
  settings({ useTabs: true, tabWidth: 8 });
  writeFiles(root, { "lamp.ts": "if (lamp) {\n  light();\n}\n" });
  const { model, place } = await openDocument({ root, path: "lamp.ts" });
  const indentation = () => {
    const { insertSpaces, indentSize } = model.getOptions();
    return [insertSpaces, indentSize];
  };
  await expect.poll(indentation).toEqual([false, 8]);

  // What somebody has chosen for this text stays until then.
  model.updateOptions({ indentSize: 3 });
  // The settings still give tabs and a width of 8, the same as the id kept in `known`, so nothing
  // is applied and the 3 stays.
  await followIndentation(model, place);
  expect(indentation()).toEqual([false, 3]);
  settings({ tabWidth: 4 });
  await followIndentation(model, place);
  // applyIndentation ends before the formatter's settings are applied, hence the polling. Without
  // useTabs, the blanks come from the text's own indentation and the 4 from tabWidth.
  await expect.poll(indentation).toEqual([true, 4]);
});
