/*
 * Tries the tools through a running test service with a scripted model, which chooses each call by
 * the answer to the last one. Folder, model and service are shared by all the tests here, so files
 * that one test writes are still there for the next.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type ScriptedModel, startScriptedModel } from "../../testing/scriptedModel.ts";
import {
  startTestService,
  type TestClient,
  type TestFolders,
  testFolders,
} from "../../testing/testService.ts";

let folders: TestFolders;
let model: ScriptedModel;
let client: TestClient;
let stop: () => Promise<void>;
/** The next call of the agent, by the answer to its last one. */
let nextCall: (answer: string | null) => [string, object] | null;

beforeAll(async () => {
  folders = testFolders();
  const file = (name: string) => path.join(folders.root, name);
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folders.root });
  mkdirSync(file("src"));
  writeFileSync(file("src/a.ts"), "const first = 1;\nconst second = 2;\n");
  writeFileSync(file(".gitignore"), "out\n");
  mkdirSync(file("out"));
  // The same line stands in a file that git ignores and in one that .tarnwickignore names, so a
  // search that finds only src/a.ts shows that both kinds of ignoring work.
  writeFileSync(file("out/a.ts"), "const first = 1;\n");
  writeFileSync(file("src/secret.ts"), "const first = 1;\n");
  writeFileSync(file(".tarnwickignore"), "/src/secret.ts\n");
  // Longer than the 2000 characters read_file shows of a line and the 400 columns grep does, so
  // both ways of cutting are seen.
  writeFileSync(file("long.txt"), `${"x".repeat(3000)}\n`);
  git("init", "-q");
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "-qm", "first");
  // Changed after the commit, so that read_changes has a difference to show: 1 became 3.
  writeFileSync(file("src/a.ts"), "const first = 3;\nconst second = 2;\n");

  // The user's own search settings, and the service's own address.
  writeFileSync(file("out/ripgreprc"), "--files-with-matches\n");
  // If ripgrep read this file it would print mere file names, and the grep cases below would fail;
  // `--no-config` prevents that.
  vi.stubEnv("RIPGREP_CONFIG_PATH", file("out/ripgreprc"));
  // Set before the service starts, so that it has them itself; a case below expects a command to
  // see neither.
  vi.stubEnv("PORT", "8088");
  vi.stubEnv("BIND_ADDR", "127.0.0.1");
  // Only the last message counts. If it isn't a tool's answer, `nextCall` gets null, which stands
  // for the start of a run; when it returns null in turn, the agent finishes with "Done."
  model = await startScriptedModel(({ messages }) => {
    const last = messages.at(-1);
    const call = nextCall(last?.role === "tool" ? String(last.content) : null);
    return call ? { calls: [call] } : { text: "Done." };
  });
  ({ client, stop } = await startTestService(folders, model.url));
});
afterAll(async () => {
  await stop();
  await model.stop();
  folders.remove();
  vi.unstubAllEnvs();
});

/**
 * Runs one session to its end and gives the outputs of its tool calls in order. `nextCall` is
 * shared, so sessions may overlap only when they pass the same function.
 */
async function run(calls: typeof nextCall): Promise<string[]> {
  nextCall = calls;
  const id = await client.createSession("Go", folders.root, { permission: "full-auto" });
  const events = await client.finish(id);
  return events.flatMap((event) => (event.type === "tool_result" ? [event.output] : []));
}

