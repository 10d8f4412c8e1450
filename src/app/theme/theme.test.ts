// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { contrast } from "../../lib/color.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { deleteCustomTheme, saveCustomTheme } from "../../services/themes/customThemes.ts";
import { followAppearance } from "./appearance.ts";
import {
  currentThemeBase,
  editorThemeName,
  getStoredTheme,
  initTheme,
  onThemeChange,
  setTheme,
} from "./theme.ts";
import { initZoom, resetZoom, zoomIn, zoomOut } from "./zoom.ts";

const root = document.documentElement;
/**
 * Every call of matchMedia gets this one object, so the listener that initTheme adds and later
 * reads of `matches` share one state.
 */
const system = Object.assign(new EventTarget(), { matches: false });
vi.stubGlobal("matchMedia", () => system);
const systemTurns = (light: boolean) => {
  // Set before the event, because the listener asks for `matches` anew while it runs.
  system.matches = light;
  system.dispatchEvent(new Event("change"));
};

test("the window wears the chosen palette, the system's, or an imported theme", () => {
  const changes: string[] = [];
  // Listens before initTheme, so the first palette is counted too.
  onThemeChange((base) => changes.push(base));
  initTheme();
  expect([root.dataset.theme, editorThemeName()]).toEqual(["dark", "vs-dark"]);
  systemTurns(true);
  expect([root.dataset.theme, editorThemeName()]).toEqual(["light", "vs"]);

  setTheme("grey");
  // With "grey" chosen, the system's turn applies nothing and adds nothing to `changes`.
  systemTurns(false);
  expect([root.dataset.theme, editorThemeName()]).toEqual(["grey", "vs-dark"]);

  // Saved before it is chosen: an id that isn't in the list would count as "system".
  saveCustomTheme({
    id: "sand",
    name: "Sand",
    base: "light",
    vars: { "--bg": "#fed" },
    rules: [],
    colors: {},
  });
  setTheme("custom:sand");
  expect(document.getElementById("tw-custom-theme")?.textContent).toBe(
    ":root[data-theme] {\n  --bg: #fed;\n}",
  );
  // Only the base in force gets the imported editor theme; asked for "dark" while "light" is on,
  // the name is the built-in one.
  expect([currentThemeBase(), editorThemeName(), editorThemeName("dark")]).toEqual([
    "light",
    "tw-sand",
    "vs-dark",
  ]);
  deleteCustomTheme("sand");
  expect(getStoredTheme()).toBe("system");
  setTheme("dark");
  expect(document.getElementById("tw-custom-theme")).toBeNull();
  // One entry for each palette applied: the start, the system's turn, then three choices. Deleting
  // the theme adds none.
  expect(changes).toEqual(["dark", "light", "grey", "light", "dark"]);
});

// The first colour has enough contrast and stays. The second is too dark, and the third lets most
// of the ground through (30 of ff), so both become the text mixed with 35% of the ground: for red,
// 186 - 0.35 * 145 is about 135, or 87 in hex.
test.each([
  ["#8087a8", "#8087a8"],
  ["#3a3f58", "#878BA2"],
  ["#676e9530", "#878BA2"],
])("an imported theme's explanations in %s are written in %s", (muted, shown) => {
  const vars = { "--bg": "#292d3e", "--text": "#babed8", "--muted": muted };
  saveCustomTheme({ id: "night", name: "Night", base: "dark", vars, rules: [], colors: {} });
  // Going through "dark" makes the next line a change of the stored choice, whatever the case
  // before left there.
  setTheme("dark");
  setTheme("custom:night");
  expect(document.getElementById("tw-custom-theme")?.textContent).toContain(`--muted: ${shown};`);
  deleteCustomTheme("night");
});

test("errors are written in a colour that can be read, but keep their hue", () => {
  const vars = { "--bg": "#292d3e", "--text": "#babed8", "--fail": "#ff537080", "--ok": "#c3e88d" };
  saveCustomTheme({ id: "night", name: "Night", base: "dark", vars, rules: [], colors: {} });
  setTheme("custom:night");
  const style = document.getElementById("tw-custom-theme")?.textContent ?? "";
  const fail = /--fail: (#\w+);/.exec(style)?.[1] ?? "";
  expect(contrast(fail, "#292d3e")).toBeGreaterThanOrEqual(4.5);
  // The plain text colour would fail here, its red (ba) being below its green (be), so this also
  // shows that the last resort wasn't needed.
  expect(Number.parseInt(fail.slice(1, 3), 16)).toBeGreaterThan(Number.parseInt(fail.slice(3, 5), 16));
  // Readable as it is, but mixed with a share of 0 all the same, which may change the case of its
  // letters.
  expect(style.toLowerCase()).toContain("--ok: #c3e88d;");
  deleteCustomTheme("night");
});

test("an imported light theme's dark side bar takes the ground that its text is made for", () => {
  // Black on the dark panel stays below a contrast of 3, so that panel takes the ground, written
  // with six digits; the light one is kept.
  const vars = { "--bg": "#fff", "--panel": "#2d3e4c", "--panel-3": "#eeeeee", "--text": "#000000" };
  saveCustomTheme({ id: "ochre", name: "Ochre", base: "light", vars, rules: [], colors: {} });
  setTheme("custom:ochre");
  const style = document.getElementById("tw-custom-theme")?.textContent;
  expect(style).toContain("--panel: #ffffff;");
  expect(style).toContain("--panel-3: #eeeeee;");
  deleteCustomTheme("ochre");
});

test("appearance settings are applied as they are saved, within their bounds", () => {
  followAppearance();
  // A hue of -30 wraps round to 330, an intensity of 120 is cut to 100, and a blank font name is
  // trimmed to nothing.
  saveSettings({
    ...DEFAULT_SETTINGS,
    accentHue: -30,
    accentIntensity: 120,
    reduceMotion: "off",
    uiFontFamily: " ",
  });
  expect(root.style.getPropertyValue("--accent")).toBe("hsl(330 100% 57%)");
  expect(document.body.className).toBe("setx-motion-ok");
  expect(document.body.style.fontFamily).toBe("");
  // Yellow is bright enough at the buttons' lightness to need black text; the default hue below
  // gets white.
  saveSettings({ ...DEFAULT_SETTINGS, accentHue: 60 });
  expect(root.style.getPropertyValue("--on-accent")).toBe("#000");
  saveSettings({ ...DEFAULT_SETTINGS, reduceMotion: "on", fontSmoothing: false });
  expect(root.style.getPropertyValue("--on-accent")).toBe("#fff");
  expect(document.body.className).toBe("setx-reduce-motion setx-no-smoothing");
});

test("zoom moves in tenths between its bounds, and starts at 1 from an odd value", () => {
  // Above the upper bound of 2, so it is read as 1 and not cut to 2.
  localStorage.setItem("tarnwick.zoom", "3");
  initZoom();
  expect(root.style.zoom).toBe("1");
  // Ten steps lead from 1 to 2, and the other two stay there. Downwards, fourteen reach 0.6 and
  // the fifteenth changes nothing.
  for (let step = 0; step < 12; step += 1) zoomIn();
  expect(root.style.zoom).toBe("2");
  for (let step = 0; step < 15; step += 1) zoomOut();
  // The exact text holds because each step is rounded to hundredths; bare sums of 0.1 would leave
  // long fractions.
  expect([root.style.zoom, localStorage.getItem("tarnwick.zoom")]).toEqual(["0.6", "0.6"]);
  resetZoom();
  expect(root.style.zoom).toBe("1");
});
