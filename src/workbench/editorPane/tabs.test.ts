// @vitest-environment jsdom
import { mkdirSync } from "node:fs";
import path from "node:path";
import { expect, it, test } from "vitest";
import { tellFileMove } from "../../app/documents/fileMoves.ts";
import { keepUnsavedText } from "../../app/documents/unsavedTexts.ts";
import { selectRepo } from "../../services/repos/index.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { addWorkspaceFolders } from "../../services/workspace/index.ts";
import {
  closeEditorTab,
  followWorkspaceTabs,
  getEditorView,
  keepOnlyEditorTabs,
  openEditorTab,
} from "./editorTabs.ts";
import { tabLabel } from "./tabLabel.ts";
import { closeTab, keepOnlyTabs, type TabList } from "./tabList.ts";

const at = (file: string, root = "/r") => ({ root, path: file });

it("closes tabs, and shows the last of those that remain", () => {
  // The name "a" lies in two folders, so a comparison by path alone would close both.
  const tabs: TabList = { tabs: [at("a"), at("a", "/s"), at("b"), at("c")], active: at("b") };
  // toEqual passes over undefined properties, so the cleared reveal needs no mention.
  expect(closeTab(tabs, at("b"))).toEqual({
    tabs: [at("a"), at("a", "/s"), at("c")],
    active: at("c"),
  });
  expect(closeTab(tabs, at("a", "/s")).tabs).toEqual([at("a"), at("b"), at("c")]);
  expect(keepOnlyTabs(tabs, [at("a")])).toEqual({ tabs: [at("a")], active: at("a") });
  // With nothing kept there is no last file, and the active one falls back to null.
  expect(keepOnlyTabs(tabs, []).active).toBeNull();
});

test("files of one name are told apart by their folders", () => {
  // The third file lies directly in its root, so the root's name stands in for the parent folder.
  // The name a.ts occurs once and stays bare.
  const tabs = [at("src/index.ts"), at("lib/index.ts"), at("index.ts", "/home/u/app"), at("a.ts")];
  expect(tabs.map((tab) => tabLabel(tab, tabs))).toEqual([
    "index.ts — src",
    "index.ts — lib",
    "index.ts — app",
    "a.ts",
  ]);
});

it("tells files apart that lie at the same place in two folders", () => {
  // The first two share both name and folder, so the root's name goes in front. The folder shown
  // for the third is already its root, and isn't written twice.
  const tabs = [
    at("src/index.ts", "/work/shop"),
    at("src/index.ts", "/work/api"),
    at("index.ts", "/work/api"),
  ];
  expect(tabs.map((tab) => tabLabel(tab, tabs))).toEqual([
    "index.ts — shop/src",
    "index.ts — api/src",
    "index.ts — api",
  ]);
});

it("names the computer of files at the same place on two", () => {
  // Only the second root has a host, which is enough for the hosts to differ. The local file has
  // none to show.
  const tabs = [at("a.ts", "/w/shop"), at("a.ts", "ssh://ada@devbox/w/shop")];
  expect(tabs.map((tab) => tabLabel(tab, tabs))).toEqual(["a.ts — shop", "a.ts — shop · ada@devbox"]);
});

it("leaves the cursor of the file that comes into view where it was", () => {
  const openAtLine = (file: string) => openEditorTab(file, "/r", 86);
  const ways = [
    () => closeEditorTab(at("b.ts")),
    () => keepOnlyEditorTabs([at("a.ts")]),
    () => tellFileMove({ from: "/r/b.ts", to: null }),
  ];
  for (const close of ways) {
    openAtLine("a.ts");
    openAtLine("b.ts");
    close();
    const { active, reveal } = getEditorView();
    expect([active, reveal?.line]).toEqual([at("a.ts"), undefined]);
  }
  // The tabs are shared by the tests of this file, so the last one is closed here.
  closeEditorTab(at("a.ts"));
});

const workspace = await openTestWorkspace();

it("keeps the tabs of each workspace, without files that went away", async () => {
  const [one = "", two = ""] = ["one", "two"].map((name) => path.join(workspace.folder, name));
  for (const root of [one, two]) mkdirSync(root);
  // The apostrophe and the space go through the quoting of the shell script that looks for missing
  // files.
  writeFiles(one, { "it's a.ts": "", "b.ts": "" });
  writeFiles(two, { "c.ts": "" });
  const paths = () => getEditorView().tabs.map((tab) => tab.path);
  const settled = () => new Promise((resolve) => setTimeout(resolve));

  selectRepo(one);
  const stop = followWorkspaceTabs();
  // Neither gone.ts nor unsaved.ts is on disk; only the second gets unsaved text below, and that
  // alone keeps its tab.
  for (const file of ["it's a.ts", "b.ts", "gone.ts", "unsaved.ts"]) openEditorTab(file, one);
  openEditorTab("it's a.ts", one, 3);
  keepUnsavedText({ root: one, path: "unsaved.ts", text: "mine", saved: "" });
  selectRepo(two);
  await settled();
  expect(paths()).toEqual([]);
  openEditorTab("c.ts", two);
  selectRepo(one);
  // The lookup on disk takes a while, so the tabs are polled until gone.ts has left.
  await expect.poll(paths).toEqual(["it's a.ts", "b.ts", "unsaved.ts"]);
  expect(getEditorView().active).toEqual(at("it's a.ts", one));

  closeEditorTab(at("unsaved.ts", one));
  addWorkspaceFolders([two]);
  await settled();
  // A further folder is no reason to close what is open.
  expect(paths()).toEqual(["it's a.ts", "b.ts"]);
  stop();
});
