/*
 * Drives a service through its HTTP calls, with a scripted model behind it, and checks what
 * sessions do: what they ask the user, how they stop and go on, what they spend, how they run
 * agents side by side and how they try again. `start` takes the script, which answers a request by
 * its body or its index, and fills the shared `folders`, `model`, `client` and `stop`, so it has
 * to run before a test uses them. A test then creates a session, answers its cards through
 * `resolve`, and compares events, files and the requests that the model received.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { buildThreadRows } from "../../src/conversation/rows/buildThreadRows.ts";
import { NOT_BEGUN } from "../../src/lib/agentWords.ts";
import { DANGER_WARNING } from "../../src/lib/commandRules.ts";
import { LEFT_RUNNING_PATH, type SessionSpec } from "../../src/lib/orchestratorApi.ts";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import { git } from "../../src/services/testing/localService.ts";
import { inOrder, type ModelBody, type ScriptedModel } from "../testing/scriptedModel.ts";
import { startScriptedService } from "../testing/scriptedService.ts";
import { isAlive } from "../testing/serviceProcess.ts";
import { ofType, type TestClient, type TestFolders } from "../testing/testService.ts";

let folders: TestFolders;
let model: ScriptedModel;
let client: TestClient;
/**
 * Does nothing at first, so that the hook below has something to call even when the first `start`
 * fails.
 */
let stop = async () => {};

async function start(script: Parameters<typeof startScriptedService>[0]): Promise<void> {
  ({ folders, model, client, stop } = await startScriptedService(script));
}
// Looks `stop` up at the time of the call, since `start` puts a new function there for each test.
afterEach(() => stop());

const file = (name: string) => path.join(folders.root, name);
const at = (id: string, call: string) => `/v1/orchestrator/sessions/${id}/${call}`;
/**
 * A missing request gives an empty list, and a tool that isn't a function gives "".
 */
const toolNames = (body: ModelBody | undefined) =>
  (body?.tools ?? []).map((tool) => (tool.type === "function" ? tool.function.name : ""));
/**
 * What a `continue` call sends besides its message; a test adds its own fields where it needs
 * others.
 */
const goOn = { model_class: "test-model", spend_chunk_usd: 0 };

/**
 * `more` comes last, so it replaces the defaults: `agent("c", { depends_on: ["b"] })` waits for
 * `b` instead of for nobody.
 */
const agent = (key: string, more: object = {}) => ({
  key,
  name: `Worker ${key}`,
  role: "worker",
  goal: `task ${key}`,
  depends_on: [],
  ...more,
});

// Two of the four commands get a card. Both halves of the first are an allowed `echo`, and `git
// push` is refused without a question. The redirection in `echo x > made` isn't covered by the
// word `echo`, and no rule speaks of `touch`.
test("deny wins, allow covers every part of a line, and the rest is asked about", async () => {
  const commands = ["echo one && echo two", "echo x > made", "git push", "touch asked"];
  await start(inOrder({ calls: commands.map((command) => ["shell", { command }]) }, { text: "Done." }));
  const id = await client.createSession("Go", folders.root, { allow: ["echo"], deny: ["push"] });
  const stream = client.stream(id);
  for (const [command, choice] of [
    [commands[1], "skip"],
    [commands[3], "always"],
  ]) {
    const card = await stream.next("confirm_request", (event) => event.command === command);
    await client.send(at(id, `resolve/${card.id}`), { kind: "confirm", choice });
  }
  await stream.closed;
  // In the order of the commands: allowed by rule, skipped by the user, denied by rule, allowed by
  // the user.
  expect(ofType(stream.events, "tool_result").map(({ ok }) => ok)).toEqual([true, false, false, true]);
  expect(existsSync(file("made"))).toBe(false);
  const labels = ofType(stream.events, "confirm_request")
    .at(-1)
    ?.options?.map(({ label }) => label);
  expect(labels?.[2]).toBe("Always allow “touch asked”");
  // The project's own file would take it to everybody else.
  expect(existsSync(file(".tarnwick"))).toBe(false);
});

// The second command begins with the same fetch but would also print its environment, so it must
// not be given the access.
test("a plain fetch signs in as the window does, and nothing else hears of it", async () => {
  const commands = ["git fetch origin", "git fetch origin; env"];
  await start(inOrder({ calls: commands.map((command) => ["shell", { command }]) }, { text: "Done." }));
  const theirs = path.join(folders.base, "theirs");
  git(folders.base, "init", "-q", "--bare", theirs);
  git(folders.root, "init", "-q");
  // No such host exists. The fetch can succeed only when Git is told to read `signed-in:` as the
  // folder that holds `theirs`.
  git(folders.root, "remote", "add", "origin", "signed-in:theirs");
  const id = await client.createSession("Go", folders.root, { allow: ["git", "env"] });
  const stream = client.stream(id);
  const card = await stream.next("git_access");
  expect(card.folder).toBe(folders.root);
  // Git reads settings from these variables: the address `signed-in:theirs` becomes the path of
  // `theirs` below the base folder.
  const access = `export GIT_CONFIG_COUNT=1 GIT_CONFIG_KEY_0=url.${folders.base}/.insteadOf GIT_CONFIG_VALUE_0=signed-in:; `;
  await client.send(at(id, `resolve/${card.id}`), { kind: "git_access", choice: access });
  await stream.closed;
  expect(ofType(stream.events, "tool_result")[0]).toMatchObject({ ok: true });
  // One card for two commands, and the access itself appears nowhere in the stream, not even in
  // the output of `env`.
  expect(ofType(stream.events, "git_access")).toHaveLength(1);
  expect(stream.lines.join()).not.toContain("insteadOf");
});

