// @vitest-environment jsdom
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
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
  const mayGoAlone = vi.fn(async () => false);
  const onDisk = () => names.map((name) => readFileSync(path.join(root, name), "utf8").trim());
  const shown = () => documents.map(({ text }) => text.trim());

  type(c, "// ");
  const changeAll = (text: string) =>
    changeTogether(
      documents.map((document) => ({ document, apply: () => type(document, text) })),
      mayGoAlone,
    );
  await changeAll("torch ");
  await c.model.undo();
  const plain = ["lamp", "lamp", "// lamp"];
  await expect.poll(onDisk).toEqual(plain);
  await changeAll("lantern ");
  await a.model.undo();
  await expect.poll(onDisk).toEqual(plain);
  expect(a.text).toBe("lamp\n");
  await b.model.redo();
  const changed = ["lantern lamp", "lantern lamp", "lantern // lamp"];
  await expect.poll(onDisk).toEqual(changed);
  expect(shown()).toEqual(changed);
  // Nobody waits until a step has been saved.
  const isSaving = new Promise<void>((resolve) => void b.subscribe(() => b.state.saving && resolve()));
  await a.model.undo();
  await isSaving;
  expect(shown()).toEqual(plain);
  await b.model.redo();
  await expect.poll(() => [onDisk(), shown()]).toEqual([changed, changed]);
  expect(mayGoAlone).not.toHaveBeenCalled();

  // Another program has written to one of them: all stay, unless the user wants it only here.
  writeFileSync(path.join(root, "b.txt"), "lantern lamp\ntheirs\n");
  const withTheirs = changed.with(1, "lantern lamp\ntheirs");
  await a.model.undo();
  await expect.poll(() => mayGoAlone.mock.calls).toEqual([["undo", a, [b]]]);
  expect([onDisk(), shown()]).toEqual([withTheirs, withTheirs]);
  mayGoAlone.mockImplementationOnce(async () => {
    writeFileSync(path.join(root, "a.txt"), "lantern lamp\ntheirs\n");
    return true;
  });
  await a.model.undo();
  await expect.poll(() => mayGoAlone.mock.calls.at(-1)).toEqual(["undo", a, [a]]);
  expect(onDisk()).toEqual(withTheirs.with(0, "lantern lamp\ntheirs"));
  await a.model.undo();
  mayGoAlone.mockResolvedValueOnce(true);
  await a.model.undo();
  await expect.poll(onDisk).toEqual(withTheirs.with(0, "lamp"));
  expect(shown()).toEqual(withTheirs.with(0, "lamp"));
});

it("changes nothing where somebody else writes at the same moment, and keeps theirs", async () => {
  const { openDocument } = await import("../../app/documents/documents.ts");
  const names = ["d.txt", "e.txt"];
  const files = names.map((name) => path.join(root, name)) as [string, string];
  for (const file of files) writeFileSync(file, "lamp\n\n\n");
  const documents = await Promise.all(names.map((name) => openDocument({ root, path: name })));
  const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn: 5 };
  const changes = documents.map((document) => ({
    document,
    apply: () => void document.model.pushEditOperations([], [{ range, text: "torch" }], () => null),
  }));
  const { fetch } = globalThis;
  const writing = vi.spyOn(globalThis, "fetch").mockImplementation((input, init) => {
    const { path: name, content } = init?.method === "PUT" ? JSON.parse(String(init.body)) : {};
    // One before the change is written, the other when it is already there.
    if (name === "e.txt" && content.startsWith("torch")) appendFileSync(files[1], "theirs\n");
    if (name === "d.txt" && content === "lamp\n\n\n") appendFileSync(files[0], "theirs\n");
    return fetch(input, init);
  });
  expect(await changeTogether(changes, async () => false)).toEqual([documents[1]]);
  writing.mockRestore();
  const texts = Array(2).fill("lamp\n\n\ntheirs\n");
  expect(files.map((file) => readFileSync(file, "utf8"))).toEqual(texts);
  expect(documents.map(({ text }) => text)).toEqual(texts);
  const clean = { dirty: false, onDisk: "as-known" };
  expect(documents.map(({ state }) => state)).toMatchObject([clean, clean]);
});
