/*
 * Feeds about 4.5 million characters of coloured lines through a history in slices, then checks
 * that a replay starts with the modes and continues with an unbroken tail.
 */
import { expect, it } from "vitest";
import { createOutputHistory } from "./outputHistory.ts";

it("keeps the latest output whole, and the modes that were set before it", () => {
  const history = createOutputHistory();
  const lines = Array.from({ length: 200_000 }, (_, index) => `\x1b[3${index % 8}m${index} größe\x1b[0m\r\n`);
  const all = `\x1b[?1049h\x1b[?1000;1006h\x1b[?2004h\x1b[?2004l${lines.join("")}`;
  for (let at = 0; at < all.length; at += 4095) history.add(all.slice(at, at + 4095));
  // The joined 1000;1006 comes back as two sequences, and 2004 only with its last action.
  const modes = "\x1b[?1049h\x1b[?1000h\x1b[?1006h\x1b[?2004l";
  const shown = history.read();
  expect(shown.slice(0, modes.length)).toBe(modes);
  const kept = shown.slice(modes.length);
  expect(all.endsWith(kept)).toBe(true);
  expect(kept.startsWith("\x1b[")).toBe(true);
  expect(kept.length).toBeGreaterThan(1_000_000);
  expect(kept.length).toBeLessThan(2_100_000);
  expect(history.isCut()).toBe(true);
});
