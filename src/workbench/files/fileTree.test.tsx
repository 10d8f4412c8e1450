// @vitest-environment jsdom
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { render, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  startTestService,
  type TestFolders,
  testFolders,
} from "../../../tarnwick-orchestrator/testing/testService.ts";
import { registerRoot, setOrchestratorOverride } from "../../services/orchestrator/index.ts";
import { FileExplorer } from "./FileExplorer.tsx";

let folders: TestFolders;
let stop: () => Promise<void>;
// The tests share one folder and one service, so files that one test writes are still there for
// the next.
beforeAll(async () => {
  // Only rows in sight are drawn.
  for (const side of ["clientHeight", "clientWidth"])
    Object.defineProperty(HTMLElement.prototype, side, { value: 400 });
  // The order matters: the service is started on these folders, and the override has to point to
  // it before the root is registered.
  folders = testFolders();
  const service = await startTestService(folders);
  stop = service.stop;
  setOrchestratorOverride(service.client.base);
  await registerRoot(folders.root);
});
afterAll(async () => {
  // Undone in reverse: requests stop going to the test service before it ends, and the folders go
  // last, when nothing serves them any more.
  setOrchestratorOverride(null);
  await stop();
  folders.remove();
});

const nothing = () => {};
/**
 * A function, because `folders` is filled only in `beforeAll`, and because a test needs a second
 * element with another active path for `rerender`.
 */
const explorer = (activePath?: string) => (
  <FileExplorer
    activePath={activePath}
    activeFileRoot={folders.root}
    roots={[{ root: folders.root, name: "shop" }]}
    onOpen={nothing}
    onOpenFolder={nothing}
    onAddFolder={nothing}
    onRemoveFolder={nothing}
    onOpenTerminal={nothing}
  />
);
const showFiles = (activePath?: string) => render(explorer(activePath));

test("keys mean the file that was just renamed, before anybody has looked at the folder again", async () => {
  const { root } = folders;
  for (const name of ["a.txt", "b.txt"]) writeFileSync(path.join(root, name), "");
  showFiles();
  // The click chooses the row that F2 then acts on.
  await userEvent.click(await screen.findByText("b.txt"));
  await userEvent.keyboard("{F2}");
  const field = await screen.findByRole("textbox");
  await userEvent.clear(field);
  await userEvent.type(field, "c.txt{Enter}");
  await waitFor(() => expect(readdirSync(root)).toContain("c.txt"));
  // The focus stays on one element, which names the chosen row by id in `aria-activedescendant`.
  // It is looked up anew at each call, since rows are replaced while the test waits. Without such
  // an id the lookup finds nothing and the answer is undefined.
  const chosen = () =>
    document.getElementById(document.activeElement?.getAttribute("aria-activedescendant") ?? "")?.textContent;
  // The disk has the new name already; this waits until the tree's choice has followed it, without
  // another click.
  await waitFor(() => expect(chosen()).toBe("c.txt"));
});

test("says why a link to a folder elsewhere can't be unfolded", async () => {
  // The target is a fresh folder beside the test root, not in it, so the service refuses to list
  // it. The link has a path of its own below the root, which is what selects the text about lying
  // outside.
  symlinkSync(mkdtempSync(path.join(tmpdir(), "elsewhere-")), path.join(folders.root, "link"));
  showFiles();
  await userEvent.click(await screen.findByText("link"));
  await screen.findByText("This folder can’t be read. It lies outside the open folders.");
});

test("shows where an open file lies, unless that is a library", async () => {
  const [library, own] = [".venv/lib/python3.13/site-packages/glow.py", "src/lamps/lamp.py"];
  for (const file of [library, own]) {
    mkdirSync(path.join(folders.root, path.dirname(file)), { recursive: true });
    writeFileSync(path.join(folders.root, file), "");
  }
  // The library file is the active one first; its top folder must appear, but stay closed.
  const { rerender } = showFiles(library);
  await screen.findByText(".venv");
  rerender(explorer(own));
  await screen.findByText("lamp.py");
  // Had the tree unfolded the way to the library, "lib" would be a row below ".venv". This is
  // checked only once "lamp.py" is in sight, when the tree has finished unfolding for the second
  // file.
  expect(screen.queryByText("lib")).toBeNull();
});
