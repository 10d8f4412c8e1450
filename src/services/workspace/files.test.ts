/*
 * Checks the listing and the tree walk against real folders and links on disk. Both tests take
 * their folders from one workspace opened at the top and name their root, since none is set as the
 * active one.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { createRepository, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { listAllFiles, walkTree } from "./files.ts";

const workspace = await openTestWorkspace();

test("lists what a person would look for: no build output, upper folders first, what git ignores last", async () => {
  const root = createRepository(workspace, "app", {
    ".gitignore": "*.log\n",
    "src/deep/c.ts": "",
    "src/with a blank.ts": "",
    build: "a script",
    ".tarnwick/rules/a.mdc": "",
    "tools/target/kept.ts": "",
  });
  writeFiles(root, {
    "error.log": "",
    "new.ts": "",
    "node_modules/x/index.js": "",
    "packages/a/dist/out.js": "",
  });
  expect(await listAllFiles(undefined, root)).toEqual([
    ".gitignore",
    "build",
    "new.ts",
    "src/with a blank.ts",
    ".tarnwick/rules/a.mdc",
    "src/deep/c.ts",
    "tools/target/kept.ts",
    "error.log",
  ]);
  // The limit cuts after sorting, so the two come from the top folder.
  expect(await listAllFiles(2, root)).toEqual([".gitignore", "build"]);
});

test("a walk ends where links lead in circles, with what it has found on the way", async () => {
  const root = path.join(workspace.folder, "circles");
  writeFiles(root, { "a/b/file.ts": "" });
  for (const name of ["x", "y", "z"]) {
    mkdirSync(path.join(root, name));
    symlinkSync("..", path.join(root, name, "up"));
  }
  // Every "up" leads back to the root, where a/b would turn up again as x/up/a/b. Refusing that
  // leaves the file one path while the circles go on.
  const isFound = ({ path }: { path: string }) => !path.includes("up/a");
  expect(await walkTree(isFound, 200, root)).toEqual(["a/b/file.ts"]);
});
