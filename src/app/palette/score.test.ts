/*
 * Pins the exact scores of `paletteScore` and the order that `rankCommands` makes of them.
 */
import { expect, test } from "vitest";
import { paletteScore, rankCommands } from "./score.ts";

// A beginning loses one point for each letter left over: 800 - 3 = 797. A part loses its position
// and gains 40 at a word start: 500 - 6 + 40 = 534.
test.each([
  ["", "anything", 0],
  ["zoom in", "Zoom In", 1000],
  ["zoom", "Zoom In", 797],
  ["zoom", "Reset Zoom", 534],
  ["ntr", "New Terminal", 18],
  ["xyz", "New Terminal", -1],
])("%j scores in %j: %i", (query, text, score) => {
  expect(paletteScore(query, text)).toBe(score);
});

test("the title counts before keywords and section", () => {
  const command = (title: string, section = "View", keywords?: string) => ({
    id: title,
    title,
    section,
    keywords,
    run() {},
  });
  const commands = [
    command("Reset Zoom"),
    command("Bigger", "View", "zoom"),
    command("Other", "Zoom"),
    command("About"),
    command("Zoom Out"),
    command("Zoom In"),
  ];
  const titles = (query: string) => rankCommands(query, commands).map(({ title }) => title);
  // The scores behind this order are 797, 796, 600 (an exact keyword, 0.6 × 1000), 534 and 400 (an
  // exact section, 0.4 × 1000); "About" matches nowhere and drops out.
  expect(titles("zoom")).toEqual(["Zoom In", "Zoom Out", "Bigger", "Reset Zoom", "Other"]);
  expect(titles(" ")).toEqual(commands.map(({ title }) => title));
});
