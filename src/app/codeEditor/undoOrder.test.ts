// @vitest-environment jsdom
import { expect, it } from "vitest";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";
import { followStep, putAfterSteps, type StepPlace } from "./undoOrder.ts";

// Builds 200 random undo histories in editor models and moves a random step of each to the end of
// its history. After a move the text must be unchanged, undoing that one step must remove its word
// alone, and redoing must bring the same text back. Whether or not it moved, each followed step is
// then undone down to the text at the start.
it("makes any step the last one, unless others build on it, and changes no text by that", async () => {
  await loadTestCodeEditor();
  const { editor } = await (await import("./loadCodeEditor.ts")).loadCodeEditor();
  let seed = 3;
  // A seeded generator instead of Math.random, so that each run meets the same histories. The
  // result is a whole number from 0 up to, but not including, `below`.
  const random = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
  const seen = { moved: 0, stayed: 0 };
  for (let trial = 0; trial < 200; trial++) {
    const start = "0123456789\n".repeat(8);
    const model = editor.createModel(start, "text");
    const steps: (StepPlace & { word: string })[] = [];
    for (let count = 2 + random(5); count > 0; count--) {
      const before = model.getAlternativeVersionId();
      const word = `<${count}>`;
      const edits = Array.from({ length: 1 + random(2) }, (_, index) => {
        const [line, column] = [1 + random(3) + index * 4, 1 + random(8)];
        const range = {
          startLineNumber: line,
          startColumn: column,
          endLineNumber: line,
          endColumn: column + random(2),
        };
        return { range, text: word + (random(2) ? "\n" : "") };
      });
      // Some steps only move the cursor.
      const isEmpty = random(5) === 0;
      // The stops on both sides keep these edits a step of their own, apart from the trials before
      // and after.
      model.pushStackElement();
      model.pushEditOperations([], isEmpty ? [] : edits, () => null);
      model.pushStackElement();
      const after = model.getAlternativeVersionId();
      if (!isEmpty) steps.push(followStep(model, { before, after, word }));
    }
    const end = model.getValue();
    const undo = async ({ after }: StepPlace) => {
      // `after` is read from the place at the time of the call, so it is the version that the step
      // has since its move.
      while (model.getAlternativeVersionId() >= after) await model.undo();
    };
    const step = steps[random(steps.length)];
    if (step && putAfterSteps(model, step)) {
      seen.moved++;
      expect(model.getValue()).toBe(end);
      await undo(step);
      const text = model.getValue();
      expect(text).not.toContain(step.word);
      // A later step may have overwritten a word, so only words that were still there at the end
      // are looked for.
      for (const { word } of steps)
        if (word !== step.word && end.includes(word)) expect(text).toContain(word);
      while (model.canRedo()) await model.redo();
      expect(model.getValue()).toBe(end);
    } else seen.stayed++;
    // A move renumbers the followed places, so the order of undoing comes from their present
    // versions and not from the order in which they were made.
    for (const each of steps.toSorted((one, other) => other.after - one.after)) {
      await undo(each);
      expect(model.getAlternativeVersionId()).toBe(each.before);
      expect(model.getValue()).not.toContain(each.word);
    }
    while (model.canUndo()) await model.undo();
    expect(model.getValue()).toBe(start);
    model.dispose();
  }
  // Both outcomes have to occur more than ten times, or the checks above would have proved little.
  expect(Math.min(...Object.values(seen))).toBeGreaterThan(10);
});
