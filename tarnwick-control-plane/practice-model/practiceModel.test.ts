/*
 * Tests the practice model at three depths: through a local service that works on real files and
 * commands, through the control plane's HTTP interface, and by direct calls to the parser and the
 * step generator. One control plane serves the whole run, and the local service gets its models
 * from there with Ada's token. The tests of the local service share one folder and one service,
 * which two of them restart, so files from earlier tests are still there in later ones.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { buildResumePrompt } from "../../src/agents/fleet/requests.ts";
import type { AgentSession } from "../../src/agents/types.ts";
import type { SessionSpec } from "../../src/lib/orchestratorApi.ts";
import type { SessionEvent, SessionEventType } from "../../src/lib/sessionEvents.ts";
import { startService } from "../../tarnwick-orchestrator/service.ts";
import { readSettings } from "../../tarnwick-orchestrator/settings.ts";
import {
  TestClient,
  type TestFolders,
  testFolders,
} from "../../tarnwick-orchestrator/testing/testService.ts";
import { startTeam } from "../testing/team.ts";
import { joinDeltas, readEvents } from "../testing/testControlPlane.ts";
import { parseInstructions } from "./instructions.ts";
import { perform } from "./steps.ts";

/**
 * This runs while the file loads, because the settings and helpers below need the address and the
 * token.
 */
const { cloud, ada } = await startTeam("Ada");

