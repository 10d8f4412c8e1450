// @vitest-environment jsdom
import { format } from "prettier";
import { expect, it } from "vitest";
import { loadTestCodeEditor } from "../codeEditor/testing/codeEditor.ts";
import { TextHistory } from "./textHistory.ts";

/**
 * Drives `TextHistory` on real editor models: a user's steps are made first, others' text then
 * comes in through `write` or `format`, and undo and redo on the model must move only the user's
 * part. The history is created before the steps are taken back, as its constructor replaces `undo`
 * and `redo` on the model. Expected texts come from a run without others, from literals, or from
 * applying the others' change to recorded texts.
 */
const START = `export function a(x: number) {
  return x;
}

export function b() {
  const y = a(2);
  return y;
}
`;

/**
 * Changes the text on both sides of the typing: the new top line shifts every offset below it, and
 * `a(2)` stands in the function after it. No typed sample contains `a(2)`, so `replace` always
 * hits the one from `START`.
 */
const writeAbove = async (text: string) => `// top\n${text.replace("a(2)", "a(3)")}`;
const tidy = (text: string) => format(text, { parser: "typescript" });

const TYPED = [
  "const o = {a: 1, b: 'x'}",
  "if (x > 1) { x = 2 }",
  "someFunction('a very long first argument of it', 'second argument', [1, 2, 3], {a: 1})",
  "test('a', () => {\nexpect(1);\n});",
];

it.each(
  TYPED.flatMap((typed) =>
    (["elsewhere", "as a formatter", "both"] as const).map((where) => ({ typed, where })),
  ),
)("takes each step back as if others hadn't written $where: $typed", async ({ typed, where }) => {
  const { editor } = await loadTestCodeEditor();
  // Types, lets the others write if asked, then undoes everything and returns the text after each
  // undo, latest step first. Each run has its own model, so the two lists can be compared entry by
  // entry.
  const stepsBack = async (areOthersHere: boolean) => {
    const model = editor.createModel(START, "typescript");
    const widget = editor.create(document.createElement("div"), { model });
    const missed: string[] = [];
    const history = new TextHistory(model, () => missed.push(model.getValue()));
    widget.setPosition({ lineNumber: 2, column: 12 });
    // One key at a time, so that the editor's own bracket closing, indentation and grouping into
    // steps take part.
    for (const text of `\n${typed}`) widget.trigger("keyboard", "type", { text });
    // The formatter has to come first: a plain `write` marks the last step as made for another
    // text, and `isPart` would then no longer join it.
    if (areOthersHere && where !== "elsewhere") history.write(await tidy(model.getValue()), { isPart: true });
    if (areOthersHere && where !== "as a formatter") history.write(await writeAbove(model.getValue()));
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
  const isAbove = where !== "as a formatter";
  // The formatter adds nothing to what is expected, since its changes go away with the last typed
  // step.
  const expected = await Promise.all(alone.map((text) => (isAbove ? writeAbove(text) : text)));
  expect(await stepsBack(true)).toEqual(expected);
});

it("keeps the end of a line behind which others have written", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("", "typescript");
  const history = new TextHistory(model, () => {});
  const insert = (text: string, lineNumber: number, column: number) => {
    const range = {
      startLineNumber: lineNumber,
      startColumn: column,
      endLineNumber: lineNumber,
      endColumn: column,
    };
    model.pushStackElement();
    model.pushEditOperations([], [{ range, text }], () => null);
  };
  insert("f() {}", 1, 1);
  insert("\n  \n", 1, 6);
  insert("// todo", 2, 3);
  history.write("f() {\n  g();\n}");
  await model.undo();
  await model.undo();
  expect(model.getValue()).toBe("f() {\n  g();\n}");
  model.dispose();
});

it("takes back what was typed above a step that has changed nothing, as a bracket that was there already", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("a\n", "plaintext");
  const history = new TextHistory(model, () => expect.unreachable());
  for (const texts of [["own\n"], ["}", ""], ["last\n"]]) {
    model.pushStackElement();
    let endColumn = 1;
    // For `}` and then an empty text, `endColumn` goes from 1 to 2, so the second edit removes the
    // bracket again within the same step. That step ends without any change, and the text noted
    // for it must pass on to the step below.
    for (const text of texts) {
      const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn };
      model.pushEditOperations([], [{ range, text }], () => null);
      endColumn += text.length;
    }
  }
  const end = `theirs\n${model.getValue()}`;
  history.write(end);
  while (model.canUndo()) await model.undo();
  expect(model.getValue()).toBe("theirs\na\n");
  while (model.canRedo()) await model.redo();
  expect(model.getValue()).toBe(end);
  model.dispose();
});

