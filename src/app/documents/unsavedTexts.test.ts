// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";

/** As a window that starts now has it. */
async function openWindow() {
  // The store reads localStorage once, while its module is being evaluated. Emptying the module
  // cache gives each import a store of its own over the same storage, just as two windows would
  // have.
  vi.resetModules();
  return import("./unsavedTexts.ts");
}
const unsaved = (path: string, text = "mine") => ({ root: "/w/shop", path, text, saved: "" });

beforeEach(() => localStorage.clear());

it("keeps the texts of every window", async () => {
  const [one, other] = [await openWindow(), await openWindow()];
  one.keepUnsavedText(unsaved("one.ts"));
  other.keepUnsavedText(unsaved("other.ts"));
  other.keepUnsavedText(unsaved("saved.ts"));
  other.forgetUnsavedText(unsaved("saved.ts"));
  const next = await openWindow();
  expect(next.getUnsavedTexts().map(({ path }) => path)).toEqual(["one.ts", "other.ts"]);
});

it("finds the texts that an earlier version left", async () => {
  const left = [unsaved("a.ts"), unsaved("b.ts")];
  localStorage.setItem("tarnwick.editor.unsaved", JSON.stringify(left));
  const first = await openWindow();
  // The import before this has already split the list into one key for each text, so forgetting
  // a.ts must leave b.ts alone under its own key.
  first.forgetUnsavedText(unsaved("a.ts"));
  expect((await openWindow()).getUnsavedTexts()).toEqual([unsaved("b.ts")]);
});

it("writes each text once when many change together", async () => {
  const { keepUnsavedText, forgetUnsavedText } = await openWindow();
  const write = vi.spyOn(Storage.prototype, "setItem");
  const texts = Array.from({ length: 100 }, (_, index) => unsaved(`${index}.ts`, "x".repeat(1000)));
  texts.forEach(keepUnsavedText);
  texts.forEach(forgetUnsavedText);
  const written = write.mock.calls.reduce((sum, [, text]) => sum + text.length, 0);
  write.mockRestore();
  // One entry is little more than 1000 characters, so 100 writes come to just over 100,000, below
  // the limit of 200,000. Rewriting a single growing list at each step would come to about 5
  // million.
  expect(written).toBeLessThan(2 * 100 * 1000);
});
