// @vitest-environment jsdom
import { expect, test } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { enterText, keepEarlyKey, keepEarlyPaste } from "./earlyKeys.ts";

test("keys pressed before a text is there do what they would have done in it", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("light();\ndark();\n", "typescript");
  const widget = editor.create(document.createElement("div"), { model });
  const press = (key: string, ctrlKey = false, shiftKey = false) =>
    keepEarlyKey(new KeyboardEvent("keydown", { key, ctrlKey, shiftKey }));
  press("End", true);
  // The second “n” is deleted again, which leaves “on;” and a new line at the end of the text.
  for (const key of ["o", "n", "n", "Backspace", ";", "Enter"]) press(key);
  press("Home", true);
  for (const key of ["ArrowDown", "End", "/", "/"]) press(key);
  // Neither a move nor a command of the text, so it is not kept; otherwise an “s” would follow
  // “dark();//”.
  press("s", true);
  // The arrow steps back before “y” and Delete removes it, so the indented line holds just “x”
  // when the paste comes.
  for (const key of ["Enter", "Tab", "x", "y", "ArrowLeft", "Delete"]) press(key);
  const clipboardData = { getData: () => "one\ntwo" } as unknown as DataTransfer;
  keepEarlyPaste({ clipboardData, preventDefault() {} });
  // Selects the last letter of the pasted “two”, which the “p” then replaces: “twp”.
  press("ArrowLeft", false, true);
  press("p");
  await enterText(widget);
  expect(model.getValue()).toBe("light();\ndark();//\n    xone\ntwp\non;\n");
});
