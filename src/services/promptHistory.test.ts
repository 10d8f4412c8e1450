/*
 * Checks how sent prompts are kept, read back and cut down, going through localStorage itself.
 * Before each test the storage is emptied and the same workspace is set, because the workspace is
 * part of the key under which a list lies.
 */
import { beforeEach, expect, it } from "vitest";
import type { ImageAttachment } from "./images.ts";
import { loadPromptHistory, pushPromptHistory } from "./promptHistory.ts";
import { setWorkspaceRoot } from "./workspace/root.ts";

beforeEach(() => {
  localStorage.clear();
  setWorkspaceRoot("/w/app");
});
const image = (data: string): ImageAttachment => ({
  id: "1",
  name: "a",
  mediaType: "image/png",
  data,
  dataUrl: "",
});

it("keeps the newest fifty prompts of each workspace, a repeated one once", () => {
  const push = (text: string, images?: ImageAttachment[]) =>
    pushPromptHistory("composer", loadPromptHistory("composer"), images ? { text, images } : { text });
  for (let i = 0; i < 55; i += 1) push(`p${i}`);
  push("p54");
  // The text repeats but the number of images differs, so this is an entry of its own. That makes
  // 56, and the last fifty are p6 to p54 and this second p54.
  push("p54", [image("x")]);
  expect(loadPromptHistory("composer").map(({ text }) => text)).toEqual([
    ...Array.from({ length: 49 }, (_, i) => `p${i + 6}`),
    "p54",
  ]);
  expect(loadPromptHistory("followup")).toEqual([]);
  setWorkspaceRoot(null);
  expect(loadPromptHistory("composer")).toEqual([]);
});

it("reads older and damaged entries as far as it can", () => {
  const stored = [
    "plain",
    { text: 5 },
    null,
    { text: "t", images: [{ id: 1 }, image("x")] },
    { text: "u", images: [] },
  ];
  localStorage.setItem("tw.history.composer:s:/w/app", JSON.stringify(stored));
  expect(loadPromptHistory("composer")).toEqual([
    { text: "plain" },
    { text: "t", images: [image("x")] },
    { text: "u" },
  ]);
});

it("gives up images before texts, and leaves every other stored value alone, when storage is full", () => {
  // Beside this value the list with its image finds no room, so the first write throws and the
  // second one carries the texts alone.
  localStorage.setItem("tarnwick.account", "a".repeat(3_000_000));
  pushPromptHistory("composer", [{ text: "before" }], {
    text: "now",
    images: [image("x".repeat(3_000_000))],
  });
  expect(loadPromptHistory("composer")).toEqual([{ text: "before" }, { text: "now" }]);
  expect(localStorage.getItem("tarnwick.account")).toHaveLength(3_000_000);
});
