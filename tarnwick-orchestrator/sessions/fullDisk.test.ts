/*
 * Runs the service as a real process and takes away its room for files while an agent works. The
 * scripted model asks for one file per turn, and before it answers with the third it lowers the
 * process's limit on file size, so the history file can't grow as far as it needs to. The session
 * then has to fail in words. Once the limit is lifted it has to go on with the same three calls,
 * first in the same process and then in a new one.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import { type ScriptedModel, startScriptedModel } from "../testing/scriptedModel.ts";
import { killProcess, killServiceProcesses, startServiceProcess } from "../testing/serviceProcess.ts";
import { ofType, type TestFolders, testFolders } from "../testing/testService.ts";

let folders: TestFolders;
let model: ScriptedModel;
afterEach(async () => {
  await killServiceProcesses();
  await model.stop();
  folders.remove();
});

test("an agent whose work can't be kept any more stops in words, and goes on when there is room", async () => {
  folders = testFolders();
  // Set once the service runs; `limitFiles` reads it at the time of its call, and the model script
  // isn't asked before the session exists.
  let pid = 0;
  // The system then takes a part of what is written, as a full disk does.
  const limitFiles = (bytes: number | "unlimited") =>
    execFileSync("prlimit", ["--pid", `${pid}`, `--fsize=${bytes}:`]);
  model = await startScriptedModel(({ messages }) => {
    const step = messages.filter(({ role }) => role === "tool").length + 1;
    if (messages.some(({ content }) => content === "Go on")) return { text: "Done." };
    // Two calls of 10,000 characters are in the history by now, so the third takes it past 30,000
    // bytes, though `3.txt` alone would fit.
    if (step === 3) limitFiles(30_000);
    return { calls: [["write_file", { path: `${step}.txt`, content: `${step}`.repeat(10_000) }]] };
  });
  const env = { OSTREL_MODELS_URL: model.url };
  let service = await startServiceProcess(folders, env);
  pid = service.child.pid as number;
  const id = await service.client.createSession("Write files", folders.root);
  const events = await service.client.finish(id);
  expect(ofType(events, "agent_failed")[0]?.error).toMatch(/can't be kept/);
  // The third call couldn't be recorded, so it wasn't carried out either.
  expect(["2.txt", "3.txt"].map((name) => existsSync(path.join(folders.root, name)))).toEqual([true, false]);

  limitFiles("unlimited");
  const goOn = async () => {
    const more = { message: "Go on", allow: [], deny: [], spend_chunk_usd: 0, model_class: "test-model" };
    await service.client.json(`/v1/orchestrator/sessions/${id}/continue`, more);
    const last = await service.client.finish(id);
    expect(ofType(last, "agent_completed").at(-1)?.summary).toBe("Done.");
    const sent = model.requests.at(-1)?.messages ?? [];
    const calls = sent.flatMap((message) => (message.role === "assistant" ? (message.tool_calls ?? []) : []));
    expect(calls).toHaveLength(3);
    expect(sent.filter(({ role }) => role === "tool")).toHaveLength(3);
  };
  await goOn();
  // SIGKILL leaves no time to save anything, so the second `goOn` sees just what the disk holds.
  await killProcess(service.child, "SIGKILL");
  service = await startServiceProcess(folders, env);
  await goOn();
});