test("a page is shown to the application only after the user has agreed to it", async () => {
  // The third address is on this machine and opens without a card, which is why just two choices
  // are given below.
  const urls = ["https://refused.example/", "https://allowed.example/", "http://localhost:5173/"];
  await start(inOrder({ calls: urls.map((url) => ["open_browser", { url }]) }, { text: "Done." }));
  const id = await client.createSession("Go", folders.root);
  const stream = client.stream(id);
  for (const [url, choice] of [
    [urls[0], "skip"],
    [urls[1], "once"],
  ]) {
    const card = await stream.next("confirm_request", ({ detail }) => detail === url);
    await client.send(at(id, `resolve/${card.id}`), { kind: "confirm", choice });
  }
  await stream.closed;
  // A page that was declined has no `tool_call` event, so the application never hears of its
  // address.
  expect(ofType(stream.events, "tool_call").map(({ args }) => args?.url)).toEqual(urls.slice(1));
});

// The session is given `full-auto` all the same, so it is the mode that holds the agent back, and
// a mode that nobody knows has to restrict it just as well.
test.each([
  ["ask", "reader"],
  ["review", "worker"],
  ["plan", "worker"],
  ["unheard-of", "worker"],
])("an agent in mode %s can neither write nor run", async (mode, role) => {
  await start(inOrder({ calls: [["shell", { command: "touch made" }]] }, { text: "I can't." }));
  const id = await client.createSession("Do it", folders.root, {
    permission: "full-auto",
    agents: [agent("main", { mode, role })],
  });
  const events = await client.finish(id);
  // With a single pattern in the list, this fails as soon as one tool offered has such a name.
  expect(toolNames(model.requests[0])).not.toEqual(
    expect.arrayContaining([expect.stringMatching(/shell|write|edit/)]),
  );
  // The model calls `shell` although it wasn't offered, so leaving a tool out of the list isn't
  // enough: the call itself has to be refused.
  expect(ofType(events, "tool_result")[0]).toMatchObject({ ok: false });
  expect(existsSync(file("made"))).toBe(false);
});

test("files outside the folder need the user's word, also through a link", async () => {
  await start((_, index) =>
    index > 0
      ? { text: "No." }
      : {
          calls: [
            ["read_file", { path: "link.txt" }],
            ["write_file", { path: "../new.txt", content: "x" }],
          ],
        },
  );
  const outside = path.join(folders.base, "outside.txt");
  writeFileSync(outside, "secret");
  symlinkSync(outside, file("link.txt"));
  const id = await client.createSession("Look", folders.root);
  const stream = client.stream(id);
  // The cards are told apart by their risk: reading through the link is `read_only`, and writing
  // beside the folder is `modifies_local`. The link lies inside the folder, so its target has to
  // be what counts.
  for (const risk of ["read_only", "modifies_local"]) {
    const card = await stream.next("confirm_request", (event) => event.risk === risk);
    await client.send(at(id, `resolve/${card.id}`), { kind: "confirm", choice: "skip" });
  }
  await stream.closed;
  const results = ofType(stream.events, "tool_result").map(({ ok, output }) => [ok, output]);
  expect(results).toEqual(Array(2).fill([false, "You declined this."]));
  // The model is told more than the user sees: the event holds the short sentence, and the next
  // request also the advice.
  expect(JSON.stringify(model.requests[1]?.messages)).toContain("Don't try the same thing another way");
  expect(existsSync(path.join(folders.base, "new.txt"))).toBe(false);
});

// Ten calls lead to eight cards. The second `rm` is covered by the word given for the first, and
// `docs/a.txt` by the word given for the folder `docs`. The same `rm` in another folder, another
// file to write and another file to read are each asked about again.
test("a word for the session covers just the command, folder or file that it was given for", async () => {
  const inNext = (...names: string[]) => path.join(folders.base, "next", ...names);
  const clean: [string, object] = ["shell", { command: "rm -f out.txt" }];
  // One call in each answer, so that the cards come in a fixed order and each choice meets the
  // call it is meant for.
  await start((_, index) => {
    const read = (file: string): [string, object] => ["read_file", { path: file }];
    const write = (file: string): [string, object] => ["write_file", { path: file, content: "mine" }];
    // The allowed `echo` is here as well: since it runs outside the workspace, the rule alone
    // doesn't let it through.
    const calls = [
      clean,
      clean,
      ["shell", { command: "rm -f out.txt", cwd: inNext() }],
      ["shell", { command: "echo hello", cwd: inNext() }],
      write(inNext("new.txt")),
      write(inNext("other.txt")),
      read(inNext("out.txt")),
      read(inNext("secret.txt")),
      ["list_dir", { path: inNext("docs") }],
      read(inNext("docs", "a.txt")),
    ] as [string, object][];
    const call = calls[index];
    return call ? { calls: [call] } : { text: "Done." };
  });
  mkdirSync(inNext("docs"), { recursive: true });
  for (const name of ["out.txt", "secret.txt", "docs/a.txt"]) writeFileSync(inNext(name), "theirs");
  const id = await client.createSession("Go", folders.root, { allow: ["echo"] });
  const stream = client.stream(id);
  const asked: string[] = [];
  const choices = ["session", "skip", "skip", "session", "skip", "session", "skip", "session"];
  for (const choice of choices) {
    // Cards that have been answered are passed over, so that each choice goes to a new one.
    const card = await stream.next("confirm_request", ({ id }) => !asked.includes(id));
    asked.push(card.id);
    await client.send(at(id, `resolve/${card.id}`), { kind: "confirm", choice });
  }
  await stream.closed;
  expect(ofType(stream.events, "confirm_request").map(({ detail }) => detail)).toEqual([
    DANGER_WARNING,
    `${DANGER_WARNING} It runs in ${inNext()}, outside the workspace.`,
    `It runs in ${inNext()}, outside the workspace.`,
    inNext("new.txt"),
    inNext("other.txt"),
    inNext("out.txt"),
    inNext("secret.txt"),
    inNext("docs"),
  ]);
  // `out.txt` is still there because the word for `rm` held in the workspace only, and reading a
  // file gave no right to delete it.
  expect([existsSync(inNext("out.txt")), existsSync(inNext("other.txt"))]).toEqual([true, false]);
});

