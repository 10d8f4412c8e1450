// @vitest-environment jsdom
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, expect, it, vi } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { changeTogether } from "./undoTogether.ts";

/**
 * All tests in here write into this one workspace, so each test takes file names of its own (a to
 * c, d and e, f and g, h and i). A name used twice would find the open document and the undo
 * history of an earlier test.
 */
const { folder: root } = await openTestWorkspace();
beforeAll(loadTestCodeEditor, 120_000);

// Each document starts at least one of the steps, since the change has to go as a whole whichever
// text the key is pressed in. The checks build on each other: every block goes on from the texts
// and undo stacks the one before it left.
it("takes a change to three files back in all of them, and does it again", async () => {
  const { openDocument } = await import("../../app/documents/documents.ts");
  const names = ["a.txt", "b.txt", "c.txt"];
  for (const name of names) writeFileSync(path.join(root, name), "lamp\n");
  const documents = await Promise.all(names.map((name) => openDocument({ root, path: name })));
  const [a, b, c] = documents as [TextDocument, TextDocument, TextDocument];
  // With the default `endColumn` the range is empty, so the text goes in before the first line:
  // "torch " makes "lamp" into "torch lamp".
  const type = ({ model }: TextDocument, text: string, endColumn = 1) =>
    model.pushEditOperations(
      [],
      [{ range: { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn }, text }],
      () => null,
    );
  // Refuses unless a single call is told otherwise, so a step that can't be taken everywhere
  // leaves all texts as they are. Its recorded calls also show which documents stood in the way.
  const mayGoAlone = vi.fn(async () => false);
  const onDisk = () => names.map((name) => readFileSync(path.join(root, name), "utf8").trim());
  const shown = () => documents.map(({ text }) => text.trim());

  // An earlier step in one text only. Undoing the common change must stop at "// lamp" there and
  // not run on to "lamp".
  type(c, "// ");
  const changeAll = (text: string) =>
    changeTogether(
      documents.map((document) => ({ document, apply: () => type(document, text) })),
      mayGoAlone,
    );
  await changeAll("torch ");
  // The promise covers this model's own undo at most. The other texts follow after they have been
  // settled and are then saved, so the results are polled for.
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
  // The subscription below resolves as soon as it hears of a save. A save still running from the
  // redo would set it off too early.
  await expect.poll(() => b.state.saving).toBe(false);
  // Nobody waits until a step has been saved.
  const isSaving = new Promise<void>((resolve) => void b.subscribe(() => b.state.saving && resolve()));
  // The redo that follows comes while this undo is still being saved. It has to turn all three
  // round, and the files must end with the changed texts, not with whichever write came last.
  await a.model.undo();
  await isSaving;
  expect(shown()).toEqual(plain);
  await b.model.redo();
  await expect.poll(() => [onDisk(), shown()]).toEqual([changed, changed]);
  expect(mayGoAlone).not.toHaveBeenCalled();

  // Another program has written to one of them, beside the change.
  writeFileSync(path.join(root, "b.txt"), "lantern lamp\ntheirs\n");
  // Only the second text has the foreign line: "lamp" becomes "lamp\ntheirs" there, and the others
  // stay. The line lies below the changed one, so the change can still go back and forth without
  // asking.
  const withTheirs = (texts: string[]) => texts.with(1, `${texts[1]}\ntheirs`);
  await a.model.undo();
  await expect.poll(() => [onDisk(), shown()]).toEqual([withTheirs(plain), withTheirs(plain)]);
  await b.model.redo();
  await expect.poll(() => [onDisk(), shown()]).toEqual([withTheirs(changed), withTheirs(changed)]);
  expect(mayGoAlone).not.toHaveBeenCalled();

  // So has the user, in two of them.
  const typeBelow = ({ model }: TextDocument, lineNumber: number) => {
    const range = { startLineNumber: lineNumber, startColumn: 1, endLineNumber: lineNumber, endColumn: 1 };
    // The stops on both sides make the typed line a step of its own, on top of the common change.
    // Undo from the first text then has to take out the step beneath it and leave "own" standing.
    model.pushStackElement();
    model.pushEditOperations([], [{ range, text: "own\n" }], () => null);
    model.pushStackElement();
  };
  typeBelow(b, 3);
  typeBelow(c, 2);
  await Promise.all([b.save(), c.save()]);
  // The first text has no line of the user's, hence the test on the index. For `plain` this gives
  // "lamp", "lamp\ntheirs\nown" and "// lamp\nown".
  const withOwn = (texts: string[]) =>
    withTheirs(texts).map((text, index) => (index ? `${text}\nown` : text));
  await a.model.undo();
  await expect.poll(() => [onDisk(), shown()]).toEqual([withOwn(plain), withOwn(plain)]);
  await a.model.redo();
  await expect.poll(() => [onDisk(), shown()]).toEqual([withOwn(changed), withOwn(changed)]);
  expect(mayGoAlone).not.toHaveBeenCalled();
  writeFileSync(path.join(root, "c.txt"), "lantern // lamp\n");

  // Into the change: all stay, unless the user wants it only here.
  writeFileSync(path.join(root, "b.txt"), "lantern! lamp\n");
  // The exclamation mark sits inside the inserted "lantern ", so the second text can't take its
  // part back. The undo in the first must be reversed there and the question asked with the second
  // as the obstacle.
  const after = changed.with(1, "lantern! lamp");
  await a.model.undo();
  await expect.poll(() => mayGoAlone.mock.calls).toEqual([["undo", a, [b]]]);
  expect([onDisk(), shown()]).toEqual([after, after]);
  // While the question is open, the file of the asking text changes as well. The yes then no
  // longer fits, so the question comes again, this time naming that text itself, and nothing is
  // undone.
  mayGoAlone.mockImplementationOnce(async () => {
    writeFileSync(path.join(root, "a.txt"), "lantern! lamp\n");
    return true;
  });
  await a.model.undo();
  await expect.poll(() => mayGoAlone.mock.calls.at(-1)).toEqual(["undo", a, [a]]);
  expect(onDisk()).toEqual(after.with(0, "lantern! lamp"));
  // Now the yes holds: the third text goes back alone to "// lamp", and the other two keep what
  // was written to them.
  mayGoAlone.mockResolvedValueOnce(true);
  await c.model.undo();
  await expect.poll(onDisk).toEqual(["lantern! lamp", "lantern! lamp", "// lamp"]);
});

