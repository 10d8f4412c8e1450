/*
 * These tests run watchTree against real folders and compare what its listeners are told with what
 * lies on the disk. Most collect the told paths in a set, change the tree and poll until the
 * expected paths turn up, since notices come with a delay. One plays seeded random changes and
 * checks that a reader who looks only where told ends up with a true picture. The last two run a
 * script in a child process under unshare, because they change a system limit or mount a drive.
 */
import { spawnSync } from "node:child_process";
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { cp } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { dice } from "../../system/testing/dice.ts";
import { isBehindLink, standingAt } from "./roots.ts";
import { watchTree } from "./treeWatch.ts";

/**
 * Keeps paths without their event types, and the set only grows. A test that waits for a second
 * change of the same path must clear it first, or the poll is met by the earlier event.
 */
async function watch(root: string): Promise<Set<string>> {
  const told = new Set<string>();
  const stop = await watchTree(root, (events) => {
    for (const event of events) told.add(event.path);
  });
  onTestFinished(stop);
  return told;
}

/**
 * Cleanup is tied to the running test, so this can only be called while one runs. Copies placed
 * beside this folder rather than in it would not be removed.
 */
function newRoot(): string {
  const root = mkdtempSync(path.join(os.tmpdir(), "tarnwick-tree-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

test("each file in new folders is told, however soon it was there", async () => {
  const root = newRoot();
  const told = await watch(root);
  // Each file is written right after its folder is made, before a watch on that folder can exist.
  // It can therefore only be told because a new folder is read as soon as it is followed.
  const files = Array.from({ length: 20 }, (_, index) => path.join(root, `made${index}`, "first.py"));
  for (const file of files) {
    mkdirSync(path.dirname(file));
    writeFileSync(file, "");
  }
  // Polls for the list of files still missing rather than for a yes or no, so that a failure names
  // them.
  await expect.poll(() => files.filter((file) => !told.has(file))).toEqual([]);
});

test("whoever watches later hears of changes in all folders, too", async () => {
  const root = newRoot();
  const told = await watch(root);
  const deep = path.join(root, "a/b/c/d");
  mkdirSync(deep, { recursive: true });
  await expect.poll(() => told.has(deep)).toBe(true);
  // The second call joins the tree that the first one started, as root and left-out pattern are
  // the same. The folders made since then must already be followed, because joining reads nothing
  // anew.
  const toldLater = await watch(root);
  const file = path.join(deep, "late.py");
  writeFileSync(file, "");
  await expect.poll(() => toldLater.has(file)).toBe(true);
});

test.each([
  { name: "deleted and made again", replace: (root: string) => rmSync(root, { recursive: true }) },
  { name: "moved away", replace: (root: string) => renameSync(root, `${root}.old`) },
  {
    name: "moved away with the one around it",
    replace: (root: string) => renameSync(path.dirname(root), `${path.dirname(root)}.old`),
  },
  {
    name: "a link, and leads elsewhere",
    // Removes only the link. The folder it led to stays on the disk as `.first`, so nothing is
    // deleted there that could give the change away.
    replace(root: string) {
      rmSync(root);
      mkdirSync(`${root}.new`);
      symlinkSync(`${root}.new`, root);
    },
  },
])("a folder that was $name is followed on", async ({ name, replace }) => {
  // Two levels deep, so that the folder around the root can be moved as well while the temporary
  // folder stays.
  const root = path.join(newRoot(), "all/shop");
  // The beginning of the case's name decides whether the root is a link, so renaming that case
  // changes what is tested.
  const place = name.startsWith("a link") ? `${root}.first` : root;
  mkdirSync(path.join(place, "lib"), { recursive: true });
  if (place !== root) symlinkSync(place, root);
  const told = await watch(root);
  replace(root);
  const file = path.join(root, "lib/new.py");
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, "");
  await expect.poll(() => [root, file].every((place) => told.has(place))).toBe(true);
  // The first round could be met by reading the new folder once. Only this second change shows
  // that the new folder is being watched.
  told.clear();
  writeFileSync(file, "changed");
  await expect.poll(() => told.has(file)).toBe(true);
});

test("a folder is followed on however often a copy takes its place while it is being deleted", async () => {
  const root = path.join(newRoot(), "shop");
  const file = path.join(root, "src/deep/a.py");
  for (const name of ["lib", "src/deep"]) mkdirSync(path.join(root, name), { recursive: true });
  writeFileSync(file, "");
  const told = await watch(root);
  for (let time = 0; time < 8; time++) {
    told.clear();
    // The copy is finished before the swap, and all four steps are synchronous. The watcher's
    // callbacks get their turn only at the poll, when notices about the old folder and the new one
    // are mixed.
    cpSync(root, `${root}.new`, { recursive: true });
    renameSync(root, `${root}.old`);
    renameSync(`${root}.new`, root);
    rmSync(`${root}.old`, { recursive: true });
    await expect.poll(() => told.has(file)).toBe(true);
    told.clear();
    writeFileSync(file, `${time}`);
    await expect.poll(() => told.has(file)).toBe(true);
  }
});

test("a folder that was closed while it was being deleted is followed when it is opened again", async () => {
  const root = path.join(newRoot(), "shop");
  const files = ["lib/a.py", "src/deep/a.py"].map((name) => path.join(root, name));
  for (let time = 0; time < 8; time++) {
    for (const file of files) {
      mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(file, "");
    }
    const told = new Set<string>();
    const stop = await watchTree(root, (events) => {
      for (const event of events) told.add(event.path);
    });
    for (const file of files) writeFileSync(file, `${time}`);
    await expect.poll(() => files.every((file) => told.has(file))).toBe(true);
    renameSync(root, `${root}.old`);
    rmSync(`${root}.old`, { recursive: true });
    // No await stands between the deletion and this call, so the tree is stopped with its notices
    // still unhandled. The next round opens the same path and must get a fresh tree, not this one.
    stop();
  }
});

/** What stands at a place itself. */
function standing(place: string): string | undefined {
  // A link counts by the text of its target and is not followed, a file by its content. Two
  // folders count as the same, since what is in them is compared path by path.
  const found = standingAt(place);
  if (found?.isSymbolicLink()) return `link to ${readlinkSync(place)}`;
  return found && (found.isDirectory() ? "folder" : readFileSync(place, "utf8"));
}

/** Lets random things happen in a folder. Answers what somebody who reads only what is told then takes for true, wrongly. */
async function playRandomly(seed: number): Promise<string[]> {
  const random = dice(seed).below;
  const base = newRoot();
  const root = path.join(base, "above/root");
  // With the default 16 runs, seeds 0, 3, 6, 9, 12 and 15 have a link as root.
  const isLinked = seed % 3 === 0;
  const place = isLinked ? `${root}.0` : root;
  mkdirSync(path.join(place, "a/b"), { recursive: true });
  if (isLinked) symlinkSync(place, root);

  const known = new Map<string, string>();
  const read = (file: string) => {
    // Paths behind links are left out because `present` doesn't go into links either. Otherwise
    // both sides would never agree.
    const found = file === root || isBehindLink(root, file) ? undefined : standing(file);
    if (found === undefined) known.delete(file);
    else known.set(file, found);
  };
  const present = (folder = root + path.sep): string[] =>
    readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
      const file = path.join(folder, entry.name);
      return entry.isDirectory() ? [file, ...present(file)] : [file];
    });
  const stop = await watchTree(root, (events) => {
    for (const event of events) read(event.path);
  });
  // What is there at the start is not told as events, so it has to be read once by hand.
  for (const file of present()) read(file);

  let count = 0;
  const names = ["a", "b", "c", "d.ts", "e.ts"];
  // Draws one to three names: if `random(3)` gives 2, the path may be `a/d.ts/b`. With five names,
  // steps often meet the same place, and a file name may turn into a folder.
  const any = () =>
    path.join(root, ...Array.from({ length: 1 + random(3) }, () => names[random(names.length)] ?? ""));
  const swapRoot = () => {
    const next = path.join(base, `next${++count}`);
    // The separator at the end makes this copy what a linked root leads to, not the link itself.
    cpSync(root + path.sep, next, { recursive: true, verbatimSymlinks: true });
    writeFileSync(path.join(next, `f${random(2)}.ts`), `${count}`);
    if (isLinked) {
      rmSync(root);
      symlinkSync(next, root);
      return;
    }
    // Half the time the folder around the root moves away with it, which is why that one is made
    // again before the copy is put in place.
    const old = random(2) === 0 ? root : path.dirname(root);
    renameSync(old, path.join(base, `old${count}`));
    mkdirSync(path.dirname(root), { recursive: true });
    renameSync(next, root);
  };
  const steps: ((file: string) => void | Promise<void>)[] = [
    (file) => mkdirSync(file, { recursive: true }),
    (file) => writeFileSync(file, `${++count}`),
    (file) => {
      // Replaces a file by renaming another over it, so the name stays while a different file
      // stands there.
      writeFileSync(`${file}.tmp`, `${++count}`);
      renameSync(`${file}.tmp`, file);
    },
    (file) => renameSync(file, any()),
    (file) => rmSync(file, { recursive: true }),
    // The synchronous one ends the process where links lead to each other.
    (file) => cp(file, any(), { recursive: true, verbatimSymlinks: true }),
    (file) => symlinkSync(any(), file),
    swapRoot,
  ];
  for (let step = 0; step < 40; step++) {
    try {
      // Awaited inside the try, so that a copy that fails later is passed over like a synchronous
      // step that throws.
      await steps[random(steps.length)]?.(any());
    } catch {
      // Nothing is there, or something else.
    }
    // Steps without a pause fall together into one look, while the others may land in the middle
    // of a reading.
    if (random(2) === 0) await delay(random(80));
  }
  // Takes the paths from both sides: one that is only known is a deletion that was missed, one
  // that is only present is something new that was missed.
  const findWrong = () =>
    [...new Set([...known.keys(), ...present()])].filter((file) => known.get(file) !== standing(file));
  for (let waited = 0; findWrong().length > 0 && waited < 5000; waited += 50) await delay(50);
  stop();
  return findWrong().map((file) => `${seed}: ${file} is ${standing(file)}, not ${known.get(file)}`);
}

