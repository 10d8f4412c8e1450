/*
 * Drives the workspace's HTTP interface from outside, with real shells, files and processes. One
 * service and one set of folders are started for all tests here, so what a test writes stays for
 * those after it, and each picks file names of its own. Most requests go through the test client;
 * those that need headers of a browser's kind go through node's http. Where processes are
 * involved, the tests learn a pid from the command's own output or a file and then watch whether
 * it lives.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import http from "node:http";
import path from "node:path";
import iconv from "iconv-lite";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { CommandResult } from "../../src/lib/orchestratorApi.ts";
import { isAlive } from "../testing/serviceProcess.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

/**
 * Set in beforeAll, so the helpers below may only be called from within a test, not while the
 * tables of cases are built.
 */
let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;

beforeAll(async () => {
  folders = testFolders();
  ({ client, stop } = await startTestService(folders));
});
afterAll(async () => {
  await stop();
  folders.remove();
});

const file = (name: string) => path.join(folders.root, name);
/**
 * What a test passes comes last and replaces the defaults, the command included.
 */
const request = (cmd: string, more: object = {}) => ({ cmd, cwd: "", root: "", tty: false, ...more });
const exec = (cmd: string, more: object = {}) =>
  client.json<CommandResult>("/v1/workspace/exec", request(cmd, more));

test("a shell line runs as in a shell, with both outputs and its exit code", async () => {
  mkdirSync(file("sub dir"));
  const script =
    "X=1 sh -c 'echo $X$TARNWICK_COMMAND$(pwd)' | cat; cat <<'E' >&2\n$HOME é\nE\nread line; tty; exit 7";
  // The variable between 1 and the folder must come out empty. The quoted 'E' keeps $HOME as it is
  // written, and read has to find the end of its input at once, or the command would hang before
  // it gets to exit 7.
  expect(await exec(script, { cwd: "sub dir" })).toEqual({
    code: 7,
    stdout: `1${file("sub dir")}\nnot a tty\n`,
    stderr: "$HOME é\n",
  });
});

test.each([
  ["windows-1252", "// Größe: 5 €\n$a = 1;\n"],
  ["shift_jis", "// 日本語のコメント\r\nint main() {}\r\n"],
  ["euc-jp", "// 日本語のコメント\n"],
  ["gbk", "// 中文注释\nint main() {}\n"],
  ["windows-1251", "// Привет, мир\nint a;\n"],
  ["windows-1250", "// Příliš žluťoučký kůň\n"],
  ["utf-16le", "\ufeffGröße\r\n"],
  ["utf-16be", "\ufeffGröße\r\n"],
])("a text in %s is read and written in it", async (encoding, text) => {
  // The encoder adds no byte order mark to utf-16le or utf-16be, so the two texts bring their own
  // as their first character.
  const bytes = (content: string) => Buffer.from(iconv.encode(content, encoding));
  const name = `${encoding}.txt`;
  writeFileSync(file(name), bytes(text));
  const read = async () =>
    (await client.json<{ content: string }>(`/v1/workspace/file?path=${name}&root=${folders.root}`)).content;
  const write = (content: string, replaces?: string) =>
    client.send(
      "/v1/workspace/file",
      { path: name, content, root: folders.root, replaces },
      { method: "PUT" },
    );
  expect(await read()).toBe(text);
  // Without its last foreign letter, and with one again.
  for (const [next, before] of [
    ["int b;\n", text],
    [`${text}int b;\n`, "int b;\n"],
  ] as const) {
    // In windows-1252, say, int b; has the same bytes as in ASCII and no longer shows its
    // encoding. The second round still expects the foreign letters in the old encoding, so it has
    // to be known from before. Each round names the text it replaces, which is what the round
    // before has left.
    expect((await write(next, before)).status).toBe(204);
    expect(readFileSync(file(name)).equals(bytes(next))).toBe(true);
    expect(await read()).toBe(next);
  }
  // These have all letters.
  if (/^(?:utf|gbk)/.test(encoding)) return;
  const refused = await write("🙂");
  expect([refused.status, await refused.text()]).toEqual([422, expect.stringContaining("has no “🙂”")]);
});

