/*
 * Checks that the text of a key combination gets the right label on a platform and does or doesn't
 * match a pressed key. Each row names its platform, so the results don't depend on the machine
 * that runs them.
 */
import { expect, test } from "vitest";
import { acceleratorLabel, matchesAccelerator, parseAccelerator } from "./accelerator.ts";

/**
 * `held` lists modifiers by letter: "cs" is Control with Shift, and "" is none.
 */
const press = (key: string, held: string) => ({
  key,
  control: held.includes("c"),
  meta: held.includes("m"),
  alt: held.includes("a"),
  shift: held.includes("s"),
});

// The second row fails for the extra Shift, not for the capital N.
test.each([
  ["CmdOrCtrl+N", "linux", "Ctrl+N", press("n", "c"), true],
  ["CmdOrCtrl+N", "linux", "Ctrl+N", press("N", "cs"), false],
  ["Shift+CmdOrCtrl+N", "linux", "Ctrl+Shift+N", press("N", "cs"), true],
  ["CmdOrCtrl+N", "darwin", "⌘N", press("n", "c"), false],
  ["CmdOrCtrl+Alt+O", "darwin", "⌥⌘O", press("o", "ma"), true],
  ["Control+`", "darwin", "⌃`", press("`", "c"), true],
  ["Control+Shift+`", "linux", "Ctrl+Shift+`", press("`", "cs"), true],
  ["CommandOrControl++", "linux", "Ctrl++", press("+", "c"), true],
  ["CommandOrControl+Shift+Space", "linux", "Ctrl+Shift+Space", press(" ", "cs"), true],
  ["F11", "win32", "F11", press("F11", ""), true],
] as const)("%s on %s is %s", (text, platform, label, pressed, matches) => {
  const accelerator = parseAccelerator(text, platform);
  expect(acceleratorLabel(accelerator, platform)).toBe(label);
  expect(matchesAccelerator(accelerator, pressed)).toBe(matches);
});