test("files that decide what may run need the user's word, though they lie in the folder", async () => {
  // These can make a program run later: Git hooks and settings, rules and hooks of tools, and
  // `build.rs`, which Cargo runs when it builds. `.GIT` is the same folder where a file system
  // ignores case, and a `HEAD` file is part of what makes Git take a plain folder for a
  // repository.
  const paths = [
    ".git/hooks/pre-commit",
    ".GIT/config",
    "sub/.git",
    ".tarnwick/permissions.json",
    ".cursor/hooks/fmt.sh",
    "build.rs",
    "sub/HEAD",
  ];
  await start((_, index) =>
    index > 0 ? { text: "No." } : { calls: paths.map((path) => ["write_file", { path, content: "x" }]) },
  );
  const id = await client.createSession("Write", folders.root);
  const stream = client.stream(id);
  for (const path of paths) {
    const card = await stream.next("confirm_request", ({ title }) => title === `Change ${path}?`);
    // The card shows what would be written, so that the user can judge it.
    expect(card.args).toEqual({ text: "x" });
    await client.send(at(id, `resolve/${card.id}`), { kind: "confirm", choice: "skip" });
  }
  await stream.closed;
  expect(paths.filter((path) => existsSync(file(path)))).toEqual([]);
});

// Three links lead out of the folder: the notes, the rules and a skill. Writing a note through its
// link has to fail, and the text behind the links must not reach the model in any request.
test("links of a project lead its notes and rules nowhere else", async () => {
  await start(
    inOrder({
      calls: [["memory", { command: "create", path: "/memories/repo/memories.md", file_text: "taken" }]],
    }),
  );
  const outside = path.join(folders.base, "outside.txt");
  writeFileSync(outside, "a secret");
  mkdirSync(file(".tarnwick/skills/own"), { recursive: true });
  symlinkSync(outside, file(".tarnwick/memories.md"));
  symlinkSync(outside, file("AGENTS.md"));
  writeFileSync(path.join(folders.base, "SKILL.md"), "---\ndescription: a secret\n---\n");
  symlinkSync(path.join(folders.base, "SKILL.md"), file(".tarnwick/skills/own/SKILL.md"));
  const events = await client.finish(await client.createSession("Hello", folders.root));
  expect(ofType(events, "tool_result")[0]).toMatchObject({ ok: false });
  expect(readFileSync(outside, "utf8")).toBe("a secret");
  expect(JSON.stringify(model.requests)).not.toContain("a secret");
});

const OLD = "one\ntwo\nthree\n";
// Each case gives the calls that come before the attempt to replace the file, and a part of the
// reason for the refusal. The range from 2 to 3 leaves the first of the three lines unseen, and an
// edit of one passage doesn't show the rest.
test.each<[string, [string, object][], string]>([
  ["a file that was never read", [], "haven't read"],
  ["a file that was read in part", [["read_file", { path: "a.txt", view_range: [2, 3] }]], "haven't read"],
  [
    "a file of which one passage was edited unseen",
    [["edit_file", { path: "a.txt", old_text: "two", new_text: "2" }]],
    "haven't read",
  ],
  ["a file that the user changed meanwhile", [["read_file", { path: "a.txt" }]], "was changed"],
])("%s isn't replaced", async (_, calls, reason) => {
  const replace: [string, object] = ["write_file", { path: "a.txt", content: "mine" }];
  await start((_, index) => {
    // The second request arrives after the file was read and before `write_file` is called, so the
    // user's change falls exactly between the two.
    if (index === 1 && reason === "was changed") writeFileSync(file("a.txt"), "the user's words\n");
    return [{ calls }, { calls: [replace] }][index] ?? { text: "I left it." };
  });
  writeFileSync(file("a.txt"), OLD);
  const events = await client.finish(await client.createSession("Rewrite", folders.root));
  expect(ofType(events, "tool_result").at(-1)).toMatchObject({
    ok: false,
    output: expect.stringContaining(reason),
  });
  expect(readFileSync(file("a.txt"), "utf8")).not.toBe("mine");
});

