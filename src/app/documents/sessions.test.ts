// @vitest-environment jsdom
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { updateEditorSettings } from "../../services/settings/editorSettings.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import type { FormatterRequest } from "../codeEditor/formatText.ts";
import { loadTestCodeEditor } from "../codeEditor/testing/codeEditor.ts";

const { folder: root } = await openTestWorkspace();
// jsdom has no workers, so formatting runs in the test's own thread. vi.mock is moved above the
// imports, hence the import inside the function.
vi.mock("../workerCalls.ts", () => ({
  createWorkerClient: () => async (request: FormatterRequest) => {
    const { formatText } = await import("../codeEditor/formatText.ts");
    return formatText(request.code, request.options);
  },
}));

/**
 * Each function has two lines with two blanks in front and a semicolon at the end, so both sides
 * start with twelve places to choose from.
 */
const START = Array.from(
  { length: 6 },
  (_, index) => `export function f${index}(x: number) {\n  start${index}(x);\n  return x;\n}\n`,
).join("\n");

const wordsOf = (text: string, whose: string): string[] => text.match(new RegExp(`${whose}_\\d+`, "g")) ?? [];
const withoutBlanks = (text: string) => text.replace(/\s+/g, "");

/** The user types, saves, takes back and answers, while others write into the same file. Each word is there once. */
it.each(Array.from({ length: 30 }, (_, index) => index + 1))(
  "loses nothing and has nothing twice (%i)",
  async (session) => {
    // A timer would save between the steps, at moments that the seed doesn't decide.
    updateEditorSettings({ autoSave: "off" });
    const { editor } = await loadTestCodeEditor();
    const { openDocument } = await import("./documents.ts");
    const { formatForSaving } = await import("../codeEditor/formatter.ts");
    // Each session number gives the same row of choices again, so a failed session can be
    // repeated.
    let seed = session * 7919;
    const random = (below: number) => {
      seed = (seed * 1103515245 + 12345) % 2 ** 31;
      return Math.floor((seed / 2 ** 31) * below);
    };
    const name = `session${session}.ts`;
    const file = path.join(root, name);
    const read = () => readFileSync(file, "utf8");
    writeFileSync(file, START);
    const document = await openDocument({ root, path: name });
    const { model } = document;
    const widget = editor.create(window.document.createElement("div"), { model });
    // Letter by letter, so that the editor's own help with brackets and indentation takes part.
    const type = (text: string) => {
      for (const letter of text) widget.trigger("keyboard", "type", { text: letter });
    };
    const log: string[] = [];
    const own = () => wordsOf(document.text, "own");
    const saveAsked = async () => {
      const formatted = await formatForSaving(document, widget);
      await document.save({ formatted });
      // As the window does soon: a text without changes isn't saved.
      await document.checkDisk();
      // The file still waits for the user's answer, so the two texts may differ.
      if (document.state.onDisk !== "as-known") return;
      expect(document.state.dirty, log.join("; ")).toBe(false);
      expect(withoutBlanks(read()), log.join("; ")).toBe(withoutBlanks(document.text));
      const caret = model.getOffsetAt(widget.getPosition() ?? { lineNumber: 1, column: 1 });
      // Behind blanks the editor may keep what the formatter took from the file. Behind a word
      // there is nothing to keep, so both must be equal to the letter.
      if (/\S/.test(model.getValue()[caret - 1] ?? "")) expect(document.text, log.join("; ")).toBe(read());
    };

    for (let step = 1; step <= 30; step++) {
      const [before, theirs] = [own(), wordsOf(read(), "theirs")];
      // 0 to 3 type, 4 and 5 write into the file, 6 takes back, 7 does again. 8 and 9 answer an
      // open question, or do nothing where there is none.
      const action = random(10);
      let mayTakeBack = false;
      if (action < 4) {
        const starts = model
          .getLinesContent()
          .flatMap((text, row) => (/^ {2}\S.*;$/.test(text) ? [row + 1] : []));
        const lineNumber = starts[random(starts.length)];
        if (!lineNumber) continue;
        widget.setPosition({ lineNumber, column: model.getLineMaxColumn(lineNumber) });
        // Written as Prettier wouldn't, so that formatting has something to change.
        type(["\n", `own_${step}({a:1,b:'x'});`].join(""));
        // Leaves the caret in a fresh line, whose blanks a save has to keep.
        if (random(2)) type("\n");
        log.push(`type ${lineNumber}`);
      } else if (action < 6) {
        const lines = read().split("\n");
        const rows = lines.flatMap((text, row) => (/^ {2}\S.*;$/.test(text) ? [row] : []));
        const row = rows[random(rows.length)] ?? 1;
        // Two times in three a new line goes above or below the row. Otherwise the row itself
        // changes, and as it no longer ends in a semicolon, it isn't picked again.
        if (random(3)) lines.splice(row + random(2), 0, `  theirs_${step}();`);
        else lines[row] = `${lines[row]} // theirs_${step}`;
        writeFileSync(file, lines.join("\n"));
        theirs.push(`theirs_${step}`);
        // Otherwise the document learns of it only at a later look or save.
        if (random(2)) await document.checkDisk();
        log.push(`write ${row}`);
      } else if (action < 8) {
        mayTakeBack = true;
        const way = action === 6 ? "undo" : "redo";
        // One to three times, as count starts at 0, 1 or 2.
        for (let count = random(3); count >= 0; count--) await model[way]();
        log.push(way);
      } else if (document.state.onDisk === "changed") {
        mayTakeBack = true;
        // Giving up the user's changes may remove own words, as does the reload after a join that
        // was rejected.
        if (random(2)) await document.reload();
        else await document.join().catch(() => document.reload());
        log.push("answer");
      }
      const saving = random(4);
      log.push(["", "save by itself", "save", "save"][saving] ?? "");
      if (saving > 1) await saveAsked();
      else if (saving === 1) await document.save();

      const shown = [
        ...own(),
        ...wordsOf(document.text, "theirs"),
        ...(document.text.match(/start\d/g) ?? []),
      ];
      // A word that stands there twice makes the list longer than its set: own_3, own_3 against
      // own_3.
      expect(shown, log.join("; ")).toEqual([...new Set(shown)]);
      // Holds after taking back and reloading too: no step of the user may remove others' words
      // from the file.
      expect(wordsOf(read(), "theirs"), log.join("; ")).toEqual(expect.arrayContaining(theirs));
      if (!mayTakeBack) expect(own(), log.join("; ")).toEqual(expect.arrayContaining(before));
    }
    widget.dispose();
  },
);
