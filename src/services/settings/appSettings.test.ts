// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";

/** Settings are read once per window: each test is a new one. */
async function openWindow(stored?: unknown) {
  // A fresh module registry makes the import below run the settings module again, so nothing it
  // held in memory carries over. localStorage stays as it is, which lets a later window read what
  // an earlier one saved.
  vi.resetModules();
  if (stored !== undefined)
    localStorage.setItem("tarnwick.settings", typeof stored === "string" ? stored : JSON.stringify(stored));
  return await import("./appSettings.ts");
}
beforeEach(() => localStorage.clear());

it("drops what older versions stored under another meaning and keeps the rest", async () => {
  // A missing epoch counts as 0, so both lists of retired keys apply; with epoch 1 only the second
  // does, and "hide" survives. Unknown keys such as `later` pass through. `toMatchObject` compares
  // just the keys named here.
  const cases: [stored: unknown, expected: Record<string, unknown>][] = [
    ["no json", { reviewedFiles: "collapse", epoch: 2 }],
    [
      { reviewedFiles: "hide", uiFontSize: 15, later: 1 },
      { reviewedFiles: "collapse", uiFontSize: 15, later: 1 },
    ],
    [
      { reviewedFiles: "hide", submitWithCmdEnter: true, epoch: 1 },
      { reviewedFiles: "hide", submitWithCmdEnter: false },
    ],
    [{ submitWithCmdEnter: true, epoch: 2 }, { submitWithCmdEnter: true }],
    [{ commitAttribution: true }, { commitAttribution: false }],
    [{ commitAttribution: true, attributionStyle: "co-authored-by" }, { commitAttribution: true }],
  ];
  for (const [stored, expected] of cases)
    expect((await openWindow(stored)).loadSettings(), JSON.stringify(stored)).toMatchObject(expected);
});

it("tells listeners and the window of a save", async () => {
  const { loadSettings, onSettingsChange, privacyFlags, saveSettings } = await openWindow();
  const heard: unknown[] = [];
  const leave = onSettingsChange((settings) => heard.push(settings.privacyStrict));
  window.addEventListener("tarnwick.settings.changed", (event) =>
    heard.push((event as CustomEvent).detail.privacyMode),
  );
  saveSettings({ ...loadSettings(), privacyMode: "ghost", ...privacyFlags("ghost") });
  leave();
  expect(heard).toEqual([true, "ghost"]);
});

it("survives a storage that images in the prompt history have filled", async () => {
  // These 4,900,000 characters and the 200,000 of the rules below exceed the 5,000,000 that jsdom
  // allows by default, so the save has to make room first.
  const images = [{ id: "1", mediaType: "image/png", data: "x".repeat(4_900_000), dataUrl: "" }];
  localStorage.setItem("tw.history.composer:none", JSON.stringify([{ text: "look", images }]));
  const { loadSettings, saveSettings } = await openWindow();
  saveSettings({ ...loadSettings(), userRules: "r".repeat(200_000) });
  // Read through a new window, so the rules must have reached the storage and not just the memory
  // of the first.
  expect((await openWindow()).loadSettings().userRules).toHaveLength(200_000);
  expect(localStorage.getItem("tw.history.composer:none")).toBe('[{"text":"look"}]');
});
