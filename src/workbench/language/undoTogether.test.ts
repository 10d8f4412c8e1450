// @vitest-environment jsdom
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, expect, it, vi } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { changeTogether } from "./undoTogether.ts";

const { folder: root } = await openTestWorkspace();
beforeAll(loadTestCodeEditor, 120_000);

it("takes a change to three files back in all of them, and does it again", async () => {
  const { openDocument } = await import("../../app/documents/documents.ts");
  const names = ["a.txt", "b.txt", "c.txt"];
  for (const name of names) writeFileSync(path.join(root, name), "lamp\n");
  const documents = await Promise.all(names.map((name) => openDocument({ root, path: name })));
  const [a, b, c] = documents as [TextDocument, TextDocument, TextDocument];
  const type = ({ model }: TextDocument, text: string, endColumn = 1) =>
    model.pushEditOperations(
      [],
      [{ range: { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn }, text }],
      () => null,
    );
  const tellLeft = vi.fn();
  const onDisk = () => names.map((name) => readFileSync(path.join(root, name), "utf8").trim());

  type(c, "// ");
  const changeAll = (text: string) =>
    changeTogether(
      documents.map((document) => ({ document, apply: () => type(document, text) })),
      tellLeft,
    );
  changeAll("torch ");
  await c.model.undo();
  changeAll("lantern ");
  await Promise.all(documents.map((document) => document.save()));
  await a.model.undo();
  await vi.waitFor(() => expect(onDisk()).toEqual(["lamp", "lamp", "// lamp"]));
  expect(a.text).toBe("lamp\n");
  await b.model.redo();
  expect(documents.map(({ text }) => text.trim())).toEqual([
    "lantern lamp",
    "lantern lamp",
    "lantern // lamp",
  ]);
  expect(tellLeft).not.toHaveBeenCalled();

  type(b, "// ");
  await a.model.undo();
  expect(documents.map(({ text }) => text.trim())).toEqual(["lamp", "// lantern lamp", "// lamp"]);
  expect(tellLeft).toHaveBeenCalledExactlyOnceWith([b]);
});
