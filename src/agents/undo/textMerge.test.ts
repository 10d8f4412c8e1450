/*
 * Checks the text side of an undo without touching any files. The table replays the agent's diffs
 * on the old text with `withEdits`, then lets `mergeText` take the way back in the text as it is
 * now. The last test covers `withoutEdits`, which has only the diffs to go by.
 */
import { expect, it, test } from "vitest";
import { fileDiff } from "../../../tarnwick-orchestrator/agent/fileDiff.ts";
import { type FileText, mergeText, withEdits, withoutEdits } from "./textMerge.ts";

/**
 * Each word becomes a line: "a b" gives "a\nb\n".
 */
const lines = (text: string) => text.split(" ").join("\n").concat("\n");
/**
 * `null` is passed on as it is, and stands for a file that wasn't there.
 */
const diff = (before: string | null, after: string) =>
  fileDiff("a.txt", before && lines(before), lines(after));
const ABC = "a b c d e f g h";

test.each<
  [string, before: string | null, diffs: string[], now: string, undone: string | null, clashes?: boolean]
>([
  ["nobody else was there", ABC, [diff(ABC, "A b c d e f g h")], "A b c d e f g h", ABC],
  [
    "others wrote above and below",
    ABC,
    [diff(ABC, "a b c d E f g h")],
    "x y a b c d E f g H",
    "x y a b c d e f g H",
  ],
  [
    "the agent came back to its own line",
    ABC,
    [diff(ABC, "A b c d e f g h"), diff("A b c d e f g h", "AA b c d e f g h")],
    "AA b c d e f g H",
    "a b c d e f g H",
  ],
  [
    "an earlier edit was undone before the next",
    ABC,
    [diff(ABC, "A b c d e f g h"), diff(ABC, "Z b c d e f g h")],
    "Z b c d e f g h",
    ABC,
  ],
  [
    "others changed the same line",
    ABC,
    [diff(ABC, "A b c d e f g h")],
    "B b c d e f g H",
    "a b c d e f g H",
    true,
  ],
  ["the agent made the file", null, [diff(null, "a b")], "a b", null],
  ["others wrote into the agent's file", null, [diff(null, "a b")], "a b c", null, true],
])("an edit is undone where %s", (_where, before, diffs, now, undone, clashes = false) => {
  const text = (words: string | null): FileText => words && lines(words);
  // `from` is what the file would hold had only the agent written in it. What differs between that
  // and `now` is the others' work, which the merge keeps unless it clashes.
  const from = withEdits(text(before), diffs);
  expect(from).not.toBeUndefined();
  expect(mergeText(text(now), from as FileText, text(before))).toEqual({ text: text(undone), clashes });
});

it("finds its way back without a snapshot, or says that there is none", () => {
  const edit = diff(ABC, "a b c d E f g h");
  expect(withoutEdits(lines("x a b c d E f g h"), [edit])).toBe(lines("x a b c d e f g h"));
  expect(withoutEdits(lines("a b"), [diff(null, "a b")])).toBeNull();
  // "?" stands where the reversed edit has to find "E", so the patch doesn't fit.
  expect(withoutEdits(lines("a b c d ? f g h"), [edit])).toBeUndefined();
  const insertion = "--- a/a.txt\n+++ b/a.txt\n@@ -1,0 +2,2 @@\n+x\n+y\n";
  expect(withEdits("a\nb\n", [insertion])).toBe("a\nx\ny\nb\n");
});
