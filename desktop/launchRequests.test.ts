/*
 * Feeds launch arguments to the launch requests and compares the commands that come out. The files
 * are real ones in a temporary folder, because arguments are told apart by what lies on the disk.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import type { MenuCommand } from "../src/lib/bridgeTypes.ts";
import { createLaunchRequests } from "./launchRequests.ts";

const folder = mkdtempSync(path.join(tmpdir(), "launch-"));
const file = path.join(folder, "team.code-workspace");
const main = path.join(folder, "shop/src/main.py");
const notes = path.join(folder, "notes.txt");
// The .git folder makes "shop" the project of main.py, while notes.txt, outside it, gets its own
// folder.
for (const place of ["shop/.git", "shop/src"]) mkdirSync(path.join(folder, place), { recursive: true });
for (const place of [file, main, notes]) writeFileSync(place, "{}");
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Enough steps to climb from the working directory to the root, so that a link resolved as a
 * relative path would end at the real file.
 */
const up = "../".repeat(20);
it.each([
  ["a workspace file", [file], [{ command: "open-workspace-file", arg: file }]],
  ["a folder", [folder], [{ command: "open-path", arg: folder }]],
  [
    "files",
    [main, notes],
    [
      {
        command: "open-files",
        arg: [
          { path: main, project: path.join(folder, "shop") },
          { path: notes, project: folder },
        ],
      },
    ],
  ],
  ["a link that reads as a path to a file", [`tarnwick://show?x=/${up}${file}`], []],
  ["the same in another form", [`Tarnwick:x/${up}${file}`], []],
  ["one that reads as a path to a text", [`tarnwick://show?x=/${up}${main}`], []],
  [
    "a link beside a folder",
    ["tarnwick://module?id=run", folder],
    [
      { command: "open-path", arg: folder },
      { command: "open-module", arg: "run" },
    ],
  ],
])("a launch with %s", (_, args, expected) => {
  const delivered: MenuCommand[] = [];
  // Delivery is possible at once, so nothing is held and the commands keep the order of
  // handleArguments: place, files, link. That is why the folder precedes the link that was typed
  // before it.
  createLaunchRequests({
    canDeliver: () => true,
    deliver: (command) => delivered.push(command),
    held: () => {},
  }).handleArguments(args);
  expect(delivered).toEqual(expected);
});
