// @vitest-environment jsdom
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { renderHook } from "@testing-library/react";
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { openGitHubRemote, setGitHubHost } from "../../services/github/index.ts";
import { DEFAULT_EDITOR_SETTINGS, updateEditorSettings } from "../../services/settings/editorSettings.ts";
import { startFakeGitHub } from "../../services/testing/fakeGitHub.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { editorOptionsFromSettings } from "../codeEditor/editorOptions.ts";
import type { FormatterRequest } from "../codeEditor/formatText.ts";
import { loadTestCodeEditor } from "../codeEditor/testing/codeEditor.ts";
import type { TextDocument } from "./textDocument.ts";

/**
 * Awaited at the top level, so that `root` is known before a test or a helper asks for a path.
 */
const { folder: root } = await openTestWorkspace();
// Runs the formatter in the test's own thread instead of a worker. Vitest lifts `vi.mock` above
// the imports, which is why `formatText` is loaded inside the function, when it is first called.
vi.mock("../workerCalls.ts", () => ({
  createWorkerClient: () => async (request: FormatterRequest) => {
    const { formatText } = await import("../codeEditor/formatText.ts");
    return formatText(request.code, request.options);
  },
}));
const at = (name: string) => path.join(root, name);
const read = (name: string) => readFileSync(at(name), "utf8");

let documents: typeof import("./documents.ts");
let moves: typeof import("./fileMoves.ts");
// These modules are loaded here, once the test editor is there; the import of `TextDocument` above
// is a type and loads nothing.
beforeAll(async () => {
  await loadTestCodeEditor();
  documents = await import("./documents.ts");
  moves = await import("./fileMoves.ts");
});

/**
 * A delay of 20 ms lets tests of saving by itself end soon. Before each test it is off, so a test
 * that wants it has to say so.
 */
const setAutoSave = (autoSave: "off" | "afterDelay") => updateEditorSettings({ autoSave, autoSaveDelay: 20 });
beforeEach(() => setAutoSave("off"));
afterEach(() => vi.restoreAllMocks());

/**
 * Inserts text at a point, counted from 1, without a widget. `pushStackElement` closes the step
 * before, so that every call can be undone by itself; without it two calls could melt into one
 * step and the counts of undo steps below would be wrong. `type(document, " one", 2, 2)` turns the
 * line "b" into "b one".
 */
const type = ({ model }: TextDocument, text: string, line = 1, column = 1) => {
  model.pushStackElement();
  model.pushEditOperations(
    [],
    [{ range: { startLineNumber: line, startColumn: column, endLineNumber: line, endColumn: column }, text }],
    () => null,
  );
};
const open = (name: string) => documents.openDocument({ root, path: name });
/**
 * Changes the disk first and tells of it afterwards, as the listeners may look at the file. With
 * null for `to` the file is deleted.
 */
const move = (from: string, to: string | null) => {
  if (to) renameSync(at(from), at(to));
  else rmSync(at(from));
  moves.tellFileMove({ from: at(from), to: to && at(to) });
};

// Nothing is saved on the way: "X" goes along to z.txt, "Y" is put before it there, and c.txt ends
// up with "YXstart". The file itself still says "start" until the save at the end.
it("takes unsaved text along when a file is renamed, and back", async () => {
  writeFileSync(at("c.txt"), "start\n");
  type(await open("c.txt"), "X");
  move("c.txt", "z.txt");
  type(await open("z.txt"), "Y");
  move("z.txt", "c.txt");
  const document = await open("c.txt");
  expect([document.text, document.state.dirty]).toEqual(["YXstart\n", true]);
  await document.save();
  expect(read("c.txt")).toBe("YXstart\n");
});

it("keeps what somebody types without a pause", async () => {
  const { findUnsavedText } = await import("./unsavedTexts.ts");
  writeFileSync(at("flow.txt"), "\n");
  const document = await open("flow.txt");
  // `Date` is faked together with the timers, so that the clock and the timeouts agree on how much
  // time has passed.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  try {
    // Fifty letters, 100 ms apart, make five seconds without a longer pause. Storing that started
    // its wait anew with each letter would have kept nothing by then. More than 40 of the 51
    // characters must be there, which leaves about the last second to be missing.
    for (let typed = 0; typed < 50; typed++) {
      type(document, "x");
      vi.advanceTimersByTime(100);
    }
    expect(findUnsavedText({ root, path: "flow.txt" })?.text.length).toBeGreaterThan(40);
  } finally {
    vi.useRealTimers();
  }
  await document.save();
});

it("tells of a text that is too large to be kept, and keeps the others", async () => {
  const { countUnkeptTexts } = await import("./unsavedTexts.ts");
  // 600,000 rows of four characters make 2.4 million, more than is kept for one text.
  writeFileSync(at("large.txt"), "row\n".repeat(600_000));
  writeFileSync(at("small.txt"), "start\n");
  const [large, small] = [await open("large.txt"), await open("small.txt")];
  type(large, "X");
  expect([countUnkeptTexts(), large.state.isTooLarge]).toEqual([1, true]);
  type(small, "Y");
  // The event of a closing window makes the texts be stored at once. The small one must get there
  // although the large one could not be kept.
  window.dispatchEvent(new Event("pagehide"));
  expect(small.state.isTooLarge).toBe(false);
  expect(localStorage.getItem(`tarnwick.editor.unsaved:${at("small.txt")}`)).toContain("Ystart");
  await Promise.all([large.save(), small.save()]);
  expect(countUnkeptTexts()).toBe(0);
});

it("belongs to the folder that is open by now, with the text as it was left", async () => {
  mkdirSync(at("part"));
  writeFileSync(at("part/lamp.py"), "lit = True\n");
  const inPart = await documents.openDocument({ root: at("part"), path: "lamp.py" });
  type(inPart, "# Coast\n");
  const document = await open("part/lamp.py");
  // It has to be the same object: a second document for the file would have a text and an undo
  // history of its own. What changes is `place`, from "lamp.py" in the inner folder to
  // "part/lamp.py" in the outer one.
  expect(document).toBe(inPart);
  expect(document.place).toEqual({ root, path: "part/lamp.py" });
  await document.save();
  expect(read("part/lamp.py")).toBe("# Coast\nlit = True\n");
});

it("says when a drive is gone, and saves by itself once it is back", async () => {
  mkdirSync(at("drive"));
  writeFileSync(at("drive/notes.txt"), "start\n");
  const document = await documents.openDocument({ root: at("drive"), path: "notes.txt" });
  type(document, "X");
  // The whole folder goes, not just the file. The document then reports an error and tries again
  // later, instead of calling the file deleted.
  renameSync(at("drive"), at("away"));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    await document.save();
    expect(document.state.error).toContain("If it lies on a drive or another computer, connect that again.");
    renameSync(at("away"), at("drive"));
    // Ten seconds of fake time let the waiting attempt start. It works on the real disk, so its
    // end is awaited with real timers, after the `finally`.
    vi.advanceTimersByTime(10_000);
  } finally {
    vi.useRealTimers();
  }
  await vi.waitFor(() => expect(document.state).toMatchObject({ dirty: false, error: null }));
  expect(read("drive/notes.txt")).toBe("Xstart\n");
});

