/** What two hours of an agent's work leave in the memory of each process. */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startTarnwick } from "../e2e/harness.ts";
import { openProject, sayTo, signIn } from "../e2e/userSteps.ts";
import { startScriptedModel } from "../tarnwick-orchestrator/testing/scriptedModel.ts";
import { measureMemory } from "./measure/memory.ts";

/**
 * A scripted model keeps an agent busy for 40 turns in a project of 50 small files, and the memory
 * of the processes is measured after every fourth turn. The last measurement is compared with the
 * first, process by process. The script tells from the messages alone when a turn is over, while
 * its step counter runs on through all turns and chooses the files.
 */
const TURNS = 40;
const STEPS = 25;
const MOST_GROWN = 1.5;

const words = "This part reads the settings and hands them on. ".repeat(8);
let step = 0;
const model = await startScriptedModel(({ messages }) => {
  // Counts from the last user message, itself included. With an answer and a tool result for each
  // step it is 1 at first and 51 after 25 steps, which ends the turn.
  const since = messages.length - messages.findLastIndex(({ role }) => role === "user");
  if (since > STEPS * 2) return { text: `That is done. ${words}` };
  step += 1;
  const file = `part${step % 50}.ts`;
  // Two steps of three read, the third writes a new file.
  if (step % 3 > 0)
    return { text: words, calls: [["read_file", { path: file, view_range: [1 + (step % 40), 90] }]] };
  return {
    text: words,
    calls: [["write_file", { path: `made/${step}.ts`, content: `// ${step}\n${words}\n`.repeat(8) }]],
  };
});
const app = await startTarnwick({
  env: { OSTREL_MODELS_URL: model.url, OSTREL_MODELS_TOKEN: "bench" },
  prepare: async (home) => {
    mkdirSync(path.join(home, "project"));
    for (let i = 0; i < 50; i++)
      writeFileSync(
        path.join(home, "project", `part${i}.ts`),
        `export const value${i} = "some text of a line";\n`.repeat(100),
      );
  },
});
try {
  await signIn(app);
  await openProject(app.page, path.join(app.home, "project"));
  const sizes: Map<string, number>[] = [];
  for (let turn = 0; turn < TURNS; turn++) {
    // Must be read before the message is sent. A turn takes 26 requests, 25 with a tool call and
    // the closing one, so the loop below waits until the count has grown by more than 25.
    const asked = model.requests.length;
    await sayTo(app.page, `Do part ${turn}`);
    if (turn === 0) await app.page.locator("::-p-text(Yes, trust folder)").click();
    while (model.requests.length <= asked + STEPS) await pause(50);
    await pause(300);
    if ((turn + 1) % (TURNS / 10) > 0) continue;
    await pause(3000);
    sizes.push(await measureMemory(app.page, app.shell.pid ?? 0));
  }
  for (const [name, size] of sizes.at(-1) ?? []) {
    // A process that was not there at the first measurement is compared with itself, which gives
    // 1.
    const growth = size / (sizes[0]?.get(name) ?? size);
    console.log(`${name}: ${size.toFixed(0)} MB, × ${growth.toFixed(2)} (goal: at most ${MOST_GROWN})`);
    if (growth > MOST_GROWN) process.exitCode = 1;
  }
} finally {
  await app.stop();
  await model.stop();
}