test("whoever reads only what is told knows all that is there", async () => {
  // The seed fixes the draws but not the timing, so a failing seed need not fail each time.
  const seeds = Array.from({ length: Number(process.env.TARNWICK_RANDOM_RUNS ?? 16) }, (_, seed) => seed);
  expect((await Promise.all(seeds.map(playRandomly))).flat()).toEqual([]);
}, 60_000);

/**
 * Where the program is missing or namespaces are not allowed, the status is not 0 and the tests
 * that need it are skipped.
 */
const canUnshare = spawnSync("unshare", ["-Ur", "true"]).status === 0;

/** Prints what is heard where the system has a few watches only, and whether it is heard at once when there are more. */
const FEW_WATCHES = `
  const { mkdirSync, writeFileSync, rmSync } = await import("node:fs");
  const { setTimeout: delay } = await import("node:timers/promises");
  const { lacksWatches, watchTree } = await import(process.argv[1]);
  const root = process.argv[2];
  for (let folder = 0; folder < 40; folder++) mkdirSync(root + "/f" + folder);
  writeFileSync(root + "/f39/old.txt", "");
  // That of the namespace alone: the one under "fs" is the whole computer's, also from in here.
  const limit = "/proc/sys/user/max_inotify_watches";
  writeFileSync(limit, "12");
  const told = new Set();
  await watchTree(root, (events) => { for (const { type, path } of events) told.add(type + " " + path.slice(root.length)); });
  const change = async (name, count) => {
    told.clear();
    rmSync(root + "/f38", { recursive: true, force: true });
    writeFileSync(root + "/f39/old.txt", name);
    writeFileSync(root + "/f39/" + name, "");
    const begun = Date.now();
    while (told.size < count && Date.now() - begun < 15_000) await delay(20);
    return [lacksWatches(), Date.now() - begun < 1000, ...told].join();
  };
  console.log(await change("late.txt", 3));
  writeFileSync(limit, "1000");
  while (lacksWatches()) await delay(100);
  console.log(await change("soon.txt", 2));
  process.exit();`;

