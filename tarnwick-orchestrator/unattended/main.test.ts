/*
 * Runs main.ts as a child process against a scripted model, then checks what it prints, what the
 * model was sent and what stays on disk. The task goes in as one line of standard input, and
 * standard output is gathered until it closes. Each test has its own folders and model.
 */
import { spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { MADE_ENVIRONMENT_VARIABLE } from "../settings.ts";
import { inOrder, type ScriptedModel, startScriptedModel } from "../testing/scriptedModel.ts";
import { type TestFolders, testFolders } from "../testing/testService.ts";
import type { Task } from "./protocol.ts";

/** Gives all that the agent tells. */
function work(folders: TestFolders, model: ScriptedModel, more: Partial<Task> = {}, env = {}) {
  const goal = "Look everywhere";
  const start = {
    goal,
    agents: [{ key: "main", name: "Composer", role: "worker", goal, depends_on: [], mode: "build" }],
    max_concurrency: 1,
    root: folders.root,
    allow: [],
    deny: [],
    spend_chunk_usd: 0,
    model_class: "test-model",
    permission: "full-auto",
  };
  const child = spawn(process.execPath, [path.join(import.meta.dirname, "main.ts")], {
    env: {
      ...process.env,
      TARNWICK_WORKSPACE_ROOT: folders.root,
      TARNWICK_ORCH_DATA: folders.data,
      OSTREL_MODELS_URL: model.url,
      ...env,
    },
    stdio: ["pipe", "pipe", "inherit"],
  });
  // The program reads its task up to the line break. Input stays open, as the program exits by
  // itself once the session ends.
  child.stdin.write(`${JSON.stringify({ start, ...more })}\n`);
  return text(child.stdout);
}

// 250 calls and the closing text make 251 answers. The endless run gets four extensions from
// main.ts and is paused at its fifth request, after 1000 answers.
test.each([
  [250, 251, /Done\./],
  [Number.POSITIVE_INFINITY, 1000, /Paused after 1000 steps/],
])(
  "work of %s different steps ends after %i answers of the model",
  async (steps, answers, end) => {
    const folders = testFolders();
    const model = await startScriptedModel((_, index) =>
      index < steps ? { calls: [["list_dir", { path: `${index}` }]] } : { text: "Done." },
    );
    const events = await work(folders, model);
    await model.stop();
    folders.remove();
    expect(events.split("\n").slice(-6).join("\n")).toMatch(end);
    expect(model.requests).toHaveLength(answers);
  },
  120_000,
);

test("what commands print and files hold of their secrets comes neither to the model nor into the agent's files", async () => {
  const folders = testFolders();
  const value = "tok-12345-ot";
  // The second command splits the secret: "tok-1" comes first and "2345-ot" a second later, so the
  // beginning must be held back until the rest is known.
  const model = await startScriptedModel(
    inOrder(
      { calls: [["shell", { command: "echo key=$TOKEN > .env; echo $TOKEN; exit 3" }]] },
      { calls: [["shell", { command: "printf %.5s $TOKEN; sleep 1; echo $TOKEN | cut -c6-" }]] },
      { calls: [["read_file", { path: ".env" }]] },
      { text: "Done." },
    ),
  );
  const environment = { TOKEN: value, [MADE_ENVIRONMENT_VARIABLE]: "1" };
  const events = await work(folders, model, { hidden: [value] }, environment);
  await model.stop();
  // Hiding changes only what is told; the command itself wrote the real value.
  expect(readFileSync(path.join(folders.root, ".env"), "utf8")).toBe(`key=${value}\n`);
  // The last request carries the whole conversation, so all three results are in it.
  const results = model.requests.at(-1)?.messages.filter(({ role }) => role === "tool");
  expect(results?.map(({ content }) => content)).toEqual([
    "Error: ••••\nExit code 3",
    "••••\nExit code 0",
    expect.stringContaining("key=••••"),
  ]);
  const sessions = path.join(folders.data, "sessions");
  const files = readdirSync(sessions, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  const kept = files.map((file) => readFileSync(path.join(file.parentPath, file.name), "utf8")).join("\n");
  folders.remove();
  // Shows that the change was recorded at all, without which the absence checked below would prove
  // little.
  expect(kept).toContain("+key=••••");
  // The beginning alone would tell, too.
  for (const told of [events, kept, JSON.stringify(model.requests)]) expect(told).not.toContain("tok-1");
}, 60_000);