test("a file that was read piece by piece may be replaced", async () => {
  const read = (first: number, last: number): [string, object] => [
    "read_file",
    { path: "a.txt", view_range: [first, last] },
  ];
  await start(
    inOrder(
      { calls: [read(1, 2), read(3, -1)] },
      { calls: [["write_file", { path: "a.txt", content: "mine" }]] },
      { text: "Done." },
    ),
  );
  writeFileSync(file("a.txt"), OLD);
  await client.finish(await client.createSession("Rewrite", folders.root));
  expect(readFileSync(file("a.txt"), "utf8")).toBe("mine");
});

test("a cancelled run takes its commands along, and the session can go on", async () => {
  // One command leaves a process in the background and returns, the other waits for its own. Both
  // process ids are written down, so that the test can look for them after the stop.
  const calls: [string, object][] = [
    ["shell", { command: "sleep 600 > log 2>&1 & echo $! > server" }],
    ["shell", { command: "(sleep 600 & echo $! > pid; wait)" }],
  ];
  // Goes by the words and not by the index, so the new message gets its answer however many
  // requests came before the stop.
  await start((body) =>
    JSON.stringify(body.messages).includes("Are you there?") ? { text: "Hello again." } : { calls },
  );
  const id = await client.createSession("wait", folders.root, { permission: "full-auto" });
  // An empty file gives 0 and a missing one throws; in both cases the wait goes on until the id is
  // there.
  const pid = await vi.waitFor(() => Number(readFileSync(file("pid"), "utf8")) || expect.fail());
  const server = Number(readFileSync(file("server"), "utf8"));
  expect(isAlive(server)).toBe(true);
  expect((await client.send(at(id, "cancel"))).status).toBe(204);
  // Sent right behind the cancel, without waiting for the first turn's events to end.
  const reply = client.json(at(id, "continue"), { message: "Are you there?", ...goOn });
  expect(await reply).toEqual({ session_id: id });
  const events = await client.finish(id);
  expect(ofType(events, "agent_completed")[0]?.summary).toBe("Hello again.");
  await vi.waitFor(() => expect([pid, server].map(isAlive)).toEqual([false, false]));
});

test("what an agent leaves running is told of until it has ended", async () => {
  const server = "sleep 600 > log 2>&1 & echo begun";
  // The first leaves a process in the background, and the second outlasts the one second that it
  // is waited for. The third has ended, so it must not be listed.
  const left: [string, object][] = [
    ["shell", { command: server }],
    ["shell", { command: "sleep 300", wait_seconds: 1 }],
    ["shell", { command: "echo done" }],
  ];
  const wait: [string, object][] = [["shell", { command: "touch waits; sleep 200" }]];
  await start(inOrder({ calls: left }, { text: "The server runs." }, { calls: wait }));
  const id = await client.createSession("Serve", folders.root, { permission: "full-auto" });
  await client.finish(id);
  expect(await client.json(LEFT_RUNNING_PATH)).toEqual([server, "sleep 300"]);
  // Stopping another turn is none of their business.
  await client.json(at(id, "continue"), { message: "Wait", ...goOn });
  await vi.waitFor(() => expect(existsSync(file("waits"))).toBe(true));
  // The command of the turn that still works isn't listed: it belongs to that turn, not to what
  // was left.
  expect(await client.json(LEFT_RUNNING_PATH)).toEqual([server, "sleep 300"]);
  await client.send(at(id, "cancel"));
  await vi.waitFor(async () => expect(await client.json(LEFT_RUNNING_PATH)).toEqual([server, "sleep 300"]));
  const leftIn = (folder: string) => client.json(`${LEFT_RUNNING_PATH}?folder=${encodeURIComponent(folder)}`);
  // With a folder given, only what was left running there is told, so another folder gives an
  // empty list.
  expect(await leftIn(file("elsewhere"))).toEqual([]);
  expect(await leftIn(folders.root)).toEqual([server, "sleep 300"]);
  await client.send(`${LEFT_RUNNING_PATH}/stop`, { folder: folders.root });
  await vi.waitFor(async () => expect(await client.json(LEFT_RUNNING_PATH)).toEqual([]));
});

test("what a helper's command has changed is told when all are stopped", async () => {
  const command = "echo x > made; sleep 600";
  const task = (prompt: string): [string, object] => [
    "subagent",
    { subagent: "worker", prompt, description: "" },
  ];
  // The main agent starts two helpers at once. The one that thinks gets its answer after a minute,
  // so it still waits for the model when the other's command is cut off by the cancel.
  await start(({ messages }) => {
    const asked = messages.at(-1)?.content;
    if (asked === "Think") return { text: "Thinking it over.", delayMs: 60_000 };
    return { calls: asked === "Run" ? [["shell", { command }]] : [task("Think"), task("Run")] };
  });
  git(folders.root, "init", "-q", "--template=");
  const id = await client.createSession("Go", folders.root, { permission: "full-auto" });
  await vi.waitFor(() => expect(existsSync(file("made"))).toBe(true), 10_000);
  // With `changes=1`, the cancel itself answers with the events of what was changed, so nobody has
  // to read the stream for it.
  const changes = await client.json<SessionEvent[]>(at(id, "cancel?changes=1"), {});
  expect(ofType(changes, "diff")).toMatchObject([{ path: "made" }]);
});

