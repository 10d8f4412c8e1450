/*
 * Stops and kills a real service process while its agent runs commands, edits files or waits for a
 * helper, then starts it again on the same folders and looks at what the model is told next. The
 * scripted models build their next call from the conversation or from the file itself, so a step
 * that was forgotten or repeated shows up in the log, in the events or in the requests. Each test
 * starts its own model and folders, and the shared hook takes them down.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, expect, test } from "vitest";
import { dice, RUN_SEED, SEEDED } from "../../system/testing/dice.ts";
import type { Message } from "../model/conversation.ts";
import {
  type ModelBody,
  type ScriptedModel,
  type ScriptedReply,
  startScriptedModel,
} from "../testing/scriptedModel.ts";
import { killProcess, killServiceProcesses, startServiceProcess } from "../testing/serviceProcess.ts";
import { type TestFolders, testFolders } from "../testing/testService.ts";

let folders: TestFolders;
let model: ScriptedModel;
// The services go first, since they still use the model and the folders. This also ends a process
// that a failed test has left behind.
afterEach(async () => {
  await killServiceProcesses();
  await model.stop();
  folders.remove();
});

/** Numbers of the commands that the conversation shows as begun. */
function begunCommands(messages: readonly Message[]): Set<number> {
  // Results by the id of their call, so that each call can be looked up below.
  const results = new Map(
    messages.flatMap((message) =>
      message.role === "tool" ? [[message.tool_call_id, String(message.content)]] : [],
    ),
  );
  const calls = messages.flatMap((message) =>
    message.role === "assistant" ? (message.tool_calls ?? []) : [],
  );
  return new Set(
    calls.flatMap((call) => {
      // A call counts as begun unless its result says "not begun". One without any result counts
      // too, since nothing says that it didn't run.
      const number = "function" in call && /echo (\d+)/.exec(call.function.arguments)?.[1];
      return number && !results.get(call.id)?.includes("not begun") ? [Number(number)] : [];
    }),
  );
}

/** Goes on with the next two commands, as a model does that trusts what it is told. */
function nextCommands({ messages }: ModelBody): ScriptedReply {
  const begun = begunCommands(messages);
  // The 0 lets an empty conversation begin with command 1. With 1, 2 and 3 begun and 4 told as not
  // begun, the next pair is 4 and 5, so 4 gets its second chance.
  const next = Math.max(0, ...begun) + 1;
  // The pauses differ from number to number, so that a stop can fall before or after the line is
  // written: command 8 sleeps 0.01 seconds, writes, then sleeps 0.03.
  const command = (number: number): [string, object] => [
    "shell",
    { command: `sleep 0.0${number % 7}; echo ${number} >> log; sleep 0.0${number % 5}` },
  ];
  const text = `Now ${next} and ${next + 1} are to be written into the file.`;
  return { text, delayMs: 4, calls: [command(next), command(next + 1)] };
}

test(`work that is stopped and killed at any moment is neither done twice nor forgotten ${SEEDED}`, async () => {
  const { next: random } = dice(RUN_SEED);
  folders = testFolders();
  model = await startScriptedModel(nextCommands);
  const env = { OSTREL_MODELS_URL: model.url };
  let service = await startServiceProcess(folders, env);
  const id = await service.client.createSession("prompt-0 of the user", folders.root, {
    permission: "full-auto",
  });
  const at = (call: string) => `/v1/orchestrator/sessions/${id}/${call}`;
  // What the service has accepted from the user so far; each later request has to hold it.
  const said = ["prompt-0"];
  for (let round = 1; round <= 20; round++) {
    await pause(random() * 500);
    if (random() < 0.5) {
      const words = `aside-${round}`;
      const reply = await service.client.send(at("steer"), { message: `${words} of the user` });
      // Words that were refused, for example because the agent had just ended, are not expected
      // later.
      if (reply.status === 204) said.push(words);
      await pause(random() < 0.5 ? 0 : random() * 200);
    }
    // Rounds 5, 10, 15 and 20 kill the process without warning, and the others cancel the turn in
    // a service that lives on.
    if (round % 5 === 0) {
      await killProcess(service.child, "SIGKILL");
      service = await startServiceProcess(folders, env);
    } else await service.client.send(at("cancel"));
    const prompt = `prompt-${round}`;
    // Counted before the message is sent, so that the poll below looks just at requests that came
    // after it.
    const before = model.requests.length;
    await service.client.json(at("continue"), {
      message: `${prompt} of the user`,
      permission: "full-auto",
      model_class: "test-model",
      spend_chunk_usd: 0,
    });
    said.push(prompt);
    await expect
      .poll(() => model.requests.slice(before).some((body) => JSON.stringify(body).includes(prompt)), {
        timeout: 30_000,
      })
      .toBe(true);
    const sent = JSON.stringify(model.requests.at(-1)?.messages);
    // The words behind the number keep `prompt-1` from being found in `prompt-10 of the user`.
    expect(said.filter((words) => !sent.includes(`${words} of the user`))).toEqual([]);
  }
  const done = () => readFileSync(path.join(folders.root, "log"), "utf8").trim().split("\n");
  // On a slow machine, hardly one came to its end before it was stopped.
  await expect.poll(() => done().length, { timeout: 30_000 }).toBeGreaterThan(5);
  // The work ends before the checks, so that neither the requests nor the log grow while they are
  // compared.
  await service.client.send(at("cancel"));
  await killProcess(service.child, "SIGTERM");
  // Many servers refuse a conversation in which the user's side speaks out of turn.
  for (const { messages } of model.requests) {
    const order = messages.map(({ role }) => role).join(" ");
    // After a command's result or a user's message, an assistant's message has to come before the
    // user speaks again: "user assistant tool user" would fail here.
    expect(order).not.toMatch(/(user|tool) user/);
  }
  // A set keeps the first of equal lines and their order, so a number written twice makes the two
  // lists differ. Gaps are allowed, since a command may be cut off before it writes.
  expect(done()).toEqual([...new Set(done())]);
});

