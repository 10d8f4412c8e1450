// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import { setBrowserUrl } from "./address.ts";
import { browserContextText } from "./context.ts";
import { clearDevtoolsEvents, getDevtoolsEvents, onDevtoolsEvents, pushDevtoolsEvent } from "./events.ts";

// Empties the events only. The shown URL lives on in `address.ts`, so the first test has to run
// before any page is set.
beforeEach(clearDevtoolsEvents);

const log = (text: string, level = "log") => pushDevtoolsEvent({ kind: "console", t: 1, level, text });

it("tells agents of errors alone when there are any among the newest events", () => {
  expect(browserContextText()).toMatch(/^@browser: no page has been opened/);
  setBrowserUrl("http://localhost:5173/");
  expect(browserContextText()).toMatch(/^@browser current URL: \S+\n\(No console/);
  log("hello");
  expect(browserContextText().split("\n").slice(1)).toEqual([
    "Recent DevTools events:",
    "[console.log] hello",
  ]);
  // The failed request makes this an error report, which leaves out both "hello" and the request
  // with status 200.
  pushDevtoolsEvent({ kind: "network", t: 1, method: "GET", status: 0, url: "/a", error: "refused" });
  pushDevtoolsEvent({ kind: "network", t: 1, method: "GET", status: 200, url: "/b" });
  expect(browserContextText().split("\n").slice(2)).toEqual(["[net GET 0] /a (refused)"]);
  // Forty newer events fill the whole range that is looked at, so the failed request drops out of
  // it.
  for (let i = 0; i < 40; i++) log(`${i}`);
  expect(browserContextText()).not.toContain("refused");
});

it("keeps the newest 500 events and hands all of a moment to listeners at once", async () => {
  const seen: number[] = [];
  const stop = onDevtoolsEvents((events) => void seen.push(events.length));
  for (let i = 0; i < 2501; i++) log(`${i}`);
  // Listeners are told later, not within the push, hence the wait.
  await vi.waitFor(() => expect(seen.at(-1)).toBe(500));
  // Fewer than five calls for 2501 events show that they arrive in bundles.
  expect(seen.length).toBeLessThan(5);
  stop();
  // The texts run from 0 to 2500, so the newest 500 begin at 2001.
  expect(getDevtoolsEvents()[0]).toMatchObject({ text: "2001" });
});

it("begins with the page of the last time, without what may be secret", async () => {
  setBrowserUrl("http://localhost:5173/lamps?token=1#far");
  window.dispatchEvent(new Event("pagehide"));
  // A fresh copy of the module has no current page, as after a restart, while the stored page
  // remains. The query and the fragment were cut off on "pagehide".
  vi.resetModules();
  const { getBrowserUrl, getShownBrowserUrl } = await import("./address.ts");
  expect([getBrowserUrl(), getShownBrowserUrl()]).toEqual(["http://localhost:5173/lamps", null]);
});
