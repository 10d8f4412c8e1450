// @vitest-environment jsdom
import { expect, test } from "vitest";
import { SentTexts } from "../../../tarnwick-orchestrator/languages/sentTexts.ts";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { forgetSent, sentText } from "./sentTexts.ts";

// Three edits a round bring the 600 rounds past MOST_CHANGES, so the following is dropped and
// begun anew on the way, and the service has to take a whole text again in between.
test("the service knows each text as it stands, though only changes are sent", async () => {
  const { editor, Range } = await loadTestCodeEditor();
  const model = editor.createModel("one\ntwo\nthree\n", "typescript");
  const service = new SentTexts();
  // Reading moves the service on as well: the first message carries the text and a base, later
  // ones the base and the changes since.
  const read = () => service.read(sentText(model));
  expect(read()).toBe(model.getValue());
  const at = (line: number, from: number, to: number, text: string) => ({
    range: new Range(line, from, line, to),
    text,
  });
  // At several carets at once, over and over, and what an undo takes back.
  for (let time = 0; time < 600; time++) {
    model.pushEditOperations([], [at(1, 1, 2, `${time}`), at(3, 2, 4, "🙂"), at(2, 1, 1, "\n")], () => null);
    if (time % 50 === 0) expect(read()).toBe(model.getValue());
    if (time % 70 === 0) await model.undo();
  }
  expect(read()).toBe(model.getValue());
  // An empty text shows that the model is still followed, so the read before went by changes. The
  // new line ending after this drops the following.
  expect(sentText(model).text).toBe("");
  model.setEOL(editor.EndOfLineSequence.CRLF);
  expect(read()).toBe(model.getValue());
  // A service that never got the base can't build on changes alone. Once forgotten, the text goes
  // out whole again.
  expect(new SentTexts().read(sentText(model))).toBeUndefined();
  forgetSent(model);
  expect(new SentTexts().read(sentText(model))).toBe(model.getValue());
});
