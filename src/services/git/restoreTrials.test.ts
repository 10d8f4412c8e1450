/** Whatever was done to a folder before and after a checkpoint: restoring it destroys nothing that isn't kept. */
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { dice, RUN_SEED } from "../../../system/testing/dice.ts";
import { createRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { createCheckpoint, restoreCheckpoint } from "./checkpoints.ts";

const workspace = await openTestWorkspace();
/**
 * Unset, zero or unreadable as a number, TEST_RUNS gives 25 trials.
 */
const RUNS = Number(process.env.TEST_RUNS) || 25;
/**
 * The names collide on purpose: "d" as a file excludes "d/b" and "d/c", and "e/f" excludes
 * "e/f/g". "ignored" and "x.log" match the patterns in the trial's .gitignore.
 */
const NAMES = ["a", "b", "d", "d/b", "d/c", "e/f", "e/f/g", "ignored", "ignored/x", "x.log", "n/m"];

function readAll(root: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name);
    const name = path.relative(root, file);
    // The slash matters: .gitignore stays in the result. Directories are skipped, so an empty one
    // that disappears doesn't count as a loss.
    if (entry.isDirectory() || name.startsWith(".git/")) continue;
    files.set(name, entry.isSymbolicLink() ? readlinkSync(file) : readFileSync(file, "utf8"));
  }
  return files;
}

/** Makes room for a file, also where one of its folders is a file. */
function clear(root: string, name: string): void {
  // Goes upwards: for "e/f/g" it looks at "e/f", then "e". lstat doesn't follow links, so a link
  // in a folder's place is removed too, and nothing is written through it.
  for (let folder = path.dirname(name); folder !== "."; folder = path.dirname(folder))
    if (lstatSync(path.join(root, folder), { throwIfNoEntry: false })?.isDirectory() === false)
      rmSync(path.join(root, folder));
  // The name itself may be a folder by now: writing "d" takes "d/b" and "d/c" away.
  rmSync(path.join(root, name), { recursive: true, force: true });
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
}

// Trials run side by side, so each has a repository and a checkpoint named after its own seed.
it.concurrent.each(Array.from({ length: RUNS }, (_, n) => RUN_SEED + n))(
  "restores (TEST_SEED=%i)",
  async (seed) => {
    const { below, pick } = dice(seed);
    const root = createRepository(workspace, `trial${seed}`, {
      a: "0",
      "d/b": "0",
      "d/c": "0",
      "e/f/g": "0",
      ".gitignore": "ignored\n*.log\n",
    });
    const steps: string[] = [];
    // Random steps often ask for what git refuses, such as a commit with nothing staged. That
    // gives null and the trial goes on.
    const attempt = (...args: string[]) => {
      try {
        return git(root, ...args);
      } catch {
        return null;
      }
    };
    const actions: Record<string, (name: string) => void> = {
      write(name) {
        clear(root, name);
        // The step is already recorded, so the first one writes "text 1". As the number grows, no
        // two writes in a trial share a text, and an older version can't pass for the lost one.
        writeFiles(root, { [name]: `text ${steps.length}` });
      },
      link(name) {
        clear(root, name);
        symlinkSync(`target ${steps.length}`, path.join(root, name));
      },
      remove: (name) => rmSync(path.join(root, name), { recursive: true, force: true }),
      // With --force even ignored names get into the index, which "add all" leaves out.
      add: (name) => attempt("add", "--force", "--", name),
      "add all": () => attempt("add", "-A"),
      "intend to add": (name) => attempt("add", "--intent-to-add", "--", name),
      commit: () => attempt("commit", "-qm", "more"),
      // Only the index entry goes; the file stays and becomes untracked.
      forget: (name) => attempt("rm", "-rq", "--cached", "--", name),
      "assume unchanged": (name) => attempt("update-index", "--assume-unchanged", "--", name),
      "skip in work tree": (name) => attempt("update-index", "--skip-worktree", "--", name),
      unstage: () => attempt("reset", "-q"),
    };
    const work = () => {
      for (let count = 1 + below(12); count > 0; count--) {
        const action = pick(["write", "write", "write", ...Object.keys(actions)]) as string;
        const name = pick(NAMES) as string;
        steps.push(`${action} ${name}`);
        actions[action]?.(name);
      }
    };
    work();
    const checkpoint = await createCheckpoint(`trial${seed}`, root, "Trial");
    steps.push("checkpoint");
    work();
    const [head, before] = [git(root, "rev-parse", "HEAD").trim(), readAll(root)];
    const { ok, output, previous } = await restoreCheckpoint(checkpoint?.ref ?? "", root);
    const after = readAll(root);
    // A file counts as lost if its text is neither in the folder afterwards nor in the commit that
    // the restore returned as previous, or in the earlier HEAD without one. For a link, git shows
    // its target, just as readAll does.
    const lost = [...before].filter(
      ([name, text]) =>
        after.get(name) !== text && attempt("show", `${previous?.sha ?? head}:${name}`) !== text,
    );
    expect({ ok, lost }, `${steps.join(", ")}: ${output}`).toEqual({ ok: true, lost: [] });
  },
);