it("goes on beside what somebody else writes at the same moment, and changes nothing where both meet", async () => {
  const { openDocument } = await import("../../app/documents/documents.ts");
  const names = ["d.txt", "e.txt"];
  const files = names.map((name) => path.join(root, name)) as [string, string];
  for (const file of files) writeFileSync(file, "lamp\n\n\n");
  const documents = await Promise.all(names.map((name) => openDocument({ root, path: name })));
  // Columns 1 to 5 cover the four letters of "lamp". The replacements have four letters too, so
  // the same range fits the second change.
  const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn: 5 };
  const changes = (text: string) =>
    documents.map((document) => ({
      document,
      apply: () => void document.model.pushEditOperations([], [{ range, text }], () => null),
    }));
  const { fetch } = globalThis;
  // Runs just before a save is sent on, which lets a test change the file between the editor's
  // last look at it and the write. Each half of the test puts its own function here.
  let writes = (_name: string, _text: string) => {};
  vi.spyOn(globalThis, "fetch").mockImplementation((input, init) => {
    const { path: name, content } = init?.method === "PUT" ? JSON.parse(String(init.body)) : {};
    if (name) writes(name, content);
    return fetch(input, init);
  });
  const clean = { dirty: false, onDisk: "as-known" };
  const expectAll = (texts: string[]) => {
    expect(files.map((file) => readFileSync(file, "utf8"))).toEqual(texts);
    expect(documents.map(({ text }) => text)).toEqual(texts);
    expect(documents.map(({ state }) => state)).toMatchObject([clean, clean]);
  };

  // Counts down before the text is built, so three saves of e.txt in a row each find a new line:
  // "theirs 2", "theirs 1", "theirs 0". The change must get through after that with all three
  // lines kept.
  let left = 3;
  writes = (name) => void (name === "e.txt" && left-- > 0 && appendFileSync(files[1], `theirs ${left}\n`));
  expect(await changeTogether(changes("bulb"), async () => false)).toEqual([]);
  const theirs = "theirs 2\ntheirs 1\ntheirs 0\n";
  expectAll(["bulb\n\n\n", `bulb\n\n\n${theirs}`]);

  // The foreign "bulbs" meets the very word that is being replaced, so e.txt can't be written.
  // d.txt then has to go back to "bulb", and that write in turn meets a line added below it, which
  // must survive.
  writes = (name, text) => {
    // One before the change is written, the other when it is already there.
    if (name === "e.txt" && text.startsWith("torch")) writeFileSync(files[1], `bulbs\n\n\n${theirs}`);
    if (name === "d.txt" && text === "bulb\n\n\n") appendFileSync(files[0], "theirs\n");
  };
  expect(await changeTogether(changes("torch"), async () => false)).toEqual([documents[1]]);
  vi.restoreAllMocks();
  expectAll(["bulb\n\n\ntheirs\n", `bulbs\n\n\n${theirs}`]);
});

