import { generateKeyPairSync } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { git } from "../hosted-git/git.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { findCredentials } from "./leaks.ts";
import { copiesIn, copyOf, RESULT } from "./source.ts";

const makeKey = () =>
  generateKeyPairSync("rsa", {
    modulusLength: 2048,
    publicKeyEncoding: { type: "spki", format: "pem" },
    privateKeyEncoding: { type: "pkcs8", format: "pem" },
  }).privateKey;
const key = makeKey();
const cluster = "apiVersion: v1\nkind: Config\nclusters:\n- cluster:\n    token: c3VwZXI1ZWNyZXQ0dG9rZW4\n";

test.each([
  ["a key", key, key, true],
  ["one line of a key", key, key.split("\n")[5] ?? "", true],
  ["a key for tests beside another one", key, makeKey(), false],
  ["a token of a configuration", cluster, "token: c3VwZXI1ZWNyZXQ0dG9rZW4", true],
  ["what each such configuration begins with", cluster, "apiVersion: v1\nkind: Config\n", false],
  ["a password in a list", "USER=anna\nPASSWORD=correcthorse", "PASSWORD=correcthorse", true],
  ["a password that the project shows already", "postgres", "image: postgres", false],
  ["the same in Base64", "postgres", Buffer.from("postgres").toString("base64"), true],
  ["a single value", "tok-123456", "x=tok-123456", true],
])("what would show a credential, and what only looks like it: %s", async (_, value, content, isLeak) => {
  const folder = mkdtempSync(path.join(tmpdir(), "leaks-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  mkdirSync(copiesIn(folder));
  const copy = copyOf(folder);
  await git(folder, ["init", "--quiet", "--bare", "--initial-branch=main", copy]);
  await commitFiles(copy, "main", { "compose.yml": "image: postgres" });
  await git(copy, ["branch", "work", "main"]);
  await commitFiles(copy, "work", { "new.txt": content });
  await git(copy, ["update-ref", RESULT, "work"]);
  await git(copy, ["branch", "-D", "work"]);
  const secrets = [{ name: "K", value, buildOnly: false }];
  expect(await findCredentials(folder, secrets, AbortSignal.timeout(30_000))).toEqual(
    isLeak ? ["new.txt"] : [],
  );
});
