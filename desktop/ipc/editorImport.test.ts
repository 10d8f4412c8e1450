/*
 * Builds the folders of an installed editor inside a temporary home and checks what scanEditor
 * finds there. The system is passed in, so the places of macOS, Windows and Linux are tested on
 * whichever one runs the tests. One case covers extensions and their themes, the other covers key
 * bindings and editors that are not found.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { scanEditor } from "./editorImport.ts";

function write(file: string, content: unknown): void {
  mkdirSync(path.dirname(file), { recursive: true });
  // Text is written as it stands, which lets a test create a broken manifest or settings with
  // comments.
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
}

it("collects settings, extensions and at most sixty themes, each from inside its extension", async () => {
  const home = tempFolder();
  const extensions = path.join(home, ".vscode/extensions");
  write(path.join(home, ".config/Code/User/settings.json"), "// raw\n{}");
  // Of these five entries two count: the first by its label, the second by its id. The others
  // point outside the extension, at a missing file, or are no record; "../other/theme.json" does
  // exist, so it is its place that rules it out.
  write(path.join(extensions, "a-theme/package.json"), {
    name: "a-theme",
    displayName: "A Theme",
    contributes: {
      themes: [
        { path: "./one.json", label: "One", uiTheme: "vs" },
        { path: "./one.json", id: "one-id" },
        { path: "../other/theme.json", label: "Outside" },
        { path: "./missing.json" },
        "nonsense",
      ],
    },
  });
  write(path.join(extensions, "a-theme/one.json"), "{}");
  write(path.join(extensions, "other/theme.json"), "{}");
  write(path.join(extensions, "broken/package.json"), "{");
  // With the two themes of a-theme already taken, 58 of these 70 still fit under the limit of 60.
  const many = Array.from({ length: 70 }, (_, index) => ({ path: "t.json", label: `T${index}` }));
  write(path.join(extensions, "many/package.json"), { name: "many", contributes: { themes: many } });
  write(path.join(extensions, "many/t.json"), "{}");
  // An empty manifest is enough to be listed, under the folder's name, whereas the unreadable one
  // of "broken" is left out.
  write(path.join(extensions, "plain/package.json"), {});

  const scan = await scanEditor("vscode", home, "linux");
  expect(scan).toMatchObject({ found: true, settings: "// raw\n{}", keybindings: null });
  expect(scan.extensions).toEqual(["A Theme", "many", "plain"]);
  expect(scan.themes).toHaveLength(60);
  expect(scan.themes.slice(0, 3)).toEqual([
    { label: "One", uiTheme: "vs", source: "A Theme", content: "{}" },
    { label: "one-id", uiTheme: "vs-dark", source: "A Theme", content: "{}" },
    { label: "T0", uiTheme: "vs-dark", source: "many", content: "{}" },
  ]);
});

it("finds a user who only has key bindings, at each system's place", async () => {
  const home = tempFolder();
  const places = {
    darwin: "Library/Application Support/Cursor/User",
    win32: "AppData/Roaming/Cursor/User",
    linux: ".config/Cursor/User",
  };
  // Each file contains its own place, so the key bindings returned show which folder was read.
  for (const place of Object.values(places)) write(path.join(home, place, "keybindings.json"), place);
  for (const [system, place] of Object.entries(places)) {
    const scan = await scanEditor("cursor", home, system as NodeJS.Platform);
    expect(scan).toMatchObject({ found: true, settings: null, keybindings: place });
  }
  expect(await scanEditor("vscode", home, "linux")).toMatchObject({ found: false });
  // An editor that isn't known is answered like one that isn't installed, without an error.
  expect(await scanEditor("sublime", home, "linux")).toMatchObject({ found: false });
});
