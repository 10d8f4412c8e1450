// @vitest-environment jsdom
/** Against the real local service and control plane. */
import { afterAll, beforeAll, expect, it, test } from "vitest";
import { type ControlPlane, startControlPlane } from "../../../tarnwick-control-plane/server.ts";
import { makeSettings } from "../../../tarnwick-control-plane/settings.ts";
import { chunkForIndex, isIndexableFile } from "../../lib/codeChunks.ts";
import { controlPlaneToken } from "../account.ts";
import { indexQuery } from "../controlPlane/codeIndex.ts";
import { getCachedRepoId } from "../git/repoId.ts";
import { updateSettings } from "../settings/appSettings.ts";
import {
  createRepository,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../testing/localService.ts";
import { signInTo } from "../testing/signInTo.ts";
import { setWorkspaceRoot } from "../workspace/index.ts";
import { startCodebaseIndexer } from "./indexer.ts";

/**
 * Runs the indexer end to end against a control plane and a workspace that are started once and
 * shared by the tests here. Two quick checks pin which paths are indexed and how text is cut. The
 * long test then switches folders, edits files and flips a setting, and asks the control plane's
 * index what it finds after each step. Its steps build on each other, so their order matters.
 */
let workspace: TestWorkspace;
let cloud: ControlPlane;
beforeAll(async () => {
  // The order matters: signing in needs the running control plane, and the workspace is given the
  // token that signing in leaves behind.
  cloud = await startControlPlane(makeSettings({ models: { url: "practice" } }));
  await signInTo(cloud);
  workspace = await startTestWorkspace({ url: cloud.url, token: controlPlaneToken() ?? "" });
});
afterAll(async () => {
  // Either variable is still unset when the setup failed before reaching it, hence the optional
  // calls.
  await workspace?.close();
  await cloud?.close();
});

test.each([
  ["README.MD", true],
  ["src/a.test.tsx", true],
  ["Makefile", false],
  ["lib/jquery.min.js", false],
  ["sub/yarn.lock", false],
  ["package-lock.json", false],
  [".github/workflows/test.yml", true],
  ["home/.config/gh/hosts.yml", false],
  [".codex/auth.json", false],
])("%s is searched: %s", (file, expected) => expect(isIndexableFile(file)).toBe(expected));

it("cuts a text every 60 lines and leaves out what is blank", () => {
  const lines = (count: number, text: string) => Array.from({ length: count }, () => text);
  expect(chunkForIndex(lines(60, "a").join("\n"))).toHaveLength(1);
  // These 121 lines cut into 60 lines of "a", 60 blank ones and a single "b". The blank piece is
  // dropped, so two chunks remain and "b" moves up to second place.
  const chunks = chunkForIndex([...lines(60, "a"), ...lines(60, ""), ...lines(1, "b")].join("\n"));
  expect(chunks).toEqual([lines(60, "a").join("\n"), "b"]);
  expect(chunkForIndex(" \n\n")).toEqual([]);
});

const find = async (repoId: string, query: string) =>
  (await indexQuery(repoId, query)).map(({ path }) => path);

it("follows the open folder, and never puts one repository's code under another's name", async () => {
  // The string returned here serves both as the folder to open and as the repository id to query.
  const lamp = createRepository(workspace, "lamp", { "lamp.ts": "const bulb = 1;" });
  const ship = createRepository(workspace, "ship", { "ship.ts": "const anchor = 1;" });
  setWorkspaceRoot(lamp);
  const stop = startCodebaseIndexer();
  // A second start hands back the same stop function instead of running another indexer.
  expect(startCodebaseIndexer()).toBe(stop);
  const waiting = { interval: 200 };
  await expect.poll(() => find(lamp, "bulb"), waiting).toEqual(["lamp.ts"]);
  setWorkspaceRoot(ship);
  await expect.poll(() => find(ship, "anchor"), waiting).toEqual(["ship.ts"]);
  expect(getCachedRepoId()).toBe(ship);
  // The word from the first repository must not turn up under the second one's id, even though the
  // same indexer served both.
  expect(await find(ship, "bulb")).toEqual([]);
  writeFiles(ship, { "ship.ts": "const rudder = 1;" });
  await expect.poll(() => find(ship, "rudder"), waiting).toEqual(["ship.ts"]);
  updateSettings({ indexNewFolders: false });
  const tower = createRepository(workspace, "tower", { "tower.ts": "const bell = 1;" });
  setWorkspaceRoot(tower);
  writeFiles(ship, { "ship.ts": "const keel = 1;" });
  // An absence can't be polled for, so this waits a fixed time, twice the 1500 ms that the indexer
  // passes for its delayed looks.
  await new Promise((resolve) => setTimeout(resolve, 3000));
  expect(await find(tower, "bell")).toEqual([]);
  setWorkspaceRoot(ship);
  // This edit was made while another folder was open and new folders were switched off. A
  // repository indexed before is still brought up to date once it is opened again.
  await expect.poll(() => find(ship, "keel"), waiting).toEqual(["ship.ts"]);
  updateSettings({ indexNewFolders: true });
  setWorkspaceRoot(tower);
  await expect.poll(() => find(tower, "bell"), waiting).toEqual(["tower.ts"]);
  // The indexer and the open folder are state of the whole module, so both are put back.
  stop();
  setWorkspaceRoot("");
});
