/*
 * Runs WEB_ADDRESS over prose, code and JSON and compares its first match with the bare address; a
 * scheme with nothing behind it must give no match, hence undefined.
 */
import { expect, test } from "vitest";
import { WEB_ADDRESS } from "./webAddress.ts";

test.each([
  ["at http://127.0.0.1:24555/page?x=1&y=(2) now", "http://127.0.0.1:24555/page?x=1&y=(2)"],
  ["(see https://example.org/wiki/Rust_(game).)", "https://example.org/wiki/Rust_(game)"],
  ["(https://example.org/a, or not)", "https://example.org/a"],
  ["open(https://example.org/a(b", "https://example.org/a"],
  ['{"url":"HTTPS://example.org/?a[]=1!"}', "HTTPS://example.org/?a[]=1"],
  ["http://", undefined],
])("%s", (text, address) => {
  expect(WEB_ADDRESS.exec(text)?.[0]).toBe(address);
});
