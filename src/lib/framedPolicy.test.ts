import { expect, test } from "vitest";
import { holdersNamedIn, isNamedBy, policyInPane } from "./framedPolicy.ts";

const HASH = "'sha256-abc='";
const ADDRESS = "https://shop.example.com/.pane";

test.each([
  ["frame-ancestors 'none'", "", ""],
  ["sandbox; default-src 'none'", "sandbox; default-src 'none'; script-src 'unsafe-eval'", ` ${HASH}`],
  [
    "Default-Src 'self'; img-src *",
    "default-src 'self'; img-src *; script-src 'self' 'unsafe-eval'",
    ` ${HASH}`,
  ],
  // A hash would close what is open.
  ["script-src 'unsafe-inline'", "script-src 'unsafe-inline' 'unsafe-eval'", ""],
  ["script-src 'unsafe-inline' 'nonce-1'", "script-src 'unsafe-inline' 'nonce-1' 'unsafe-eval'", ` ${HASH}`],
  ["frame-ancestors 'self', sandbox", "sandbox", ""],
  ["img-src *; require-trusted-types-for 'script'", "img-src *", ""],
])("in the pane, “%s” is “%s”", (policy, shown, more) => {
  expect(policyInPane(policy)).toBe(shown);
  expect(policyInPane(policy, { inline: HASH })).toBe(shown + more);
});

test.each([
  ["img-src *", "img-src *"],
  ["connect-src 'none'", `connect-src ${ADDRESS}`],
  [
    "img-src *; default-src 'self'",
    `img-src *; default-src 'self'; script-src 'self' 'unsafe-eval'; connect-src 'self' ${ADDRESS}`,
  ],
])("the pane's own address is open to a page with “%s”", (policy, shown) => {
  expect(policyInPane(policy, { address: ADDRESS })).toBe(shown);
});

test.each([
  ["*", true],
  ["'none'", false],
  ["'self' https://shop.example.com", true],
  ["http://shop.example.com", true],
  ["shop.example.com:8443", false],
  ["shop.example.com:*", true],
  ["*.example.com", true],
  ["example.com *.shop.example.com", false],
  ["https:", true],
  ["http:", false],
])("“frame-ancestors %s” names the shop: %s", (sources, isNamed) => {
  const [named = []] = holdersNamedIn(`default-src 'self'; frame-ancestors ${sources}; img-src *`);
  expect(named.some((source) => isNamedBy(source, new URL("https://shop.example.com/cart")))).toBe(isNamed);
});
