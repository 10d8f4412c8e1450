// @vitest-environment jsdom
import { mkdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, expect, it } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { updateEditorSettings } from "../../services/settings/editorSettings.ts";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { resolveInModel } from "./resolveInModel.ts";

/**
 * Holds the repositories of the last two tests, under different names so that neither meets files
 * of the other.
 */
const workspace = await openTestWorkspace();
// Loading the editor gets two minutes of its own here, so that it doesn't use up the time limit of
// the first test.
beforeAll(loadTestCodeEditor, 120_000);

const FILE = "a é.txt";
/**
 * The four equal lines in the middle keep a change of the first line and one of the last in
 * separate conflicts, so that one can be settled while the other keeps its marks.
 */
const lines = (first: string, last: string) => `${first}\n2\n3\n4\n5\n${last}\n`;

it("ends a file as the side does that was taken", async () => {
  const { editor } = await loadTestCodeEditor();
  const sides = { ours: "a\nours", theirs: "a\ntheirs\n", markSize: 7 };
  for (const [choice, result] of [
    ["current", sides.ours],
    ["incoming", sides.theirs],
  ] as const) {
    const model = editor.createModel("a\n<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> other\n");
    resolveInModel(model, choice, sides);
    expect(model.getValue()).toBe(result);
    model.dispose();
  }
});

it("leaves each line its own end", async () => {
  const { editor } = await loadTestCodeEditor();
  const { LineEnds } = await import("../../app/documents/lineEnds.ts");
  const sides = { ours: "a\no\rp\n", theirs: "a\nt\n", markSize: 7 };
  // Mixed ends on purpose: "\r\n", "\n" and a lone "\r", which Monaco counts as a line end too, so
  // "o" and "p" are two lines in the model.
  const text = "a\r\n<<<<<<< HEAD\no\rp\r\n=======\nt\r\n>>>>>>> other\nb\r\nc\n";
  for (const [choice, result] of [
    ["current", "a\r\no\rp\r\nb\r\nc\n"],
    ["incoming", "a\r\nt\r\nb\r\nc\n"],
    ["both", "a\r\no\rp\r\nt\r\nb\r\nc\n"],
  ] as const) {
    const model = editor.createModel(text);
    // Has to be built while the model and `text` still agree. The model itself holds one kind of
    // line end, so the mixed ones can only be checked through `ends`.
    const ends = new LineEnds(model, text);
    resolveInModel(model, choice, sides);
    expect(ends.text).toBe(result);
    model.dispose();
  }
});

it("knows what somebody has put right, in part or not yet saved, from what git wrote", async () => {
  const { isResolvedByHand, listWithoutMarks } = await import("./resolvedByHand.ts");
  const { openDocument } = await import("../../app/documents/documents.ts");
  // Keeps the text that is set in the model further down from being saved by itself, so that
  // isResolvedByHand has to see to it.
  updateEditorSettings({ autoSave: "off" });
  const root = createRepository(workspace, "by hand", { [FILE]: lines("base", "base"), "a.png": "\0" });
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { [FILE]: lines("theirs", "theirs"), "a.png": "\0theirs" });
  git(root, "commit", "-qam", "theirs");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { [FILE]: lines("ours", "ours"), "a.png": "\0ours" });
  git(root, "commit", "-qam", "ours");
  // git exits with an error when a merge stops at conflicts, and that is what's wanted here.
  expect(() => git(root, "merge", "other")).toThrow();
  // A picture has no marks to go by, so the answer rests on whether the file is still as the merge
  // left it.
  expect(await isResolvedByHand("a.png", root)).toBe(false);
  writeFiles(root, { "a.png": "\0both" });
  expect(await isResolvedByHand("a.png", root)).toBe(true);

  const written = readFileSync(path.join(root, FILE), "utf8");
  // Without the "g" flag only the first conflict is replaced; the second keeps its marks.
  const oneLeft = written.replace(/<{7}[^>]*>{7} other/, "both");
  expect(await isResolvedByHand(FILE, root)).toBe(false);
  // A text with marks left still counts as work by hand once it differs from what git wrote. A
  // text equal to one side doesn't, as taking a side loses nothing then.
  for (const [text, byHand] of [
    [oneLeft, true],
    [written, false],
    [lines("ours", "ours"), false],
  ] as const) {
    writeFiles(root, { [FILE]: text });
    expect(await isResolvedByHand(FILE, root)).toBe(byHand);
  }
  writeFiles(root, { [FILE]: written });
  // Opened is only a part of the repository, beside which the file lies.
  const part = path.join(root, "packages/app");
  mkdirSync(part, { recursive: true });
  const beside = `../../${FILE}`;
  expect(await isResolvedByHand(beside, part)).toBe(false);
  const document = await openDocument({ root: part, path: beside });
  // Both ways to name the file must lead to one document, or the text set below would be missed
  // under the other name.
  expect(await openDocument({ root, path: FILE })).toBe(document);
  document.model.setValue(lines("both", "both"));
  expect(await isResolvedByHand(beside, part)).toBe(true);
  // Longer marks, as .gitattributes may ask for.
  writeFiles(root, { "long.txt": written.replace(/^([<=>])\1{6}/gm, (mark) => mark.repeat(2)) });
  // The marks are 14 signs long now. Until the attribute below says so, they don't count as marks
  // and the file is listed.
  expect(await listWithoutMarks(["../../long.txt"], part)).toEqual(["../../long.txt"]);
  writeFiles(root, { ".gitattributes": "long.* conflict-marker-size=14\n" });
  expect(await listWithoutMarks(["../../long.txt"], part)).toEqual([]);
  writeFiles(root, { "lock.json": "line\n".repeat(300_000) });
  // These reach the list in different ways: a text with its marks gone, one of 1.5 MB, one that
  // doesn't exist and one that is no text. The folder added below can't be read as a file and must
  // be missing from the answer.
  const settled = [beside, "../../lock.json", "../../deleted.txt", "../../a.png"];
  expect(await listWithoutMarks([...settled, "../../packages"], part)).toEqual(settled);
});

it("knows whether a side lacks what only the other has changed", async () => {
  const { lacksJoinedLines } = await import("./resolvedByHand.ts");
  const root = createRepository(workspace, "one side", { [FILE]: lines("base", "base") });
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { [FILE]: lines("theirs", "theirs").trimEnd() });
  git(root, "commit", "-qam", "theirs");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { [FILE]: lines("ours", "base") });
  git(root, "commit", "-qam", "ours");
  expect(() => git(root, "merge", "other")).toThrow();
  // Only the first line is in conflict. The last was changed by "theirs" alone, so git has joined
  // it, and taking "ours" whole would bring "base" back there.
  expect(await lacksJoinedLines(FILE, "ours", root)).toBe(true);
  expect(await lacksJoinedLines(FILE, "theirs", root)).toBe(false);
});
