import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import type { MenuCommand } from "../src/lib/bridgeTypes.ts";
import { createLaunchRequests } from "./launchRequests.ts";

const folder = mkdtempSync(path.join(tmpdir(), "launch-"));
const file = path.join(folder, "team.code-workspace");
writeFileSync(file, "{}");
afterAll(() => rmSync(folder, { recursive: true }));

const up = "../".repeat(20);
it.each([
  ["a workspace file", [file], [{ command: "open-workspace-file", arg: file }]],
  ["a folder", [folder], [{ command: "open-path", arg: folder }]],
  ["a link that reads as a path to a file", [`tarnwick://show?x=/${up}${file}`], []],
  ["the same in another form", [`Tarnwick:x/${up}${file}`], []],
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
  createLaunchRequests({
    canDeliver: () => true,
    deliver: (command) => delivered.push(command),
    held: () => {},
  }).handleArguments(args);
  expect(delivered).toEqual(expected);
});