// A deletion that the app is told of drops the unsaved "X". The new file with the old name must
// not inherit it, even though its content is the same as before.
it("shows a file that was deleted and came back as it is on disk", async () => {
  writeFileSync(at("gone.txt"), "start\n");
  type(await open("gone.txt"), "X");
  move("gone.txt", null);
  writeFileSync(at("gone.txt"), "start\n");
  const document = await open("gone.txt");
  expect([document.text, document.state.dirty]).toEqual(["start\n", false]);
});

it("shows what was typed into a file that another program has deleted since", async () => {
  const { findUnsavedText, keepUnsavedText } = await import("./unsavedTexts.ts");
  const place = { root, path: "removed.txt" };
  // As the last window has left it.
  keepUnsavedText({ ...place, text: "Xstart\n", saved: "start\n" });
  const document = await open("removed.txt");
  // The file isn't there, and what was typed is the only copy. It is shown as unsaved with the
  // file marked as deleted, and a save has to ask for `overwrite` to create the file again.
  expect([document.text, document.state]).toEqual([
    "Xstart\n",
    expect.objectContaining({ dirty: true, onDisk: "deleted" }),
  ]);
  await document.save({ overwrite: true });
  expect(read("removed.txt")).toBe("Xstart\n");

  type(document, "Y");
  rmSync(at("removed.txt"));
  // Puts the text with "Y" into the store first; otherwise finding nothing there after
  // `discardChanges` would prove little. Discarding can't bring the file back, so it stays marked
  // as deleted.
  window.dispatchEvent(new Event("pagehide"));
  await documents.discardChanges(place);
  expect(findUnsavedText(place)).toBeUndefined();
  expect(document.state).toMatchObject({ dirty: false, onDisk: "deleted" });
});

it("saves what is about to go, unless the user saves by hand", async () => {
  writeFileSync(at("trash.txt"), "start\n");
  // A name that begins with the other one: `saveOpenFiles` must go by whole paths, or it would
  // take in trash.txt.old as well.
  writeFileSync(at("trash.txt.old"), "start\n");
  const [document, other] = [await open("trash.txt"), await open("trash.txt.old")];
  for (const each of [document, other]) type(each, "X");
  // The answer lists what is still unsaved. With automatic saving off that is the document, and
  // the file stays as it was; with it on, the file is written and the list is empty.
  expect(await documents.saveOpenFiles(at("trash.txt"))).toEqual([document]);
  expect(read("trash.txt")).toBe("start\n");
  // A minute is far longer than the test runs, so the write that follows comes from
  // `saveOpenFiles` and not from the timer.
  updateEditorSettings({ autoSave: "afterDelay", autoSaveDelay: 60_000 });
  expect(await documents.saveOpenFiles(at("trash.txt"))).toEqual([]);
  expect([read("trash.txt"), read("trash.txt.old")]).toEqual(["Xstart\n", "start\n"]);
  await other.save();
});

it("saves by itself what the last window has left, also where nobody opens the file again", async () => {
  const { keepUnsavedText } = await import("./unsavedTexts.ts");
  writeFileSync(at("left.txt"), "start\n");
  // Stands for what an earlier window has stored: the text as typed and, in `saved`, what the file
  // held then. No document is opened here; `saveWaitingTexts` has to find and write it alone.
  keepUnsavedText({ root, path: "left.txt", text: "Xstart\n", saved: "start\n" });
  setAutoSave("afterDelay");
  documents.saveWaitingTexts();
  await vi.waitFor(() => expect(read("left.txt")).toBe("Xstart\n"));
});

it("saves by itself what came back unsaved", async () => {
  writeFileSync(at("auto.txt"), "start\n");
  type(await open("auto.txt"), "X");
  move("auto.txt", "later.txt");
  setAutoSave("afterDelay");
  // The text was typed while automatic saving was off. Opening it under its new name must start
  // the saving, without another key being pressed.
  const document = await open("later.txt");
  await vi.waitFor(() => expect(read("later.txt")).toBe("Xstart\n"));

  // Renamed without `tellFileMove`, as another program would do it. The automatic save finds no
  // file and must not create one; once the file is back, `checkDisk` notices and the waiting "Y"
  // is written.
  renameSync(at("later.txt"), at("elsewhere.txt"));
  type(document, "Y");
  await vi.waitFor(() => expect(document.state.onDisk).toBe("deleted"));
  renameSync(at("elsewhere.txt"), at("later.txt"));
  await document.checkDisk();
  await vi.waitFor(() => expect(read("later.txt")).toBe("YXstart\n"));
});

it("leaves a text of an old Mac its ends of lines", async () => {
  // A lone "\r" ends each line. The new line is typed with "\n" and must reach the file with "\r"
  // like its neighbours, also on the way through a formatted save.
  writeFileSync(at("mac.txt"), "a\rb\rc\r");
  const document = await open("mac.txt");
  type(document, "X", 2);
  type(document, "new\n", 3);
  await document.save({ formatted: document.model.getValue() });
  expect(read("mac.txt")).toBe("a\rXb\rnew\rc\r");
});

it("leaves every line the end that it has", async () => {
  writeFileSync(at("mixed.txt"), "\ufeffa\r\nb\nc\r\nd\n");
  const document = await open("mixed.txt");
  type(document, "X", 2);
  await document.save();
  expect(read("mixed.txt")).toBe("\ufeffa\r\nXb\nc\r\nd\n");
  // Adding a line and taking it back moves the lines below down and up again. The line "c" must
  // find its CRLF afterwards and not that of a neighbour.
  type(document, "new\n", 3);
  document.model.undo();
  type(document, "Y", 3);
  await document.save();
  expect(read("mixed.txt")).toBe("\ufeffa\r\nXb\nYc\r\nd\n");
  // Others have made the file CRLF throughout and dropped the mark. A line added now follows the
  // new file: "one" gets CRLF.
  writeFileSync(at("mixed.txt"), "a\r\nb\r\n");
  await document.checkDisk();
  type(document, "one\n");
  await document.save();
  expect(read("mixed.txt")).toBe("one\r\na\r\nb\r\n");
});

