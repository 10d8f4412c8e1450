import { generateKeyPairSync } from "node:crypto";
import { cpSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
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

const base64 = (text: string) => Buffer.from(text).toString("base64");
const wrapped = (text: string) => base64(text).replace(/.{76}/g, "$&\n");
const token =
  "github_pat_11ABCDEFG0aBcDeFgHiJkL_mNoPqRsTuVwXyZ0123456789AbCdEfGhIjKlMnOpQrStUvWxYz0123456789AbCd";
const stripe = "sk_live_51H8xQ2eZvKYlo2CABCdefGHIjkl";
const service = { type: "service_account", private_key_id: "0a1b2c3d4e5f60718293", private_key: key };
const database = "postgres://shop:hX93kfLq02@db.example.org/shop";
const ownDatabase = "postgres://app:app123@localhost/app";
const signed = "eyJhbGciOiJIUzI1NiIsInR5cCI6IkpXVCJ9";

test.each([
  ["a key", key, key, true],
  ["one line of a key", key, key.split("\n")[5] ?? "", true],
  ["a key for tests beside another one", key, makeKey(), false],
  ["a token of a configuration", cluster, "token: c3VwZXI1ZWNyZXQ0dG9rZW4", true],
  ["what each such configuration begins with", cluster, "apiVersion: v1\nkind: Config\n", false],
  ["a password in a list", "USER=anna\nPASSWORD=correcthorse", "PASSWORD=correcthorse", true],
  ["a password that the project shows already", "postgres", "image: postgres", false],
  ["the same in Base64", "postgres", base64("postgres"), true],
  ["a password of letters in an address", "postgres://shop:swordfish@db/shop", "password: swordfish", true],
  ["one that is its user's name, too", "mongodb://shop-admin:shop-admin@db/shop", "user: shop-admin", false],
  ["one that stands there in numbers", "postgres://shop:Win%2Fter%21@db/shop", "password: Win/ter!", true],
  ["a line of words", "correct horse battery\nstaple", "phrase: correct horse battery", true],
  ["a single value", "tok-123456", "x=tok-123456", true],
  ["a long one in Base64, which has lines", token, wrapped(token), true],
  ["a key in Base64, which has lines", key, wrapped(key), true],
  ["one that such a line ends in", stripe, wrapped(`ada.lovelace@example.com:${stripe}`), true],
  [
    "one in numbers, which have lines",
    token,
    Buffer.from(token).toString("hex").replace(/.{60}/g, "$&\n"),
    true,
  ],
  ["one that is too short for parts", "0", base64("Any text at all, with a 0"), false],
  ["a JSON text that is laid out anew", JSON.stringify(service), JSON.stringify(service, null, 2), true],
  ["another key in such a text", JSON.stringify(service), JSON.stringify({ private_key: makeKey() }), false],
  ["one of a list", "A=1\nAPI=sk_live_8f7e6d5c4b3a2918", '{"api":"sk_live_8f7e6d5c4b3a2918"}', true],
  ["the password in an address", database, '{"password":"hX93kfLq02"}', true],
  ["the host in an address", database, '{"host":"db.example.org","user":"shop"}', false],
  ["one in an address, as Python writes it", "p@ss(w0rd)!/9x", "//a:p%40ss%28w0rd%29%21%2F9x@h", true],
  ["the same, which leaves strokes", "Winter/2026!x", "//a:Winter/2026%21x@h", true],
  ["one in an address, as .NET writes it", "Winter/2026!x", "//a:Winter%2f2026!x@h", true],
  ["one in a form", "abcd efgh ijkl mnop", "user=a&pass=abcd+efgh+ijkl+mnop", true],
  ["one in JSON, as PHP writes it", "Winter/2026!x", '{"pass":"Winter\\/2026!x"}', true],
  ["one in JSON, as .NET writes it", "Kx9&vT2#pL", '"Kx9\\u0026vT2#pL"', true],
  ["one between a shell's quotes", "P@$$w0rd!24", 'PASS="P@\\$\\$w0rd!24"', true],
  ["one that a shell has quoted letter by letter", "P@$$ w0rd!(24", "PASS=P@\\$\\$\\ w0rd\\!\\(24", true],
  ["one in Java's properties", "Kx9=vT2:pL", "pass=Kx9\\=vT2\\:pL", true],
  [
    "one in a JSON text within another",
    'Kx9"vT2#pL',
    JSON.stringify(JSON.stringify({ a: 'Kx9"vT2#pL' })),
    true,
  ],
  ["one in a table", 'Kx9"vT2,pL', 'pass,"Kx9""vT2,pL"', true],
  ["one in a file of Compose", "P@$$w0rd!24", "PASS: P@$$$$w0rd!24", true],
  ["one in SQL", "Tr0ub'dor", "VALUES ('Tr0ub''dor')", true],
  ["one in XML", "Kx9&vT2#pL", "<password>Kx9&amp;vT2#pL</password>", true],
  ["the password of a server", "Server=db;Pwd=Winter2026!x;", "PASSWORD: Winter2026!x", true],
  ["an address in the project's own examples", ownDatabase, `{"url":"${ownDatabase}"}`, false],
  ["the password in that", ownDatabase, "password: app123", false],
  [
    "what signed tokens begin with",
    `${signed}.eyJzdWIiOiJhZGEifQ.x1Y2z3`,
    `${signed}.eyJzdWIiOiJib2IifQ`,
    false,
  ],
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

test.each([
  "swordfish",
  "production",
  "us-east-1",
  "redis:6379",
  "http://localhost:3000",
  "shop@example.org",
  "AKIAIOSFODNN7EXAMPLE",
])("only its user knows whether “%s” is a secret", async (value) => {
  const search = await commitFile(`a: ${value}\nb: ${base64(value)}`);
  expect(await search({ value })).toEqual([{ name: "K", files: ["new.txt"] }]);
  expect(await search({ value, buildOnly: true })).toHaveLength(1);
  expect(await search({ value, notSecret: true })).toEqual([]);
  expect(secretHider([{ value }])(value)).toBe("••••");
  expect(secretHider([{ value, notSecret: true }])(value)).toBe(value);
});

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
