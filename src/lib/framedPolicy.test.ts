import { expect, test } from "vitest";
import { policyInPane } from "./framedPolicy.ts";

const HASH = "'sha256-abc='";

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
  expect(policyInPane(policy, HASH)).toBe(shown + more);
});
