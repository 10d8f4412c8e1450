/*
 * Tests how references in MCP definitions are expanded, with secrets that pass through a real file
 * and `readSecrets`. One set of sources serves all the checks, which cover values that are found,
 * left empty, left as written or refused.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import type { SafeStorage } from "../../system/safeStorage.ts";
import { expandText } from "./references.ts";
import { readSecrets } from "./secrets.ts";

/** Stands for the keychain, which a test computer may not have. */
const storage: SafeStorage = {
  unlock: async () => {},
  // Reversing makes the stored bytes differ from the text, so a secret that was never decrypted
  // would show.
  encrypt: async (text) => Buffer.from(text).reverse(),
  decrypt: async (data) => Buffer.from(data).reverse().toString(),
};

test("references give folders, variables and the user's secrets, each taken literally", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "secrets-"));
  const file = path.join(folder, "secrets.json");
  // `$&` means the matched text in a replacement string, so this value comes out changed if it is
  // inserted as a pattern.
  const encrypted = Buffer.from(await storage.encrypt("a$&{env:PLAIN}")).toString("base64");
  writeFileSync(file, JSON.stringify({ TOKEN: encrypted }));
  const secrets = await readSecrets(file, storage, ["TOKEN", "NONE"]);
  const sources = {
    root: "/work/shop",
    env: { PLAIN: "p" },
    secret: (name: string) => secrets.get(name) ?? null,
  };
  // The backslash keeps `${` literal: `of("userHome", "/")` gives `${userHome} ${/}`.
  const of = (...names: string[]) => names.map((name) => `$\{${name}}`).join(" ");
  expect(expandText(of("userHome", "workspaceFolder", "workspaceFolderBasename", "/"), sources)).toBe(
    `${homedir()} /work/shop shop ${path.sep}`,
  );
  // A missing `env:` variable becomes empty, hence the two spaces, while an unknown plain name
  // stays as written.
  expect(expandText(of("env:PLAIN", "PLAIN", "env:NONE", "NONE"), sources)).toBe(`p p  ${of("NONE")}`);
  expect(expandText(of("secret:TOKEN"), sources)).toBe("a$&{env:PLAIN}");
  expect(() => expandText(of("secret:NONE"), sources)).toThrow("The secret NONE isn't set.");
  expect(() => expandText(of("input:api-key"), sources)).toThrow("input:api-key");
  rmSync(folder, { recursive: true });
});
