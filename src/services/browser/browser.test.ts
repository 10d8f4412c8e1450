import { beforeEach, expect, it, vi } from "vitest";
import { setBrowserUrl } from "./address.ts";
import { browserContextText } from "./context.ts";
import { clearDevtoolsEvents, getDevtoolsEvents, onDevtoolsEvents, pushDevtoolsEvent } from "./events.ts";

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
  pushDevtoolsEvent({ kind: "network", t: 1, method: "GET", status: 0, url: "/a", error: "refused" });
  pushDevtoolsEvent({ kind: "network", t: 1, method: "GET", status: 200, url: "/b" });
  expect(browserContextText().split("\n").slice(2)).toEqual(["[net GET 0] /a (refused)"]);
  for (let i = 0; i < 40; i++) log(`${i}`);
  expect(browserContextText()).not.toContain("refused");
});

it("keeps the newest 500 events and hands each listener the list", () => {
  let seen = 0;
  const stop = onDevtoolsEvents((events) => {
    seen = events.length;
  });
  for (let i = 0; i < 501; i++) log(`${i}`);
  stop();
  expect([seen, getDevtoolsEvents()[0]]).toEqual([500, expect.objectContaining({ text: "1" })]);
});

it("begins with the page of the last time, without what may be secret", async () => {
  setBrowserUrl("http://localhost:5173/lamps?token=1#far");
  vi.resetModules();
  const { getBrowserUrl, getShownBrowserUrl } = await import("./address.ts");
  expect([getBrowserUrl(), getShownBrowserUrl()]).toEqual(["http://localhost:5173/lamps", null]);
});
