import { expect, test } from "vitest";
import { createRepository, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { listAllFiles } from "./files.ts";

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
  expect(await listAllFiles(2, root)).toEqual([".gitignore", "build"]);
});
