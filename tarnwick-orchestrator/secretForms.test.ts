import { generateKeyPairSync } from "node:crypto";
import { expect, test } from "vitest";
import { secretHider } from "./secretForms.ts";

const { privateKey: key } = generateKeyPairSync("ed25519", {
  publicKeyEncoding: { type: "spki", format: "pem" },
  privateKeyEncoding: { type: "pkcs8", format: "pem" },
});
const password = 'Kx9"vT2/pL';

test.each([
  ["as it is", password, `pass=${password};`, "pass=••••;"],
  ["as JSON", password, JSON.stringify({ password }), '{"password":"••••"}'],
  ["in an address", password, `//ada:${encodeURIComponent(password)}@host`, "//ada:••••@host"],
  ["a line of a key", key, `x ${key.split("\n")[1]} y`, "x •••• y"],
  ["what stands around every key", key, "-----BEGIN PRIVATE KEY-----", "-----BEGIN PRIVATE KEY-----"],
  ["what is too short to be told from other text", "prod1", "env: prod1", "env: prod1"],
])("a secret is hidden in what programs print: %s", (_, value, text, shown) => {
  expect(secretHider([{ value }])(text)).toBe(shown);
});
