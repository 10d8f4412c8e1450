/*
 * Checks that product addresses and policies turn into their browser forms, and that lookalikes
 * stay untouched.
 */
import { expect, test } from "vitest";
import { toBrowserPolicy, toBrowserUrl, toProductUrl } from "./origins.ts";

test.each([
  ["app://bundle/index.html#/home?x=1", "https://bundle.tarnwick.localhost/index.html#/home?x=1"],
  ["app://bundle", "https://bundle.tarnwick.localhost/"],
  ["app://bundle?x", "https://bundle.tarnwick.localhost/?x"],
  ["artifact://localhost/a0", "https://artifact.tarnwick.localhost/a0"],
  ["https://example.com/app://bundle/", "https://example.com/app://bundle/"],
])("%s is %s", (product, browser) => {
  expect(toBrowserUrl(product)).toBe(browser);
  expect(toBrowserUrl(toProductUrl(browser))).toBe(browser);
});

test("an address that only begins like an origin is not the application's", () => {
  // Begins with the whole origin, but a dot follows where toProductUrl wants a slash or the end.
  const lookalike = "https://bundle.tarnwick.localhost.example.com/";
  expect(toProductUrl(lookalike)).toBe(lookalike);
});

test("a policy names origins where it named schemes", () => {
  expect(toBrowserPolicy("frame-src 'self' artifact: blob:; connect-src https: app:")).toBe(
    "frame-src 'self' https://artifact.tarnwick.localhost blob:; connect-src https: https://bundle.tarnwick.localhost",
  );
});