it.each([
  ["other ends of lines", "a\nb\nc\n", "a\r\nb\r\n{own}c\r\n"],
  ["other ends of lines and a line", "a\r\nb\r\nc\r\n", "theirs\na\nb\n{own}c\n"],
  ["a line right above", "a\nb\nc\n", "a\nb\ntheirs\n{own}c\n"],
  ["a line right below", "a\nb\nc\n", "a\nb\n{own}theirs\nc\n"],
])("takes back and brings back the user's own line beside %s of others", async (name, start, both) => {
  writeFileSync(at(name), start);
  const document = await open(name);
  const { model } = document;
  type(document, "own\n", 3);
  await document.save();
  const end = both.includes("\r") ? "\r\n" : "\n";
  // "{own}" marks where the user's line stands in the text of the others. Replacing it with
  // nothing gives the text after undo, with the line and its end the text after redo. In the first
  // case these are "a, b, c" and "a, b, own, c", with CRLF in both.
  const [without, withOwn] = ["", `own${end}`].map((own) => both.replace("{own}", own)) as [string, string];
  writeFileSync(at(name), withOwn);
  await document.checkDisk();
  for (const [direction, text] of [
    ["undo", without],
    ["redo", withOwn],
  ] as const) {
    // The save and the look at the disk after each step show that going back isn't taken for a
    // conflict: the file follows, and its state stays "as-known".
    await model[direction]();
    await document.save();
    await document.checkDisk();
    expect([document.text, read(name), document.state.onDisk]).toEqual([text, text, "as-known"]);
  }
});

it.each([
  // A program whose output goes into the file empties it first.
  ["a program that writes it anew", ["", "{}\ntheirs\n"], "{}\ntheirs\n"],
  ["git, which takes the words away and brings them back", ["a\nb\nc\nd\n", "{}\n"], "{}\n"],
  ["a program that writes it in parts", ["a\nb one\n", "{}\n"], "{}\n"],
])("takes back his last word and nothing else after %s", async (name, texts, end) => {
  writeFileSync(at(name), "a\nb\nc\nd\n");
  const document = await open(name);
  const { model } = document;
  type(document, " one", 2, 2);
  await document.save();
  type(document, " two", 4, 2);
  await document.save();
  // Stands in for "{}" in the texts. It has no line break at its end, so the texts can go on right
  // after it. " one" and " two" are two steps, and the file held both before others wrote.
  const own = "a\nb one\nc\nd two";
  for (const text of texts) {
    // Each stage is looked at, as a watcher might catch a file half written. An emptied file takes
    // the user's words out of the editor for a moment, and the next stage has to bring them back
    // as his, not as words of others.
    writeFileSync(at(name), text.replace("{}", own));
    await document.checkDisk();
  }
  expect(document.text).toBe(texts.at(-1)?.replace("{}", own));
  await model.undo();
  await document.save();
  await document.checkDisk();
  // One undo takes " two" and leaves " one" and "theirs": this is `end` with the shorter text put
  // in. The redo brings back the last text in full.
  expect([document.text, read(name)]).toEqual(Array(2).fill(end.replace("{}", "a\nb one\nc\nd")));
  await model.redo();
  await document.save();
  expect([document.text, document.state.onDisk]).toEqual([texts.at(-1)?.replace("{}", own), "as-known"]);
});

it('takes back and brings back his own last line after "Keep Both"', async () => {
  writeFileSync(at("both-last.txt"), "a\nb\n");
  const document = await open("both-last.txt");
  const { model } = document;
  // Both sides add a line right after "b". Which comes first can't be known, so the save stops and
  // asks; `join` then puts theirs above the user's.
  type(document, "\nmine", 2, 2);
  writeFileSync(at("both-last.txt"), "a\nb\ntheirs\n");
  await document.save();
  expect(document.state.onDisk).toBe("changed");
  await document.join();
  const seen = async () => {
    await document.save();
    await document.checkDisk();
    return [document.text, read("both-last.txt")];
  };
  const both = "a\nb\ntheirs\nmine\n";
  expect(await seen()).toEqual([both, both]);
  // Undo takes away "mine" but not "theirs", although `join` has put the two side by side at the
  // end of the text.
  await model.undo();
  expect(await seen()).toEqual(["a\nb\ntheirs\n", "a\nb\ntheirs\n"]);
  await model.redo();
  expect(await seen()).toEqual([both, both]);
});

// Three answers, two step counts and saving or not make twelve cases. The typing alone is two
// steps, the 2 of "no answer"; the larger counts lead back past the answer as well, and `most - 1`
// stops one step short of that.
it.each(
  [
    { answer: "Keep Mine", most: 4 },
    { answer: "Take Theirs", most: 3 },
    { answer: "no answer", most: 2 },
  ].flatMap(({ answer, most }) =>
    [most, most - 1].flatMap((steps) => [true, false].map((saves) => ({ answer, steps, saves }))),
  ),
)("ends where one was, $steps steps back past $answer and forth again, saving: $saves", async (row) => {
  const { answer, steps, saves } = row;
  // Such as "Keep Mine 4 true", so that each case has a file of its own.
  const name = Object.values(row).join(" ");
  writeFileSync(at(name), "a\nb one\nc\n");
  const document = await open(name);
  const { model } = document;
  // Column 6 is the end of "b one", column 9 that of "b one my". Others then turn the same line
  // into "b two", so the two can't be joined and the save asks.
  type(document, " my", 2, 6);
  type(document, " words", 2, 9);
  writeFileSync(at(name), "a\nb two\nc\n");
  await document.save();
  expect(document.state.onDisk).toBe("changed");
  if (answer === "Keep Mine") await document.save({ overwrite: true });
  else if (answer === "Take Theirs") await document.reload();
  const seen = () => [document.text, read(name), document.state.onDisk];
  // Taken after the answer: text, file and state are what the way back and forth has to arrive at
  // again.
  const end = seen();
  for (const direction of ["undo", "redo"] as const) {
    for (let step = 0; step < steps; step++) {
      await model[direction]();
      // Without this, undo and redo run over texts that never reached the file until the save
      // after the loop.
      if (saves) await document.save();
      await document.checkDisk();
    }
    await document.save();
    await document.checkDisk();
  }
  expect(seen()).toEqual(end);
});

it("takes theirs, whatever save is under way", async () => {
  writeFileSync(at("both.txt"), "start\n");
  const document = await open("both.txt");
  // Functions, so that both calls start after the typing and the write of their round. In the
  // second round the file holds "theirs" already; no change by others holds the save back, and the
  // reload has to win by itself.
  for (const order of [
    () => [document.save(), document.reload()],
    () => [document.reload(), document.save()],
  ]) {
    type(document, "mine");
    writeFileSync(at("both.txt"), "theirs\n");
    await Promise.all(order());
    expect([read("both.txt"), document.text, document.state]).toEqual([
      "theirs\n",
      "theirs\n",
      expect.objectContaining({ dirty: false, onDisk: "as-known" }),
    ]);
  }
});

/**
 * Paragraphs that differ in their number alone, with a blank line between them. The fourth, "P3",
 * carries the "|" that stands for the caret.
 */
const paragraphs = (count: number, word: string) =>
  Array.from(
    { length: count },
    (_, index) => `P${index} by the ${word} road${index === 3 ? "|" : ""}\n`,
  ).join("\n");

