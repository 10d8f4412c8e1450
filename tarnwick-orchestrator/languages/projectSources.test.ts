/*
 * Sets up a real git repository in a temporary folder and asks a new `ProjectSources` for each
 * case whether one changed path is a source. The changed files are never written, only folders and
 * the ignore rules.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { git } from "../../src/services/testing/localService.ts";
import { testFolders } from "../testing/testService.ts";
import { ProjectSources } from "./projectSources.ts";

test("what a project is built from is told from what the build writes", async () => {
  const { root, remove } = testFolders();
  onTestFinished(remove);
  git(root, "init", "-q");
  writeFileSync(path.join(root, ".gitignore"), "target\nscratch\n");
  for (const folder of ["src", "target/out", "scratch/target"])
    mkdirSync(path.join(root, folder), { recursive: true });
  // With project `src`, `target` is ignored and doesn't hold the project, so its code counts as
  // built. `scratch` is ignored but holds its project, so `main.rs` counts; `crate.d` fails
  // already because no glob matches it.
  const cases: [project: string, changed: string, isSource: boolean][] = [
    ["", "src/main.rs", true],
    ["", "src/notes.md", false],
    ["", "target/out/generated.rs", false],
    ["src", "target/out/generated.rs", false],
    // Git knows nothing of this project.
    ["scratch", "scratch/main.rs", true],
    ["scratch", "scratch/target/crate.d", false],
  ];
  for (const glob of ["**/*.rs", { baseUri: pathToFileURL(root).href, pattern: "**/*.rs" }])
    for (const [project, changed, isSource] of cases) {
      const sources = new ProjectSources(path.join(root, project));
      sources.add([glob]);
      // The path stands on both sides so that a failure names its case.
      expect([changed, await sources.areAmong([path.join(root, changed)])]).toEqual([changed, isSource]);
    }
});