test("a script of 5 MB and an output of 50 MB go through whole, with every character", async () => {
  // A line has 24 bytes: 2 + 6 for the umlauts + 3 + 4 + 8 + 1. Times 220,000 that makes
  // 5,280,000.
  const lines = "# äöü€🙂 padding\n".repeat(220_000);
  // Each line of yes has 2 + 3 + 4 + 1 = 10 bytes, so head cuts after exactly 5,000,000 lines and
  // not within a character. A replacement character in the result could then only come from
  // decoding pieces one by one. The shell also reports its own arguments on stderr, which shows
  // whether the script was handed over as one.
  const script = `${lines}yes 'ä€🙂' | head -c 50000000; printf %s "$(ps -o args= -p $$)" >&2`;
  expect(Buffer.byteLength(script)).toBeGreaterThan(5_000_000);
  const { code, stdout, stderr } = await exec(script);
  expect(code).toBe(0);
  expect(Buffer.byteLength(stdout)).toBe(50_000_000);
  expect(stdout.startsWith("ä€🙂\nä€🙂\n")).toBe(true);
  expect(stdout).not.toContain("\uFFFD");
  // Other users of the computer can read arguments.
  expect(stderr).not.toContain("padding");
});

test("fifty commands run at once, beside one that never ends", { timeout: 90_000 }, async () => {
  const endless = new AbortController();
  // The file gets the pid of sleep, not of the shell that waits for it. Its end thus shows that
  // the children of a command go too.
  const reply = client.send("/v1/workspace/exec", request("sleep 600 & echo $! > endless; wait"), {
    signal: endless.signal,
  });
  mkdirSync(file("at"));
  const results = Array.from({ length: 50 }, (_, index) =>
    exec(`touch at/${index}; until [ -e go ]; do sleep 0.2; done; echo ${index}`),
  );
  // None can finish before the file go exists, so fifty files here mean fifty commands at the same
  // time. If some had to queue for a place, this would run into its 60 seconds.
  await vi.waitFor(() => expect(readdirSync(file("at"))).toHaveLength(50), 60_000);
  writeFileSync(file("go"), "");
  const outputs = (await Promise.all(results)).map(({ stdout }) => Number(stdout));
  expect(outputs).toEqual(Array.from({ length: 50 }, (_, index) => index));
  const pid = Number(readFileSync(file("endless"), "utf8"));
  expect(isAlive(pid)).toBe(true);
  // The caller goes away, and so does the command.
  endless.abort();
  // The abort may strike before the reply's head has come or while its body is read; the chain
  // rejects in both cases.
  await expect(reply.then((begun) => begun.json())).rejects.toThrow();
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});

test("what the user does to a repository is done to its end without its window, unless it is stopped", async () => {
  const begin = async (action: string) => {
    const window = new AbortController();
    const command = `echo $$ > ${action}.pid; sleep 2; touch ${action}.done`;
    const reply = client.send("/v1/workspace/exec", request(command, { action }), { signal: window.signal });
    // Waits for the line's end, not just for the file, as a pid could otherwise be read before it
    // is written. While the file is missing, reading throws and is tried again.
    await vi.waitFor(() => expect(readFileSync(file(`${action}.pid`), "utf8")).toMatch(/\n/));
    window.abort();
    await expect(reply.then((begun) => begun.json())).rejects.toThrow();
    return Number(readFileSync(file(`${action}.pid`), "utf8"));
  };
  await begin("whole");
  const stopped = await begin("stopped");
  await client.send("/v1/workspace/exec/stop", { action: "stopped" });
  // This pid is the shell's own, and touch would be run by that shell after its sleep. Once it is
  // gone, stopped.done can't appear any more, so the last check needs no further wait.
  await vi.waitFor(() => expect(isAlive(stopped)).toBe(false));
  await vi.waitFor(() => expect(existsSync(file("whole.done"))).toBe(true));
  expect(existsSync(file("stopped.done"))).toBe(false);
});

test("commands get the user's environment, but no secrets, as the terminal does", async () => {
  // Both secrets have the same value, so one check below finds either. They are set when the
  // service already runs: a command is expected to see the environment as it is at its own start.
  vi.stubEnv("AWS_SECRET_ACCESS_KEY", "hidden");
  vi.stubEnv("OPENAI_API_KEY", "hidden");
  vi.stubEnv("JAVA_HOME", "/opt/java");
  for (const tty of [false, true]) {
    const { stdout } = await client.json<CommandResult>("/v1/workspace/exec", request("env", { tty }));
    expect(stdout).toContain("JAVA_HOME=/opt/java");
    expect(stdout).not.toContain("hidden");
  }
  vi.unstubAllEnvs();
});

test("a program left in the background doesn't hold up the answer", async () => {
  // The sleep inherits the command's stdout and keeps it open. An answer that waited for the
  // output to close would come after 600 seconds.
  const { stdout } = await exec("sleep 600 & echo $!");
  expect(isAlive(Number(stdout))).toBe(true);
  // It outlives its command by design, so the test has to end it.
  process.kill(Number(stdout));
});

