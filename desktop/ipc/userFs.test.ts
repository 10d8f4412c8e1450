/*
 * Checks which home-relative paths may be reached, first on the bare resolver with a made-up home
 * folder, then through the registered handlers against real files below the fake host's home.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { createFakeHost } from "../testing/fakePlatform.ts";
import { registerUserFsIpc, safeUserPath } from "./userFs.ts";

// Both sides of a case are plain strings, so no disk is touched. ".tarnwick/../.ssh/config" is
// normalized to ".ssh/config" before its first segment is compared, and ".tarnwickx" fails because
// that segment must match whole.
it.each([
  [".tarnwick/hooks.json", "/home/me/.tarnwick/hooks.json"],
  ["/.tarnwick/hooks.json", "/home/me/.tarnwick/hooks.json"],
  ["./.cursor/mcp.json", "/home/me/.cursor/mcp.json"],
  [".cursor", "/home/me/.cursor"],
  [".ssh/config", null],
  ["../.tarnwick/x", null],
  [".tarnwick/../.ssh/config", null],
  [".tarnwickx/y", null],
  ["", null],
  [42, null],
])("resolves %j to %j", (rel, expected) => {
  expect(safeUserPath(rel, "/home/me")).toBe(expected);
});

it("reads and lists below the home folder and answers nothing for what isn't there", async () => {
  const host = createFakeHost({ userData: tempFolder() });
  const home = host.platform.app.folder("home");
  const skills = path.join(home, ".claude", "skills");
  mkdirSync(skills, { recursive: true });
  writeFileSync(path.join(home, ".claude", "notes.md"), "größe");
  // Directory entries describe the link itself and not its target, so a link to a folder is listed
  // with dir false.
  symlinkSync(skills, path.join(home, ".claude", "link"));
  registerUserFsIpc(host.platform);

  expect(await host.invoke(null, "userfs:home")).toBe(home);
  expect(await host.invoke(null, "userfs:read", ".claude/notes.md")).toBe("größe");
  // Reading a folder as a file fails, and the handler turns the failure into null.
  expect(await host.invoke(null, "userfs:read", ".claude")).toBeNull();
  expect(await host.invoke(null, "userfs:list", ".claude")).toEqual(
    expect.arrayContaining([
      { name: "skills", dir: true },
      { name: "notes.md", dir: false },
      { name: "link", dir: false },
    ]),
  );
  expect(await host.invoke(null, "userfs:list", ".codex")).toEqual([]);
});