test.runIf(canUnshare)(
  "folders without a watch are looked through, until there is one",
  () => {
    const module = path.join(import.meta.dirname, "treeWatch.ts");
    // With `-e`, the first argument after the script is `process.argv[1]`, so the module comes
    // before the folder. `-Ur` makes the user root in a namespace of its own, which the script
    // needs to set the limit.
    const args = ["-Ur", process.execPath, "--input-type=module", "-e", FEW_WATCHES, module, newRoot()];
    const { stdout, stderr } = spawnSync("unshare", args, { encoding: "utf8", timeout: 40_000 });
    // The first line takes over a second because the change is found by a look that comes 5
    // seconds apart. The second has no deletion, as `f38` is already gone. The empty entry follows
    // the last line break.
    expect(stdout.split("\n"), stderr).toEqual([
      "true,false,delete /f38,update /f39/old.txt,create /f39/late.txt",
      "false,true,update /f39/old.txt,create /f39/soon.txt",
      "",
    ]);
  },
  60_000,
);

/** Prints what is heard of a drive that is put in at a folder's place, and what is once it is gone. */
const DRIVE = `
  const { execFileSync } = await import("node:child_process");
  const { writeFileSync } = await import("node:fs");
  const { setTimeout: delay } = await import("node:timers/promises");
  const { watchTree } = await import(process.argv[1]);
  const root = process.argv[2];
  writeFileSync(root + "/below.txt", "");
  const told = new Set();
  await watchTree(root, (events) => { for (const { type, path } of events) told.add(type + " " + path.slice(root.length)); });
  const hear = async (event) => {
    for (const begun = Date.now(); !told.has(event) && Date.now() - begun < 15_000; ) await delay(20);
    console.log(told.has(event) ? event : [...told].join());
  };
  execFileSync("mount", ["-t", "tmpfs", "none", root]);
  await hear("delete /below.txt");
  writeFileSync(root + "/new.txt", "");
  await hear("create /new.txt");
  execFileSync("umount", ["-l", root]);
  await hear("create /below.txt");
  process.exit();`;

test.runIf(canUnshare)(
  "a drive that comes or goes is followed",
  () => {
    const module = path.join(import.meta.dirname, "treeWatch.ts");
    // The added `m` gives the child its own mounts, so the drive doesn't show outside.
    const args = ["-Urm", process.execPath, "--input-type=module", "-e", DRIVE, module, newRoot()];
    // The script waits up to 15 seconds for each of three events, 45 in all, which fits into this
    // limit.
    const { stdout, stderr } = spawnSync("unshare", args, { encoding: "utf8", timeout: 50_000 });
    // Nothing is deleted in fact: the drive hides `below.txt`, and taking it out shows the file
    // again.
    const heard = ["delete /below.txt", "create /new.txt", "create /below.txt", ""];
    expect(stdout.split("\n"), stderr).toEqual(heard);
  },
  60_000,
);