test("words sent while the agent works reach it before it ends", async () => {
  await start((body, index) => {
    // The delay keeps the first answer going long enough for the words to be sent while it is
    // still on its way.
    if (index === 0) return { text: "Working on the first thing.", delayMs: 300 };
    return { text: `You said: ${String(body.messages.at(-1)?.content)}` };
  });
  const id = await client.createSession("First", folders.root);
  const stream = client.stream(id);
  await stream.next("token");
  expect((await client.send(at(id, "steer"), { message: "Also the second" })).status).toBe(204);
  await stream.closed;
  expect(ofType(stream.events, "steered")).toMatchObject([{ message: "Also the second" }]);
  // The agent would have ended after its first answer. The words make it ask the model once more,
  // with them as the last message.
  expect(ofType(stream.events, "agent_completed").at(-1)?.summary).toBe("You said: Also the second");
  expect((await client.send(at(id, "steer"), { message: "Too late" })).status).toBe(409);
});

// Sends words ever later around the end of a turn, from 0 to 96 ms in steps of 4, while the model
// takes 15 ms for its answer. Whatever the moment, the service may accept the words only if a
// request then carries them.
test("what is said to an agent at its end reaches it or is refused, also while a command goes on", async () => {
  let said = Promise.resolve(0);
  let [id, delay] = ["", 0];
  await start((body, index) => {
    if (index === 0) return { calls: [["shell", { command: "sleep 300", wait_seconds: 1 }]] };
    // `id` stays empty during the first turn, so nothing is sent there. A request that carries the
    // accepted words no longer ends in "Go on", so they are sent once a round.
    if (id && String(body.messages.at(-1)?.content) === "Go on")
      said = pause(delay).then(
        async () => (await client.send(at(id, "steer"), { message: `Words after ${delay} ms` })).status,
      );
    return { text: "Done.", delayMs: 15 };
  });
  execFileSync("git", ["init", "-q"], { cwd: folders.root });
  const session = await client.createSession("Begin", folders.root, { permission: "full-auto" });
  await client.finish(session);
  id = session;
  const statuses = new Set<number>();
  for (; delay < 100; delay += 4) {
    await client.json(at(id, "continue"), { message: "Go on", ...goOn, permission: "full-auto" });
    await client.finish(id);
    // Awaited before `delay` grows, since the message is put together from it only when it is
    // sent.
    const status = await said;
    statuses.add(status);
    if (status === 204)
      expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain(`Words after ${delay} ms`);
  }
  // Both answers have to occur, or the delays would have missed the end of the turn and proved
  // nothing about it.
  expect([...statuses].sort()).toEqual([204, 409]);
});

test("a question waits for its answers", async () => {
  const questions = [
    { question: "Tabs?", options: [{ label: "Yes" }, { label: "No" }] },
    { question: "Name?" },
  ];
  await start((body, index) =>
    index === 0 ? { calls: [["ask_user", { questions }]] } : { text: String(body.messages.at(-1)?.content) },
  );
  const id = await client.createSession("Ask me", folders.root);
  const stream = client.stream(id);
  const card = await stream.next("question");
  // `choice` counts from 0, so 1 is "No". With -1 the answer is the user's own words.
  const answers = [{ choice: 1 }, { choice: -1, custom: "Ada" }];
  await client.send(at(id, `resolve/${card.id}`), { kind: "question", answers });
  await stream.closed;
  expect(ofType(stream.events, "question_answered")).toMatchObject([{ id: card.id, answers }]);
  expect(ofType(stream.events, "agent_completed")[0]?.summary).toBe("Tabs?\n→ No\n\nName?\n→ Ada");
});

// With a limit of two dollars, the first card comes after two answers. "continue" grants two
// dollars more, so the next comes at four, and "pause" ends the session there as completed, not as
// failed.
test("spending pauses at each limit until the user decides", async () => {
  const call: [string, object][] = [["list_dir", {}]];
  // A thousand dollars a million tokens: each answer costs a dollar.
  await start(() => ({ calls: call }));
  const id = await client.createSession("Spend", folders.root, { spend_chunk_usd: 2, model_class: "priced" });
  const stream = client.stream(id);
  const decide = async (choice: string, reason: string) => {
    const card = await stream.next("iterate_request", (event) => event.reason.includes(reason));
    await client.send(at(id, `resolve/${card.id}`), { kind: "iterate", choice });
  };
  await decide("continue", "$2.00");
  await decide("pause", "$4.00");
  await stream.closed;
  expect(stream.events.at(-1)?.type).toBe("session_completed");
  expect(ofType(stream.events, "usage").at(-1)).toMatchObject({
    spend_usd: 4,
    total_tokens: 4400,
    context_window: 50_000,
  });
});

