/*
 * Drives the dock's tabs through their exported functions and reads the outcome from getDock. The
 * state belongs to the module and outlives each test, so tabs are closed before every one, while
 * ids go on counting; tests compare tools or remembered ids, not fixed numbers.
 */
import path from "node:path";
import { beforeEach, expect, it } from "vitest";
import { removeAgentWorktree } from "../../services/git/worktreeLimits.ts";
import { createAgentWorktree } from "../../services/git/worktrees.ts";
import { createRepository } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import {
  addDockTab,
  closeDockTab,
  getDock,
  openFile,
  openPage,
  setDockOpen,
  showTerminalIn,
} from "./dockTabs.ts";

const workspace = await openTestWorkspace();

const tools = () => getDock().tabs.map(({ tool }) => tool);
const active = () => getDock().tabs.find(({ id }) => id === getDock().active)?.tool;

beforeEach(() => {
  // closeDockTab puts a new array in the state, so the loop over the old one skips none.
  for (const { id } of getDock().tabs) closeDockTab(id);
});

it("opens on the browser, shows each new tab, and closes with the last one", () => {
  setDockOpen(true);
  expect([tools(), active()]).toEqual([["browser"], "browser"]);
  addDockTab("terminal");
  addDockTab("terminal");
  expect(tools()).toEqual(["browser", "terminal", "terminal"]);
  for (const { id } of getDock().tabs.slice(1)) closeDockTab(id);
  expect([active(), getDock().open]).toEqual(["browser", true]);
  closeDockTab(getDock().active);
  expect(getDock()).toMatchObject({ tabs: [], open: false });
});

it("shows the last tab when the shown one closes", () => {
  for (const tool of ["editor", "memory", "image"] as const) addDockTab(tool);
  const [first] = getDock().tabs;
  // The image tab, added last, is active; openFile reuses the editor tab and shows it, so closing
  // it has to choose a successor.
  getDock().tabs[0] && openFile({ path: "a.ts" });
  closeDockTab(first?.id ?? 0);
  expect(active()).toBe("image");
});

it("shows files and pages in the tab that is there for them", () => {
  openFile({ path: "a.ts" });
  openPage("http://localhost:1/");
  openFile({ path: "b.ts", line: 3 });
  expect(tools()).toEqual(["editor", "browser"]);
  expect(getDock().tabs[0]?.file).toEqual({ path: "b.ts", line: 3 });
});

it("shows no shell for an agent's folder that stands in the one before it", async () => {
  const root = createRepository(workspace, "shop", { "a.txt": "a\n" });
  const { path: place = "" } = await createAgentWorktree("blue", "HEAD", root);
  const worktree = path.join(root, place);
  showTerminalIn(worktree);
  const first = getDock().active;
  // Another terminal becomes active in between, so coming back to the first id proves a reuse.
  showTerminalIn(root);
  showTerminalIn(worktree);
  expect(getDock().active).toBe(first);

  // Removal marks the first terminal as cut off: it stays open but no longer matches its folder.
  expect(await removeAgentWorktree(worktree, root)).toMatchObject({ ok: true });
  showTerminalIn(worktree);
  const second = getDock().active;
  expect(second).not.toBe(first);
  showTerminalIn(root);
  showTerminalIn(worktree);
  // Three remain: the cut-off terminal, the root's and the new one.
  expect([getDock().active, getDock().tabs.length]).toEqual([second, 3]);
});
