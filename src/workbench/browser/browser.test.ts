// @vitest-environment jsdom
import { expect, it, test } from "vitest";
import { normalizeBrowserUrl } from "./browserAddress.ts";
import { buildDesignChangePrompt } from "./design/changeRequest.ts";
import { readSelection } from "./design/pageSelection.ts";
import {
  DESIGN_PICKER_OFF_SCRIPT,
  DESIGN_PICKER_SCRIPT,
  READ_DESIGN_SELECTION_SCRIPT,
} from "./design/pickerPage.ts";
import {
  askAgain,
  currentUrl,
  pageShown,
  pageStayed,
  startHistory,
  stepInHistory,
  visitPage,
} from "./pageHistory.ts";

test.each([
  ["  ", null],
  ["https://a.b/c", "https://a.b/c"],
  ["localhost:3000/x", "http://localhost:3000/x"],
  ["example.org:80/x", "http://example.org:80/x"],
  ["lamps", expect.stringMatching(/^https:.*\?q=lamps$/)],
  ["red lamps.org", expect.stringMatching(/\?q=red%20lamps\.org$/)],
])("%j leads to %j", (typed, url) => {
  expect(normalizeBrowserUrl(typed)).toEqual(url);
});

it("follows the user through pages, and a page that sends its visitor on", () => {
  // The start address was never shown, so the first page to arrive takes its place instead of
  // following it: "/old" is gone.
  let history = pageShown(startHistory("/old"), "/a");
  expect(history.urls).toEqual(["/a"]);
  // Nobody asked for "/b" through the history; the page went there itself, and that adds an entry.
  history = pageShown(history, "/b");
  history = pageShown(visitPage(history, "/c"), "/c");
  history = pageShown(stepInHistory(history, -1), "/b");
  expect([currentUrl(history), history.urls]).toEqual(["/b", ["/a", "/b", "/c"]]);
  // The very same object, not just an equal one: BrowserPane tells by identity whether a visit
  // leads anywhere new.
  expect(visitPage(history, "/b")).toBe(history);
  // A visit from the middle drops the way forward, here "/c".
  expect(visitPage(history, "/d").urls).toEqual(["/a", "/b", "/d"]);
  // Neither "/d" nor "/e" has been shown, so staying leads back past both to the last page that
  // was.
  expect(pageStayed(visitPage(visitPage(history, "/d"), "/e"))).toBe(history);
});

it("knows a page's own steps back and forward from new ones", () => {
  // The third argument is the slot, which tells one entry from another even when their addresses
  // are equal.
  let history = pageShown(pageShown(startHistory("/a"), "/a", "1"), "/b", "2");
  // Slot "2" is known already, so this "/b" is a step back to index 1 and not a fourth entry.
  history = pageShown(pageShown(history, "/c", "3"), "/b", "2");
  expect([history.index, history.urls]).toEqual([1, ["/a", "/b", "/c"]]);
  // A known slot with another address renames its entry and keeps the way forward; a new slot, as
  // in the next line, cuts it off.
  expect(pageShown(history, "/b?sorted", "2").urls).toEqual(["/a", "/b?sorted", "/c"]);
  expect(pageShown(history, "/d", "4").urls).toEqual(["/a", "/b", "/d"]);
  const answered = pageShown(history, "/b", "4");
  expect([answered.index, answered.urls, answered.slots]).toEqual([2, ["/a", "/b", "/b"], ["1", "2", "4"]]);
  // After askAgain the same address may come in a new slot, "5", without a new entry, unlike slot
  // "4" above.
  expect(pageShown(askAgain(answered), "/b", "5").urls).toEqual(answered.urls);
});

it("keeps the way forward when pages that one goes back from still have something to tell", () => {
  let before = startHistory("/a");
  for (const [url, slot] of [
    ["/a", "1"],
    ["/b", "2"],
    ["/c", "3"],
  ] as const)
    before = pageShown(before, url, slot);
  // Two quick steps back aim at "/a" while "/c" and "/b" still report. Those late reports must
  // neither add entries nor cut the list.
  let history = stepInHistory(stepInHistory(before, -1), -1);
  for (const [url, slot] of [
    ["/c", "3"],
    ["/b", "2"],
  ] as const)
    history = pageShown(history, url, slot);
  // "/b" was the last to be shown, so a page that stays leaves the history at index 1; if "/a"
  // does arrive, it is index 0.
  expect(pageStayed(history)).toEqual({ ...before, index: 1 });
  expect(pageShown(history, "/a", "1")).toEqual({ ...before, index: 0 });
});

it("picks elements of a page and words the wish for their change", () => {
  // Returning the text unchanged is enough, as names like m, x and y need no escaping.
  Object.assign(globalThis, { CSS: { escape: (text: string) => text } });
  const before = document.documentElement.innerHTML;
  document.body.innerHTML = '<main id="m"><p class="x y z">One\n two</p><p>Three</p></main>';
  // Taken before the picker starts, to prove at the end that switching it off leaves no trace in
  // the page.
  const page = document.documentElement.innerHTML;
  // biome-ignore lint/security/noGlobalEval: the scripts are made for it
  const run = (script: string) => window.eval(script) as unknown;
  const click = (index: number, shiftKey = false) =>
    document
      .querySelectorAll("p")
      [index]?.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, shiftKey }));
  run(DESIGN_PICKER_SCRIPT);
  // Started a second time on purpose: the clicks below must still count once each.
  run(DESIGN_PICKER_SCRIPT);
  click(0);
  click(1);
  // A plain click replaces the selection, so the second paragraph alone is left; with Shift the
  // first is added after it.
  click(0, true);
  const { items } = JSON.parse(String(run(READ_DESIGN_SELECTION_SCRIPT)));
  expect(items.map(({ selector }: { selector: string }) => selector)).toEqual([
    "main#m > p:nth-of-type(2)",
    "main#m > p:nth-of-type(1).x.y",
  ]);
  // Compares only what comes before the html. There the wish is trimmed, the line break in "One\n
  // two" has become one space, and the size is 0×0 because jsdom does no layout.
  const [text] = buildDesignChangePrompt("http://a/", [{ ...items[1], styles: {} }], " Wider ", []).split(
    "   html:",
  );
  expect(text).toBe(
    'Wider (picked in the browser at http://a/):\n\n1. `main#m > p:nth-of-type(1).x.y` — <p> at 0,0 size 0×0\n   text: "One two"\n',
  );
  run(DESIGN_PICKER_OFF_SCRIPT);
  expect(document.documentElement.innerHTML).toBe(page);
  document.documentElement.innerHTML = before;
});

it("takes nothing from a page but elements of bounded size", () => {
  // A selector that is no text and a null are dropped. The third item stays, but its million
  // characters must be cut, or the prompt could not remain under 3000.
  const items = [
    { selector: 1 },
    null,
    { selector: "p", html: "x".repeat(1e6), styles: { color: { a: 1 } } },
  ];
  const { items: read, strokes } = readSelection(JSON.stringify({ items, strokes: "all" }));
  expect(strokes).toEqual([]);
  expect(read).toHaveLength(1);
  expect(buildDesignChangePrompt("http://a/", read, "", []).length).toBeLessThan(3000);
});
