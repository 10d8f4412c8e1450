// @vitest-environment jsdom
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { DEFAULT_BUILD_SETTINGS } from "../src/lib/buildSettings.ts";
import { tempFolder } from "../system/testing/tempFolder.ts";
import { computeBuildSettings, withBuildSettings } from "./buildSettings.ts";

// The slash at the end is cut off, so that `/downloads` can be appended. A packaged application
// ignores the variable, and an empty one counts as unset.
test.each([
  ["http://127.0.0.1:9000/", false, "http://127.0.0.1:9000"],
  ["http://127.0.0.1:9000/", true, DEFAULT_BUILD_SETTINGS.controlPlaneBase],
  ["", false, DEFAULT_BUILD_SETTINGS.controlPlaneBase],
])("control plane %j, packaged %s: %s", (address, isPackaged, base) => {
  const root = tempFolder();
  mkdirSync(path.join(root, "dist"));
  // The time of this file becomes `buildTime`; without it that would be empty and fail the pattern
  // below.
  writeFileSync(path.join(root, "dist", "index.html"), "");
  writeFileSync(path.join(root, "package.json"), '{"version": "3.1.4"}');
  expect(
    computeBuildSettings({ root, isPackaged, env: { TARNWICK_CONTROL_PLANE_URL: address } }),
  ).toMatchObject({
    version: "3.1.4",
    buildTime: expect.stringMatching(/^\d{4}-\d\d-\d\dT.*\.\d{3}Z$/),
    controlPlaneBase: base,
    webAppBase: base,
    downloadsBase: `${base}/downloads`,
  });
});

test("settings reach the page whatever they hold", () => {
  // Each part would break a simpler way of inserting: `">` ends the attribute, `&amp;` is decoded
  // to `&` unless escaped again, and `$&` stands for the match in a replacement string.
  const settings = { ...DEFAULT_BUILD_SETTINGS, copyright: `"><script>&amp; $& '` };
  const html = withBuildSettings('<html><head lang="en"><title>T</title></head></html>', settings);
  const page = new DOMParser().parseFromString(html, "text/html");
  expect(page.querySelector("script")).toBeNull();
  expect(JSON.parse(page.querySelector("meta")?.getAttribute("content") ?? "")).toEqual(settings);
});