// At most two of the five agents work at once. `b` gets an error from the model, so `c` is refused
// without a start, while `d` may begin once `a` is done. That leaves `a`, `d` and `e` as merged
// and `b` and `c` as rejected.
test("lanes run side by side, and one behind a failed one doesn't start", async () => {
  await start((body) => {
    // The system message comes first, so the agent's task is the second message.
    const task = String(body.messages[1]?.content);
    return task.startsWith("task b")
      ? { status: 400, error: "broken" }
      : { text: `did ${task}`, delayMs: 20 };
  });
  const agents = [
    agent("a"),
    agent("b"),
    agent("c", { depends_on: ["b"] }),
    agent("d", { depends_on: ["a"] }),
    agent("e"),
  ];
  const spec: Partial<SessionSpec> = { agents, max_concurrency: 2 };
  const id = await client.createSession("Everything", folders.root, spec);
  const events = await client.finish(id);
  // One entry for each agent: its summary, or the reason why it failed.
  const outcome = Object.fromEntries(
    events.flatMap((event) => {
      if (event.type === "agent_completed") return [[event.agent_id, event.summary]];
      return event.type === "agent_failed" ? [[event.agent_id, event.error]] : [];
    }),
  );
  expect(outcome).toMatchObject({
    a: "did task a",
    b: expect.stringContaining("broken"),
    c: "dependency b failed",
    d: expect.stringContaining("did task d"),
    e: "did task e",
  });
  expect(events.at(-1)).toMatchObject({ type: "session_completed", merged: 3, rejected: 2 });
  let running = 0;
  // An event without an agent's id speaks for the whole session and doesn't change the count.
  const counts = events.map((event) => {
    if (event.type === "agent_spawned") running += 1;
    else if (event.agent_id && ["agent_completed", "agent_failed"].includes(event.type)) running -= 1;
    return running;
  });
  expect(Math.max(...counts)).toBe(2);
  // These words first appear in the model's answer to `a`, so finding them in a request shows that
  // they were passed on.
  expect(JSON.stringify(model.requests)).toContain("did task a");
});

test("an agent that begins later knows what the user has said to those before it", async () => {
  await start(() => ({ text: "Working.", delayMs: 300 }));
  const agents = [agent("a"), agent("b", { depends_on: ["a"] })];
  const id = await client.createSession("Everything", folders.root, { agents });
  const stream = client.stream(id);
  await stream.next("agent_spawned");
  // Said while `a` works and before `b` has begun, so `b` can know it only if the session hands it
  // on.
  expect((await client.send(at(id, "steer"), { message: "Nobody uses lodash" })).status).toBe(204);
  await stream.closed;
  const later = model.requests.filter(({ messages }) => String(messages[1]?.content).startsWith("task b"));
  // Without this, the check below would also pass when no request of `b` was found.
  expect(later.length).toBeGreaterThan(0);
  expect(later.filter(({ messages }) => !JSON.stringify(messages).includes("lodash"))).toEqual([]);
});

// An unknown model is asked once, as trying again wouldn't help. The other two are asked seven
// times, the first try and six more. Only the answers 404 and 429 tell the client that another
// model may do better; a server that can't be reached leaves the flag out.
test.each([
  [{ status: 404, error: "unknown model" }, /an error \(404\): unknown model$/, 1, true],
  [{ status: 429, error: "slow down" }, /an error \(429\): slow down$/, 7, true],
  [
    { status: 502, whole: { type: "text/html", body: "<html>Bad Gateway</html>" } },
    /server doesn't answer/,
    7,
    undefined,
  ],
])(
  "the client learns when another model may answer: %j",
  async (reply, wording, attempts, modelUnavailable) => {
    await start(() => reply);
    const id = await client.createSession("Hello", folders.root);
    const events = await client.finish(id);
    expect(events.at(-1)).toMatchObject({
      type: "agent_failed",
      agent_id: null,
      error: expect.stringMatching(wording),
    });
    // Two events tell of the failure, the agent's and the session's, and both have to carry the
    // flag.
    expect(ofType(events, "agent_failed").map((event) => event.modelUnavailable)).toEqual(
      Array(2).fill(modelUnavailable),
    );
    for (const { label } of ofType(events, "status")) expect(label).toMatch(/^Working$|[.] Trying again in /);
    expect(model.requests).toHaveLength(attempts);
    // The client then tries the same prompt on another model.
    await client.json(at(id, "continue"), { message: "Hello", ...goOn, model_override: "auto" });
    await client.finish(id);
    // Exactly two messages: the prompt that failed must not stand there a second time beside the
    // new one.
    expect(model.requests.at(-1)).toMatchObject({
      model: "auto",
      messages: [{ role: "system" }, { role: "user" }],
    });
  },
);

// Three kinds of failure in a row, a broken stream, an error status and data that can't be parsed,
// come before the whole answer. The half answer must not stay in the thread once the whole one is
// there.
test("an answer that breaks off is asked for again", async () => {
  const garbage = { whole: { type: "text/event-stream", body: "data: {no json}\n\n" } };
  await start(
    inOrder({ text: "Half an ans", breaksOff: true }, { status: 503 }, garbage, { text: "A whole answer." }),
  );
  const events = await client.finish(await client.createSession("Hello", folders.root));
  expect(buildThreadRows(events)).toMatchObject({ rows: [], final: "A whole answer." });
  // Each failure gives its reason first and then "Working" when the next try begins.
  expect(ofType(events, "status").map(({ label }) => label)).toEqual([
    expect.stringContaining("in the middle of its answer"),
    "Working",
    expect.stringContaining("an error (503)"),
    "Working",
    expect.stringContaining("isn't valid JSON"),
    "Working",
  ]);
});

