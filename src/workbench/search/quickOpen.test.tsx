// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, it, vi } from "vitest";
import { setGitHubHost } from "../../services/github/host.ts";
import { CUT_LIST_TEXT } from "../../services/search/filesOf.ts";
import { startFakeGitHub } from "../../services/testing/fakeGitHub.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { QuickOpen } from "./QuickOpen.tsx";

/**
 * Shared by the tests below. Files written by one test are still there in the next.
 */
const workspace = await openTestWorkspace();

it("opens what was entered before the names of the files were there", async () => {
  writeFiles(workspace.folder, { "lamp.ts": "" });
  const opened = vi.fn();
  const folders = [{ root: workspace.folder, name: "app" }];
  render(<QuickOpen folders={folders} onOpen={opened} onClose={() => {}} />);
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "lamp" } });
  // Enter comes in the same tick as the first render, before the list of files can have been read.
  fireEvent.keyDown(screen.getByRole("combobox"), { key: "Enter" });
  // Has to stand before the first await; afterwards the list may have arrived and the file been
  // opened.
  expect(opened).not.toHaveBeenCalled();
  // Comparing all calls also proves that the early Enter opens the file once and not twice.
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([["lamp.ts", workspace.folder]]));
  cleanup();
});

it("shows the files of last time at once, and then the present ones", async () => {
  const folders = [{ root: workspace.folder, name: "app" }];
  const open = () => render(<QuickOpen folders={folders} onOpen={() => {}} onClose={() => {}} />);
  writeFiles(workspace.folder, { "lamp.ts": "" });
  open();
  // Waits until the list is loaded, as this is what the second opening is to show at once.
  await screen.findByRole("option", { name: /lamp/ });
  cleanup();
  writeFiles(workspace.folder, { "coast.ts": "" });
  // Tells of the new file before the bar opens again, so the old list is known to be out of date
  // by then.
  notifyWorkspaceChanged();
  open();
  // getByRole doesn't wait, so lamp.ts must be in the very first render. coast.ts may not be there
  // yet and is awaited two lines below.
  screen.getByRole("option", { name: /lamp/ });
  expect(screen.queryByRole("option", { name: /coast/ })).toBeNull();
  await screen.findByRole("option", { name: /coast/ });
  // A file that is made while somebody looks for it is found, too.
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "a" } });
  // Moves the choice by hand, so that the check at the end is about a choice the user made.
  fireEvent.keyDown(screen.getByRole("combobox"), { key: "ArrowDown" });
  const chosen = () => screen.getByRole("option", { selected: true }).textContent;
  const before = chosen();
  writeFiles(workspace.folder, { "a.ts": "" });
  notifyWorkspaceChanged();
  await screen.findByRole("option", { name: /^a.ts/ });
  // The list has grown by a.ts, which matches the query "a" too, yet the same file must stay
  // chosen.
  expect(chosen()).toBe(before);
  cleanup();
});

it("says why GitHub lists no files, or not all", async () => {
  const github = await startFakeGitHub();
  github.rateLimited = true;
  setGitHubHost(github.host);
  const folders = [{ root: "github://ada/engine", name: "engine" }];
  render(<QuickOpen folders={folders} onOpen={() => {}} onClose={() => {}} />);
  await screen.findByText(/request limit is used up/);
  cleanup();
  // The second opening has to ask again: a failure must not be kept as the folder's list.
  github.rateLimited = false;
  github.repos = { "ada/engine": { branches: { main: { "lamp.ts": "" } } } };
  // Answers just the request for the whole tree, and marks it as truncated, so one file and the
  // note about a cut list must appear together.
  github.override = ({ url }) =>
    url.includes("recursive") ? { tree: [{ path: "lamp.ts", type: "blob" }], truncated: true } : undefined;
  render(<QuickOpen folders={folders} onOpen={() => {}} onClose={() => {}} />);
  await screen.findByRole("option", { name: /lamp/ });
  screen.getByText(CUT_LIST_TEXT);
  cleanup();
  await github.close();
});
