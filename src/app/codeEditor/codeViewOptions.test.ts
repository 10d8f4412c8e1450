// @vitest-environment jsdom
import { expect, test } from "vitest";
import { codeViewOptions } from "./codeViewOptions.ts";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

/** The text after somebody has typed at its "|". */
async function typed(text: string, keys: string): Promise<string> {
  // Each run gets a model and a widget of its own and disposes of both at the end, so no text or
  // setting of one row reaches the next.
  const { editor } = await loadTestCodeEditor();
  // Only the first "|" is taken out. No letter before it is removed, so its index in the marked
  // text is also the cursor's offset in the model: in "f(g(x|, 'b'));" it is 5, which makes column
  // 6.
  const model = editor.createModel(text.replace("|", ""), "typescript");
  const widget = editor.create(document.createElement("div"), { ...codeViewOptions(), model });
  widget.setPosition(model.getPositionAt(text.indexOf("|")));
  // It reads the text while nobody types.
  const { tokenization } = model as typeof model & {
    tokenization: { hasAccurateTokensForLine(line: number): boolean };
  };
  // Whether a quote closes depends on what the tokenizer knows of the place, so the last line must
  // be read before the first key.
  await expect.poll(() => tokenization.hasAccurateTokensForLine(model.getLineCount())).toBe(true);
  // The letters go in singly, as from a keyboard, since closing and typing over are decided anew
  // before each one.
  for (const letter of keys) widget.trigger("keyboard", "type", { text: letter });
  const value = model.getValue();
  widget.dispose();
  model.dispose();
  return value;
}

// Each row holds a name, the text with its cursor, the keys and the whole text afterwards. In "put
// around code" the line already has the ")" that belongs to the typed "f(", so no second one may
// appear.
test.each([
  [
    "begun anew above its old end",
    "function f() {\n|\n}\n}\n",
    "if (a) {",
    "function f() {\nif (a) {\n}\n}\n",
  ],
  ["put around code", "| b, c);", "f(", "f( b, c);"],
  ["beside other ends", "if (a) {\n|\n}\nb({});", "{", "if (a) {\n{}\n}\nb({});"],
  ["beside other strings", "f(|, 'a', \"b\"); // it's", "'", "f('', 'a', \"b\"); // it's"],
  ["typed whole", "|", "f(g(x), ['a', `b`]);", "f(g(x), ['a', `b`]);"],
  ["with its end there", "f(g(x|, 'b'));", ")", "f(g(x), 'b'));"],
  ["a string with its end there", "f('a|', g('b'));", "b'", "f('ab', g('b'));"],
  ["with all ends there", "f(g(x|));", "))", "f(g(x));"],
  ["a template with its end there", "`a\n|`;", "b`", "`a\nb`;"],
])("a pair closes once: %s", async (_, text, keys, whole) => {
  // The language's own rules come a moment later.
  await expect.poll(() => typed("|", "f({")).toBe("f({})");
  // The whole text is compared, so an end too many fails just as one too few does.
  expect(await typed(text, keys)).toBe(whole);
});
