// @vitest-environment jsdom
import { readFileSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { beforeAll, expect, it, vi } from "vitest";
import type { RenameFile } from "vscode-languageserver-protocol";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";

const { folder: root } = await openTestWorkspace();
let monaco: CodeEditor;
beforeAll(async () => {
  await loadTestCodeEditor();
  monaco = await (await import("../../app/codeEditor/loadCodeEditor.ts")).loadCodeEditor();
});

const at = (name: string) => path.join(root, name);
const read = (name: string) => readFileSync(at(name), "utf8");

/** What a language server answers, which sees the files as they are on disk. */
let isPartial = false;
let moved: RenameFile[] = [];
let length = 4;
let hangs = false;
const edits: Record<string, [line: number, column: number]> = { "a.txt": [0, 13], "b.txt": [1, 9] };
vi.mock("../../services/orchestrator/languageServers.ts", async (original) => {
  const real = await original<typeof import("../../services/orchestrator/languageServers.ts")>();
  const lspRename = async (_place: unknown, newText: string) => {
    if (hangs) throw new real.WaitingError(true);
    const texts = Object.entries(edits).map(([name, [line, character]]) => ({
      textDocument: { uri: `file://${at(name)}`, version: null },
      edits: [
        { newText, range: { start: { line, character }, end: { line, character: character + length } } },
      ],
    }));
    return real.readRenaming({ isPartial, documentChanges: [...texts, ...moved] });
  };
  return { ...real, lspRename };
});

it("renames in files that another program has changed behind the open ones", async () => {
  writeFileSync(at("a.txt"), "export const lamp = 1;\n");
  writeFileSync(at("b.txt"), 'import { lamp } from "./a";\n');
  const { openDocument } = await import("../../app/documents/documents.ts");
  const { rename } = await import("./rename.ts");
  const { model } = await openDocument({ root, path: "a.txt" });
  const other = await openDocument({ root, path: "b.txt" });
  writeFileSync(at("b.txt"), '// Theirs.\nimport { lamp } from "./a";\n');
  await rename(monaco, model, { lineNumber: 1, column: 15 } as never, "glow");
  const renamed = ["export const glow = 1;\n", '// Theirs.\nimport { glow } from "./a";\n'];
  expect([read("a.txt"), read("b.txt")]).toEqual(renamed);

  // One file can't be written, so none is changed; nor by what is no name.
  const save = vi.spyOn(other, "save").mockResolvedValue();
  const to = (name: string) => rename(monaco, model, { lineNumber: 1, column: 15 } as never, name);
  await expect(to("torch")).rejects.toThrow("b.txt changed meanwhile, or can’t be written");
  save.mockRestore();
  await expect(to("my lamp")).rejects.toThrow("my lamp");
  edits["old.txt"] = [0, 0];
  writeFileSync(at("old.txt"), "glow, \0");
  await expect(to("torch")).rejects.toThrow("old.txt isn’t text");
  delete edits["old.txt"];
  edits["link.txt"] = [0, 0];
  symlinkSync("/etc/hostname", at("link.txt"));
  await expect(to("torch")).rejects.toThrow("link.txt lies outside the open folders");
  delete edits["link.txt"];
  // Nothing is renamed either when a file of the name would stay behind.
  moved = [{ kind: "rename", oldUri: `file://${at("glow.txt")}`, newUri: `file://${at("torch.txt")}` }];
  await expect(to("torch")).rejects.toThrow("“glow” is also the name of a file");
  moved = [];
  expect([read("a.txt"), read("b.txt"), other.text]).toEqual([...renamed, renamed[1]]);

  // Files that nobody could look into may keep the old name only if the user agrees.
  const { questions, toasts } = await import("../../app/notices/notices.ts");
  expect(toasts.get()).toMatchObject([{ text: "Renamed “lamp” to “glow” in 2 files." }]);
  isPartial = true;
  const asked = to("torch");
  await expect.poll(() => questions.get()).toMatchObject([{ title: expect.stringContaining("“glow”") }]);
  questions.get()[0]?.answer(null);
  await asked;
  expect([read("a.txt"), read("b.txt")]).toEqual(renamed);
  isPartial = false;

  // Renaming saves no other text of somebody who saves by hand.
  const { updateEditorSettings } = await import("../../services/settings/editorSettings.ts");
  updateEditorSettings({ autoSave: "off" });
  writeFileSync(at("draft.txt"), "begun");
  const draft = await openDocument({ root, path: "draft.txt" });
  draft.model.setValue("half done");
  await to("wick");
  expect([read("a.txt"), read("draft.txt")]).toEqual(["export const wick = 1;\n", "begun"]);
  await to("glow");

  // Both the user and somebody else: whoever renames decides first.
  other.model.setValue("mine");
  writeFileSync(at("b.txt"), "theirs");
  const answer = () => to("lamp").catch(messageOf);
  await expect.poll(answer, { timeout: 5000 }).toContain("b.txt");
  expect(read("a.txt")).toBe(renamed[0]);
});

it("tells that nothing is renamed while the language server hangs", async () => {
  writeFileSync(at("still.txt"), "export const lamp = 1;\n");
  const { openDocument } = await import("../../app/documents/documents.ts");
  const { toasts } = await import("../../app/notices/notices.ts");
  const { rename } = await import("./rename.ts");
  const { model } = await openDocument({ root, path: "still.txt" });
  hangs = true;
  await rename(monaco, model, { lineNumber: 1, column: 15 } as never, "glow");
  hangs = false;
  expect(toasts.get().at(-1)).toMatchObject({
    text: expect.stringContaining("Nothing is renamed"),
    action: { label: "Start Anew" },
  });
  expect(read("still.txt")).toBe("export const lamp = 1;\n");
});

it("takes the mark in front of a private name for a part of it, and changes no half of a name", async () => {
  writeFileSync(at("c.txt"), "class Lamp { #lamp = 1; }\n");
  writeFileSync(at("d.txt"), "\nthis.#lamp\n");
  delete edits["a.txt"];
  delete edits["b.txt"];
  Object.assign(edits, { "c.txt": [0, 13], "d.txt": [1, 5] });
  length = 5;
  const { openDocument } = await import("../../app/documents/documents.ts");
  const { nameAt, rename } = await import("./rename.ts");
  const { model } = await openDocument({ root, path: "c.txt" });
  const position = { lineNumber: 1, column: 16 } as never;
  expect(nameAt(model, position)).toEqual({ word: "#lamp", startColumn: 14, endColumn: 19 });
  await rename(monaco, model, position, "#glow");
  expect([read("c.txt"), read("d.txt")]).toEqual(["class Lamp { #glow = 1; }\n", "\nthis.#glow\n"]);

  length = 7;
  await expect(rename(monaco, model, position, "#wick")).rejects.toThrow("can’t be changed here");
});

it("changes no text while the next name is being typed, and renames that after it", async () => {
  writeFileSync(at("e.txt"), "lamp, oil\n");
  for (const name of Object.keys(edits)) delete edits[name];
  edits["e.txt"] = [0, 0];
  length = 4;
  const { openDocument } = await import("../../app/documents/documents.ts");
  const { rename } = await import("./rename.ts");
  const document = await openDocument({ root, path: "e.txt" });
  const closeBox = document.hold();
  const first = rename(monaco, document.model, { lineNumber: 1, column: 1 } as never, "lantern").then(() => {
    edits["e.txt"] = [0, 9];
    length = 3;
  });
  await Promise.race([first, delay(500)]);
  expect(document.text).toBe("lamp, oil\n");
  const second = rename(monaco, document.model, { lineNumber: 1, column: 8 } as never, "fuel");
  await closeBox();
  await Promise.all([first, second]);
  expect(read("e.txt")).toBe("lantern, fuel\n");
});
