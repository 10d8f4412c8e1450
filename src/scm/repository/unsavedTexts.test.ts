// @vitest-environment jsdom
import { readFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { questions } from "../../app/notices/notices.ts";
import { fetchPrune, pullCurrentBranch } from "../../services/git/remotes.ts";
import { discardFileChanges } from "../../services/git/staging.ts";
import { popStash, stashPush } from "../../services/git/stashes.ts";
import { updateEditorSettings } from "../../services/settings/editorSettings.ts";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { getRepository, type Repository } from "./repository.ts";

const workspace = await openTestWorkspace();
/**
 * Only the type is taken here. The module itself is loaded in `beforeAll`, after the code editor
 * is ready.
 */
let openDocument: typeof import("../../app/documents/documents.ts").openDocument;
beforeAll(async () => {
  await loadTestCodeEditor();
  ({ openDocument } = await import("../../app/documents/documents.ts"));
  // Saving by itself would write the typed text to disk before git is asked for anything.
  updateEditorSettings({ autoSave: "off" });
});

/**
 * `getRepository` keeps one object per root for as long as the module lives, so each test gets a
 * new folder and with it a fresh state.
 */
let count = 0;
let root: string;
let repository: Repository;
let document: TextDocument;
/** Behind its origin, with a stash, and with a text that was typed and not saved. */
beforeEach(async () => {
  const name = `unsaved ${count++}`;
  const source = createRepository(workspace, `${name} source`, { "a.txt": "a\n", "b.txt": "b\n" });
  root = path.join(workspace.folder, name);
  git(workspace.folder, "clone", "-q", source, root);
  // The commit to pull touches only `b.txt`, so it can't collide with the text typed into `a.txt`.
  writeFiles(source, { "b.txt": "theirs\n" });
  git(source, "commit", "-qam", "theirs");
  writeFiles(root, { "b.txt": "stashed\n" });
  git(root, "stash", "-q");
  repository = getRepository(root);
  document = await openDocument({ root, path: "a.txt" });
  document.model.setValue("typed\n");
});
const onDisk = () => readFileSync(path.join(root, "a.txt"), "utf8");

/**
 * True saves the files and goes on; null dismisses the question. It has to run beside `run`, which
 * doesn't settle until the question is answered.
 */
async function answer(value: true | null): Promise<void> {
  await vi.waitFor(() => expect(questions.get()[0]?.title).toBe("Save your open files first?"));
  questions.get()[0]?.answer(value);
}

// The last column is `a.txt` on disk after a yes. Pull and Pop change only `b.txt`, so the saved
// text stays; stashing takes it away and brings back the committed "a".
it.each([
  ["Pull", () => pullCurrentBranch(root), "typed\n"],
  ["Pop", () => popStash(undefined, root), "typed\n"],
  ["Stash changes", () => stashPush("", true, root), "a\n"],
])("%s asks about texts that aren't saved", async (_, action, then) => {
  const act = vi.fn(action);
  const [refused] = await Promise.all([repository.run(act), answer(null)]);
  expect(refused.ok).toBe(false);
  expect(act).not.toHaveBeenCalled();
  // A refusal neither saves the typed text nor drops it.
  expect([document.text, onDisk()]).toEqual(["typed\n", "a\n"]);
  const [done] = await Promise.all([repository.run(act), answer(true)]);
  expect(done).toMatchObject({ ok: true });
  expect(onDisk()).toBe(then);
});

it("asks nothing where git leaves the files alone, or changes those that the user has just named", async () => {
  // An empty list says that git changes no file here, unlike no list at all, which stands for any
  // file.
  expect(await repository.run(() => fetchPrune(root), { files: [] })).toMatchObject({ ok: true });
  const discard = () => repository.run(() => discardFileChanges("b.txt", root), { files: ["b.txt"] });
  expect(await discard()).toMatchObject({ ok: true });
  // Discarding `b.txt` must not save the text typed into `a.txt` along the way.
  expect(onDisk()).toBe("a\n");
  // Now the named file is the one with unsaved text. Naming it was the decision, so there is still
  // no question.
  const discardTyped = () => repository.run(() => discardFileChanges("a.txt", root), { files: ["a.txt"] });
  expect(await discardTyped()).toMatchObject({ ok: true });
  // The open document takes over what git wrote, and the typed text is gone.
  await document.checkDisk();
  expect([document.text, onDisk()]).toEqual(["a\n", "a\n"]);
  expect(questions.get()).toEqual([]);
});

it("goes no further when a text can't be saved", async () => {
  // The file changes on disk after it was opened, so saving over it fails although the user says
  // yes.
  writeFiles(root, { "a.txt": "somebody else's\n" });
  const act = vi.fn(() => pullCurrentBranch(root));
  await Promise.all([repository.run(act), answer(true)]);
  // The failed save takes the place of the action's result: `run` skips the action and makes the
  // failure its note.
  expect(act).not.toHaveBeenCalled();
  expect(repository.get().note?.text).toContain("couldn’t be saved: a.txt");
});
