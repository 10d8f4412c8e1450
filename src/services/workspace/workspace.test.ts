// @vitest-environment jsdom
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { TarnwickBridge } from "../../lib/bridge.ts";
import { fileKind } from "../../lib/fileKind.ts";
import { pathWithin } from "../../lib/paths.ts";
import { setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { getManualRepos } from "../repos/registry.ts";
import { selectRepo } from "../repos/selection.ts";
import { startTestServer } from "../testing/httpServer.ts";
import {
  addWorkspaceFolders,
  closeWorkspace,
  getExcludedNames,
  getRecentWorkspaces,
  getWorkspaceFolders,
  getWorkspaceModel,
  getWorkspaceRoot,
  languageForPath,
  leaveWorkspaceWithout,
  listAllFiles,
  loadViewState,
  notifyWorkspaceChanged,
  onWorkspaceChanged,
  onWorkspaceModelChanged,
  onWorkspaceRootChanged,
  openWorkspaceFile,
  pathsToMentions,
  removeWorkspaceFolder,
  restoreWorkspace,
  saveViewState,
  saveWorkspaceAs,
  setWorkspaceRoot,
  workspaceScopeKey,
} from "./index.ts";

/**
 * Reduces the open folders to their roots, in workspace order, so that tests can compare both
 * membership and order.
 */
const roots = () => getWorkspaceFolders().map(({ root }) => root);

/** A shell that knows one workspace file. */
const shell = {
  dialog: { saveWorkspaceFile: vi.fn(async () => "/w/saved.code-workspace") },
  workspace: {
    readWorkspaceFile: vi.fn(async (file: string) =>
      file === "/w/team.code-workspace"
        ? {
            file,
            name: "team",
            folders: [
              { path: "/w/api/", name: "API" },
              { path: "/w/api", name: "" },
              { path: "/w/web", name: "" },
            ],
            settings: {
              "files.exclude": { "**/node_modules": true, ".git": false, "*.log": true, "out/": true },
            },
          }
        : { error: "No such file" },
    ),
    saveWorkspaceFile: vi.fn(async (file: string) => ({ ok: true, file, name: "saved" })),
  },
};

// Runs before each test in the file, including those outside a describe block, so an override or a
// deleted bridge doesn't reach the next test.
beforeEach(() => {
  // No service: registering a folder never fails.
  setOrchestratorOverride("http://127.0.0.1:9");
  Object.assign(globalThis, { tarnwick: shell as unknown as TarnwickBridge });
  // Closing comes before clearing, so that anything closing writes to storage is wiped too.
  closeWorkspace();
  localStorage.clear();
});

describe("active root", () => {
  it("tells listeners of real changes only", () => {
    const heard: string[] = [];
    const stop = onWorkspaceRootChanged((root) => heard.push(root));
    // The second "/a" repeats the active root and stays silent, while null is heard as an empty
    // string: four calls, three notices.
    for (const root of ["/a", "/a", null, "/a"]) setWorkspaceRoot(root);
    stop();
    expect(heard).toEqual(["/a", "", "/a"]);
  });
});

it("announces changed files in this window and hears of those in others", () => {
  const listener = vi.fn();
  const stop = onWorkspaceChanged(listener);
  notifyWorkspaceChanged();
  expect(Number(localStorage.getItem("tarnwick.workspace.changed"))).toBeGreaterThan(0);
  // Browsers send storage events only to the other windows of an origin, so the test dispatches
  // one itself. The listener has then been called twice: once by the notice in this window and
  // once by this event.
  window.dispatchEvent(new StorageEvent("storage", { key: "tarnwick.workspace.changed" }));
  expect(listener).toHaveBeenCalledTimes(2);
  stop();
  notifyWorkspaceChanged();
  expect(listener).toHaveBeenCalledTimes(2);
});

describe("workspaces", () => {
  it("grow from one folder to several, and shrink again", () => {
    const changed = vi.fn();
    const stop = onWorkspaceModelChanged(changed);
    // One folder alone is not yet a workspace: the model stays empty, although the root is already
    // set, without its trailing slash.
    addWorkspaceFolders(["/a/"]);
    expect(getWorkspaceModel()).toMatchObject({ isWorkspace: false, folders: [] });
    // The second folder turns the two into an unsaved workspace with no file; the empty path adds
    // nothing, as the roots checked below show.
    addWorkspaceFolders(["/b", ""]);
    expect(getWorkspaceModel()).toMatchObject({
      isWorkspace: true,
      name: "Untitled (Workspace)",
      file: null,
    });
    // "/a" is already open, so only "/c" joins, at the end, and the active root stays "/a".
    addWorkspaceFolders(["/c", "/a"]);
    expect([roots(), getWorkspaceRoot()]).toEqual([["/a", "/b", "/c"], "/a"]);
    expect(changed).toHaveBeenCalledTimes(3);
    // A trailing slash still matches the folder. As "/a" was the active root, the first one left,
    // "/b", takes over, and the registered repositories shrink along with the folders.
    removeWorkspaceFolder("/a/");
    expect([roots(), getWorkspaceRoot(), getManualRepos()]).toEqual([["/b", "/c"], "/b", ["/b", "/c"]]);
    removeWorkspaceFolder("/b");
    removeWorkspaceFolder("/c");
    expect([roots(), getWorkspaceRoot(), getWorkspaceModel().isWorkspace]).toEqual([[], "", false]);
    // Removing the last folder removes the stored list as well, rather than leaving an empty one
    // behind.
    expect(localStorage.getItem("tarnwick.workspaceFolders")).toBeNull();
    stop();
  });

  it("open from a file, come back after a restart and hide what the file excludes", async () => {
    // The shell's error comes back as a result and is not thrown.
    expect(await openWorkspaceFile("/gone")).toEqual({ ok: false, error: "No such file" });
    expect(await openWorkspaceFile("/w/team.code-workspace")).toEqual({ ok: true });
    // "/w/api/" and "/w/api" are one folder, and the first entry's name, "API", wins. An empty
    // name falls back to the last part of the path, "web".
    expect(getWorkspaceFolders()).toEqual([
      { root: "/w/api", name: "API" },
      { root: "/w/web", name: "web" },
    ]);
    expect(getRecentWorkspaces()).toEqual([{ file: "/w/team.code-workspace", name: "team" }]);
    expect(getExcludedNames()).toEqual([
      ".svn",
      ".hg",
      "CVS",
      ".DS_Store",
      "Thumbs.db",
      "node_modules",
      "out",
    ]);

    // The file is gone at the next start: what the window remembers still opens.
    localStorage.setItem("tarnwick.workspaceFile", "/w/Old.code-workspace");
    selectRepo(null);
    // The shell answers with an error for this path, so the name "Old" is taken from the file name
    // and the folders from what opening the team file stored.
    await restoreWorkspace();
    expect(getWorkspaceModel()).toMatchObject({
      name: "Old",
      file: "/w/Old.code-workspace",
      isWorkspace: true,
    });
    expect(getWorkspaceRoot()).toBe("/w/api");
  });

  it("stay open for a folder of theirs, and are closed for another", async () => {
    await openWorkspaceFile("/w/team.code-workspace");
    leaveWorkspaceWithout("/w/web");
    expect(roots()).toEqual(["/w/api", "/w/web"]);
    leaveWorkspaceWithout("/other");
    // Leaving only closes the workspace; it doesn't open "/other", so the root is empty until a
    // caller sets one.
    expect([roots(), getWorkspaceRoot(), getWorkspaceModel().isWorkspace]).toEqual([[], "", false]);
  });

  it("are saved, also from a single folder", async () => {
    addWorkspaceFolders(["/a"]);
    expect(await saveWorkspaceAs()).toEqual({ ok: true });
    // The model lists no folders while a single one is open, yet that folder must be written to
    // the file, named after its last part.
    expect(shell.workspace.saveWorkspaceFile).toHaveBeenCalledWith("/w/saved.code-workspace", {
      folders: [{ path: "/a", name: "a" }],
      settings: {},
    });
    expect(getWorkspaceModel()).toMatchObject({
      name: "saved",
      isWorkspace: true,
      folders: [{ root: "/a" }],
    });
    // Without the bridge saving reports an error instead of throwing. The next test gets its
    // bridge back from beforeEach.
    Reflect.deleteProperty(globalThis, "tarnwick");
    expect(await saveWorkspaceAs()).toEqual({ ok: false, error: "Workspace files require the desktop app" });
  });
});

describe("view state", () => {
  it("belongs to the open workspace", async () => {
    expect(workspaceScopeKey()).toBe("none");
    saveViewState({ tabs: [], activePath: null, activeFileRoot: "", activity: "scm" });
    // With nothing open there is no key to save under, so storage stays empty.
    expect(localStorage.length).toBe(0);
    addWorkspaceFolders(["/w/b"]);
    expect(workspaceScopeKey()).toBe("s:/w/b");
    addWorkspaceFolders(["/w/a", "/W/x"]);
    // The folders were added as b, a, x. The default sort compares character codes, which puts the
    // capital "/W/x" before "/w/a".
    expect(workspaceScopeKey()).toBe("m:/W/x|/w/a|/w/b");
    await openWorkspaceFile("/w/team.code-workspace");
    expect(workspaceScopeKey()).toBe("f:/w/team.code-workspace");
    const state = {
      tabs: [{ path: "a.ts", root: "" }],
      activePath: "a.ts",
      activeFileRoot: "",
      activity: "scm",
    };
    saveViewState(state);
    expect(loadViewState()).toEqual(state);
  });

  it.each([
    ["not JSON", null],
    ["[]", null],
    ['{"tabs":{}}', null],
    [
      '{"tabs":[null,{"path":5},{"path":"a.ts"},{"path":"b.ts","root":7}]}',
      {
        tabs: [
          { path: "a.ts", root: "" },
          { path: "b.ts", root: "" },
        ],
        activePath: null,
        activeFileRoot: "",
        activity: "explorer",
      },
    ],
  ])("reads %s", (stored, expected) => {
    // Of the rows above, the first fails to parse, the second has no tabs and the third has tabs
    // that are no array. The last keeps its two tabs with a text path, replaces the root 7 with an
    // empty one and fills in the remaining fields.
    localStorage.setItem("tarnwick.viewState:s:/x", stored);
    expect(loadViewState("s:/x")).toEqual(expected);
  });
});

it("lists files level by level, to the limit, past folders that fail", async () => {
  // Folders end in a slash. Neither "node_modules" nor "broken" has a list of its own, so a
  // request for either would fail.
  const tree: Record<string, string[]> = {
    "": ["src/", "node_modules/", "broken/", "z.txt"],
    src: ["src/a.ts", "src/deep/", "src/b.ts"],
    "src/deep": ["src/deep/c.ts"],
  };
  const server = await startTestServer(({ url }) => {
    const folder = new URL(url, "http://x").searchParams.get("path") ?? "";
    return (
      tree[folder]?.map((entry) => {
        // The slash only marks a folder in the table; the answer carries the bare path and says so
        // in is_dir.
        const path = entry.replace(/\/$/, "");
        return { name: path.split("/").pop(), path, is_dir: entry.endsWith("/") };
      }) ?? Promise.reject(new Error("broken"))
    );
  });
  setOrchestratorOverride(server.url);
  // The files of "src" come before those of the deeper "src/deep", although "src/deep/" is listed
  // between them, and the failing folder costs only its own files.
  expect(await listAllFiles()).toEqual(["z.txt", "src/a.ts", "src/b.ts", "src/deep/c.ts"]);
  // The limit counts files, not folders: the search stops within "src" once two are found.
  expect(await listAllFiles(2)).toEqual(["z.txt", "src/a.ts"]);
  await server.close();
});

it("writes paths as mentions", () => {
  setWorkspaceRoot("/r");
  // "/r/a.ts" loses the root, "/rx/c.ts" merely begins with the same letters and stays whole, and
  // "/r" itself becomes empty and is dropped.
  expect(pathsToMentions(["/r/a.ts", "/rx/c.ts", "/other/b.ts", "/r"])).toBe("@a.ts @/rx/c.ts @/other/b.ts");
});

it.each([
  ["docker/Dockerfile.prod", "dockerfile"],
  [".env.local", "shell"],
  ["README", "plaintext"],
  ["B.TSX", "typescript"],
  ["CMakeLists.txt", "cmake"],
])("takes %s for %s", (path, language) => {
  // A known file name counts even with an ending behind it, as in "Dockerfile.prod", and capitals
  // in an extension make no difference.
  expect(languageForPath(path)).toBe(language);
});

it.each([
  ["a/b.PNG", "image"],
  ["a.tar.gz", "binary"],
  ["png", "code"],
  ["folder.pdf/notes", "code"],
])("shows %s as %s", (path, kind) => {
  // Only an ending after a dot in the last part counts: "png" has no dot, and the ".pdf" of
  // "folder.pdf/notes" belongs to the folder.
  expect(fileKind(path)).toBe(kind);
});

it.each([
  ["a/./b/../c.ts", "a/c.ts"],
  ["/r/a.ts", "a.ts"],
  ["/rx/a.ts", null],
  ["/r/../etc/passwd", null],
  ["../a.ts", null],
  ["/r", null],
])("finds %s in the folder /r: %s", (path, expected) => {
  // Dots are resolved before the comparison, so "/r/../etc/passwd" ends up outside and gives null.
  // The folder itself gives null too, as only what lies below it has a relative path.
  expect(pathWithin("/r/", path)).toBe(expected);
});