test("an edit that the service was killed right behind counts as done, and can be undone", async () => {
  folders = testFolders();
  const log = path.join(folders.root, "log");
  writeFileSync(log, "0\n");
  const lines = () => readFileSync(log, "utf8");
  // The next number comes from the file, not from the conversation: a log ending in 3 gets an edit
  // that puts 4 behind it.
  model = await startScriptedModel(() => {
    const last = lines().trim().split("\n").at(-1);
    const change = { path: "log", old_text: `${last}\n`, new_text: `${last}\n${Number(last) + 1}\n` };
    return { calls: [["edit_file", change]] };
  });
  const env = { OSTREL_MODELS_URL: model.url };
  let service = await startServiceProcess(folders, env);
  const id = await service.client.createSession("Count", folders.root, { permission: "full-auto" });
  for (let round = 1; round <= 4; round++) {
    const known = lines();
    // Looks again without a real pause, so that the kill comes as close behind the edit as
    // possible.
    while (lines() === known) await pause(0);
    await killProcess(service.child, "SIGKILL");
    // Counted after the kill, since another edit may have landed in between. The first line, 0,
    // was there before.
    const edits = lines().trim().split("\n").length - 1;
    service = await startServiceProcess(folders, env);
    const told = (await service.client.finish(id)).filter((event) => event.type === "diff");
    expect(told.at(-1)?.unified).toContain(`+${edits}\n`);
    const before = model.requests.length;
    await service.client.json(`/v1/orchestrator/sessions/${id}/continue`, {
      message: "Go on",
      permission: "full-auto",
      model_class: "test-model",
      spend_chunk_usd: 0,
    });
    await expect.poll(() => model.requests.length).toBeGreaterThan(before);
    // The first request after the restart has to give each edit in the file one result, also the
    // last one, whose result the kill may have cut off.
    const results = model.requests[before]?.messages.filter(({ role }) => role === "tool");
    expect(results?.map(({ content }) => content)).toEqual(Array(edits).fill("Edited log."));
  }
});

test("an edit of a helper that the service was killed right behind counts as done as well", async () => {
  folders = testFolders();
  const log = path.join(folders.root, "log");
  writeFileSync(log, "0\n");
  const edit: [string, object] = ["edit_file", { path: "log", old_text: "0\n", new_text: "0\n1\n" }];
  // One script answers both agents: the helper is known by its prompt "Count on" as the last
  // message, and the main agent is told to start that helper.
  model = await startScriptedModel(({ messages }) => {
    if (messages.at(-1)?.content === "Count on") return { calls: [edit] };
    return { calls: [["subagent", { subagent: "worker", description: "Count", prompt: "Count on" }]] };
  });
  const env = { OSTREL_MODELS_URL: model.url };
  let service = await startServiceProcess(folders, env);
  const id = await service.client.createSession("Count", folders.root, { permission: "full-auto" });
  while (readFileSync(log, "utf8") === "0\n") await pause(0);
  await killProcess(service.child, "SIGKILL");
  service = await startServiceProcess(folders, env);
  const told = (await service.client.finish(id)).filter((event) => event.type === "diff");
  // Exactly one diff: the helper's edit is neither lost nor told twice.
  expect(told.map(({ unified }) => unified)).toEqual([expect.stringContaining("+1\n")]);
  const before = model.requests.length;
  await service.client.json(`/v1/orchestrator/sessions/${id}/continue`, {
    message: "Go on",
    permission: "full-auto",
    model_class: "test-model",
    spend_chunk_usd: 0,
  });
  await expect.poll(() => model.requests.length).toBeGreaterThan(before);
  // The main agent never got the helper's answer, so its first new request has to carry what the
  // helper had done.
  expect(JSON.stringify(model.requests[before]?.messages)).toContain("[result] Edited log.");
});

test("what others save right after a kill isn't taken for the cut command's", async () => {
  folders = testFolders();
  const { root } = folders;
  const made = path.join(root, "made");
  execFileSync("git", ["init", "-q", "--template="], { cwd: root });
  // The long sleep keeps the command running after its write, so the kill cuts it off in the
  // middle.
  model = await startScriptedModel(() => ({ calls: [["shell", { command: "echo 1 > made; sleep 600" }]] }));
  const env = { OSTREL_MODELS_URL: model.url };
  let service = await startServiceProcess(folders, env);
  const id = await service.client.createSession("Make it", root, { permission: "full-auto" });
  await expect.poll(() => existsSync(made) && readFileSync(made, "utf8")).toBe("1\n");
  await killProcess(service.child, "SIGKILL");
  service = await startServiceProcess(folders, env);
  // Saved through the new service before the events are read, so it could be mistaken for a change
  // of the cut command.
  const mine = { root, path: "mine", content: "mine\n" };
  expect((await service.client.send("/v1/workspace/file", mine, { method: "PUT" })).ok).toBe(true);
  // A change may be told as a diff or as an unclear one; either way just the command's own file
  // may be named.
  const told = (await service.client.finish(id)).flatMap((event) =>
    event.type === "diff" ? event.path : event.type === "unclear_changes" ? event.paths : [],
  );
  expect(told).toEqual(["made"]);
});
