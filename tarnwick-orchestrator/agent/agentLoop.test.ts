/*
 * Runs one agent session from start to finish against a scripted model, while the commands and
 * file edits work on a real folder. `start` fills the shared `folders`, `client` and `stop`, so a
 * test calls it before anything else. The test then plants a bug, lets the session finish, and
 * checks both the file on disk and the recorded events.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import { inOrder, type ScriptedReply } from "../testing/scriptedModel.ts";
import { startScriptedService } from "../testing/scriptedService.ts";
import { ofType, type TestClient, type TestFolders } from "../testing/testService.ts";

let folders: TestFolders;
let client: TestClient;
/**
 * Does nothing until a service has started, so that `afterEach` can call it even when `start`
 * failed.
 */
let stop = async () => {};

async function start(script: Parameters<typeof startScriptedService>[0]): Promise<void> {
  ({ folders, client, stop } = await startScriptedService(script));
}
// The arrow function looks `stop` up after each test; passing `stop` itself would register the
// empty one for good.
afterEach(() => stop());

test("an agent fixes a failing test of a small repository", async () => {
  // Replies with calls lead to another request to the model; the last has none, so its text ends
  // the agent's work.
  const steps: ScriptedReply[] = [
    {
      thinking: "Run it first.",
      text: "I'll run the tests.",
      calls: [["shell", { command: "node --test" }]],
    },
    { calls: [["read_file", { path: "sum.js" }]] },
    { calls: [["edit_file", { path: "sum.js", old_text: "return a - b;", new_text: "return a + b;" }]] },
    { calls: [["shell", { command: "node --test" }]] },
    { text: "Fixed: `sum` subtracted. The tests pass." },
  ];
  await start(inOrder(...steps));
  const file = (name: string) => path.join(folders.root, name);
  // With the minus, sum(2, 3) gives -1 instead of 5 and the first run exits with 1; after the edit
  // it gives 5 and exits with 0.
  writeFileSync(file("sum.js"), "exports.sum = (a, b) => {\n  return a - b;\n};\n");
  writeFileSync(
    file("sum.test.js"),
    'const { sum } = require("./sum.js");\nrequire("node:test")("adds", () => require("node:assert").equal(sum(2, 3), 5));\n',
  );
  execFileSync("git", ["init", "-q"], { cwd: folders.root });

  const id = await client.createSession("Fix the failing test", folders.root, { allow: ["node --test"] });
  const events = await client.finish(id);

  expect(readFileSync(file("sum.js"), "utf8")).toContain("a + b");
  expect(
    ofType(events, "terminal")
      .filter((event) => event.done)
      .map((event) => event.exit_code),
  ).toEqual([1, 0]);
  // One result per call, in order: a failing command counts as not ok, yet the agent goes on.
  expect(ofType(events, "tool_result").map((event) => event.ok)).toEqual([false, true, true, true]);
  const [diff] = ofType(events, "diff");
  expect(diff).toMatchObject({ path: "sum.js", agent_id: "main" });
  expect(diff?.unified).toContain("-  return a - b;\n+  return a + b;");
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe(steps.at(-1)?.text);
  expect(events[0]).toMatchObject({ type: "session_started", agent_id: null, goal: "Fix the failing test" });
  expect(events.at(-1)).toMatchObject({ type: "session_completed", merged: 1, rejected: 0 });
  expect(await client.json(`/v1/orchestrator/sessions/${id}`)).toMatchObject({ status: "completed" });
});
