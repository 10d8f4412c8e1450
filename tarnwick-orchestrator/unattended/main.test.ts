import { spawn } from "node:child_process";
import path from "node:path";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { startScriptedModel } from "../testing/scriptedModel.ts";
import { testFolders } from "../testing/testService.ts";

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
      },
      stdio: ["pipe", "pipe", "inherit"],
    });
    child.stdin.write(`${JSON.stringify({ start })}\n`);
    const events = await text(child.stdout);
    await model.stop();
    folders.remove();
    expect(events.split("\n").slice(-6).join("\n")).toMatch(end);
    expect(model.requests).toHaveLength(answers);
  },
  120_000,
);
