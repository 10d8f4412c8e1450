import { generateKeyPairSync } from "node:crypto";
import { cpSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { git } from "../hosted-git/git.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { findCredentials } from "./leaks.ts";
import type { RunSecret } from "./secrets.ts";
import { copiesIn, copyOf, RESULT } from "./source.ts";

const makeKey = () =>
  generateKeyPairSync("rsa", {
    modulusLength: 2048,
    publicKeyEncoding: { type: "spki", format: "pem" },
    privateKeyEncoding: { type: "pkcs8", format: "pem" },
  }).privateKey;
const key = makeKey();
const cluster = "apiVersion: v1\nkind: Config\nclusters:\n- cluster:\n    token: c3VwZXI1ZWNyZXQ0dG9rZW4\n";

const ownDatabase = "postgres://app:app123@localhost/app";

test.each([
  ["a key", key, key, true],
  ["one line of a key", key, key.split("\n")[5] ?? "", true],
  ["a key for tests beside another one", key, makeKey(), false],
  ["what each such configuration begins with", cluster, "apiVersion: v1\nkind: Config\n", false],
  ["a password that the project shows already", "postgres", "image: postgres", false],
  ["a single value", "tok-123456", "x=tok-123456", true],
  ["an address in the project's own examples", ownDatabase, `{"url":"${ownDatabase}"}`, false],
  ["letters of two bytes", "tok-123456", [..."\ufeffx=tok-123456"].join("\0"), true],
  ["where a link leads", "tok-123456", "/run/tok-123456", true, "120000"],
  ["a word that a file is called after", "staging", "env: staging", false],
  ["one with too few letters", "prod1", "env: prod1", false],
])(
  "what would show a credential, and what only looks like it: %s",
  async (_, value, content, isLeak, mode = "100644") => {
    const search = await commitFile(content, mode);
    expect(await search({ value })).toEqual(isLeak ? [{ name: "K", files: ["new.txt"] }] : []);
  },
);

const template = mkdtempSync(path.join(tmpdir(), "leaks-"));
beforeAll(async () => {
  await git(template, ["init", "--quiet", "--bare", "--initial-branch=main"]);
  await commitFiles(template, "main", {
    "compose.yml": `image: postgres\nurl: ${ownDatabase}`,
    "hosts/staging.yml": "",
  });
});
afterAll(() => rmSync(template, { recursive: true }));

/** Answers a search in it for a credential. */
async function commitFile(content: string, mode = "100644") {
  const folder = mkdtempSync(path.join(tmpdir(), "leaks-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  mkdirSync(copiesIn(folder));
  const copy = copyOf(folder);
  cpSync(template, copy, { recursive: true });
  const input = `commit ${RESULT}
committer Ada <ada@example.com> 0 +0000
data 4
Work
from refs/heads/main^0
deleteall
M ${mode} inline new.txt
data ${Buffer.byteLength(content)}
${content}
`;
  await git(copy, ["-c", "fastimport.unpackLimit=1", "fast-import", "--quiet"], { input });
  const other = { name: "OTHER", value: "nowhere-to-be-seen", buildOnly: false };
  return (secret: Partial<RunSecret>) =>
    findCredentials(
      folder,
      [other, { name: "K", value: "", buildOnly: false, ...secret }],
      AbortSignal.timeout(30_000),
    );
}
