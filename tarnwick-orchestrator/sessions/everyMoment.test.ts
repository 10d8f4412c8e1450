import { execFileSync } from "node:child_process";
import { cpSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { type ModelBody, type ScriptedReply, startScriptedModel } from "../testing/scriptedModel.ts";
import { ofType, startTestService, testFolders } from "../testing/testService.ts";
import { LineFile } from "./lineFile.ts";

const HELP = "Count on";
const countTo = (next: number): ScriptedReply => {
  const last = `${next - 1}\n`;
  return { calls: [["edit_file", { path: "log", old_text: last, new_text: `${last}${next}\n` }]] };
};
const WORK: ScriptedReply[] = [
  countTo(1),
  { calls: [["subagent", { subagent: "worker", description: "Count", prompt: HELP }]] },
  { calls: [["shell", { command: "echo 1 > one; echo 2 > two" }]] },
];

function script({ messages }: ModelBody): ScriptedReply {
  const step = messages.filter(({ role }) => role === "tool").length;
  const said = messages.flatMap(({ role, content }) => (role === "user" ? [content] : []));
  if (said.includes(HELP)) return [countTo(2)][step] ?? { text: "Counted." };
  return (said.includes("Go on") ? [] : WORK)[step] ?? { text: "All is done." };
}

test("whenever the service is killed, all that was done is told once, to the user and to the agent", async () => {
  const folders = testFolders();
  const log = path.join(folders.root, "log");
  writeFileSync(log, "0\n");
  execFileSync("git", ["init", "-q", "--template="], { cwd: folders.root });
  const model = await startScriptedModel(script);
  let service = await startTestService(folders, model.url);
  onTestFinished(async () => {
    await service.stop();
    await model.stop();
    folders.remove();
  });

  // What a process leaves that ends right there.
  const kept = tempFolder();
  const states: string[] = [];
  const written: string[] = [];
  let latest = "";
  const keepState = () => {
    const now = written.join() + readFileSync(log, "utf8");
    if (model.requests.length === 0 || now === latest) return;
    latest = now;
    states.push(path.join(kept, `${states.length}`));
    cpSync(folders.base, states.at(-1) as string, { recursive: true });
  };
  const { append } = LineFile.prototype;
  const appending = vi.spyOn(LineFile.prototype, "append").mockImplementation(function (
    this: LineFile,
    line,
  ) {
    keepState();
    append.call(this, line);
    written.push(line);
    keepState();
  });
  const id = await service.client.createSession("Count", folders.root, { permission: "full-auto" });
  await service.client.finish(id);
  appending.mockRestore();
  await service.stop();
  expect(states.length).toBeGreaterThan(40);

  for (const state of states) {
    rmSync(folders.base, { recursive: true });
    renameSync(state, folders.base);
    service = await startTestService(folders, model.url);
    const events = await service.client.finish(id);
    const edits = readFileSync(log, "utf8").trim().split("\n").length - 1;
    const diffs = ofType(events, "diff").map(({ path, unified }) => `${path} ${/^\+\d$/m.exec(unified)}`);
    expect(diffs.slice(0, edits)).toEqual(["log +1", "log +2"].slice(0, edits));
    const made = ["one", "two"].filter((name) => existsSync(path.join(folders.root, name)));
    const textOf = (name: string) => readFileSync(path.join(folders.root, name), "utf8").trim();
    expect(diffs.slice(edits).sort()).toEqual(
      made.map((name) => `${name} ${textOf(name) ? `+${textOf(name)}` : null}`),
    );
    const ends = events.filter(
      ({ type, agent_id }) => type === "session_completed" || (type === "agent_failed" && agent_id === null),
    );
    expect(ends).toEqual(events.slice(-1));

    const before = model.requests.length;
    await service.client.json(`/v1/orchestrator/sessions/${id}/continue`, {
      message: "Go on",
      permission: "full-auto",
      model_class: "test-model",
      spend_chunk_usd: 0,
    });
    await service.client.finish(id);
    const known = JSON.stringify(model.requests[before]?.messages);
    // The helper's edit is in its report, or in the account of what it did.
    const told = known.match(/"Edited log\."|\[result\] Edited log\.|"Counted\."/g);
    expect(told ?? []).toHaveLength(edits);
    await service.stop();
  }
}, 120_000);
