// @vitest-environment jsdom
import { expect, test } from "vitest";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

test("JSON has its colours, but for lines of packed data", async () => {
  const { editor } = await loadTestCodeEditor();
  // The answer has a list of tokens for each line, and these texts have only one line.
  const coloursOf = (text: string) => editor.tokenize(text, "json")[0]?.map(({ type }) => type);
  // The escaped quote must not end the key, and the colon within "b:" must not turn a value into a
  // key.
  const text = String.raw`{"a\"": ["b:", -1.5e3, null]} // c`;
  await expect
    .poll(() => coloursOf(text)?.filter((type) => type !== "source.json"))
    .toEqual(
      [
        "delimiter.bracket string.key delimiter.colon",
        "delimiter.array string.value delimiter.comma number delimiter.comma keyword delimiter.array",
        "delimiter.bracket comment.line",
      ].flatMap((part) => part.split(" ").map((type) => `${type}.json`)),
    );
  // The line has 40,003 characters and comes back as a single token, not one for each number and
  // comma.
  expect(coloursOf(`[${"1,".repeat(20_000)}1]`)).toHaveLength(1);
});
