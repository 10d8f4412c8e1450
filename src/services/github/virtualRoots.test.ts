// @vitest-environment jsdom
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { listTree, readFile, writeFile } from "../orchestrator/workspace.ts";
import { type FakeGitHub, lfsPointer, startFakeGitHub } from "../testing/fakeGitHub.ts";
import { commitPendingChanges } from "./commitPending.ts";
import { disconnectGitHub, storeGitHubToken } from "./connection.ts";
import { setGitHubHost } from "./host.ts";
import { discardAllPendingChanges, listPendingChanges } from "./pendingChanges.ts";
import { getBranchHeadSha } from "./refs.ts";
import { openGitHubRemote } from "./virtualRoots.ts";

let github: FakeGitHub;
let root: string;
const ODD_PATH = "docs/50% of #1? yes/Grüße & more.md";

beforeAll(async () => {
  github = await startFakeGitHub();
  setGitHubHost(github.host);
});
afterAll(() => github.close());
beforeEach(async () => {
  github.tokens = { good: "ada" };
  github.rateLimited = false;
  github.override = undefined;
  github.repos = {
    "ada/engine": {
      branches: {
        main: { "a.txt": "main" },
        "feature/x@2": { "a.txt": "one\n", [ODD_PATH]: "odd", "src/b.txt": "b" },
      },
    },
  };
  await storeGitHubToken("good", "ada");
  root = openGitHubRemote("ada", "engine", "feature/x@2");
  discardAllPendingChanges(root);
});

const files = () => github.repos["ada/engine"]?.branches["feature/x@2"] ?? {};
const edit = async () => {
  await writeFile("a.txt", "two\n", root);
  await writeFile(ODD_PATH, "Größer 👋", root);
};

it("lists and reads a branch with a slash in its name and files with signs in theirs", async () => {
  expect((await listTree("", root)).map(({ name }) => name)).toEqual(["docs", "src", "a.txt"]);
  const [folder] = await listTree("docs", root);
  const [file] = await listTree(folder?.path, root);
  expect(file).toMatchObject({ path: ODD_PATH, is_dir: false });
  expect((await readFile(ODD_PATH, root)).content).toBe("odd");
  expect((await readFile("a.txt", openGitHubRemote("ada", "engine"))).content).toBe("main");
});

it("opens large and LFS files whole, and refuses what is no text", async () => {
  const large = "line\n".repeat(400_000);
  const pointer = lfsPointer("the real text");
  github.lfs = { [/sha256:(\w+)/.exec(pointer)?.[1] ?? ""]: "the real text" };
  const missing = lfsPointer("lost");
  const latin1 = Buffer.from([0x47, 0x72, 0xfc, 0xdf]);
  Object.assign(files(), { large, pointer, missing, latin1, binary: Buffer.from([1, 0, 2]), empty: "" });
  const read = async (path: string) => (await readFile(path, root)).content;
  expect((await read("large")) === large).toBe(true);
  expect(await read("pointer")).toBe("the real text");
  expect(await read("missing")).toBe(missing);
  expect(await read("empty")).toBe("");
  for (const path of ["latin1", "binary"]) await expect(read(path)).rejects.toThrow("is not a text file");
});

it("keeps edits in the window until one commit takes them all", async () => {
  await edit();
  expect((await readFile("a.txt", root)).content).toBe("two\n");
  expect(String(files()["a.txt"])).toBe("one\n");
  const result = await commitPendingChanges(root, "Greet\n\n  More\n");
  expect(result).toMatchObject({ ok: true, oid: expect.any(String) });
  expect(String(files()[ODD_PATH])).toBe("Größer 👋");
  expect(listPendingChanges(root)).toEqual([]);
  expect(github.requests.findLast(({ url }) => url === "/api/graphql")?.body).toMatchObject({
    variables: { input: { message: { headline: "Greet", body: "More" } } },
  });
  expect(await commitPendingChanges(root, "again")).toEqual({ ok: false, error: "nothing to commit" });
});

it("never writes over a branch that has moved", async () => {
  await edit();
  const known = await getBranchHeadSha(root);
  files()["a.txt"] = "by a colleague";
  expect(await commitPendingChanges(root, "late", known)).toMatchObject({
    ok: false,
    error: expect.stringContaining("new commits"),
  });
  expect(String(files()["a.txt"])).toBe("by a colleague");
  expect(listPendingChanges(root)).toHaveLength(2);
  expect(await commitPendingChanges(root, "on purpose")).toMatchObject({ ok: true });
});

it("commits file by file where GitHub can't make one commit", async () => {
  await edit();
  github.override = (request) =>
    request.url === "/api/graphql" ? { errors: [{ message: "no" }] } : undefined;
  expect(await commitPendingChanges(root, "each")).toEqual({ ok: true });
  expect(String(files()["a.txt"])).toBe("two\n");
});

it("keeps what is typed while a commit is under way", async () => {
  await edit();
  github.override = (request) => {
    if (request.url === "/api/graphql") void writeFile("a.txt", "three\n", root);
    return undefined;
  };
  expect(await commitPendingChanges(root, "quick")).toMatchObject({ ok: true });
  expect(String(files()["a.txt"])).toBe("two\n");
  expect(listPendingChanges(root)).toEqual([{ path: "a.txt", deleted: false }]);
});

it("keeps every edit and says why when GitHub refuses the commit", async () => {
  const refusals: [name: string, refuse: () => unknown, reason: RegExp][] = [
    ["no token", () => disconnectGitHub(), /Connect GitHub first/],
    ["wrong token", () => storeGitHubToken("revoked", "ada"), /GitHub rejected the token/],
    [
      "rate limit",
      () => {
        github.rateLimited = true;
      },
      /request limit is used up until/,
    ],
  ];
  github.override = (request, response) => {
    // Anybody may read a public repository; nobody may write without a token.
    if (request.method !== "PUT" || request.headers.authorization) return undefined;
    response.writeHead(401, { "content-type": "application/json" });
    return response.end('{"message":"Requires authentication"}');
  };
  for (const [name, refuse, reason] of refusals) {
    await edit();
    await refuse();
    const result = await commitPendingChanges(root, "refused");
    expect(result, name).toMatchObject({ ok: false, error: expect.stringMatching(reason) });
    expect(listPendingChanges(root), name).toHaveLength(2);
    expect(String(files()["a.txt"]), name).toBe("one\n");
  }
  await expect(listTree("", root)).rejects.toThrow(/^listTree failed: 403 GitHub's request limit is used up/);
});
