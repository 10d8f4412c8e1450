/*
 * Checks how VS Code themes are read, both from whole packages, which `vsix` and `manifest` build
 * in memory, and from single theme texts. Importing a package also saves its themes in the store
 * behind `listCustomThemes`, which nothing here clears between tests. So the order counts: the
 * first test compares the entire store with its own result, while a later one looks at the end of
 * the list.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { joinTheme } from "../../lib/themeIncludes.ts";
import { listCustomThemes } from "./customThemes.ts";
import { importVsixThemes, joinZipPath, parseVsCodeTheme } from "./importTheme.ts";

const vsix = (files: Record<string, unknown>) =>
  zipSync(
    Object.fromEntries(
      Object.entries(files).map(([name, content]) => [
        name,
        strToU8(typeof content === "string" ? content : JSON.stringify(content)),
      ]),
    ),
  );
const manifest = (...themes: unknown[]) => ({ name: "pack", contributes: { themes } });
/**
 * "red" is no hex colour and is missing from the expected result. "#FFF" stays as written among
 * the editor's colours but is lower-case in the palette variables.
 */
const colors = { "editor.background": "#FFF", "button.background": "#112233", "editor.foreground": "red" };

// The manifest has a comment, trailing commas and a path with "..", and all are accepted. The
// missing gone.json is passed over because another theme can be read. "#AbCdEf80" loses its alpha
// digits and becomes "abcdef".
test("imports what can be read of a package", () => {
  const themes = importVsixThemes(
    vsix({
      "extension/package.json": `{ // made by hand\n "contributes": {"themes": [
        {"label": "Day", "path": "./themes/../themes/day.json"}, {"path": "gone.json"},],} }`,
      "extension/themes/day.json": {
        type: "hc-light",
        colors,
        tokenColors: [{ scope: "a, b", settings: { foreground: "#AbCdEf80" } }],
      },
    }),
  );
  expect(themes).toEqual(listCustomThemes());
  expect(themes).toEqual([
    {
      id: "day",
      name: "Day",
      base: "light",
      vars: {
        "--bg": "#fff",
        "--panel": "#fff",
        "--accent": "#112233",
        "--accent-strong": "#112233",
        "--term-bg": "#fff",
        "--accent-soft": "color-mix(in srgb, var(--accent) 14%, transparent)",
      },
      rules: [
        { token: "a", foreground: "abcdef" },
        { token: "b", foreground: "abcdef" },
      ],
      colors: { "editor.background": "#FFF", "button.background": "#112233" },
    },
  ]);
});

/** The method is named in the local and in the central header. */
function withMethod(bytes: Uint8Array, method: number): Uint8Array {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const name = strToU8("t.json");
  // Tries each offset as the start of a header. Stopping 46 bytes before the end, the length of a
  // central header without its name, keeps the reads within the data.
  for (let at = 0; at < bytes.length - 46; at += 1) {
    const signature = view.getUint32(at, true);
    // The name begins 30 bytes after the start of a local header and 46 after that of a central
    // one. Comparing it leaves the package.json entry readable.
    const nameAt = signature === 0x04034b50 ? at + 30 : signature === 0x02014b50 ? at + 46 : 0;
    if (nameAt && name.every((byte, index) => bytes[nameAt + index] === byte))
      view.setUint16(signature === 0x04034b50 ? at + 8 : at + 10, method, true);
  }
  return bytes;
}

// The 21 bytes are one fewer than the smallest zip has. In the last row both themes fail, so each
// reason is listed, under the label or, without one, under the path.
test.each<[string, Uint8Array, string]>([
  ["no archive", new Uint8Array(21), "That file is not a .vsix — it is not a zip."],
  ["a manifest too deep", vsix({ "a/b/package.json": {} }), "That .vsix has no package.json in it."],
  ["a broken manifest", vsix({ "package.json": "{" }), "That .vsix has a package.json we cannot read."],
  ["no themes", vsix({ "package.json": {} }), "That extension does not contribute any colour themes."],
  [
    "only problems",
    withMethod(
      vsix({ "package.json": manifest({ path: "x.json" }, { label: "T", path: "t.json" }), "t.json": "{}" }),
      12,
    ),
    "No theme in that extension could be read. x.json is missing from the package; T: Unsupported compression in the .vsix (method 12).",
  ],
])("says what is wrong with %s", (_name, bytes, message) => {
  expect(() => importVsixThemes(bytes)).toThrow(message);
});