test("whoever stops the agent before the next try keeps what was said", async () => {
  await start((_, index) => (index === 0 ? { text: "Half an ans", breaksOff: true } : { status: 503 }));
  const id = await client.createSession("Hello", folders.root);
  const stream = client.stream(id);
  // Waits for the second failure, so the half answer is already one try old when the user stops.
  // No whole answer has replaced it, so it has to stay visible.
  await stream.next("status", ({ label }) => /503.*Trying again/.test(label));
  await client.send(at(id, "cancel"));
  await stream.closed;
  expect(JSON.stringify(buildThreadRows(stream.events))).toContain("Half an ans");
});

test("a conversation that outgrows the window is shortened, not cut off", async () => {
  await start((body, index) => {
    // The request for a summary is known by its system message and is answered apart from the
    // agent's own turns.
    if (String(body.messages[0]?.content).includes("about to be shortened")) return { text: "SUMMARY" };
    // The reported size grows with the index, 8,000, 16,000, 24,000 and so on up to 48,000, so it
    // passes the window of 30,000 while the agent still reads.
    return index < 6
      ? { calls: [["read_file", { path: "big.txt" }]], promptTokens: 8000 * (index + 1) }
      : { text: "Read." };
  });
  writeFileSync(file("big.txt"), "some words in a line\n".repeat(1000));
  const events = await client.finish(
    await client.createSession("Read it all", folders.root, { context_size: 30_000, model_class: "priced" }),
  );
  expect(ofType(events, "agent_completed")[0]?.summary).toBe("Read.");
  const last = model.requests.at(-1)?.messages ?? [];
  // The summary stands directly behind the system message, in the place where the conversation
  // began.
  expect(String(last[1]?.content)).toContain("SUMMARY");
  // Every result still follows its call.
  for (const [index, message] of last.entries()) {
    // A cut between a call and its result would leave a `tool` message behind something else,
    // which model servers refuse.
    if (message.role === "tool") expect(["assistant", "tool"]).toContain(last[index - 1]?.role);
  }
});

test("another agent explores on its own, and its steps are shown inside", async () => {
  await start((body) => {
    // Both agents share this script and are told apart by their first prompt. More than two
    // messages means that the agent already has a result to answer with.
    const prompt = String(body.messages[1]?.content);
    if (prompt !== "Find it")
      return body.messages.length > 2 ? { text: "It is in a.txt." } : { calls: [["list_dir", {}]] };
    // The main agent repeats its last message, so its summary shows what the helper has handed
    // back.
    if (body.messages.length > 2) return { text: String(body.messages.at(-1)?.content) };
    return { calls: [["subagent", { subagent: "explore", description: "Search", prompt: "Where is it?" }]] };
  });
  const events = await client.finish(await client.createSession("Find it", folders.root));
  const [begin] = ofType(events, "explore_start");
  expect(begin).toMatchObject({ subagent: "explore", description: "Search", agent_id: "main" });
  expect(ofType(events, "explore_end")).toMatchObject([{ id: begin?.id, ok: true }]);
  // The helper's steps carry the id of its `explore_start` event as their agent, which lets the
  // thread show them inside it.
  expect(ofType(events, "tool_call")).toMatchObject([{ tool: "list_dir", agent_id: begin?.id }]);
  expect(ofType(events, "agent_completed").at(-1)).toMatchObject({
    agent_id: "main",
    summary: "It is in a.txt.",
  });
  expect(toolNames(model.requests[1])).not.toContain("shell");
});

test("an agent whose file says so only reads, and knows what else stands there", async () => {
  await start((body) =>
    String(body.messages[1]?.content) === "Find it" && body.messages.length === 2
      ? { calls: [["subagent", { subagent: "reviewer", description: "Review", prompt: "Is it good?" }]] }
      : { text: "Done." },
  );
  mkdirSync(file(".tarnwick/agents"), { recursive: true });
  // `readonly` takes the writing tools away. The remaining lines of the head aren't dropped but
  // reach the agent with its instructions.
  writeFileSync(file(".tarnwick/agents/reviewer.md"), "---\nreadonly: true\ntools: Read\n---\nReview.");
  await client.finish(await client.createSession("Find it", folders.root));
  // The second request is the helper's, since the main agent's first answer does nothing but start
  // it.
  expect(toolNames(model.requests[1])).not.toEqual(
    expect.arrayContaining([expect.stringMatching(/shell|write|edit/)]),
  );
  expect(String(model.requests[1]?.messages[0]?.content)).toContain("tools: Read\n---\nReview.");
});