// In both texts "|" is the caret and is taken out before the text is written. Where the line is
// gone, the caret belongs at the start of what followed it; where every paragraph was reworded and
// pushed down, it has to find "P3" among the others.
it.each([
  [
    "indented anew, with lines above",
    "f() {\n  a(1);\n  a(2);|\n  a(3);\n}\n",
    "f() {\n  try {\n    a(1);\n    a(2);|\n    a(3);\n  } catch {}\n}\n",
  ],
  ["made two statements", "a\nconst b = 1;|\nc\n", "a\nconst b = 10;|\nconst d = 2;\nc\n"],
  ["written over several lines", "f(a, b|, c);\n", "f(\n  a,\n  b|,\n  c,\n);\n"],
  ["written anew", "a\nb c|\nd\n", "a\nother words|\nd\n"],
  ["taken away", "a\nb|\nc\n", "a\n|c\n"],
  ["at the end of what grows", "a\n|", "a\nb\nc\n|"],
  ["one of a few alike, below a new heading", paragraphs(5, "old"), `# New\n\n${paragraphs(5, "other")}`],
  ["one of many alike, below a new heading", paragraphs(300, "old"), `# New\n\n${paragraphs(300, "other")}`],
])("leaves the caret in its line when that is %s", async (name, before, after) => {
  const { editor } = await (await import("../codeEditor/loadCodeEditor.ts")).loadCodeEditor();
  writeFileSync(at(name), before.replace("|", ""));
  const document = await open(name);
  const { model } = document;
  // The caret belongs to a widget, not to the model. `window.document` is spelled out because
  // `document` is the text here.
  const widget = editor.create(window.document.createElement("div"), { model });
  widget.setPosition(model.getPositionAt(before.indexOf("|")));
  writeFileSync(at(name), after.replace("|", ""));
  await document.checkDisk();
  // Putting the mark back in at the caret lets one comparison check the text and the place
  // together.
  const caret = model.getOffsetAt(widget.getPosition() ?? { lineNumber: 1, column: 1 });
  expect(`${document.text.slice(0, caret)}|${document.text.slice(caret)}`).toBe(after);
  widget.dispose();
});

it("goes back and forth after others have brought back one of his words and taken another", async () => {
  const [before, own] = ["a\nb\nc\n", "a\nb\nown\nc\n"];
  writeFileSync(at("branches.txt"), before);
  const document = await open("branches.txt");
  type(document, "\nown", 2, 2);
  await document.save();
  const others = async (text: string) => {
    writeFileSync(at("branches.txt"), text);
    await document.checkDisk();
  };
  // First others take away the line "own". Then " fix" is typed and saved, and the next write
  // brings "own" back and takes " fix" away. Both steps are still in the history, while the text
  // says something else.
  await others(before);
  type(document, " fix", 1, 2);
  await document.save();
  await others(own);
  const go = async (way: "undo" | "redo", steps: number) => {
    for (let step = 0; step < steps; step++) {
      await document.model[way]();
      await document.save();
    }
    expect(document.state).toMatchObject({ dirty: false, onDisk: "as-known" });
    return [document.text, read("branches.txt")];
  };
  // Undoing " fix" changes nothing, as others have removed it already. Going on takes out "own",
  // and five redos end with "own" again, without " fix". Five is more than there are steps; the
  // rest must do no harm.
  expect(await go("undo", 1)).toEqual([own, own]);
  expect(await go("undo", 5)).toEqual([before, before]);
  expect(await go("redo", 5)).toEqual([own, own]);
});

it("brings back his next word first after others have brought back the line that it was in", async () => {
  const text = "a\nb\nc\n";
  writeFileSync(at("next.txt"), text);
  const document = await open("next.txt");
  type(document, " own", 2, 2);
  type(document, "last ", 3);
  // Both steps are taken back, so " own" is the next to be redone and "last " the one after it.
  for (let step = 0; step < 2; step++) await document.model.undo();
  const seen: string[] = [];
  // Without the line "b" the redo has no place for " own" and leaves the text alone. It must not
  // pass on to "last " either: when "b" is back, the same step is tried again and gives "b own".
  for (const others of ["a\nc\n", text]) {
    writeFileSync(at("next.txt"), others);
    await document.checkDisk();
    await document.model.redo();
    await document.save();
    seen.push(read("next.txt"));
  }
  expect(seen).toEqual(["a\nc\n", "a\nb own\nc\n"]);
});

it("goes past a step whose words others have changed, and leaves these as they are", async () => {
  writeFileSync(at("changed.txt"), "one\ntwo\n\nten\n");
  const document = await open("changed.txt");
  const { model } = document;
  type(document, "first ", 4);
  type(document, " own words", 2, 4);
  await document.save();
  const theirs = "one\ntwo, own and other words\n\nfirst ten\n";
  writeFileSync(at("changed.txt"), theirs);
  await document.checkDisk();
  const go = async (direction: "undo" | "redo") => {
    await model[direction]();
    await document.save();
    expect(document.state).toMatchObject({ dirty: false, onDisk: "as-known" });
    return [document.text, read("changed.txt")];
  };
  const without = theirs.replace("first ", "");
  // The first undo meets the rewritten words and leaves them; the second takes out "first ". Forth
  // again, the first redo brings "first " back and the second finds nothing that it may change.
  expect(await go("undo")).toEqual([theirs, theirs]);
  expect(await go("undo")).toEqual([without, without]);
  expect(await go("redo")).toEqual([theirs, theirs]);
  expect(await go("redo")).toEqual([theirs, theirs]);
});

