import { beforeEach, expect, it } from "vitest";
import { addDockTab, closeDockTab, getDock, openFile, openPage, setDockOpen } from "./dockTabs.ts";

const tools = () => getDock().tabs.map(({ tool }) => tool);
const active = () => getDock().tabs.find(({ id }) => id === getDock().active)?.tool;

beforeEach(() => {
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
