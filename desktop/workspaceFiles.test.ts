/*
 * Checks reading and writing of workspace files on real files in a temporary folder that is new
 * for each test. Reading is tried with a lenient hand-written file and with unusable input;
 * writing is compared character by character and then read back, so that the two directions are
 * held to the same rules.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, test } from "vitest";
import { tempFolder } from "../system/testing/tempFolder.ts";
import { readWorkspaceFile, writeWorkspaceFile } from "./workspaceFiles.ts";

let folder: string;
beforeEach(() => {
  folder = tempFolder();
});

// Comments and trailing commas are accepted, while the ", }" inside a string must survive. "." and
// "./" are the same folder and give one entry; entries without a usable path are dropped.
test("reads a hand-written file leniently", async () => {
  const file = path.join(folder, "Team.CODE-WORKSPACE");
  await writeFile(
    file,
    `{ // ours
      "folders": [
        {"path": "."}, {"path": "./"}, {"path": "../sibling"}, {"path": "web", "name": "Site"},
        {"uri": "file:///x"}, {"path": ""}, null, {"path": "github://o/r"},
      ],
      "settings": {"a.url": "http://x, }",},
    }`,
  );
  expect(await readWorkspaceFile(file)).toEqual({
    file,
    name: "Team",
    folders: [
      { path: folder, name: path.basename(folder) },
      { path: path.join(path.dirname(folder), "sibling"), name: "sibling" },
      { path: path.join(folder, "web"), name: "Site" },
      { path: "github://o/r", name: "r" },
    ],
    settings: { "a.url": "http://x, }" },
  });
});

// The empty text stands for a file that isn't there, as nothing is written for it. "null" parses
// but has no properties to read, and "{" doesn't parse.
test.each(["null", "{", ""])("answers an error text for %j", async (text) => {
  const file = path.join(folder, "a.code-workspace");
  if (text) await writeFile(file, text);
  expect(await readWorkspaceFile(file)).toEqual({ error: expect.stringMatching(/./) });
});

// A name is written only if it says more than the path does: Site is kept, shop is left out
// because the path already ends in it.
test("writes folders relative to the file and reads them back", async () => {
  const file = path.join(folder, "a.code-workspace");
  const folders = [
    { path: folder, name: path.basename(folder) },
    { path: path.join(folder, "src", "web"), name: "Site" },
    { path: path.join(path.dirname(folder), "other"), name: "" },
    { path: "github://o/r@main", name: "r@main" },
    { path: "ssh://ada@devbox:2222/w/shop", name: "shop" },
  ];
  expect(await writeWorkspaceFile(file, { folders, settings: {} })).toEqual({ ok: true, file, name: "a" });
  expect(await readFile(file, "utf8")).toBe(
    '{\n\t"folders": [\n\t\t{\n\t\t\t"path": "."\n\t\t},\n\t\t{\n\t\t\t"path": "src/web",\n\t\t\t"name": "Site"\n\t\t},\n\t\t{\n\t\t\t"path": "../other"\n\t\t},\n\t\t{\n\t\t\t"path": "github://o/r@main"\n\t\t},\n\t\t{\n\t\t\t"path": "ssh://ada@devbox:2222/w/shop"\n\t\t}\n\t]\n}\n',
  );
  // The empty name was not written, so it comes back as the folder's own name, other.
  expect(await readWorkspaceFile(file)).toMatchObject({
    folders: [folders[0], folders[1], { ...folders[2], name: "other" }, folders[3], folders[4]],
    settings: {},
  });
});

test("a file that cannot be written is reported", async () => {
  // /dev/null is not a folder, so no file can be made below it, whatever rights the test runs
  // with.
  expect(await writeWorkspaceFile("/dev/null/a.code-workspace", {})).toMatchObject({ ok: false });
});