it.each(Array.from({ length: 16 }, (_, index) => 30 + index))(
  "loses no word and has none twice, however one goes back and forth and answers while others write (%i)",
  async (trial) => {
    // Numbers made from the seed instead of `Math.random`, so that a trial that fails does the
    // same again under its number. `random(n)` gives 0 to n - 1.
    let seed = trial * 7 + 1;
    const random = (below: number) => {
      seed = (seed * 1103515245 + 12345) % 2 ** 31;
      return Math.floor((seed / 2 ** 31) * below);
    };
    const name = `words${trial}.txt`;
    writeFileSync(at(name), Array.from({ length: 12 }, (_, row) => `row${row}\n`).join(""));
    const document = await open(name);
    const { model } = document;
    const log: string[] = [];
    let typed: string[] = [];
    let theirs: string[] = [];
    const refused: string[] = [];
    // Words tell who wrote them: "<5>" was typed in round 5, "{5}" written by others, "row5" was
    // there from the start. With the round in it, a word that turns up twice has been doubled.
    const wordsOf = (text: string): string[] => text.match(/<\d+>|\{\d+\}|row\d+/g) ?? [];
    const seen = new Set<string>();
    // Run after each undo, redo and round. It also gathers the words that were ever on show, which
    // the last check needs.
    const look = () => {
      const words = wordsOf(document.text);
      const twice = words.filter((word, index) => words.indexOf(word) !== index);
      expect(twice, log.join("; ")).toEqual([]);
      for (const word of words) seen.add(word);
    };
    const go = async (direction: "undo" | "redo", steps: number) => {
      for (let step = 0; step < steps; step++) {
        await model[direction]();
        look();
      }
    };

    for (let round = 0; round < 40; round++) {
      // 0 writes as others, 1 and 2 type, 3 undoes, 4 redoes, 5 answers a conflict if there is
      // one. The remaining numbers do nothing, so that a save or a look can follow by itself.
      const action = random(8);
      let detail = "";
      if (action === 0) {
        const disk = read(name);
        const lines = disk.split("\n");
        const line = random(lines.length - 1);
        // 0 adds a word to a line, 1 puts in a line, 2 replaces one, 3 deletes one while there are
        // more than five. For 1 and 2, `kind - 1` is the number of lines that `splice` removes.
        const kind = random(4);
        if (kind === 0) lines[line] += ` {${round}}`;
        else if (kind < 3) lines.splice(line, kind - 1, `{${round}}`);
        else if (lines.length > 5) lines.splice(line, 1);
        const next = lines.join("\n");
        writeFileSync(at(name), next);
        // Recounted from what was just written, as this write may have dropped earlier words of
        // others. Words that the user has refused aren't demanded again.
        theirs = wordsOf(next).filter((word) => word.startsWith("{") && !refused.includes(word));
        // What was in the file is theirs to delete.
        typed = typed.filter((word) => !disk.includes(word) || next.includes(word));
        detail = `write ${kind} ${line}`;
      } else if (action < 3) {
        const line = 1 + random(model.getLineCount());
        // 0 types a line above, 1 a word in front of the line, 2 a new line below it.
        const kind = random(3);
        // What was taken back before goes with a new step.
        typed = [...typed.filter((word) => document.text.includes(word)), `<${round}>`];
        if (kind === 2) type(document, `\n<${round}>`, line, model.getLineMaxColumn(line));
        else type(document, `<${round}>${kind ? "" : "\n"}`, line);
        detail = `type ${kind} ${line}`;
      } else if (action < 5) {
        const steps = 1 + random(4);
        await go(action === 3 ? "undo" : "redo", steps);
        detail = `${action === 3 ? "undo" : "redo"} ${steps}`;
      } else if (action === 5 && document.state.onDisk === "changed") {
        // 0 takes theirs, 1 keeps both, 2 keeps the user's own. Joining may be refused; the
        // conflict then stays open for later rounds.
        const answer = random(3);
        if (answer === 0) await document.reload();
        else if (answer === 1) await document.join().catch(() => {});
        else {
          await document.save({ overwrite: true });
          // Going back and forth, he may have them again, and refuse them again.
          refused.push(...theirs.filter((word) => !document.text.includes(word)));
          theirs = theirs.filter((word) => !refused.includes(word));
        }
        detail = `answer ${answer}`;
      }
      const isSaved = random(2) === 1;
      if (isSaved) await document.save();
      const isLookedAt = random(3) === 0;
      if (isLookedAt) await document.checkDisk();
      log.push(`${detail}${isSaved ? " save" : ""}${isLookedAt ? " look" : ""}`);
      look();
      // Whatever the user does, the words of others must stay in the file. The log is the message,
      // since the steps up to a failure say more than the two lists.
      expect(wordsOf(read(name)), log.join("; ")).toEqual(expect.arrayContaining(theirs));
    }

    // Goes to the end of the history, notes the words there, then takes three steps back and all
    // the way forth. With no conflict open, the same words have to be there.
    await go("redo", 80);
    await document.save();
    await document.checkDisk();
    const end = wordsOf(document.text);
    await go("undo", 3);
    await document.save();
    await document.checkDisk();
    await go("redo", 80);
    if (document.state.onDisk === "as-known") expect(wordsOf(document.text), log.join("; ")).toEqual(end);
    // Nothing is left to take back where only others have written.
    await go("undo", 80);
    // Each typed word that could still be reached must have been on show at some time, be it
    // during undo or redo; one that never came up was lost.
    expect([...seen], log.join("; ")).toEqual(expect.arrayContaining(typed));
  },
);

it("lets one delete what others have added while a piece was left as one types it", async () => {
  const flat = "a:\n  - b\n  - c\n\nd: 1\n\ne: 1\n\nf: 1\n";
  writeFileSync(at("added.yaml"), flat);
  const document = await open("added.yaml");
  const { editor } = await loadTestCodeEditor();
  const widget = editor.create(window.document.createElement("div"), { model: document.model });
  // Indents the two items by two more spaces. The caret then stands at the end of "    - c", so
  // the user is still at work there when others take the indentation back.
  for (const line of [2, 3]) type(document, "  ", line);
  widget.setPosition({ lineNumber: 3, column: 8 });
  await document.save();
  writeFileSync(at("added.yaml"), flat);
  await document.checkDisk();
  type(document, "own ", 5, 4);
  writeFileSync(at("added.yaml"), `${flat}theirs: 1\n`);
  await document.checkDisk();
  expect(document.text).toContain("theirs");
  widget.executeEdits("", [{ range: new (await loadTestCodeEditor()).Range(10, 1, 11, 1), text: "" }]);
  await document.save();
  expect(read("added.yaml")).toContain("own 1");
  expect(read("added.yaml")).not.toContain("theirs");
  widget.dispose();
});

it("saves the last line formatted, too, where the formatter gives the text other ends", async () => {
  writeFileSync(at("ends.ts"), "a;\r\nb\r\n");
  const document = await open("ends.ts");
  // The formatter turns CRLF into LF. The formatted save then adds a semicolon to the last line,
  // and both changes have to arrive together.
  document.format("a;\nb\n");
  await document.save({ formatted: "a;\nb;\n" });
  expect([read("ends.ts"), document.state.dirty]).toEqual(["a;\nb;\n", false]);
});

it("shows how others have indented lines once one has left them, and keeps it when one types elsewhere", async () => {
  const [flat, deep] = ["a:\n  - b\n  - c\nd: 1\n", "a:\n    - b\n    - c\nd: 1\n"];
  const { editor } = await loadTestCodeEditor();
  // The first round waits for the editor to follow after the caret has left; the second types
  // elsewhere before that has happened.
  for (const isQuick of [false, true]) {
    writeFileSync(at("list.yaml"), flat);
    const document = await open("list.yaml");
    await document.checkDisk();
    const widget = editor.create(window.document.createElement("div"), { model: document.model });
    type(document, "  ", 2);
    type(document, "  ", 3);
    widget.setPosition({ lineNumber: 3, column: 8 });
    await document.save();
    expect(read("list.yaml")).toBe(deep);
    writeFileSync(at("list.yaml"), flat);
    await document.checkDisk();
    // The caret leaves the lines that others have indented anew, so nothing stands against showing
    // their version.
    widget.setPosition({ lineNumber: 4, column: 5 });
    if (isQuick) {
      type(document, "0", 4, 5);
      await document.save();
      // The file must already have the indentation of others together with the new "10", whatever
      // the editor still shows. It catches up in the wait below.
      expect(read("list.yaml")).toBe(flat.replace("1", "10"));
    }
    await vi.waitFor(() => expect(document.text).toBe(read("list.yaml")), { timeout: 5000 });
    widget.dispose();
  }
});