it("does a change again in all files, also when others have written to one of them meanwhile", async () => {
  const { openDocument } = await import("../../app/documents/documents.ts");
  const files = ["f.txt", "g.txt"].map((name) => path.join(root, name)) as [string, string];
  for (const file of files) writeFileSync(file, "lamp\n\n\n");
  const documents = await Promise.all(files.map((file) => openDocument({ root, path: path.basename(file) })));
  const [own, other] = documents as [TextDocument, TextDocument];
  const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn: 5 };
  const changes = documents.map((document) => ({
    document,
    apply: () => void document.model.pushEditOperations([], [{ range, text: "bulb" }], () => null),
  }));
  const mayGoAlone = vi.fn(async () => false);
  const onDisk = () => files.map((file) => readFileSync(file, "utf8"));
  await changeTogether(changes, mayGoAlone);
  await own.model.undo();
  await expect.poll(onDisk).toEqual(["lamp\n\n\n", "lamp\n\n\n"]);
  appendFileSync(files[1], "theirs\n");
  // Brings the foreign line into the text while the change is undone. The step must still be there
  // to be done again.
  await other.checkDisk();
  await own.model.redo();
  await expect.poll(onDisk).toEqual(["bulb\n\n\n", "bulb\n\n\ntheirs\n"]);

  // Another step would be done again there.
  await own.model.undo();
  await expect.poll(onDisk).toEqual(["lamp\n\n\n", "lamp\n\n\ntheirs\n"]);
  // Typing after the undo and taking that back leaves "torch" as the next step to redo in this
  // text. Redo in the other one must not set it off, so the user is asked instead.
  other.model.pushEditOperations([], [{ range, text: "torch" }], () => null);
  other.model.pushStackElement();
  await other.model.undo();
  await own.model.redo();
  await expect.poll(() => mayGoAlone.mock.calls).toEqual([["redo", own, [other]]]);
  expect(other.text).toBe("lamp\n\n\ntheirs\n");
});

it("takes back as many changes as often as the key was pressed, also at once", async () => {
  const { openDocument } = await import("../../app/documents/documents.ts");
  const files = ["h.txt", "i.txt"].map((name) => path.join(root, name));
  for (const file of files) writeFileSync(file, "lamp\n");
  const documents = await Promise.all(files.map((file) => openDocument({ root, path: path.basename(file) })));
  const [own] = documents as [TextDocument];
  const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn: 5 };
  const shown = () => documents.map(({ text }) => text);
  // Three common changes over the same four letters, each with its own listeners on both models.
  // Every one is saved before the next begins.
  for (const text of ["bulb", "wick", "neon"]) {
    const apply = ({ model }: TextDocument) =>
      void model.pushEditOperations([], [{ range, text }], () => null);
    const changes = documents.map((document) => ({ document, apply: () => apply(document) }));
    expect(await changeTogether(changes, async () => false)).toEqual([]);
  }
  const pressThrice = async (way: "undo" | "redo") => {
    for (let press = 0; press < 3; press++) {
      // Not awaited, so the next press can come while the first step is still being saved and has
      // to be counted for the changes before it.
      void own.model[way]();
      // Gives the listeners a turn to put the pressed text back before the next press, as between
      // real key strokes.
      await new Promise((resolve) => setTimeout(resolve));
    }
  };
  await pressThrice("undo");
  await expect.poll(shown).toEqual(["lamp\n", "lamp\n"]);
  await pressThrice("redo");
  await expect.poll(shown).toEqual(["neon\n", "neon\n"]);
});