it("leaves a new line whole in which others have changed a word", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("a\nz\n", "typescript");
  const widget = editor.create(document.createElement("div"), { model });
  const left: string[] = [];
  const history = new TextHistory(model, () => left.push(model.getValue()));
  widget.setPosition({ lineNumber: 1, column: 2 });
  for (const text of "\nconst last = items") widget.trigger("keyboard", "type", { text });
  const changed = model.getValue().replace("items", "orders");
  history.write(changed);
  // Ends because a step that can't be taken back is dropped from the undo steps.
  while (model.canUndo()) await model.undo();
  // How many steps the typing makes is up to the editor, so the set only asks for at least one
  // report, with the text unchanged each time.
  expect([model.getValue(), new Set(left)]).toEqual([changed, new Set([changed])]);
  widget.dispose();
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
  // The semicolon lands exactly where ` + c` has to come back, so redo first takes the formatting
  // back. That is why the expected line has none.
  history.format("a = b;\n");
  await model.redo();
  expect(model.getValue()).toBe("a = b + c\n");
});

it("goes back and forth as if alone, however alike the lines are, while others write elsewhere", async () => {
  const { editor } = await loadTestCodeEditor();
  let seed = 7;
  // A fixed seed gives the same trials in every run, so a failing trial number can be repeated.
  // The first draw is about 0.597, which makes `1 + random(5)` three steps in trial 0.
  const random = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
  const functions = Array.from(
    { length: 20 },
    (_, index) => `function f${index}() {\n  g({\n    a: 1,\n  });\n}\n`,
  );
  for (let trial = 0; trial < 300; trial++) {
    const model = editor.createModel(functions.join("\n"), "plaintext");
    const texts = [model.getValue()];
    const history = new TextHistory(model, () => expect.unreachable());
    for (let step = 1 + random(5); step > 0; step--) {
      const line = 40 + random(12);
      const [end, size] = [line + random(6), random(model.getLineLength(line))];
      const block = { startLineNumber: line, startColumn: 1, endLineNumber: end, endColumn: 1 };
      const word = { startLineNumber: line, startColumn: 1 + size, endLineNumber: line, endColumn: 1 + size };
      const from = { ...block, startLineNumber: line - 20 - random(9), endLineNumber: end - 20 };
      // In turn: copies of lines from further up, which make neighbours look alike, whole lines
      // removed, a word put in, and a line split.
      const edits = [
        { range: { ...block, endLineNumber: line }, text: model.getValueInRange(from) },
        { range: block, text: "" },
        { range: word, text: `own${step}` },
        { range: word, text: "\n" },
      ];
      const edit = edits[random(edits.length)] as (typeof edits)[0];
      // Removing from `line` to the same `line` changes nothing. Skipping it keeps one entry in
      // `texts` for each step.
      if (model.getValueInRange(edit.range) === edit.text) continue;
      model.pushStackElement();
      model.pushEditOperations([], [edit], () => null);
      texts.push(model.getValue());
    }
    let at = texts.length - 1;
    // Undoing part of the way first means that the others may write while steps wait in both
    // directions.
    const back = random(texts.length);
    for (; at > back; at--) await model.undo();
    const place = [2, 17][random(2)];
    const withOthers = (text: string) =>
      text.replace(`function f${place}() {\n`, `function others() {\n  f();\n}\n\nfunction f${place}(x) {\n`);
    history.write(withOthers(model.getValue()));
    for (let steps = 0; steps < 10; steps++) {
      const way = random(2) && at < texts.length - 1 ? "redo" : "undo";
      if (way === "undo" && at === 0) continue;
      at += way === "redo" ? 1 : -1;
      await model[way]();
      // `at` is the index of the user's own state, so the others' change applied to that recorded
      // text is the whole expected result.
      expect(model.getValue(), `trial ${trial}`).toBe(withOthers(texts[at] ?? ""));
    }
    model.dispose();
  }
});