test("agents follow the user's settings: own rules, another model to explore with, no browser, no rules that are off", async () => {
  await start((body) =>
    String(body.messages[1]?.content) === "Find it" && body.messages.length === 2
      ? { calls: [["subagent", { description: "Search", prompt: "Where is it?" }]] }
      : { text: "Done." },
  );
  const wishes = {
    rules: "Answer in rhyme.",
    notes: ["use PNPM", "Test first"],
    explore_model: { model_class: "quick" },
    without_tools: ["open_browser"],
    without_guidance: ["AGENTS.md"],
  };
  writeFileSync(file("AGENTS.md"), "Use tabs.");
  mkdirSync(file(".tarnwick"));
  writeFileSync(file(".tarnwick/memories.md"), "- Use pnpm\n");
  const spec = { model_class: "slow", model_override: "slow-1", wishes };
  await client.finish(await client.createSession("Find it", folders.root, spec));
  // The main agent, the helper and the main agent again. The named model goes before the class for
  // the main agent, and the helper takes the one meant for exploring.
  expect(model.requests.map((request) => request.model)).toEqual(["slow-1", "quick", "slow-1"]);
  for (const request of model.requests) expect(String(request.messages[0]?.content)).toContain("in rhyme");
  expect(toolNames(model.requests[0])).not.toContain("open_browser");
  expect(String(model.requests[0]?.messages[0]?.content)).not.toContain("Use tabs.");
  expect(String(model.requests[0]?.messages[0]?.content)).toMatch(/- Use pnpm\n- Test first$/m);
});

test("the project's rules, skills and notes reach the agent", async () => {
  await start(
    inOrder({
      calls: [["memory", { command: "create", path: "/memories/session/plan.md", file_text: "Step 1" }]],
    }),
  );
  writeFileSync(file("AGENTS.md"), "Use tabs.");
  const id = await client.createSession("Hello", folders.root);
  await client.finish(id);
  expect(String(model.requests[0]?.messages[0]?.content)).toContain("Use tabs.");
  const { items } = await client.json<{ items: object[] }>(
    `/v1/memory/list?root=${encodeURIComponent(folders.root)}`,
  );
  // The size is that of "Step 1", six characters. The note belongs to the session and not to the
  // project, as its scope says.
  expect(items).toEqual([{ path: "/memories/session/plan.md", scope: "session", size: 6 }]);
  expect(await client.json(`/v1/memory/file?path=/memories/session/plan.md&root=`)).toEqual({
    content: "Step 1",
  });
});

test("a follow-up may change what the agent is allowed to do", async () => {
  await start(inOrder({ text: "A plan." }, { calls: [["write_file", { path: "a.txt", content: "x" }]] }));
  const id = await client.createSession("Plan it", folders.root, {
    agents: [agent("main", { mode: "plan" })],
  });
  await client.finish(id);
  // The first turn was only allowed to plan. Without the new mode, the `write_file` of the second
  // answer would be refused and there would be no file to read.
  await client.json(at(id, "continue"), { message: "Build it", mode: "build", ...goOn });
  await client.finish(id);
  expect(readFileSync(file("a.txt"), "utf8")).toBe("x");
});

test("a session of an earlier version goes on", async () => {
  await start(inOrder({ text: "Hello." }, { text: "Yes." }));
  const id = await client.createSession("First", folders.root);
  await client.finish(id);
  const folder = path.join(folders.data, "sessions", id);
  // A real record serves as the pattern, so that just the conversation inside it differs. The new
  // folder gets no history file, so the conversation has to be taken from the record.
  const record = JSON.parse(readFileSync(path.join(folder, "session.json"), "utf8"));
  const conversation = [
    { role: "user", content: "Before" },
    { role: "assistant", content: "I did." },
  ];
  mkdirSync(path.join(folders.data, "sessions", "old"));
  writeFileSync(
    path.join(folders.data, "sessions", "old", "session.json"),
    JSON.stringify({ ...record, id: "old", conversation }),
  );
  await client.json(at("old", "continue"), { message: "And now?", ...goOn });
  await client.finish("old");
  // Behind the system message, the old words come unchanged and in their order, followed by the
  // new message.
  expect(model.requests.at(-1)?.messages.slice(1)).toEqual([
    ...conversation,
    { role: "user", content: "And now?" },
  ]);
});

test("a session whose folder is gone says so", async () => {
  await start(inOrder({ text: "Hello." }));
  const id = await client.createSession("Hello", folders.root);
  await client.finish(id);
  // The session's own data lies elsewhere and stays, so the service still knows the session and
  // can name the folder it misses.
  rmSync(folders.root, { recursive: true });
  const reply = await client.send(at(id, "continue"), { message: "Go on", ...goOn });
  expect([reply.status, await reply.text()]).toEqual([
    410,
    `The folder doesn't exist any more: ${folders.root}`,
  ]);
});

test("a command that was never allowed doesn't count as begun", async () => {
  const commands = ["touch made", "touch other"].map((command): [string, object] => ["shell", { command }]);
  await start(inOrder({ calls: commands }, { text: "Fine." }));
  const id = await client.createSession("Go", folders.root);
  const stream = client.stream(id);
  const allowed = await stream.next("confirm_request");
  await client.send(at(id, `resolve/${allowed.id}`), { kind: "confirm", choice: "once" });
  // The cancel comes while this card still waits for its answer, so the second command has been
  // asked about but not started.
  await stream.next("confirm_request", (event) => event.command === "touch other");
  await client.send(at(id, "cancel"));
  await stream.closed;
  await client.json(at(id, "continue"), { message: "Leave that", ...goOn });
  await client.finish(id);
  const results = model.requests.at(-1)?.messages.filter(({ role }) => role === "tool");
  // Each call needs a result before the conversation can go on. The second one's says that it was
  // not begun, so the model knows that nothing of it was done.
  expect(results?.map(({ content }) => content)).toEqual(["Exit code 0", NOT_BEGUN]);
});
