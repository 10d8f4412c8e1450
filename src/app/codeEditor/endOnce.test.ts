// @vitest-environment jsdom
import { expect, test } from "vitest";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

/** The text after somebody has typed at the beginning of each of its lines. Nothing is added to what is pasted. */
async function typed(
  lines: string,
  text: string,
  { pasted = "", more = "", language = "typescript" } = {},
): Promise<string> {
  const { editor, Selection } = await loadTestCodeEditor();
  const model = editor.createModel(lines, language);
  const widget = editor.create(document.createElement("div"), { model, autoClosingBrackets: "always" });
  // A cursor at the beginning of each line, so "\n" has everything typed twice, and each place
  // must find its own added end.
  widget.setSelections(lines.split("\n").map((_, line) => new Selection(line + 1, 1, line + 1, 1)));
  const type = (letter: string) => widget.trigger("keyboard", "type", { text: letter });
  [...text].forEach(type);
  // Pasting has its own trigger, by which brackets come into the text without an end being added
  // for them.
  widget.trigger("keyboard", "paste", { text: pasted });
  [...more].forEach(type);
  const written = model.getValue();
  widget.dispose();
  model.dispose();
  return written;
}

test("a comment in one line ends once, at each cursor", async () => {
  // The language's own rules come a moment later.
  await expect.poll(() => typed("", "/** It")).toBe("/** It */");
  expect(await typed("\n", "/** It's on. */ on")).toBe("/** It's on. */ on\n/** It's on. */ on");
});

test("blocks end once, lines after their beginning", async () => {
  await expect.poll(() => typed("", "{\na")).toBe("{\n    a\n}");
  // Parentheses, braces and brackets are nested over several lines, and each end is typed by hand.
  // Any added one that stayed would make the result longer than what was typed.
  const text = "on(() => {\nif (a) {\nb([\n1,\n]);\n}\n}, [a]);\n{\n}\n";
  // The widget indents new lines, which the typed text doesn't, so the blanks at the beginning of
  // lines are dropped before comparing.
  expect((await typed("", text)).replace(/^ +/gm, "")).toBe(text);
  expect((await typed("\n", "{\na;\n}")).replace(/^ +/gm, "")).toBe("{\na;\n}\n{\na;\n}");
});

test("a block in a page's script ends once", async () => {
  const write = async (text: string) => (await typed("", text, { language: "html" })).replace(/^ +/gm, "");
  await expect.poll(() => write("<script>\n{\na")).toBe("<script>\n{\na\n}");
  const page = "<script>\nif (on) {\nlight();\n}\n";
  // Polled as well, since the rules for the script within the page may still be on their way.
  await expect.poll(() => write(page)).toBe(page);
});

test("undo brings no second end", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("", "typescript");
  const widget = editor.create(document.createElement("div"), { model });
  for (const text of "{\na\n}") widget.trigger("keyboard", "type", { text });
  // Taking out the added end belongs to the same step of undo as the typing before it. As a step
  // of its own, this undo would put the added end back beside the typed one.
  widget.trigger("keyboard", "undo", null);
  expect(model.getValue()).toBe("{\n    a\n}");
});

test("an end stays when another bracket was ended", async () => {
  await expect.poll(() => typed("", "{\na")).toBe("{\n    a\n}");
  const lines = async (more: string) =>
    (await typed("", "{\n", { pasted: "if (a) {", more })).replace(/^ +/gm, "");
  // The first "}" ends the pasted "if (a) {", for which nothing was added. The added end belongs
  // to the outer brace and has to stay.
  expect(await lines("\n}")).toBe("{\nif (a) {\n}\n}");
  // The second "}" ends the outer brace and takes the place of the added one, so the text is the
  // same as after the first.
  expect(await lines("\n}\n}")).toBe("{\nif (a) {\n}\n}");
  // With both blocks ended, the third "}" has no added end left to replace and stays as an extra
  // one.
  expect(await lines("\n}\n}\n}")).toBe("{\nif (a) {\n}\n}\n}");
});

test("however much is typed, deleted and typed again, little is kept in mind of it", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("", "typescript");
  const widget = editor.create(document.createElement("div"), { model });
  const type = (text: string) => {
    for (const letter of text) widget.trigger("keyboard", "type", { text: letter });
  };
  type("if (a) {\nb();\n}\n");
  // All is selected, so the next letter deletes the finished block, and the marks of its pairs
  // must not live on in the new text.
  widget.setSelection(model.getFullModelRange());
  type("a;\n".repeat(12));
  expect(model.getAllDecorations().length).toBeLessThan(50);
  // Each round opens a pair over two lines, for which a mark is kept, and then undoes it. Marks
  // left behind on emptied text would add up from round to round.
  for (let times = 0; times < 12; times++) {
    type("{\n");
    widget.trigger("keyboard", "undo", null);
  }
  expect(model.getAllDecorations().length).toBeLessThan(50);
});
