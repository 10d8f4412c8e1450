/*
 * Pins down how the arguments of `/loop` are read: 30s is raised to 60_000 and 48h lowered to
 * 86_400_000, while a bad interval or a missing prompt is answered with an error, not thrown.
 */
import { expect, test } from "vitest";
import { parseLoopArgs } from "./loopArgs.ts";

test.each([
  ["10m check CI", { everyMs: 600_000, prompt: "check CI" }],
  ["2 HR  go on\nplease", { everyMs: 7_200_000, prompt: "go on\nplease" }],
  ["30s x", { everyMs: 60_000, prompt: "x" }],
  ["48h x", { everyMs: 86_400_000, prompt: "x" }],
  ["10m", { error: "Say what to repeat: /loop 10m check CI" }],
  ["10 minutes x", { error: "Usage: /loop 10m check CI and fix failures · /loop stop" }],
  ["", { error: "Usage: /loop 10m check CI and fix failures · /loop stop" }],
])("%j", (text, loop) => {
  expect(parseLoopArgs(text)).toEqual(loop);
});
