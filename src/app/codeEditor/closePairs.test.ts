// @vitest-environment jsdom
import { expect, test } from "vitest";
import { codeViewOptions } from "./codeViewOptions.ts";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

/** The text after somebody has typed at its "|". */
async function typed(text: string, keys: string, language = "typescript"): Promise<string> {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel(text.replace("|", ""), language);
  const widget = editor.create(document.createElement("div"), { ...codeViewOptions(), model });
  // With the mark taken out, its index is the caret's offset in the model.
  widget.setPosition(model.getPositionAt(text.indexOf("|")));
  // It reads the text while nobody types.
  const { tokenization } = model as typeof model & {
    tokenization: { hasAccurateTokensForLine(line: number): boolean };
  };
  // Whether a quote stands in a string or a comment is known from the tokens, so typing before
  // they are ready could give another result.
  await expect.poll(() => tokenization.hasAccurateTokensForLine(model.getLineCount())).toBe(true);
  // Pairs are closed as single letters are typed, so the keys go in one by one.
  for (const letter of keys) widget.trigger("keyboard", "type", { text: letter });
  const value = model.getValue();
  widget.dispose();
  model.dispose();
  return value;
}

test("what is split or begun anew gets no second end", async () => {
  // The language's own rules come a moment later.
  await expect.poll(() => typed("|", "f({")).toBe("f({})");
  // The first quote ends "one", and the last begins a string that the quote after two already
  // ends.
  expect(await typed('a("one| two", "three");', '" + b + "')).toBe('a("one" + b + " two", "three");');
  // One of the two braces below has no beginning yet, so it serves the new one.
  expect(await typed("function f() {\n|\n}\n}\n", "if (a) {")).toBe("function f() {\nif (a) {\n}\n}\n");
  expect(await typed("| b, c);", "f(")).toBe("f( b, c);");
});

test("other ends further on belong to their own beginnings", async () => {
  await expect.poll(() => typed("|", "f({")).toBe("f({})");
  // The brace below ends the if, so the new one needs its own end.
  expect(await typed("if (a) {\n|\n}\nb({});", "{")).toBe("if (a) {\n{}\n}\nb({});");
  // The apostrophe in the comment ends nothing, and those around a belong together.
  expect(await typed("f(|, 'a', \"b\"); // it's", "'")).toBe("f('', 'a', \"b\"); // it's");
});

test("an end or a quote is written where the next letter belongs to something else", async () => {
  await expect.poll(() => typed("|", "f({")).toBe("f({})");
  // Stepping over the quote that begins "b" would put x into that string.
  expect(await typed('["a", |"b"]', '"x", ')).toBe('["a", "x", "b"]');
  expect(await typed('f("a", "|"b");', 'x", ')).toBe('f("a", "x", "b");');
  // The one parenthesis that stands there ends f, so the one typed for g is written.
  expect(await typed("f(g([|);", "1, 2])")).toBe("f(g([1, 2]));");
});

test("an end that stands there is not written twice", async () => {
  await expect.poll(() => typed("|", "f({")).toBe("f({})");
  expect(await typed("|", "f(g(x), ['a', `b`]);")).toBe("f(g(x), ['a', `b`]);");
  // A comma follows the caret, so there is nothing to step over.
  expect(await typed("f(g(x|, 'b'));", ")")).toBe("f(g(x), 'b'));");
  expect(await typed("f('a|', g('b'));", "b'")).toBe("f('ab', g('b'));");
  expect(await typed("f(g(x|));", "))")).toBe("f(g(x));");
  // The string began a row earlier, and its end is still stepped over.
  expect(await typed("`a\n|`;", "b`")).toBe("`a\nb`;");
});

test("quotes around words of a shell's command come one by one", async () => {
  await expect.poll(() => typed("|", "f(", "shell")).toBe("f()");
  // This quote ends the one before s, so no partner follows.
  expect(await typed("v=$(sed 's/^v//|)", "'", "shell")).toBe("v=$(sed 's/^v//')");
  expect(await typed("v=$(sed |)", "'s/^v//'", "shell")).toBe("v=$(sed 's/^v//')");
  // A word follows directly, so the quote stays alone.
  expect(await typed("cp |../a b", '"', "shell")).toBe('cp "../a b');
});
