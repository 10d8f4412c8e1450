import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { listTree, readFile, readFileIfExists, writeFile } from "../orchestrator/workspace.ts";
import { type FakeGitHub, lfsPointer, startFakeGitHub } from "../testing/fakeGitHub.ts";
import { sendJson } from "../testing/httpServer.ts";
import { listAllFiles } from "../workspace/files.ts";
import { bringInCommits } from "./bringInCommits.ts";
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
  github.commitAnswers = "sent";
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
/** Whoever writes a file has read it before. */
const edit = async () => {
  for (const path of ["a.txt", ODD_PATH]) await readFile(path, root);
  await writeFile("a.txt", "two\n", root);
  await writeFile(ODD_PATH, "Größer 👋", root);
};

it("lists and reads a branch with a slash in its name and files with signs in theirs", async () => {
  expect((await listTree("", root)).map(({ name }) => name)).toEqual(["docs", "src", "a.txt"]);
  const [folder] = await listTree("docs", root);
  const [file] = await listTree(folder?.path, root);
  expect(file).toMatchObject({ path: ODD_PATH, is_dir: false });
  const all = await listAllFiles(undefined, root);
  expect([all[0], all.includes(ODD_PATH)]).toEqual(["a.txt", true]);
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

/** Two people, one file: this user changes "two", the colleague adds a line. */
const steps = {
  edit: async () => {
    const { content } = await readFile("list.txt", root);
    await writeFile("list.txt", content.replace("two", "zwei"), root);
  },
  push: async () => {
    files()["list.txt"] = `${files()["list.txt"]}four\n`;
  },
  look: () => getBranchHeadSha(root),
};
type Step = keyof typeof steps;

it.each<[Step, Step, Step]>([
  ["edit", "push", "look"],
  ["edit", "look", "push"],
  ["push", "edit", "look"],
  ["push", "look", "edit"],
  ["look", "edit", "push"],
  ["look", "push", "edit"],
])("loses nobody's line after %s, %s, %s", async (...order) => {
  files()["list.txt"] = "one\ntwo\nthree\n";
  for (const step of order) await steps[step]();
  const hasMoved = order.indexOf("push") > order.indexOf("edit");
  const first = await commitPendingChanges(root, "Mine");
  expect(first).toMatchObject(
    hasMoved ? { ok: false, error: expect.stringContaining("new commits") } : { ok: true },
  );
  if (hasMoved) {
    expect(String(files()["list.txt"])).toBe("one\ntwo\nthree\nfour\n");
    await bringInCommits(root);
    expect(await commitPendingChanges(root, "Mine")).toMatchObject({ ok: true });
  }
  expect(String(files()["list.txt"])).toBe("one\nzwei\nthree\nfour\n");
  expect(listPendingChanges(root)).toEqual([]);
});

it("brings what is changed by way of a link to the file that it leads to", async () => {
  // As GitHub shows it.
  files()["src/link.txt"] = "one\n";
  const link = { path: "link.txt", mode: "120000", type: "blob", sha: "abc" };
  github.override = ({ url }) => {
    if (/\/git\/trees\/\w+%3Asrc$/.test(url)) return { tree: [link] };
    return url.endsWith("/git/blobs/abc") ? { content: btoa("../a.txt") } : undefined;
  };
  await readFile("src/link.txt", root);
  await writeFile("src/link.txt", "two\n", root);
  expect(await commitPendingChanges(root, "By the link")).toMatchObject({ ok: true });
  expect([String(files()["a.txt"]), files()["src/link.txt"]]).toEqual(["two\n", "one\n"]);
  expect(listPendingChanges(root)).toEqual([]);
});

it("puts no text in place of a pointer of Git LFS", async () => {
  const pointer = lfsPointer("the real text");
  github.lfs = { [/sha256:(\w+)/.exec(pointer)?.[1] ?? ""]: "the real text" };
  files()["data.csv"] = pointer;
  await readFile("data.csv", root);
  await expect(writeFile("data.csv", "my text", root)).rejects.toThrow("data.csv is kept by Git LFS");
  // Since the user has begun, somebody else has put it there.
  files()["a.txt"] = "one\n";
  await edit();
  files()["a.txt"] = pointer;
  await bringInCommits(root);
  await writeFile("a.txt", "two\n", root);
  const error = expect.stringContaining("a.txt is kept by Git LFS");
  expect(await commitPendingChanges(root, "Text")).toEqual({ ok: false, error });
  expect([files()["a.txt"], files()["data.csv"]]).toEqual([pointer, pointer]);
});

it("refuses to save what it couldn't keep until the commit", async () => {
  await edit();
  await expect(writeFile("a.txt", "x".repeat(6_000_000), root)).rejects.toThrow("There is no room left");
  expect((await readFile("a.txt", root)).content).toBe("two\n");
  expect(listPendingChanges(root)).toHaveLength(2);
});

it("takes no file for gone because the user isn't signed in any more", async () => {
  github.repos["ada/engine"] = { private: true, branches: { "feature/x@2": { "a.txt": "one\n" } } };
  await disconnectGitHub();
  await expect(readFileIfExists("a.txt", root)).rejects.toThrow(/^Not found\. Connect GitHub/);
});

it("starts an empty repository", async () => {
  github.repos["ada/new"] = { branches: {} };
  const empty = openGitHubRemote("ada", "new");
  expect(await listTree("", empty)).toEqual([]);
  expect(await listAllFiles(undefined, empty)).toEqual([]);
  await writeFile("README.md", "Hello\n", empty);
  await writeFile("src/a.ts", "export {};\n", empty);
  expect(await commitPendingChanges(empty, "First\n\nOf many")).toMatchObject({ ok: true });
  expect(github.requests.findLast(({ method }) => method === "PUT")?.body).toMatchObject({
    message: "First\n\nOf many",
  });
  expect(listPendingChanges(empty)).toEqual([]);
  expect((await listTree("", empty)).map(({ name }) => name)).toEqual(["src", "README.md"]);
});

it("lists a folder of more files than GitHub tells at once", async () => {
  for (let index = 0; index < 1200; index += 1) files()[`many of/${index}.txt`] = "";
  expect(await listTree("many of", root)).toHaveLength(1200);
});

it("brings edits of a protected branch to a new one", async () => {
  await edit();
  let rule = "";
  github.override = (request, response) => {
    const isProtected = JSON.stringify(request.body ?? "").includes("feature/x@2");
    if (!isProtected) return undefined;
    const message = `Repository rule violations found\n\n${rule}\n\n`;
    return request.url === "/api/graphql" ? { errors: [{ message }] } : sendJson(response, 409, { message });
  };
  const rules = [
    ["Changes must be made through a pull request.", "by pull request only. Commit them to a new branch."],
    ["Commit message must match a given regex pattern: ^[A-Z]", "rules of this branch refuse the commit."],
  ] as const;
  for (const [said, told] of rules) {
    rule = said;
    const error = expect.stringContaining(told);
    expect(await commitPendingChanges(root, "Greet")).toMatchObject({ ok: false, error });
  }
  expect(await commitPendingChanges(root, "Greet", "main")).toMatchObject({
    ok: false,
    error: "There is a branch named main already.",
  });
  expect(await commitPendingChanges(root, "Greet", "greet")).toMatchObject({ ok: true });
  expect(String(github.repos["ada/engine"]?.branches.greet?.["a.txt"])).toBe("two\n");
  expect([String(files()["a.txt"]), listPendingChanges(root).length]).toEqual(["one\n", 0]);
});

it("commits to a new branch once, also when GitHub goes away in the middle", async () => {
  await edit();
  github.commitAnswers = "lost";
  let isAway = false;
  github.override = (request, response) => {
    if (isAway) response.writeHead(503).end();
    isAway ||= request.url === "/api/graphql";
    return undefined;
  };
  const error = expect.stringContaining("nothing is committed twice");
  expect(await commitPendingChanges(root, "Greet", "greet")).toMatchObject({ ok: false, error });
  github.override = undefined;
  expect(await commitPendingChanges(root, "Greet", "greet")).toMatchObject({ ok: true });
  expect(listPendingChanges(root)).toEqual([]);
});

it("finds edits again that the last window left", async () => {
  await edit();
  vi.resetModules();
  const later = await import("./pendingChanges.ts");
  expect(later.listPendingChanges(root)).toHaveLength(2);
  expect(later.getPendingContent(root, ODD_PATH)).toBe("Größer 👋");
});

it("leaves it to the user which of two changes to one line is right", async () => {
  await edit();
  files()["a.txt"] = "by a colleague\n";
  await bringInCommits(root);
  const { content } = await readFile("a.txt", root);
  expect(content).toBe("<<<<<<< your edit\ntwo\n=======\nby a colleague\n>>>>>>> feature/x@2\n");
  expect(await commitPendingChanges(root, "Too soon")).toMatchObject({
    ok: false,
    error: expect.stringContaining("a.txt still has marks"),
  });
  await writeFile("a.txt", "two, by a colleague\n", root);
  expect(await commitPendingChanges(root, "Both")).toMatchObject({ ok: true });
  expect(String(files()["a.txt"])).toBe("two, by a colleague\n");
});

it("keeps both changes when the user saves over a text that has changed", async () => {
  const before = "one\ntwo\nthree\n";
  files()["a.txt"] = "one\ntwo\ndrei\n";
  await readFile("a.txt", root);
  await writeFile("a.txt", "eins\ntwo\nthree\n", root, before);
  expect((await readFile("a.txt", root)).content).toBe("eins\ntwo\ndrei\n");
});

it("goes on from the own commit with what was typed meanwhile", async () => {
  await edit();
  github.override = (request) => {
    if (request.url === "/api/graphql") void writeFile("a.txt", "two\nthree\n", root);
    return undefined;
  };
  await commitPendingChanges(root, "First");
  github.override = undefined;
  expect(await commitPendingChanges(root, "Second")).toMatchObject({ ok: true });
  expect(String(files()["a.txt"])).toBe("two\nthree\n");
});

it("never writes over a file that changes in the middle of a commit", async () => {
  await edit();
  github.override = (request) => {
    if (request.url !== "/api/graphql") return undefined;
    files()["a.txt"] = "by a colleague";
    return { errors: [{ message: "no" }] };
  };
  expect(await commitPendingChanges(root, "Late")).toMatchObject({ ok: false });
  expect(String(files()["a.txt"])).toBe("by a colleague");
  expect(listPendingChanges(root)).toHaveLength(2);
});

it("commits nothing where GitHub refuses one of the files, and says why", async () => {
  await edit();
  const message = "refusing to allow an OAuth App to update workflow `ci.yml` without `workflow` scope";
  github.override = ({ url }) =>
    url === "/api/graphql" ? { errors: [{ type: "UNPROCESSABLE", message }] } : undefined;
  expect(await commitPendingChanges(root, "Build anew")).toEqual({ ok: false, error: message });
  expect([String(files()["a.txt"]), listPendingChanges(root).length]).toEqual(["one\n", 2]);
});

it("brings edits of a branch that is gone to a new one", async () => {
  await edit();
  delete github.repos["ada/engine"]?.branches["feature/x@2"];
  const error = expect.stringContaining("There is no branch “feature/x@2”.");
  expect(await commitPendingChanges(root, "Late")).toEqual({ ok: false, error });
  expect(await commitPendingChanges(root, "Late", "late")).toMatchObject({ ok: true });
  const late = github.repos["ada/engine"]?.branches.late;
  expect([String(late?.["a.txt"]), late?.["src/b.txt"]]).toEqual(["two\n", "b"]);
});

it.each(["/branches/", "/api/graphql"])("commits nothing in parts while GitHub fails at %s", async (part) => {
  await edit();
  github.override = (request, response) => {
    if (!request.url.includes(part)) return undefined;
    response.writeHead(502);
    return response.end("<html>Bad gateway</html>");
  };
  const result = await commitPendingChanges(root, "Mend the login");
  expect(result).toMatchObject({ ok: false, error: expect.stringContaining("502") });
  expect([String(files()["a.txt"]), listPendingChanges(root).length]).toEqual(["one\n", 2]);
  github.override = undefined;
});

const LIMIT = "You have exceeded a secondary rate limit. Please wait a few minutes before you try again.";
it.each([
  ["/api/graphql", 200, { errors: [{ message: "Something went wrong while executing your query." }] }],
  ["/api/graphql", 403, { message: LIMIT }],
  ["/branches/", 403, { message: LIMIT }],
])("commits nothing in parts when %s answers %i with trouble in its text", async (part, status, body) => {
  await edit();
  github.override = (request, response) =>
    request.url.includes(part) ? sendJson(response, status, body) : undefined;
  expect(await commitPendingChanges(root, "Mend the login")).toMatchObject({ ok: false });
  expect([String(files()["a.txt"]), listPendingChanges(root).length]).toEqual(["one\n", 2]);
});

it("goes on under the name that a repository had before", async () => {
  await edit();
  github.repos = { "acme/motor": github.repos["ada/engine"] ?? { branches: {} } };
  github.override = (request, response) => {
    if (!request.url.includes("/ada/engine")) return undefined;
    const status = request.method === "GET" ? 301 : 307;
    const location = github.url + request.url.replace("/ada/engine", "/acme/motor");
    return response.writeHead(status, { location }).end();
  };
  expect(await commitPendingChanges(root, "Two")).toMatchObject({ ok: true, oid: expect.any(String) });
  expect(String(github.repos["acme/motor"]?.branches["feature/x@2"]?.["a.txt"])).toBe("two\n");
});

it.each(["lost", "resent"] as const)("knows its own commit when the answer is %s", async (answers) => {
  await edit();
  github.commitAnswers = answers;
  const result = await commitPendingChanges(root, "Mend the login\nMore");
  expect(result).toEqual({ ok: true, oid: await getBranchHeadSha(root) });
  expect(listPendingChanges(root)).toEqual([]);
});

it("keeps the edits where a colleague has used the same words for another commit", async () => {
  await edit();
  const head = await getBranchHeadSha(root);
  github.override = ({ url }) => {
    if (url.endsWith("/commits/feature%2Fx%402"))
      return { sha: "main", parents: [{ sha: head }], commit: { message: "Update" } };
    if (url !== "/api/graphql") return undefined;
    return { errors: [{ type: "STALE_DATA", message: "Expected branch to point to…" }] };
  };
  expect(await commitPendingChanges(root, "Update")).toMatchObject({ ok: false });
  expect(listPendingChanges(root)).toHaveLength(2);
});

it("keeps what is typed while a commit is under way", async () => {
  await edit();
  github.override = (request) => {
    if (request.url === "/api/graphql") void writeFile("a.txt", "three\n", root);
    return undefined;
  };
  expect(await commitPendingChanges(root, "quick")).toMatchObject({ ok: true });
  expect(String(files()["a.txt"])).toBe("two\n");
  expect(listPendingChanges(root)).toMatchObject([{ path: "a.txt", deleted: false }]);
});

it("says so where the user may only read", async () => {
  github.override = (request, response) => {
    if (request.url === "/api/graphql") return { errors: [{ type: "FORBIDDEN", message: "no" }] };
    return request.method === "POST" ? sendJson(response, 404, { message: "Not Found" }) : undefined;
  };
  await edit();
  const error = expect.stringContaining("You may not write to this repository.");
  for (const branch of [undefined, "typo"])
    expect(await commitPendingChanges(root, "Typo", branch)).toEqual({ ok: false, error });
  expect(listPendingChanges(root)).toHaveLength(2);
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