test("a theme without a name, kind or colours", () => {
  expect(parseVsCodeTheme('{"tokenColors":[{"settings":{"fontStyle":"bold"}}]}')).toEqual({
    id: "imported-theme",
    name: "Imported theme",
    base: "dark",
    vars: {},
    rules: [{ token: "", fontStyle: "bold" }],
    colors: {},
  });
  // Neither colours nor token rules is an error, whereas the single bold rule above was enough for
  // a theme.
  expect(() => parseVsCodeTheme("[")).toThrow("not valid JSON");
  expect(() => parseVsCodeTheme("{}")).toThrow("no colours in it");
  // The first ".." removes "extension"; the second finds nothing left to remove and is dropped, so
  // the path stays inside the package.
  expect(joinZipPath("extension", "../../etc/x.json")).toBe("etc/x.json");
});

// No background is given, so the type has to decide; without it the theme would be dark.
test.each(["light", "hc-light", "hcLight"])("a theme of the type %s is light", (type) => {
  expect(parseVsCodeTheme(JSON.stringify({ type, colors: { foreground: "#000000" } })).base).toBe("light");
});

test("a light theme that doesn't say so is light: by its package, or by its background", () => {
  for (const white of ["#FFFFFF", "#fff"])
    expect(parseVsCodeTheme(JSON.stringify({ colors: { "editor.background": white } })).base).toBe("light");
  // The package's "vs" makes the theme light although the included file says dark. The include is
  // resolved from the folder of t.json. Its own `a` wins, while `b` and the rule come from the
  // base.
  const [theme] = importVsixThemes(
    vsix({
      "package.json": manifest({ label: "T", uiTheme: "vs", path: "./themes/t.json" }),
      "themes/t.json": { include: "../base.json", colors: { a: "#111111" } },
      "base.json": {
        name: "Base",
        type: "dark",
        colors: { a: "#000000", b: "#222222" },
        tokenColors: [{ settings: { fontStyle: "bold" } }],
      },
    }),
  );
  expect(theme).toMatchObject({
    name: "T",
    base: "light",
    colors: { a: "#111111", b: "#222222" },
    rules: [{ fontStyle: "bold" }],
  });
});

// All three files call themselves "One", so ids made from that name would replace one another. The
// labels keep them apart, and "%plain%" gives way to the name in the file.
test("themes of a package whose files share a name are as many as the package names", () => {
  const file = { name: "One", colors: { foreground: "#ffffff" } };
  importVsixThemes(
    vsix({
      "package.json": manifest(
        { label: "One Bright", path: "a.json" },
        { label: "One Soft", path: "b.json" },
        { label: "%plain%", path: "c.json" },
      ),
      "a.json": file,
      "b.json": file,
      "c.json": file,
    }),
  );
  const names = listCustomThemes().map(({ name }) => name);
  // Earlier tests have left themes in the store, so just the last three are compared.
  expect(names.slice(-3)).toEqual(["One Bright", "One Soft", "One"]);
});

test("a theme whose other file is broken is read without it", () => {
  // Compared as text, so the order of the keys counts too.
  expect(joinTheme('{"include":"x","colors":{"a":"#111111"}}', "t", () => ({ file: "x", text: "{" }))).toBe(
    '{"include":"x","colors":{"a":"#111111"},"tokenColors":[]}',
  );
});

// Saving replaces a theme of the same id, so a slug that dropped all characters of both names
// would lose one of them. The last check also shows that an id is the same on a second reading.
test("themes with names in other scripts don't replace one another", () => {
  const idOf = (name: string) =>
    parseVsCodeTheme(JSON.stringify({ name, colors: { foreground: "#fff" } })).id;
  expect(idOf("夜空")).not.toBe(idOf("月光"));
  expect([idOf("夜空"), idOf("Night Sky")]).toEqual([idOf("夜空"), "night-sky"]);
});