test("users and models write for bash", async () => {
  // Both source and [[ belong to bash; a plain sh such as dash has neither. Each of the two
  // options must lead to bash by itself.
  const cmd = "source /dev/null && [[ a == a ]] && echo yes";
  for (const options of [{ isUsers: true }, { tty: true }])
    expect(await exec(cmd, options)).toMatchObject({ code: 0, stdout: "yes\n" });
});

test("with a terminal, programs see one, and nobody waits for a key", async () => {
  // The cat would wait for keys for good unless its input ends. A terminal usually turns each
  // line's end into \r\n, yet plain \n is expected in the result.
  const { code, stdout } = await exec("test -t 1 && echo yes; cat; echo é; exit 4", { tty: true });
  expect({ code, stdout }).toEqual({ code: 4, stdout: "yes\né\n" });
});

test("output can be read as it comes, and the command ends with its reader", async () => {
  const reader = new AbortController();
  // Body and headers are given by hand here, as the request needs an origin for the check of the
  // reply's header.
  const reply = await client.send("/v1/workspace/exec", undefined, {
    headers: { "content-type": "application/json", origin: "https://bundle.tarnwick.localhost" },
    body: JSON.stringify(request("echo $$; echo started; sleep 600", { tty: true, stream: true })),
    signal: reader.signal,
  });
  // Without it the window's page gets nothing to read.
  expect(reply.headers.get("access-control-allow-origin")).toBe("https://bundle.tarnwick.localhost");
  let told = "";
  const pieces = reply.body?.pipeThrough(new TextDecoderStream()).getReader();
  // A piece may end anywhere, so they are joined until the word is there. The pid is printed
  // before it and is complete by then.
  while (!told.includes("started")) told += (await pieces?.read())?.value;
  const pid = Number(/\d+/.exec(told)?.[0]);
  expect(isAlive(pid)).toBe(true);
  reader.abort();
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});

// Folders that are missing or can't be used give 400, those that exist outside the opened ones
// 403. In the last two rows the command itself replaces touch: git that discards work is refused
// while root is empty.
test.each([
  [{ root: "/no/such/folder" }, 400],
  [{ root: "github://owner/repo" }, 400],
  [{ root: ".tarnwick/worktrees/x" }, 400],
  [{ root: "/usr" }, 403],
  [{ cwd: "missing" }, 400],
  [{ cwd: "../.." }, 403],
  [{ cmd: "git -C x reset -q --hard" }, 400],
  [{ cmd: "cd x && git clean -fd" }, 400],
])("a command without a certain folder is refused: %j", async (more, status) => {
  const reply = await client.send("/v1/workspace/exec", request("touch never", more));
  expect(reply.status).toBe(status);
  expect(await reply.text()).toMatch(/^[A-Z].+/);
});

test("what others write into a file while it is saved stays", async () => {
  writeFileSync(file("long.txt"), "old");
  // Some 33.5 million characters, so that the writing lasts long enough to be caught in the
  // middle.
  const saving = client.send(
    "/v1/workspace/file",
    { path: "long.txt", content: "x".repeat(2 ** 25), root: folders.root, replaces: "old" },
    { method: "PUT" },
  );
  const isWriting = () => readdirSync(folders.root).some((name) => /^long\.txt\..*\.tmp$/.test(name));
  // Looks once per turn of the event loop, which lets the request go on in between; a longer pause
  // could miss the temporary file.
  while (!isWriting()) await new Promise(setImmediate);
  // At this moment the new content is still going into the temporary file. The 409 thus asks for a
  // comparison with the old text after that writing, not just at its start, and the temporary file
  // has to be gone afterwards.
  writeFileSync(file("long.txt"), "others'");
  expect((await saving).status).toBe(409);
  expect(readFileSync(file("long.txt"), "utf8")).toBe("others'");
  expect(isWriting()).toBe(false);
});