describe("in the local service", () => {
  let folders: TestFolders;
  let client: TestClient;
  // Does nothing until a service has started, so that the clean-up can call it even when the start
  // failed.
  let stop = async () => {};
  // Also serves as a restart: the folders stay the same, so a new service finds the sessions of
  // the one before it.
  const start = async () => {
    // Port 0 lets the system choose a free port.
    const settings = readSettings({
      PORT: "0",
      BIND_ADDR: "127.0.0.1",
      TARNWICK_WORKSPACE_ROOT: folders.root,
      TARNWICK_ORCH_DATA: folders.data,
      OSTREL_MODELS_URL: cloud.url,
      OSTREL_MODELS_TOKEN: ada.apiToken,
    });
    const service = await startService(settings);
    // The port can change with each start, so the client is replaced too. A test has to read the
    // variable again after a restart.
    client = new TestClient(service.port);
    stop = service.stop;
  };
  beforeAll(async () => {
    folders = testFolders();
    await start();
  });
  // The service stops first, while its folders still exist.
  afterAll(async () => {
    await stop();
    folders.remove();
  });

  // Commands with `node` run without a question. The tests with `python3` and `date` have to
  // answer a confirm card.
  const spec = { model_class: "ostrel-varo-1.0", allow: ["node"] };
  const run = async (goal: string, more: Partial<SessionSpec> = {}) =>
    client.finish(await client.createSession(goal, folders.root, { ...spec, ...more }));
  const file = (name: string) => path.join(folders.root, name);
  // The filter alone doesn't narrow the type of the events, hence the cast.
  const all = <T extends SessionEventType>(events: SessionEvent[], type: T) =>
    events.filter((event) => event.type === type) as Extract<SessionEvent, { type: T }>[];
  // The last completed answer counts. Without one this is empty, so an assertion fails on the text
  // instead of on undefined.
  const answer = (events: SessionEvent[]) => all(events, "agent_completed").at(-1)?.summary ?? "";

  test("writes, runs, mends and runs again", async () => {
    // Starts out wrong on purpose: 2 - 3 is -1 and the test file wants 5. Exit code 0 is reached
    // only if the mending came before the run.
    writeFileSync(file("sum.js"), "exports.sum = (a, b) => a - b;\n");
    const goal = [
      "Create sum.test.js with:",
      "```js",
      'require("node:assert").equal(require("./sum.js").sum(2, 3), 5);',
      "```",
      "then replace `a - b` with `a + b` in sum.js, then run `node sum.test.js` and say Done.",
    ].join("\n");
    const events = await run(goal);
    expect(readFileSync(file("sum.js"), "utf8")).toBe("exports.sum = (a, b) => a + b;\n");
    expect(all(events, "terminal").at(-1)).toMatchObject({ exit_code: 0, done: true });
    // Replacing takes two calls, since the file is read before it is edited. Saying "Done" takes
    // none.
    expect(all(events, "tool_call").map(({ tool }) => tool)).toEqual([
      "write_file",
      "read_file",
      "edit_file",
      "shell",
    ]);
    expect(answer(events)).toMatch(
      /Created `sum\.test\.js`[\s\S]*ran without an error[\s\S]*Done[\s\S]*not an AI/,
    );
  });

  test("calls a command that the user skips declined, not failed", async () => {
    const id = await client.createSession("run `python3 a.py`", folders.root, spec);
    const stream = client.stream(id);
    // The card's id is needed for the decision, so the test must wait for the card first.
    const card = await stream.next("confirm_request");
    await client.send(`/v1/orchestrator/sessions/${id}/resolve/${card.id}`, {
      kind: "confirm",
      choice: "skip",
    });
    // The answer comes late in the stream, so it is read only after the stream has closed.
    await stream.closed;
    expect(answer(stream.events)).toMatch(/^You declined that\./);
  });

  test("reports a failed command as failed and leaves out what should follow", async () => {
    const events = await run("run `node -e 'process.exit(3)'` then create never.txt");
    expect(answer(events)).toMatch(/failed[\s\S]*Exit code 3[\s\S]*left out 1/);
    // No diff means that never.txt was not written.
    expect(all(events, "diff")).toEqual([]);
  });

  test("appends where the same line stands more than once, and overwrites what is there", async () => {
    // The last line occurs twice, so it doesn't mark one single place in the file.
    writeFileSync(file("list.txt"), "a\n}\nb\n}\n");
    // The first test left a sum.js behind, which makes this an overwrite when the whole block
    // runs.
    await run('append "c" to list.txt then create sum.js that prints hi');
    expect(readFileSync(file("list.txt"), "utf8")).toBe("a\n}\nb\n}\nc\n");
    expect(readFileSync(file("sum.js"), "utf8")).toBe('console.log("hi");\n');
  });

  test("explains a project by what its own files say, and tells first what it is where it can't help", async () => {
    writeFileSync(file("README.md"), "# Shop\n\n![badge](x.svg)\n\nSells tea by post.\n");
    writeFileSync(file("package.json"), '{"scripts": {"test": "node --test"}}');
    const told = answer(await run("Explain what this project does."));
    expect(told).toMatch(/> # Shop[\s\S]*> Sells tea by post\.[\s\S]*`npm run test`: `node --test`/);
    expect(told).not.toContain("badge");
    // Here the explanation must stand in the first line, before the suggestions.
    expect(answer(await run("Write a small todo web page"))).toMatch(/^\*I'm[^\n]*not an AI[\s\S]*Try one/);
  });

  test("asks, waits for approval and takes a refusal", async () => {
    const id = await client.createSession(
      "ask me whether to use tabs or spaces, then run `date`",
      folders.root,
      spec,
    );
    const stream = client.stream(id);
    const question = await stream.next("question");
    expect(question.prompts).toMatchObject([
      { question: "Should I use tabs or spaces?", options: [{ label: "tabs" }, { label: "spaces" }] },
    ]);
    // Both kinds of card are settled at the same address, and the kind in the decision tells them
    // apart.
    const resolve = (card: string, decision: object) =>
      client.send(`/v1/orchestrator/sessions/${id}/resolve/${card}`, decision);
    // Choices count from zero, so 1 is "spaces".
    await resolve(question.id, { kind: "question", answers: [{ choice: 1 }] });
    const request = await stream.next("confirm_request");
    expect(request.command).toBe("date");
    await resolve(request.id, { kind: "confirm", choice: "skip" });
    await stream.closed;
    expect(answer(stream.events)).toMatch(/You answered: spaces[\s\S]*declined/);
  });

  test("remembers, and plans with the list that the user sees", async () => {
    const events = await run("remember that we use tabs then make a plan for login: form, api and tests");
    // The last event holds the final list. The topic goes in front of the first item only.
    expect(
      all(events, "todos")
        .at(-1)
        ?.items.map((item) => item.title),
    ).toEqual(["Login: form", "Api", "Tests"]);
    const notes = await client.get("/v1/memory/file?path=/memories/repo/memories.md");
    const text = await notes.text();
    expect(text).toContain("we use tabs");
    expect(text).not.toContain("no notes");
  });

  test("goes on with an answer that comes after its service was started again", async () => {
    const goal = "ask me whether to use tabs or spaces, then create late.txt that says done";
    const id = await client.createSession(goal, folders.root, spec);
    // The service stops while the question is still open.
    await client.stream(id).next("question");
    await stop();
    await start();
    // The new service is told the folder again before the session goes on.
    await client.send("/v1/workspace/roots", { root: folders.root });
    // After the restart the answer travels as an ordinary message, the question followed by the
    // choice, not as a decision on a card.
    const message = "Should I use tabs or spaces? spaces";
    await client.send(`/v1/orchestrator/sessions/${id}/continue`, { message, ...spec });
    expect(answer(await client.finish(id))).toMatch(/You answered: spaces/);
    expect(readFileSync(file("late.txt"), "utf8")).toBe("done\n");
  });

  test("goes on where its service was stopped, and does nothing twice", async () => {
    // Each command appends, so one that ran twice would show as a doubled line. The pause gives
    // the stop time to arrive during the second command.
    const message =
      "run `echo one >> steps` then run `sleep 1; echo two >> steps` then run `echo three >> steps`";
    // With full permission no card interrupts the three commands.
    const free = { ...spec, permission: "full-auto" as const };
    const id = await client.createSession(message, folders.root, free);
    // Waits until the first command has its result, so that there is finished work that must not
    // be repeated.
    await client.stream(id).next("tool_result");
    await stop();
    await start();
    await client.send("/v1/workspace/roots", { root: folders.root });
    await client.send(`/v1/orchestrator/sessions/${id}/continue`, { message, again: true, ...free });
    await client.finish(id);
    expect(readFileSync(file("steps"), "utf8")).toBe("one\ntwo\nthree\n");
  });

  test("a mode that may only propose answers with a plan", async () => {
    const agent = { key: "main", name: "Plan", role: "worker", goal: "", depends_on: [], mode: "plan" };
    const events = await run("create a.txt then run npm test", { agents: [agent] });
    // Both steps come back as a numbered list instead of being carried out.
    expect(answer(events)).toContain("1. Create a.txt\n2. Run npm test");
  });

  test("fails when told to, and works again afterwards", async () => {
    const id = await client.createSession("fail", folders.root, spec);
    const events = await client.finish(id);
    expect(all(events, "agent_failed").at(-1)?.error).toContain("as you told it to");
    // Goes on in the same session, to show that one failure doesn't end it for good.
    await client.json(`/v1/orchestrator/sessions/${id}/continue`, {
      ...spec,
      message: "say hello",
      spend_chunk_usd: 0,
    });
    expect(answer(await client.finish(id))).toContain("hello");
  });

  test("does nothing twice when a thread goes on with a new session", async () => {
    // Only the fields needed for the resume prompt are filled in, hence the cast.
    const thread = {
      goal: "run `touch once`",
      followUps: ['say "before"'],
      events: [] as AgentSession["events"],
    } as AgentSession;
    // The prompt is built from the old goal and follow-up as well as the new message. Only the new
    // one may be acted on: no `touch`, and the answer begins with "now", not "before".
    const events = await run(buildResumePrompt(thread, 'say "now"'));
    expect(all(events, "tool_call")).toEqual([]);
    expect(answer(events)).toMatch(/^now/);
  });
});

// Each row pairs a sentence with the exact instructions expected. The first ones check that "then"
// or ";" inside quotes or code doesn't split a step, that "it" means the file just named, and that
// a path with a blank is quoted for the shell. The sentences at the end must give an empty list:
// they are too vague to act on, even where they begin like an instruction.
test.each<[string, object[]]>([
  [
    'Create a file "hello world.py" that prints "Hello, then bye" and then run it',
    [
      { do: "create", path: "hello world.py", content: 'print("Hello, then bye")\n' },
      { do: "run", command: "python3 'hello world.py'" },
    ],
  ],
  [
    "Can you create @notes/todo.md containing buy milk?",
    [{ do: "create", path: "notes/todo.md", content: "buy milk\n" }],
  ],
  [
    'create a.js with console.log("a; b")',
    [{ do: "create", path: "a.js", content: 'console.log("a; b")\n' }],
  ],
  [
    'use db__add with {"name": "a, then b"}',
    [{ do: "call", tool: "db__add", arguments: { name: "a, then b" } }],
  ],
  [
    "1. read a.txt\n2. list the files in src\n3. search for TODO",
    [
      { do: "read", path: "a.txt" },
      { do: "list", path: "src" },
      { do: "search", pattern: "TODO", path: "." },
    ],
  ],
  [
    "create index.html with a heading Hello and then open it",
    [
      {
        do: "create",
        path: "index.html",
        content: "<!doctype html>\n<title>Hello</title>\n<h1>Hello</h1>\n",
      },
      { do: "read", path: "index.html" },
    ],
  ],
  ["explain this project", [{ do: "explain" }]],
  ["run hello.py", [{ do: "run", command: "python3 hello.py" }]],
  ["run npm test", [{ do: "run", command: "npm test" }]],
  ['find "bugs" in hello.py', [{ do: "search", pattern: "bugs", path: "hello.py" }]],
  ...[
    "Add a login page to src/app.ts",
    "Fix the bug in login",
    "The test fails. Find out why and fix the bug in cart.js",
    "find bugs in hello.py",
    "run the tests",
    "run tests",
    "fix the failing test",
    "What does cart.js do?",
    "create index.html with a form and two buttons and run it",
    "open it",
    "show the difference",
  ].map((text): [string, object[]] => [text, []]),
])("understands “%s”", (text, expected) => {
  // The whole list is compared, so an extra step fails just like a missing one.
  expect(parseInstructions(text)).toEqual(expected);
});

const ask = async (system: string, user: string) => {
  const messages = [
    { role: "system", content: system },
    { role: "user", content: user },
  ].filter(({ content }) => content);
  // Messages with empty content were dropped above, so an empty system text means a chat without
  // one.
  return joinDeltas(await readEvents(await ada.request("/v1/chat", { messages })));
};

test("in a plain chat, a file comes as a block that can be applied, and context is named", async () => {
  // The file's name stands beside the language at the head of the block.
  expect(await ask("", "create hello.py that prints hi")).toContain('```py hello.py\nprint("hi")\n```');
  const body = {
    messages: [{ role: "user", content: "why?" }],
    context_chunks: ["// active src/a.ts\n// not this"],
  };
  const answer = joinDeltas(await readEvents(await ada.request("/v1/chat", body)));
  // Only the path from the chunk's first line is named. The end anchor makes sure that "not this"
  // doesn't follow.
  expect(answer).toMatch(/I was given:\n\n- active src\/a\.ts$/);
});

test("what it offers in a plain chat can be done there", async () => {
  // The offers are links in a list, and the text of each link is the message to send.
  const offers = [...(await ask("", "hello there")).matchAll(/^- \[(.+)\]\(tarnwick:/gm)];
  // Without this check an answer with no offers would pass, because the loop would have nothing to
  // do.
  expect(offers).not.toEqual([]);
  for (const [, offer = ""] of offers) expect(await ask("", offer)).not.toMatch(/I can't|I didn't/);
});

test("edits and completes in the editor", async () => {
  const edit = async (instruction: string) => {
    const body = {
      instruction,
      file_path: "a.ts",
      language: "typescript",
      selection: "  let a = 1;",
      full_file: "",
    };
    return joinDeltas(await readEvents(await ada.request("/v1/edit", body)));
  };
  // The selection's two leading blanks must survive the edit.
  expect(await edit("replace let with const")).toBe("  const a = 1;");
  // What it can't do leaves the selection as it was, below a comment with the same indentation.
  expect(await edit("make it faster")).toMatch(/^ {2}\/\/ The practice model can [^\n]*\n {2}let a = 1;$/);
  const body = { prefix: "import { a } from './a';\nimp", suffix: "", language: "typescript" };
  // The prefix ends in "imp", so only the rest of the earlier, similar line is returned.
  expect(await ada.json("/v1/tab/complete", body)).toEqual({ text: "ort { a } from './a';" });
});

test("says why a file couldn't be created, not that it can't be read either", () => {
  const tools = ["write_file", "read_file"].map((name) => ({ name, schema: {} }));
  // A generator that yields tool calls. The text given to each next() is the result of the call
  // before it.
  const step = perform({ do: "create", path: "a.txt", content: "hi" }, tools);
  step.next(""); // What it is about to do
  expect(step.next("").value).toHaveProperty("call.name", "write_file");
  expect(step.next("Error: The system refuses access.").value).toHaveProperty("call.name", "read_file");
  // Reading fails as well, but the error must still carry the reason why the writing failed.
  expect(() => step.next("Error: There is no a.txt.")).toThrow("refuses access");
});