// A string must match exactly, a RegExp as a pattern. The listing names everything in the folder,
// so this table has to run before the tests that add files there.
test.each<[string, object, string | RegExp]>([
  ["list_dir", {}, ".git/\nout/\nsrc/\n.gitignore\n.tarnwickignore\nlong.txt"],
  ["find_files", { pattern: "*.ts" }, "src/a.ts"],
  ["grep", { pattern: "first", glob: "*.ts" }, "src/a.ts:1:const first = 3;"],
  ["grep", { pattern: "nowhere" }, "Nothing found."],
  ["grep", { pattern: "x{5}" }, /^long\.txt:1:x{300,}/],
  ["grep", { pattern: "(" }, /unclosed group/],
  ["read_file", { path: "long.txt" }, /x{2000}… \(line cut\)$/],
  ["read_changes", {}, /M src\/a\.ts[\s\S]*-const first = 1;\n\+const first = 3;/],
  ["shell", { command: "printf '10%%\\r50%%\\rdone\\r\\nnext\\n'" }, "done\nnext\nExit code 0"],
  ["shell", { command: `head -c 300000 /dev/zero | tr '\\0' x` }, /^x+[^x]*left out[^x]*x+\nExit code 0$/],
  ["shell", { command: 'echo "[$PORT$BIND_ADDR]"' }, "[]\nExit code 0"],
  [
    "shell",
    { command: "seq 100000; echo broken >&2; exit 3" },
    /^1\n2\n[\s\S]*left out[\s\S]*broken\nExit code 3$/,
  ],
  // Less than the window, in which somebody types.
  ["shell", { command: "until [ $(nice) -gt 0 ]; do sleep 0.01; done; nice" }, /^1\d\nExit code 0$/],
  ["shell", { command: "cat; test -t 0 || echo none" }, "none\nExit code 0"],
])("%s %j", async (name, args, output) => {
  const [result] = await run((answer) => (answer === null ? [name, args] : null));
  expect(result).toEqual(typeof output === "string" ? output : expect.stringMatching(output));
  // Slightly above the 30,000 characters of shell and grep, which leaves room for the exit line.
  expect(result?.length).toBeLessThan(31_000);
});

test("a text in another encoding is edited in that, by a name that is written otherwise", async () => {
  // On disk the accents are separate characters (NFD), while the agent asks with composed ones
  // (NFC): alike to the eye, but different strings.
  const file = path.join(folders.root, "Größe.txt".normalize("NFD"));
  const text = "// Größe der Datei\n$a = 1;\n";
  // In latin1 "ö" is a single byte that isn't valid UTF-8, so reading this as UTF-8 would spoil
  // the text.
  writeFileSync(file, text, "latin1");
  const name = "Größe.txt".normalize("NFC");
  // The second edit is meant to fail, since latin1 has no "✓".
  const edits = [
    ["Größe", "Länge und Größe"],
    ["$a = 1", "$a = '✓'"],
  ].map(([old_text, new_text]): [string, object] => ["edit_file", { path: name, old_text, new_text }]);
  const outputs = await run((answer) =>
    answer === null ? ["read_file", { path: name }] : (edits.shift() ?? null),
  );
  expect(outputs[0]).toContain("1\t// Größe der Datei");
  expect(outputs[1]).toMatch(/^Edited/);
  expect(outputs[2]).toContain("has no “✓”");
  // Holds the first edit alone, still in latin1, so the failed one has changed nothing.
  expect(readFileSync(file, "latin1")).toBe(text.replace("Größe", "Länge und Größe"));
});

test("a command that takes long goes on in the background, is read on and stopped", async () => {
  // Each stage waits for the test: "late" comes only once out/go exists, and the long sleep keeps
  // the command alive until it is stopped.
  const command = "echo up; until [ -e out/go ]; do sleep 0.1; done; echo late; sleep 600";
  const outputs = await run((answer) => {
    if (answer === null) return ["shell", { command, wait_seconds: 1 }];
    // Written after the first answer, so "late" can't appear in that one.
    writeFileSync(path.join(folders.root, "out/go"), "");
    // The last answer gives an exit code and no id, which ends the run.
    const id = /as (term-\w+)/.exec(answer)?.[1];
    return id
      ? ["check_terminal", { id, ...(answer.includes("late") ? { stop: true } : { wait_seconds: 1 }) }]
      : null;
  });
  expect(outputs[0]).toMatch(/^up\nStill running/);
  expect(outputs[1]).toMatch(/^late\nStill running/);
  // 128 plus 15, the number of SIGTERM: the command was ended by the stop and not by itself.
  expect(outputs[2]).toBe("Exit code 143");
});

test("agents that edit one file at the same moment keep each other's edits", async () => {
  const numbers = Array.from({ length: 8 }, (_, number) => number);
  const lines = (word: string) => numbers.map((number) => `${word} ${number};\n`).join("");
  writeFileSync(path.join(folders.root, "shared.txt"), lines("old"));
  let count = 0;
  const edit = (answer: string | null): [string, object] | null => {
    if (answer !== null) return null;
    // Each session takes its own number at its first call, so the eight edits touch eight
    // different lines of one file.
    const number = count++;
    return ["edit_file", { path: "shared.txt", old_text: `old ${number};`, new_text: `new ${number};` }];
  };
  await Promise.all(numbers.map(() => run(edit)));
  // A single lost edit would leave an "old" line here.
  expect(readFileSync(path.join(folders.root, "shared.txt"), "utf8")).toBe(lines("new"));
});