test("files are written with their folders, mode and links, and read back", async () => {
  const write = (name: string, content: string, more?: { replaces: string | null }) =>
    client.send(
      "/v1/workspace/file",
      { path: name, content, root: folders.root, ...more },
      { method: "PUT" },
    );
  const read = (name: string) => client.get(`/v1/workspace/file?path=${encodeURIComponent(name)}`);
  expect((await write("a/b/new.txt", "\uFEFFhällo\r\n")).status).toBe(204);
  expect(await (await read("a/b/new.txt")).json()).toEqual({
    path: "a/b/new.txt",
    content: "\uFEFFhällo\r\n",
  });
  writeFileSync(file("run.sh"), "old");
  chmodSync(file("run.sh"), 0o750);
  symlinkSync("run.sh", file("link.sh"));
  // Written through the link, the content must land in run.sh and leave its mode alone. A file
  // simply put in the link's place would leave run.sh with the old text.
  await write("link.sh", "new");
  expect(readFileSync(file("run.sh"), "utf8")).toBe("new");
  expect(statSync(file("run.sh")).mode & 0o777).toBe(0o750);

  // What others have written since is not overwritten.
  expect((await write("run.sh", "newer", { replaces: "old" })).status).toBe(409);
  expect((await write("run.sh", "newer", { replaces: null })).status).toBe(409);
  expect((await write("run.sh", "newer", { replaces: "new" })).status).toBe(204);
  // Without replaces nothing is compared. This puts back the text that the reading of many files
  // expects from link.sh further down.
  await write("run.sh", "new");

  // The zero byte and 0xfc, which UTF-8 doesn't have, make this no text: 415 as a file, but the
  // same three bytes from the raw route.
  writeFileSync(file("bytes.bin"), Buffer.from([0x66, 0, 0xfc]));
  symlinkSync("/etc", file("etc"));
  // Opening a pipe for reading blocks until somebody writes, so it has to be refused by its kind
  // before it is opened.
  execFileSync("mkfifo", [file("pipe")]);
  const statuses = await Promise.all(
    ["none.txt", "a", "bytes.bin", "pipe", "../x", "/etc/hosts", "etc/hosts"].map(read),
  );
  // In the order of the names: missing, a folder, two that are no text, and three outside the
  // root, the last of them through the link etc.
  expect(statuses.map(({ status }) => status)).toEqual([404, 400, 415, 415, 403, 403, 403]);
  expect((await write("../escaped.txt", "x")).status).toBe(403);
  // One byte more than 1 MiB, which is too much for the reading of many files.
  writeFileSync(file("huge.txt"), "x".repeat(2 ** 20 + 1));
  const paths = ["none.txt", "link.sh", "bytes.bin", "../x", "etc/hosts", "huge.txt", "a/b/new.txt"];
  // One bad path doesn't fail the whole request: those that can't be read are left out, and the
  // rest keep their order.
  const many = await client.send("/v1/workspace/files", { paths, root: folders.root });
  expect(await many.json()).toEqual([
    { path: "link.sh", content: "new" },
    { path: "a/b/new.txt", content: "\uFEFFhällo\r\n" },
  ]);
  expect((await write("etc/escaped.txt", "x")).status).toBe(403);

  const raw = await client.get("/v1/workspace/raw?path=bytes.bin");
  expect([...new Uint8Array(await raw.arrayBuffer())]).toEqual([0x66, 0, 0xfc]);
  expect(await client.json("/v1/workspace/tree?path=a")).toEqual([{ name: "b", path: "a/b", is_dir: true }]);
});

test("of an opened folder's repository, the files beside the folder can be reached, and nothing else", async () => {
  const repository = path.join(folders.base, "mono");
  const root = path.join(repository, "packages/app");
  mkdirSync(root, { recursive: true });
  // An empty .git is enough to make mono the repository of packages/app.
  mkdirSync(path.join(repository, ".git"));
  writeFileSync(path.join(repository, "a.txt"), "beside");
  writeFileSync(path.join(folders.base, "b.txt"), "outside");
  symlinkSync(path.join(folders.base, "b.txt"), path.join(repository, "link.txt"));
  await client.send("/v1/workspace/roots", { root });
  const read = async (name: string) =>
    (await client.get(`/v1/workspace/file?root=${root}&path=${encodeURIComponent(name)}`)).status;
  // From packages/app, two steps up is mono itself, three is the folder around it. The link lies
  // within mono but leads out of it, so its target decides.
  expect(await Promise.all(["../../a.txt", "../../../b.txt", "../../link.txt"].map(read))).toEqual([
    200, 403, 403,
  ]);
});

test("opened folders are known again after a restart", async () => {
  const other = path.join(folders.base, "other");
  mkdirSync(other);
  expect((await client.get(`/v1/workspace/tree?path=&root=${other}`)).status).toBe(403);
  expect((await client.send("/v1/workspace/roots", { root: other })).status).toBe(204);
  // A second service on the same folders, while the first still runs. It was never told of this
  // root, so it can only know it from what was stored there.
  const later = await startTestService(folders);
  expect(await later.client.json(`/v1/workspace/tree?path=&root=${other}`)).toEqual([]);
  await later.stop();
});