it("types on in his own line after others have taken it away and brought it back", async () => {
  const { editor } = await (await import("../codeEditor/loadCodeEditor.ts")).loadCodeEditor();
  const before = "alpha\ndelta\nepsilon\nzeta\n";
  const own = before.replace("delta\n", "delta\nmine\n");
  writeFileSync(at("caret.txt"), before);
  const document = await open("caret.txt");
  const { model } = document;
  const widget = editor.create(window.document.createElement("div"), { model });
  const write = async (text: string) => {
    writeFileSync(at("caret.txt"), text);
    await document.checkDisk();
  };
  // Types one letter, notes the text and deletes the letter again: this shows where typing would
  // go on without leaving anything behind.
  const typeOn = () => {
    widget.trigger("keyboard", "type", { text: "X" });
    const { text } = document;
    widget.trigger("keyboard", "deleteLeft", null);
    return text;
  };
  widget.setPosition({ lineNumber: 2, column: 6 });
  // Typed through the widget and not with `type`, because the caret has to move along to the end
  // of "mine".
  widget.trigger("keyboard", "type", { text: "\nmine" });
  await document.save();
  // As git does for a stash, a program that writes in parts, and others who write above meanwhile.
  for (const texts of [
    [before, own],
    ["alpha\n", own],
    [before, `first\n${own}`],
    [`${own}last\n`, own],
  ]) {
    for (const text of texts) await write(text);
    // Judged by the last text of each row. The line was away in between or others have written
    // above or below it, yet the letter must follow "mine".
    expect(typeOn()).toBe(texts.at(-1)?.replace("mine", "mineX"));
    await document.save();
  }
  for (const text of [before, own]) await write(text);
  await model.undo();
  await model.redo();
  expect(typeOn()).toBe(own.replace("mine", "mineX"));
  widget.dispose();
});

// Two ways of typing the same line, after "a" or before "b"; both give "a, import x, b". The
// numbers are line and column.
it.each([
  ["\nimport x", 1, 2],
  ["import x\n", 2, 1],
])("has no line twice that others have written meanwhile, too: %j", async (typed, ...place) => {
  const name = `same ${place}.txt`;
  writeFileSync(at(name), "a\nb\n");
  const document = await open(name);
  type(document, typed, ...place);
  await document.save();
  await document.model.undo();
  await document.save();
  // Others write the very line that the user has just taken back. From now on it is theirs: redo
  // must not add a second one, and undo must not remove it, so all three steps expect the same
  // text.
  writeFileSync(at(name), "a\nimport x\nb\n");
  await document.checkDisk();
  for (const direction of ["redo", "undo", "redo"] as const) {
    await document.model[direction]();
    await document.save();
    await document.checkDisk();
    const text = "a\nimport x\nb\n";
    expect([document.text, read(name), document.state.onDisk]).toEqual([text, text, "as-known"]);
  }
});

it("joins the user's changes with those of others, and refuses where they meet", async () => {
  const lines = (...texts: string[]) => `${texts.join("\r\n")}\r\n`;
  writeFileSync(at("joined.txt"), lines("1", "2", "3", "4", "5"));
  const document = await open("joined.txt");
  type(document, "mine ");
  writeFileSync(at("joined.txt"), lines("1", "2", "3", "4", "theirs"));
  await document.checkDisk();
  expect(document.text).toBe(lines("mine 1", "2", "3", "4", "theirs"));
  expect(document.state).toMatchObject({ dirty: true, onDisk: "as-known" });
  expect(read("joined.txt")).toBe(lines("1", "2", "3", "4", "theirs"));
  await document.save();
  expect(read("joined.txt")).toBe(lines("mine 1", "2", "3", "4", "theirs"));
  expect(document.state).toMatchObject({ dirty: false, onDisk: "as-known" });

  // Only the user can say in which order both shall stand.
  type(document, "mine\n", 6);
  writeFileSync(at("joined.txt"), lines("mine 1", "2", "3", "4", "theirs", "theirs"));
  await document.save();
  expect(document.state).toMatchObject({ dirty: true, onDisk: "changed", canJoin: true });
  await document.join();
  expect(read("joined.txt")).toBe(lines("mine 1", "2", "3", "4", "theirs", "theirs", "mine"));
  writeFileSync(at("joined.txt"), lines("mine 1", "2", "3", "4", "theirs"));
  await document.checkDisk();

  type(document, "again ");
  const theirs = lines("theirs", "2", "3", "4", "theirs");
  writeFileSync(at("joined.txt"), theirs);
  await document.save();
  await expect(document.join()).rejects.toThrow("the same lines");
  expect(read("joined.txt")).toBe(theirs);
  expect(document.text).toBe(lines("again mine 1", "2", "3", "4", "theirs"));
  expect(document.state).toMatchObject({ dirty: true, onDisk: "changed", canJoin: false });
});

// Each row has the file name, the typed text, what the formatter makes of it, the line typed in
// next and the expected state. New style and spacing give way to the user's text. Another word,
// another operator or other grouping changes the meaning, so there he is asked.
it.each([
  ["notes.md", "- a\n\n*b*", "- a\n\n_b_\n", 3, "as-known"],
  ["blank.ts", "a=1.50\n\n\n", "a = 1.5;\n", 1, "as-known"],
  ["word.md", "a b\n", "a c\n", 1, "changed"],
  ["sign.ts", "a < b;\n", "a <= b;\n", 1, "changed"],
  ["brackets.ts", "a + b * c;\n", "(a + b) * c;\n", 1, "changed"],
])(
  "goes on saving beside a formatter that runs after each save: %s",
  async (name, text, theirs, line, onDisk) => {
    writeFileSync(at(name), "");
    const document = await open(name);
    type(document, text);
    await document.save();
    type(document, "more ", line);
    const own = document.text;
    writeFileSync(at(name), theirs);
    await document.save();
    const isAsked = onDisk === "changed";
    const now = () => [read(name), document.text, document.state.onDisk];
    // A text that lacks its end may still be growing.
    await expect.poll(now, { timeout: 5000 }).toEqual([isAsked ? theirs : own, own, onDisk]);
    if (isAsked) return;
    // One that was overtaken by the next save.
    writeFileSync(at(name), theirs);
    await document.checkDisk();
    await document.save();
    await expect.poll(now, { timeout: 5000 }).toEqual([own, own, onDisk]);
  },
);

it.each([
  ["call.py", "a.sort", "a.sort()"],
  ["order.ts", "a + b / 2", "(a + b) / 2"],
  ["text.yml", "a: 3.10", 'a: "3.10"'],
])(
  "takes over the signs that others put into the line where one has just typed: %s",
  async (name, text, theirs) => {
    writeFileSync(at(name), "");
    const document = await open(name);
    const { editor } = await loadTestCodeEditor();
    const widget = editor.create(window.document.createElement("div"), { model: document.model });
    // Typed and saved, so nothing of the user's is waiting. The brackets or quotes that others add
    // in that line are taken over instead of being overwritten.
    widget.trigger("keyboard", "type", { text });
    await document.save();
    writeFileSync(at(name), theirs);
    await document.checkDisk();
    expect(document.text).toBe(theirs);
    widget.dispose();
  },
);

