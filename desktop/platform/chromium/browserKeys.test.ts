/*
 * Checks which key meantKey reports on several keyboard layouts. Each row packs the event's three
 * fields into one string, from which the test builds a bare event and tries it with Control, with
 * Command, with neither, and during composition.
 */
import { expect, test } from "vitest";
import { meantKey } from "./browserKeys.ts";

// As the browser tells them on these keyboards, with Control held: the place, the sign, and the number of the key.
test.each([
  ["us", "KeyS s 83", "s"],
  ["ru", "KeyS ы 83", "s"],
  ["ru", "Backquote ё 192", "`"],
  ["ru", "Comma б 188", ","],
  ["gr", "KeyW ς 87", "w"],
  ["il", "KeyW ' 87", "w"],
  ["il", "Backquote ; 192", "`"],
  ["ara", "KeyB ﻻ 66", "b"],
  ["de", "KeyZ y 89", "y"],
  ["de", "Semicolon ö 192", "ö"],
  ["de", "Backquote Dead 192", "`"],
  ["fr", "KeyQ a 65", "a"],
  ["fr", "KeyM , 188", ","],
  ["fr", "Digit6 - 54", "-"],
  ["fr", "Backquote ² 222", "`"],
  ["dvorak", "KeyW , 188", ","],
  ["hu", "Backquote 0 48", "0"],
  ["it", "Backquote \\ 220", "\\"],
])("%s: %s means %s with Control", (_layout, pressed, meant) => {
  const [code, key = "", keyCode] = pressed.split(" ");
  // With shiftKey left out, number 83 gives "S" and then "s".
  const event = { code, key, keyCode: Number(keyCode), ctrlKey: true } as KeyboardEvent;
  expect(meantKey(event)).toBe(meant);
  expect(meantKey({ ...event, ctrlKey: false, metaKey: true })).toBe(meant);
  expect(meantKey({ ...event, ctrlKey: false })).toBe(key);
  // Control is still held here, so composition has to win over it.
  expect(meantKey({ ...event, isComposing: true })).toBe("Process");
});