/** `fetch` doesn't let a caller choose these headers. */
const statusFor = (
  method: string,
  headers: http.OutgoingHttpHeaders,
  body = "",
  address = "/v1/workspace/exec",
) =>
  new Promise<http.IncomingMessage>((resolve, reject) => {
    // Resolves as soon as the head of the reply is there. The body isn't read, so callers can
    // check status and headers only.
    http
      .request(client.base + address, { method, headers }, resolve)
      .on("error", reject)
      .end(body);
  });

test.each<[string, Record<string, string>, number]>([
  ["the application's page", { origin: "https://bundle.tarnwick.localhost" }, 200],
  ["a program without a page", {}, 200],
  ["another site", { origin: "https://example.com" }, 403],
  ["a development server", { origin: "http://localhost:5180" }, 403],
  ["a sandboxed page", { origin: "null" }, 403],
  ["a site whose name leads here", { host: "example.com" }, 403],
  ["a form", { "content-type": "text/plain" }, 415],
])("%s gets %j → %i", async (_, headers, status) => {
  const body = JSON.stringify(request("true"));
  // The row's headers come last, so the form's text/plain replaces the JSON type while the body
  // stays the same.
  const reply = await statusFor("POST", { "content-type": "application/json", ...headers }, body);
  expect(reply.statusCode).toBe(status);
  // A program sends no origin, so headers.origin is undefined and the reply must lack the header
  // even with 200.
  expect(reply.headers["access-control-allow-origin"]).toBe(status === 200 ? headers.origin : undefined);
});

test.each<[string, Record<string, string>, number]>([
  ["a program", {}, 200],
  [
    "the application's page",
    { "sec-fetch-site": "cross-site", origin: "https://bundle.tarnwick.localhost" },
    200,
  ],
  ["an address that was typed", { "sec-fetch-site": "none", "sec-fetch-mode": "navigate" }, 403],
  ["a link on a web site", { "sec-fetch-site": "cross-site", "sec-fetch-mode": "navigate" }, 403],
  ["a picture on a web site", { "sec-fetch-site": "cross-site", "sec-fetch-mode": "no-cors" }, 403],
  ["a page that came from here", { "sec-fetch-site": "same-origin", "sec-fetch-mode": "cors" }, 403],
  ["another port of this computer", { "sec-fetch-site": "same-site", "sec-fetch-mode": "no-cors" }, 403],
])("%s reads a file with %j → %i, wherever it lies", async (_, headers, status) => {
  writeFileSync(file("drawing.svg"), "<svg xmlns='http://www.w3.org/2000/svg'/>");
  // The same rule has to hold for bytes, text and listings alike. Programs send no sec-fetch
  // headers, and the application's page passes by its origin although it is cross-site.
  for (const route of ["raw?path=drawing.svg", "file?path=drawing.svg", "tree?path="])
    expect((await statusFor("GET", headers, "", `/v1/workspace/${route}`)).statusCode).toBe(status);
});

test("a page that signs the user in to an MCP server may come back", async () => {
  // The same headers as those of a link on a web site, which the workspace's routes answer with
  // 403. Signing in ends with just such a navigation, here with an error, and still has to show a
  // page.
  const headers = { "sec-fetch-site": "cross-site", "sec-fetch-mode": "navigate" };
  const reply = await statusFor("GET", headers, "", "/v1/mcp/signed-in?error=x");
  expect(reply.headers["content-type"]).toContain("text/html");
});

test("no file runs scripts under the service's address", async () => {
  for (const name of ["x.svg", "x.svgz", "x.pdf", "x.html", "x.xhtml", "x.xml", "x.png"]) {
    writeFileSync(file(name), "x");
    const { headers } = await client.get(`/v1/workspace/raw?path=${name}`);
    // The semicolon right after sandbox matters: no allow-scripts or other exception may follow.
    // The name is given to expect so that a failure tells which kind of file it was.
    expect(headers.get("content-security-policy"), name).toMatch(/^sandbox;/);
  }
});

test("the application's page may ask first, also from a public address", async () => {
  const origin = "https://bundle.tarnwick.localhost";
  // A browser asks like this before it posts JSON to another origin, as that content type isn't
  // among those it sends unasked. Without these headers in the reply the actual request would not
  // be sent.
  const reply = await statusFor("OPTIONS", { origin, "access-control-request-private-network": "true" });
  expect(reply.statusCode).toBe(204);
  expect(reply.headers).toMatchObject({
    "access-control-allow-origin": origin,
    "access-control-allow-headers": "content-type",
    "access-control-allow-private-network": "true",
  });
});
