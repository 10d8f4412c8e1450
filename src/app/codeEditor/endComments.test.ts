// @vitest-environment jsdom
import { expect, test } from "vitest";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

test("a comment in one line ends once, at each cursor", async () => {
  const { editor, Selection } = await loadTestCodeEditor();
  const typed = async (lines: string, text: string) => {
    const model = editor.createModel(lines, "typescript");
    const widget = editor.create(document.createElement("div"), { model });
    // One cursor at the beginning of each line; "\n" makes two lines and so two cursors.
    widget.setSelections(lines.split("\n").map((_, line) => new Selection(line + 1, 1, line + 1, 1)));
    for (const letter of text) widget.trigger("keyboard", "type", { text: letter });
    const written = model.getValue();
    widget.dispose();
    model.dispose();
    return written;
  };
  // The language's own rules come a moment later.
  await expect.poll(() => typed("", "/** It")).toBe("/** It */");
  expect(await typed("\n", "/** It's on. */ on")).toBe("/** It's on. */ on\n/** It's on. */ on");
});