it("goes on saving what is typed beside others' changes, as git would join them, and takes back only the typing", async () => {
  let [seed, count] = [5, 0];
  const random = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
  // A running number makes each line unlike all others, so git and the document can't match up
  // different lines that happen to read the same.
  const news = (length: number) => Array.from({ length }, () => `line ${count++}\n`);
  writeFileSync(at("trials.txt"), news(30).join(""));
  const document = await open("trials.txt");
  const { model } = document;
  const { editor } = await (await import("../codeEditor/loadCodeEditor.ts")).loadCodeEditor();
  const widget = editor.create(window.document.createElement("div"), { model });
  const { fetch } = globalThis;
  const seen = { joined: 0, asked: 0 };
  for (let round = 0; round < 60; round++) {
    const before = read("trials.txt");
    const line = 1 + random(20);
    const steps = 1 + random(3);
    // Up to three steps: a word in front of a line, a whole new line two lines on, and another
    // word two lines after that.
    for (let step = 0; step < steps; step++)
      type(document, step % 2 ? `typed ${count++}\n` : `typed ${count++} `, line + 2 * step);
    widget.setPosition({ lineNumber: line, column: 3 });
    const lineOfCursor = () => model.getLineContent(widget.getPosition()?.lineNumber ?? 0);
    const [own, ownLine] = [document.text, lineOfCursor()];

    const lines = before.split(/(?<=\n)/);
    for (let edit = random(3); edit >= 0; edit--)
      lines.splice(random(lines.length - 3), random(3), ...news(random(4)));
    const theirs = lines.join("");
    // `git merge-file` wants the own version, the common one and the other, in this order. Exit
    // status 0 means that it joined them without a conflict.
    const versions = [own, before, theirs].map((text, index) => {
      writeFileSync(at(`version ${index}`), text);
      return at(`version ${index}`);
    });
    const git = spawnSync("git", ["merge-file", "-p", ...versions], { encoding: "utf8" });
    // A save looks at the file, then writes it: they come before the one or the other.
    let requests = 0;
    vi.spyOn(globalThis, "fetch").mockImplementation((input, init) => {
      // Other texts are looked at meanwhile.
      const isOwn = `${input} ${init?.body}`.includes("trials.txt");
      // In even rounds others write before the save looks at the file, in odd ones between its
      // look and its write.
      if (isOwn && requests++ === round % 2) writeFileSync(at("trials.txt"), theirs);
      return fetch(input, init);
    });
    await document.save();
    vi.restoreAllMocks();
    if (git.status === 0) {
      seen.joined++;
      expect([read("trials.txt"), document.text]).toEqual([git.stdout, git.stdout]);
      expect(lineOfCursor()).toBe(ownLine);
      // As many undos as there were steps leave exactly the text of others; their lines are no
      // part of the user's history.
      for (let step = 0; step < steps; step++) await model.undo();
      expect(document.text).toBe(theirs);
      for (let step = 0; step < steps; step++) await model.redo();
      expect([document.text, document.state.dirty]).toEqual([git.stdout, false]);
    } else {
      seen.asked++;
      // Where git finds a conflict, neither text may be touched. Reloading then gives the next
      // round a common text to start from.
      expect([read("trials.txt"), document.text]).toEqual([theirs, own]);
      expect(document.state).toMatchObject({ dirty: true, onDisk: "changed" });
      await document.reload();
    }
  }
  widget.dispose();
  // Makes sure that both outcomes came up more than five times; otherwise one half of the checks
  // could pass without having run.
  expect(Math.min(seen.joined, seen.asked)).toBeGreaterThan(5);
});

it("takes back what the user has done, and nothing that others have written, unless asked", async () => {
  let seed = 18;
  const random = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
  const numbers = Array.from({ length: 12 }, (_, line) => `${line}\n`);
  writeFileSync(at("steps.txt"), numbers.join(""));
  const document = await open("steps.txt");
  const { model } = document;
  writeFileSync(at("steps.txt"), `${numbers.join("")}theirs 0\n`);
  await document.checkDisk();
  // The user has done nothing yet, so undo must not take out the line that came from others.
  await model.undo();
  expect([document.text, document.state.dirty]).toEqual([read("steps.txt"), false]);

  const wordsOf = (text: string, whose: string): string[] =>
    text.match(new RegExp(`${whose} \\d+`, "g")) ?? [];
  const seen = { backAlone: 0, asked: 0, redone: 0 };
  for (let round = 1; round < 400; round++) {
    const disk = read("steps.txt");
    const theirs = wordsOf(disk, "theirs");
    const own = wordsOf(document.text, "own");
    const action = random(5);
    if (action < 2) {
      const lines = disk.split(/(?<=\n)/);
      // Often right where the user has been at work.
      const beside = lines.findIndex((line) => line.includes("own")) + random(2);
      const place = random(2) ? random(lines.length) : Math.max(0, beside);
      // About one time in three a line is replaced, but never one of others. So the list of their
      // words only grows, and the file can be compared with it exactly.
      const replaced = random(3) === 0 && !lines[place]?.includes("theirs") ? 1 : 0;
      lines.splice(place, replaced, `theirs ${round}\n`);
      theirs.push(`theirs ${round}`);
      writeFileSync(at("steps.txt"), lines.join(""));
      await document.checkDisk();
    } else if (action === 2) type(document, `own ${round}\n`, 1 + random(model.getLineCount()));
    else if (action === 3) await model.undo();
    else {
      await model.redo();
      seen.redone++;
    }
    if (random(3)) await document.save();
    expect(wordsOf(read("steps.txt"), "theirs").sort(), `round ${round}`).toEqual(theirs.sort());
    // Tells whether the editor still shows as many words of others as the file held. An undo
    // counts as going back alone if it took words of the user's and none of theirs.
    const isAlone = wordsOf(document.text, "theirs").length === theirs.length;
    if (document.state.onDisk === "changed") {
      seen.asked++;
      await (random(2) ? document.reload() : document.join().catch(() => document.reload()));
    } else if (action === 3 && isAlone && wordsOf(document.text, "own").length < own.length) seen.backAlone++;
  }
  // Each of the three cases must have come up at least twice, or the rounds would have proved
  // nothing about it.
  expect(Math.min(...Object.values(seen))).toBeGreaterThan(1);
});

