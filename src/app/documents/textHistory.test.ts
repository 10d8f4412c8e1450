// @vitest-environment jsdom
import { format } from "prettier";
import { expect, it } from "vitest";
import { loadTestCodeEditor } from "../codeEditor/testing/codeEditor.ts";
import { TextHistory } from "./textHistory.ts";

const START = `export function a(x: number) {
  return x;
}

export function b() {
  const y = a(2);
  return y;
}
`;

const writeAbove = async (text: string) => `// top\n${text.replace("a(2)", "a(3)")}`;
const tidy = (text: string) => format(text, { parser: "typescript" });
/** Signs and blanks may be those of the formatter. */
const wordsOf = (text: string) => text.replace(/[\s;,'"]/g, "");

const TYPED = [
  "const o = {a: 1, b: 'x'}",
  "if (x > 1) { x = 2 }",
  "someFunction('a very long first argument of it', 'second argument', [1, 2, 3], {a: 1})",
  "test('a', () => {\nexpect(1);\n});",
];

it.each(
  TYPED.flatMap((typed) => [
    { typed, name: "elsewhere", others: writeAbove, seen: (text: string) => text },
    { typed, name: "as a formatter", others: tidy, seen: wordsOf },
    { typed, name: "both", others: async (text: string) => tidy(await writeAbove(text)), seen: wordsOf },
  ]),
)("takes each step back as if others hadn't written $name: $typed", async ({ typed, others, seen }) => {
  const { editor } = await loadTestCodeEditor();
  const stepsBack = async (areOthersHere: boolean) => {
    const model = editor.createModel(START, "typescript");
    const widget = editor.create(document.createElement("div"), { model });
    const missed: string[] = [];
    const history = new TextHistory(model, () => missed.push(model.getValue()));
    widget.setPosition({ lineNumber: 2, column: 12 });
    for (const text of `\n${typed}`) widget.trigger("keyboard", "type", { text });
    if (areOthersHere) history.write(await others(model.getValue()));
    const end = model.getValue();
    const texts: string[] = [];
    while (model.canUndo()) {
      await model.undo();
      texts.push(model.getValue());
    }
    while (model.canRedo()) await model.redo();
    expect([model.getValue(), missed]).toEqual([end, []]);
    widget.dispose();
    model.dispose();
    return texts;
  };
  const alone = await stepsBack(false);
  const isAbove = others !== tidy;
  const expected = await Promise.all(alone.map((text) => (isAbove ? writeAbove(text) : text)));
  expect((await stepsBack(true)).map(seen)).toEqual(expected.map(seen));
});

it("goes forth again after the text was tidied", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("a\n", "typescript");
  const history = new TextHistory(model, () => {});
  const insert = (text: string, column: number) => {
    const range = { startLineNumber: 1, startColumn: column, endLineNumber: 1, endColumn: column };
    model.pushStackElement();
    model.pushEditOperations([], [{ range, text }], () => null);
  };
  insert(" = b", 2);
  insert(" + c", 6);
  await model.undo();
  await history.tidy(async () => insert(";", 6));
  await model.redo();
  expect(model.getValue()).toBe("a = b + c;\n");
});
