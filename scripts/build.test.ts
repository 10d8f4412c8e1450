/** Builds of a small clone, whose tools only write down what they were given. */
import { execFile } from "node:child_process";
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { beforeEach, expect, it } from "vitest";
import { tempFolder } from "../system/testing/tempFolder.ts";

const SOURCES = ["src/page.ts", "desktop/shell.ts", "package-lock.json", "vite.config.ts"];
const FOLDERS = ["public", "system", "src/lib", "tarnwick-orchestrator", "tarnwick-control-plane"];
/** Each part is named by what it holds. */
const PACKER = `
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
const shell = readFileSync("desktop/shell.ts", "utf8");
mkdirSync(process.argv[2], { recursive: true });
writeFileSync(process.argv[2] + "/" + shell + ".js", "");
`;
/**
 * Each run adds one newline to `built`, so the length of that file is the number of runs. The page
 * is copied as it is, which lets a test read back which source went into it.
 */
const VITE = "#!/bin/sh\nmkdir .cache/dist-new\ncp src/page.ts .cache/dist-new/index.html\necho >> built\n";

let clone: string;
/**
 * Makes the parent folders first, so a test can name any path in the clone; a file that is there
 * gets replaced.
 */
const write = (file: string, text: string) => {
  mkdirSync(path.dirname(path.join(clone, file)), { recursive: true });
  writeFileSync(path.join(clone, file), text);
};
beforeEach(() => {
  clone = tempFolder();
  for (const folder of FOLDERS) mkdirSync(path.join(clone, folder), { recursive: true });
  for (const file of SOURCES) write(file, "first");
  for (const script of ["build.sh", "demandWritable.sh"])
    cpSync(path.join(import.meta.dirname, script), path.join(clone, "scripts", script));
  write("scripts/packApplication.ts", PACKER);
  write("node_modules/.bin/vite", VITE);
  chmodSync(path.join(clone, "node_modules/.bin/vite"), 0o755);
  // The clone's tools run on the same Node.js as the tests.
  symlinkSync(process.execPath, path.join(clone, "node_modules/.bin/node"));
});

const build = () => promisify(execFile)("scripts/build.sh", ["--if-changed"], { cwd: clone });
/**
 * `begun` lies in the same folder but is no packed part.
 */
const parts = () => readdirSync(path.join(clone, ".cache/application")).filter((name) => name !== "begun");
/**
 * Throws as long as vite has not got to its last line, because only that creates the file.
 */
const timesBuilt = () => readFileSync(path.join(clone, "built"), "utf8").length;

it("builds what has changed, once for two starts", async () => {
  // Both starts find nothing built. One newline afterwards shows that only one of them ran vite.
  await Promise.all([build(), build()]);
  expect([parts(), timesBuilt()]).toEqual([["first.js"], 1]);
  await build();
  expect(timesBuilt()).toBe(1);
  write("desktop/shell.ts", "second");
  await build();
  // A change to the shell gives a new part, named by the new text, but the count stays at 1: the
  // page is not built again for it. As nothing runs, the former part is gone.
  expect([parts(), timesBuilt()]).toEqual([["second.js"], 1]);
  write("src/page.ts", "second");
  await build();
  expect([readFileSync(path.join(clone, "dist/index.html"), "utf8"), timesBuilt()]).toEqual(["second", 2]);
});

it("leaves a running application what it began with", async () => {
  await build();
  // The file is named by the process id of this test, which is alive during the next build, so the
  // page from the first build counts as in use.
  write(`dist/users/${process.pid}`, "");
  for (const file of ["desktop/shell.ts", "src/page.ts"]) write(file, "second");
  await build();
  expect(parts()).toEqual(["first.js", "second.js"]);
  const former = path.join(clone, ".cache/former");
  // The replaced page is kept in a folder whose name the test doesn't know, so it takes the first
  // one there.
  const [name = ""] = readdirSync(former);
  expect(readFileSync(path.join(former, name, "index.html"), "utf8")).toBe("first");

  // Without its `users` the former page belongs to nobody. The next build then clears away both
  // that folder and the parts that were kept beside the new one.
  rmSync(path.join(former, name, "users"), { recursive: true });
  for (const file of ["desktop/shell.ts", "src/page.ts"]) write(file, "third");
  await build();
  expect([parts(), existsSync(path.join(former, name))]).toEqual([["third.js"], false]);
});

it("says when memory has run out, and builds at the next start", async () => {
  // The shell kills itself with signal 9, which is also how Linux ends a process when memory runs
  // out.
  write("node_modules/.bin/vite", "#!/bin/sh\nkill -9 $$\n");
  const stderr = expect.stringMatching(/^Building …\nTarnwick can't be built: .* out of memory\..*\n$/);
  await expect(build()).rejects.toMatchObject({ code: 1, stderr });
  write("node_modules/.bin/vite", VITE);
  // No source has changed since the failure, so this passes only if the failed build was not noted
  // as done.
  await build();
  expect(timesBuilt()).toBe(1);
});