it("knows its own text when the answer to a save was lost", async () => {
  writeFileSync(at("lost.txt"), "start\n");
  const document = await open("lost.txt");
  type(document, "X");
  const { fetch } = globalThis;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const reply = await fetch(input, init);
    // The request has gone through before the error is thrown: the file is written, but the
    // document hears of a failure.
    if (init?.method === "PUT") throw new TypeError("The connection was closed.");
    return reply;
  });
  await document.save();
  expect(read("lost.txt")).toBe("Xstart\n");
  vi.restoreAllMocks();
  type(document, "Y");
  await document.checkDisk();
  // The file says "Xstart", which the document never learned it had saved. It must know these
  // words as its own and not report a change by others.
  expect(document.state.onDisk).toBe("as-known");
  // A window that begins anew follows the moved file, too.
  move("lost.txt", "found.txt");
  const next = await open("found.txt");
  expect(next.state).toMatchObject({ dirty: true, onDisk: "as-known" });
  await next.save();
  expect(read("found.txt")).toBe("YXstart\n");
});

it("says in words why a file can't be saved, and keeps the text", async () => {
  writeFileSync(at("shut.txt"), "start\n");
  const document = await open("shut.txt");
  type(document, "X");
  // Nothing is shut to an administrator, who may run the tests.
  const { fetch } = globalThis;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) =>
    init?.method === "PUT"
      ? new Response("The system refuses access to shut.txt.", { status: 403 })
      : fetch(input, init),
  );
  await document.save();
  expect(document.state).toMatchObject({ dirty: true, error: "The system refuses access to shut.txt." });
  // Whoever goes back to what the file holds has nothing left to save.
  await document.model.undo();
  // Undo leads back to "start", which the file still holds. The save has nothing to write, so it
  // clears the error though PUT is still refused.
  await document.save();
  expect(document.state).toMatchObject({ dirty: false, error: null });
  await document.model.redo();
  vi.restoreAllMocks();
  await document.save();
  expect([read("shut.txt"), document.state.error]).toEqual(["Xstart\n", null]);
});

it("saves what is undone while it is being saved", async () => {
  setAutoSave("afterDelay");
  writeFileSync(at("undone.txt"), "start\n");
  const document = await open("undone.txt");
  const { fetch } = globalThis;
  // A save looks at the file, then writes it.
  for (const request of [1, 2]) {
    // With 1 the undo comes before the look at the file, with 2 before the write. Either way "X"
    // may reach the file for a moment, and the automatic save has to bring it back to "start".
    let requests = 0;
    vi.spyOn(globalThis, "fetch").mockImplementation((input, init) => {
      if (++requests === request) document.model.undo();
      return fetch(input, init);
    });
    type(document, "X");
    await document.save();
    await vi.waitFor(() => expect(read("undone.txt")).toBe("start\n"));
    // Shows that the save got as far as a second request, so that the undo in the second round did
    // take place.
    expect(requests).toBeGreaterThan(1);
    vi.restoreAllMocks();
  }
});

it("indents a new file as its project does, else as its language usually is", async () => {
  for (const [name, text] of Object.entries({
    "empty.py": "",
    "narrow.py": "def a():\n  if b:\n    return 1\n",
    Makefile: "",
    "empty.ts": "",
    "own/.editorconfig": "[*.py]\nindent_size = 3\n",
    "own/empty.py": "",
    "styled/.prettierrc": '{"tabWidth": 3}',
    "styled/empty.ts": "",
    "styled/empty.py": "",
  })) {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), text);
  }
  // Empty files follow their project: 3 from .editorconfig or .prettierrc. The latter doesn't
  // count for Python, which keeps its usual 4, and narrow.py goes by its own two spaces.
  const cases = {
    "empty.py": 4,
    "narrow.py": 2,
    Makefile: "tabs",
    "empty.ts": 2,
    "own/empty.py": 3,
    "styled/empty.ts": 3,
    "styled/empty.py": 4,
  };
  for (const [name, expected] of Object.entries(cases)) {
    const { model } = await open(name);
    // Awaited, as the width may be settled a moment after the document has opened.
    await vi.waitFor(() => {
      const { insertSpaces, indentSize } = model.getOptions();
      expect(insertSpaces ? indentSize : "tabs").toBe(expected);
    });
  }
  // A restored file is open before the first widget is there.
  const { model } = await open("empty.py");
  const { editor } = await (await import("../codeEditor/loadCodeEditor.ts")).loadCodeEditor();
  const options = editorOptionsFromSettings({ ...DEFAULT_EDITOR_SETTINGS, tabSize: 2 });
  // The widget comes with a tab size of 2 from the settings. Creating it must not override the 4
  // that the model has found for itself.
  editor.create(document.createElement("div"), { ...options, model }).dispose();
  expect(model.getOptions().indentSize).toBe(4);
});

it("indents as the text that others have put in a file's place", async () => {
  const lines = (indent: string) => `function lamp() {\n${indent}on();\n${indent}off();\n}\n`;
  writeFileSync(at("again.ts"), lines("    "));
  const document = await open("again.ts");
  const width = () => document.model.getOptions().indentSize;
  await expect.poll(width).toBe(4);
  writeFileSync(at("again.ts"), lines("  "));
  // The width belongs to the text and not to the document's first opening: with two spaces on disk
  // it has to go from 4 to 2.
  await document.checkDisk();
  await expect.poll(width).toBe(2);
});

it("keeps a text for the view that is about to show it, however many others are opened", async () => {
  const { useDocument } = await import("./useDocument.ts");
  const names = Array.from({ length: 40 }, (_, index) => `many${index}.txt`);
  for (const name of names) writeFileSync(at(name), "");
  const { result, unmount } = renderHook(() => useDocument({ root, path: "many0.txt" }));
  await vi.waitFor(() => expect(result.current.document).toBeDefined());
  // Opens 39 more texts that no view shows. The first of them being disposed proves that room was
  // made; without that, the text of the hook still being there would say nothing.
  const [first] = await Promise.all(names.slice(1).map(open));
  await vi.waitFor(() => expect(first?.model.isDisposed()).toBe(true));
  expect(result.current.document?.model.isDisposed()).toBe(false);
  unmount();
});

it("shows a file on GitHub once an outage is over", async () => {
  const { useDocument } = await import("./useDocument.ts");
  const github = await startFakeGitHub();
  github.repos = { "acme/web": { branches: { main: { "a.txt": "one\n" } } } };
  // Every request is answered with 502 until the override is taken away, so the hook begins with
  // an error and no document.
  github.override = (_request, response) => response.writeHead(502).end();
  setGitHubHost(github.host);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const place = { root: openGitHubRemote("acme", "web"), path: "a.txt" };
    const { result } = renderHook(() => useDocument(place));
    await vi.waitFor(() => expect(String(result.current.error)).toMatch(/GitHub has trouble/));
    github.override = undefined;
    // A minute of fake time sets off the next attempt; the hook has to recover without being
    // rendered anew by the test.
    vi.advanceTimersByTime(60_000);
    await vi.waitFor(() => expect(result.current.document?.text).toBe("one\n"));
  } finally {
    // In `finally`, so that a failed expectation leaves neither fake timers nor a running server
    // to later tests.
    vi.useRealTimers();
    await github.close();
  }
});
