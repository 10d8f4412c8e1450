/*
 * Pins how key hints and shortcut names read with a Mac's keyboard and with others, passing the
 * platform by hand so that the machine running it doesn't matter.
 */
import { expect, test } from "vitest";
import { formatAccelerator, keyCaps, withKeyNames } from "./keyNames.ts";

test("key hints name the keys of this keyboard", () => {
  expect(keyCaps("⇧⌘B", true)).toEqual(["⇧", "⌘", "B"]);
  expect(keyCaps("⇧⌘B", false)).toEqual(["Ctrl", "Shift", "B"]);
  // Both signs become Ctrl, which is named once.
  expect(keyCaps("⌃⌘F", false)).toEqual(["Ctrl", "F"]);
  expect(withKeyNames("Search (⌘K), send ⌘↵, back (⇧Enter), run ↵", false)).toBe(
    "Search (Ctrl+K), send Ctrl+Enter, back (Shift+Enter), run Enter",
  );
  expect(formatAccelerator("CommandOrControl+Shift+Space", true)).toBe("⌘⇧Space");
  expect(formatAccelerator("CommandOrControl+Shift+Space", false)).toBe("Ctrl+Shift+Space");
  expect(withKeyNames("Search (⌘K)", true)).toBe("Search (⌘K)");
});
