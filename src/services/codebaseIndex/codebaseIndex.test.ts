// @vitest-environment jsdom
/** Against the real local service and control plane. */
import { rmSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, it, test, vi } from "vitest";
import { type ControlPlane, startControlPlane } from "../../../tarnwick-control-plane/server.ts";
import { makeSettings } from "../../../tarnwick-control-plane/settings.ts";
import { chunkForIndex, isIndexableFile } from "../../lib/codeChunks.ts";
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
import { notifyWorkspaceChanged, setWorkspaceRoot } from "../workspace/index.ts";
import { startCodebaseIndexer } from "./indexer.ts";
import { readIndexState, syncCodebaseIndex } from "./sync.ts";

let workspace: TestWorkspace;
let cloud: ControlPlane;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  cloud = await startControlPlane(makeSettings({ models: { url: "practice" } }));
  await signInTo(cloud);
});
afterAll(async () => {
  await cloud?.close();
  await workspace?.close();
});

test.each([
  ["README.MD", true],
  ["src/a.test.tsx", true],
  ["Makefile", false],
  ["lib/jquery.min.js", false],
  ["sub/yarn.lock", false],
  ["package-lock.json", false],
])("%s is searched: %s", (file, expected) => expect(isIndexableFile(file)).toBe(expected));

it("cuts a text every 60 lines and leaves out what is blank", () => {
  const lines = (count: number, text: string) => Array.from({ length: count }, () => text);
  expect(chunkForIndex(lines(60, "a").join("\n"))).toHaveLength(1);
  const chunks = chunkForIndex([...lines(60, "a"), ...lines(60, ""), ...lines(1, "b")].join("\n"));
  expect(chunks).toEqual([lines(60, "a").join("\n"), "b"]);
  expect(chunkForIndex(" \n\n")).toEqual([]);
});

const never = new AbortController().signal;
const find = async (repoId: string, query: string) =>
  (await indexQuery(repoId, query)).map(({ path }) => path);

it("sends what has changed, forgets what is gone, and repeats an upload that broke", async () => {
  const long = `function payInvoice() {}\n${"// more\n".repeat(60)}function refundInvoice() {}\n`;
  const root = createRepository(workspace, "shop", {
    "src/pay.ts": long,
    "src/cart.ts": "const basket = 1;",
  });
  const state = await readIndexState(root, root, never);
  const fetchReally = globalThis.fetch;
  const broken = vi.spyOn(globalThis, "fetch").mockImplementation(async (url, init) => {
    if (String(url).endsWith("/v1/index/upload")) throw new TypeError("Failed to fetch");
    return fetchReally(url, init);
  });
  expect(await syncCodebaseIndex(state, never)).toEqual({ indexed: 0, isComplete: false });
  broken.mockRestore();
  expect(await syncCodebaseIndex(state, never)).toEqual({ indexed: 3, isComplete: true });
  expect(await syncCodebaseIndex(state, never)).toEqual({ indexed: 0, isComplete: true });
  expect(await find(root, "refund")).toEqual(["src/pay.ts"]);

  writeFiles(root, { "src/pay.ts": "function payInvoice() {}\n" });
  rmSync(path.join(root, "src/cart.ts"));
  expect(await syncCodebaseIndex(state, never)).toEqual({ indexed: 1, isComplete: true });
  expect([await find(root, "refund"), await find(root, "basket")]).toEqual([[], []]);
  // A window that opens later learns from the cloud what is there.
  const later = await readIndexState(root, root, never);
  expect(await syncCodebaseIndex(later, never)).toEqual({ indexed: 0, isComplete: true });
});

it("follows the open folder, and never puts one repository's code under another's name", async () => {
  const lamp = createRepository(workspace, "lamp", { "lamp.ts": "const bulb = 1;" });
  const ship = createRepository(workspace, "ship", { "ship.ts": "const anchor = 1;" });
  setWorkspaceRoot(lamp);
  const stop = startCodebaseIndexer();
  expect(startCodebaseIndexer()).toBe(stop);
  const waiting = { timeout: 20_000, interval: 200 };
  await expect.poll(() => find(lamp, "bulb"), waiting).toEqual(["lamp.ts"]);
  setWorkspaceRoot(ship);
  await expect.poll(() => find(ship, "anchor"), waiting).toEqual(["ship.ts"]);
  expect(getCachedRepoId()).toBe(ship);
  expect(await find(ship, "bulb")).toEqual([]);
  writeFiles(ship, { "ship.ts": "const rudder = 1;" });
  notifyWorkspaceChanged();
  await expect.poll(() => find(ship, "rudder"), waiting).toEqual(["ship.ts"]);
  updateSettings({ indexNewFolders: false });
  const tower = createRepository(workspace, "tower", { "tower.ts": "const bell = 1;" });
  setWorkspaceRoot(tower);
  writeFiles(ship, { "ship.ts": "const keel = 1;" });
  await new Promise((resolve) => setTimeout(resolve, 3000));
  expect(await find(tower, "bell")).toEqual([]);
  setWorkspaceRoot(ship);
  await expect.poll(() => find(ship, "keel"), waiting).toEqual(["ship.ts"]);
  updateSettings({ indexNewFolders: true });
  setWorkspaceRoot(tower);
  await expect.poll(() => find(tower, "bell"), waiting).toEqual(["tower.ts"]);
  stop();
  setWorkspaceRoot("");
});
