/*
 * Drives hooks from the file on disk to their visible effect: a test writes hooks.json into a
 * project or home folder, sends an event through runHooks or a prompt through checkPrompt, and
 * looks at the decision, the files that commands left behind, or the toasts. Commands are real
 * shell commands, so their output, exit code and working folder are the evidence. What was read of
 * the hooks is remembered for a few seconds, hence each write must be followed by
 * notifyWorkspaceChanged before the next event. Project hooks also need trustRoot first, which
 * some tests leave out on purpose.
 */
import "fake-indexeddb/auto";
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { toasts } from "../../app/notices/notices.ts";
import type { TarnwickBridge } from "../../lib/bridge.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { setOrchestratorOverride } from "../../services/orchestrator/baseUrl.ts";
import { registerRoot } from "../../services/orchestrator/workspace.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import { launchCloudAgent } from "../cloudAgent.ts";
import { setCustomizationEnabled } from "../customizations.ts";
import { createFleet } from "../fleet/fleet.ts";
import { lastAgentError } from "../session/record.ts";
import { testProject } from "../testing/testProject.ts";
import type { AgentSession } from "../types.ts";
import { checkPrompt } from "./checkPrompt.ts";
import { turnHook } from "./hookSwitches.ts";
import {
  agreeToHook,
  describeHook,
  enumerateHooks,
  type HookEntry,
  hasHooks,
  hasUntrustedHooks,
} from "./hooksFile.ts";
import { runHooks } from "./runHooks.ts";
import { watchOpenedFolders } from "./workspaceOpen.ts";

/**
 * The helpers below read `project.root` at each call rather than keeping it, since one test puts
 * another folder in its place halfway.
 */
const project = testProject({ "a.txt": "" });
// Empties only the user's .tarnwick file. Tests that write .cursor/hooks.json in the home folder
// have to empty it themselves at their end.
beforeEach(() => userHooks({}));

type Hooks = Record<string, object[]>;
/**
 * Replaces the user's whole file, so hooks from an earlier call are gone. Without the
 * notification, the list read up to 3000 ms ago would still be in force.
 */
const userHooks = (hooks: Hooks) => {
  writeFiles(project.shell.home, { ".tarnwick/hooks.json": JSON.stringify({ hooks }) });
  notifyWorkspaceChanged();
};
/**
 * Takes both forms of the file: a list is written bare, each definition naming its own event, and
 * an object goes under `hooks`, keyed by event.
 */
const projectHooks = (hooks: Hooks | object[]) => {
  const text = JSON.stringify(Array.isArray(hooks) ? hooks : { hooks });
  writeFiles(project.root, { ".tarnwick/hooks.json": text });
  notifyWorkspaceChanged();
};
const run = (event: string, payload: Record<string, unknown> = {}) =>
  runHooks(event, payload, { cwd: project.root });

test("hooks get the event on their input, run in the folder, the user's first, and add context", async () => {
  trustRoot(project.root);
  // The subject here is the prompt, "hello": `^other` doesn't match it, so "no" must be missing
  // from the result. "(" is no valid expression, and such a matcher lets its hook run. The last
  // two replies spell the same field in both accepted ways.
  projectHooks([
    { event: "beforeSubmitPrompt", command: "pwd" },
    { event: "beforeSubmitPrompt", command: "echo no", matcher: "^other" },
    { event: "beforeSubmitPrompt", command: 'echo \'{"additionalContext":"said"}\'', matcher: "(" },
    { event: "beforeSubmitPrompt", command: 'echo \'{"additional_context":"added"}\'' },
  ]);
  // Written after the project's hooks, yet expected first. `cat` saves what came on the input, and
  // "first" isn't JSON, so it counts as context.
  userHooks({ beforeSubmitPrompt: [{ command: "echo first; cat >seen.json" }] });
  expect(await run("beforeSubmitPrompt", { prompt: "hello" })).toEqual({
    allow: true,
    permission: "allow",
    ran: true,
    additionalContext: `first\n\n${project.root}\n\nsaid\n\nadded`,
  });
  // The relative name seen.json turns up in the project's folder, which shows where the user's
  // hook ran as well as what it was given.
  expect(JSON.parse(readFileSync(path.join(project.root, "seen.json"), "utf8"))).toEqual({
    hook_event_name: "beforeSubmitPrompt",
    prompt: "hello",
  });
});

test("the project's hooks follow an agent in its own copy, committed or not", async () => {
  trustRoot(project.root);
  const copy = path.join(project.root, ".tarnwick/worktrees/one");
  // The copy's own file holds no hooks, so whatever runs there must come from the project's file.
  writeFiles(copy, { ".tarnwick/hooks.json": "{}" });
  await registerRoot(copy);
  projectHooks({ postToolUse: [{ command: "pwd" }] });
  // `pwd` prints plain text, which comes back as context and so tells in which folder the command
  // ran.
  expect(await runHooks("postToolUse", {}, { cwd: copy })).toMatchObject({ additionalContext: copy });
  // The scripts exist in the project but not in the copy. The hook has to call them where they lie
  // and still work in the copy.
  writeFiles(project.root, { ".tarnwick/where.sh": "pwd", "hooks/where.sh": "pwd" });
  // Bare, in double quotes, and in single quotes with an argument behind: the path is replaced
  // inside the command, so quotes and the rest must survive that.
  for (const command of ["sh .tarnwick/where.sh", 'sh "./hooks/where.sh"', "sh './.tarnwick/where.sh' x"]) {
    projectHooks({ postToolUse: [{ command }] });
    // Agreement is kept by event and command text, so each new command needs its own yes.
    agreeToHook("postToolUse", { command }, project.root);
    expect(await runHooks("postToolUse", {}, { cwd: copy })).toMatchObject({ additionalContext: copy });
  }
});

// A row holds the title, the hook, and the expected `allow` and `userMessage`. `answer` is no part
// of the hook: it is what the model says to a prompt hook. Exit code 2 is a refusal, while any
// other failure refuses only with `failClosed`. In the row with two JSON objects, {"command":"ls"}
// names no decision and must be passed over.
test.each([
  ["exit 2 refuses", { command: "exit 2" }, false, "Blocked by hook (beforeShellExecution)."],
  ["a reply refuses", { command: `echo '{"decision":"block","reason":"No."}'` }, false, "No."],
  ["a failure is ignored", { command: "exit 1" }, true, undefined],
  [
    "a failure refuses when it must not pass",
    { command: "exit 1", failClosed: true },
    false,
    "Hook failed (failClosed): beforeShellExecution.",
  ],
  [
    "a time-out likewise",
    { command: "sleep 5", timeout: 50, failClosed: true },
    false,
    "Hook failed (failClosed): beforeShellExecution.",
  ],
  [
    "a policy refuses",
    { prompt: "No deletes", answer: 'Well: {"permission":"deny","userMessage":"Policy."}' },
    false,
    "Policy.",
  ],
  [
    "a policy refuses, and explains it with what it has seen",
    {
      prompt: "x",
      answer: '{"permission":"deny","userMessage":"No."}\n\nThe event {"command":"ls"} breaks it.',
    },
    false,
    "No.",
  ],
  [
    "a policy that names no permission has not allowed",
    { prompt: "x", answer: '{"allow": false}', failClosed: true },
    false,
    "Hook failed (failClosed): beforeShellExecution.",
  ],
  [
    "a policy that answers in prose has not allowed",
    { prompt: "x", answer: "Deny.", failClosed: true },
    false,
    "Hook failed (failClosed): beforeShellExecution.",
  ],
])("%s", async (_, { answer, ...hook }: Record<string, unknown>, allow, userMessage) => {
  // Has to be in place before the event is raised, since the prompt hook asks the model during
  // that run.
  if (answer) project.gateway.answers = [answer as string];
  // The same hook stands under an event that can be refused and under one that can't, to compare
  // the two.
  userHooks({ beforeShellExecution: [hook], afterFileEdit: [hook] });
  const result = await run("beforeShellExecution", { command: "ls" });
  expect([result.allow, result.userMessage]).toEqual([allow, userMessage]);
  // After the fact there is nothing to refuse.
  if (!answer) expect(await run("afterFileEdit")).toMatchObject({ allow: true });
});

test("a stranger's folder runs nothing until it is trusted, and single hooks can be switched off", async () => {
  projectHooks({ afterFileEdit: [{ command: "touch ran" }] });
  // `hasHooks` counts only hooks that would run, and `hasUntrustedHooks` tells that trust alone is
  // missing. Trusting the folder must turn both answers round.
  expect([await hasHooks("afterFileEdit", project.root), await hasUntrustedHooks(project.root)]).toEqual([
    false,
    true,
  ]);
  expect((await run("afterFileEdit")).ran).toBe(false);
  trustRoot(project.root);
  expect([await hasHooks("afterFileEdit", project.root), await hasUntrustedHooks(project.root)]).toEqual([
    true,
    false,
  ]);
  // With `false`, hooks that are off are listed too. The id is made of source, event and place in
  // the list, hence #0 for the first one.
  const [hook] = await enumerateHooks(false, project.root);
  expect(hook).toMatchObject({ id: "project:afterFileEdit#0", path: ".tarnwick/hooks.json" });
  // Switches by place, the older way of keeping a switch, which must still hold.
  setCustomizationEnabled({ kind: "hook", id: "project:afterFileEdit#0" }, false, project.root);
  expect((await run("afterFileEdit")).ran).toBe(false);
  // Neither of the two runs may have started `touch ran`, before trust or after the switch.
  expect(existsSync(path.join(project.root, "ran"))).toBe(false);
});

test("a switched-off hook keeps its switch to itself, wherever hooks stand", async () => {
  trustRoot(project.root);
  // The guard will stand in two files with the same command, so only the path tells its two
  // entries apart.
  const [noisy, guard] = [{ command: "echo noisy" }, { command: "exit 2" }];
  const hooksIn = (file: string, ...hooks: object[]) => {
    writeFiles(project.root, { [file]: JSON.stringify({ hooks: { beforeSubmitPrompt: hooks } }) });
    notifyWorkspaceChanged();
  };
  // Lists hooks in force as path and command, leaving out ids, because those change with a hook's
  // place.
  const runs = async () =>
    (await enumerateHooks(true, project.root)).map(({ path, def }) => `${path} ${def.command}`);
  hooksIn(".tarnwick/hooks.json", noisy, guard);
  hooksIn(".cursor/hooks.json", guard);
  expect(await runs()).toHaveLength(3);
  const [first] = await enumerateHooks(false, project.root);
  // The switch is kept under path and content, ".tarnwick/hooks.json beforeSubmitPrompt: echo
  // noisy", not under #0.
  turnHook(first as HookEntry, false, project.root);
  const guards = [".tarnwick/hooks.json exit 2", ".cursor/hooks.json exit 2"];
  expect(await runs()).toEqual(guards);
  // The guard moves up to #0, the place that the noisy hook had. Were the switch tied to the
  // place, the guard would now be off.
  hooksIn(".tarnwick/hooks.json", guard);
  expect(await runs()).toEqual(guards);
  // The noisy hook comes back at #1 and must still be off, since its content is what was switched.
  hooksIn(".tarnwick/hooks.json", guard, noisy);
  expect(await runs()).toEqual(guards);
  turnHook(first as HookEntry, true, project.root);
  expect(await runs()).toHaveLength(3);
  writeFiles(project.root, { ".cursor/hooks.json": "{}" });
});

test("the user's own hooks start nothing that lies in a stranger's folder", async () => {
  // `./format` is whatever script lies in the working folder, so running this hook in a folder
  // means running that folder's code.
  userHooks({ afterFileEdit: [{ command: "sh ./format" }] });
  const clone = path.join(project.root, "clone");
  writeFiles(clone, { "a.txt": "" });
  await registerRoot(clone);
  // The order matters: the project is trusted in the first round, so the second shows that a
  // registered clone inside it doesn't inherit that trust.
  for (const folder of [project.root, clone]) {
    // By now, the clone lies in a trusted folder.
    writeFiles(folder, { format: "touch formatted" });
    const formats = async () => {
      await runHooks("afterFileEdit", {}, { cwd: folder });
      return existsSync(path.join(folder, "formatted"));
    };
    // Before trust, the hook starts in an empty folder, finds no ./format there and leaves no
    // "formatted" behind.
    expect([await hasUntrustedHooks(folder), await formats()]).toEqual([true, false]);
    trustRoot(folder);
    expect([await hasUntrustedHooks(folder), await formats()]).toEqual([false, true]);
  }
});

test("the hooks of a folder on a host run there, and the user's own here", async () => {
  // The address names a host but ends in the project's path, so what commands write "there" can be
  // read from this disk.
  const folder = `ssh://ada@devbox${project.root}`;
  trustRoot(folder);
  projectHooks({
    beforeSubmitPrompt: [{ command: "cat >there.json; pwd; exit 2" }],
    afterFileEdit: [{ command: "sleep 5", timeout: 50 }],
  });
  // The path is absolute because the command won't run in the home folder, and a relative file
  // would vanish with its working folder.
  const own = `pwd >'${project.shell.home}/where.txt'`;
  userHooks({ beforeSubmitPrompt: [{ command: own }] });
  // Commands for a host don't pass through the bridge, so the calls seen here are those that ran
  // on this computer.
  const runCommand = vi.spyOn((getDesktopBridge() as TarnwickBridge).hooks, "run");
  setOrchestratorOverride(project.workspace.url, folder);
  try {
    // The quote and the backslash would be mangled by careless shell quoting on the way to the
    // host.
    const result = await runHooks("beforeSubmitPrompt", { prompt: "it's \\n" }, { cwd: folder });
    expect(result).toMatchObject({ ran: true, allow: false });
    // A time-out on the host has to end as a failed hook, not as an exception.
    expect((await runHooks("afterFileEdit", {}, { cwd: folder })).ran).toBe(true);
  } finally {
    setOrchestratorOverride(project.workspace.url);
  }
  // Matched by part, since shell text that enters an empty folder stands before the command.
  expect(runCommand.mock.calls.map(([{ command }]) => command)).toEqual([expect.stringContaining(own)]);
  // One that formats "." must not go through the home folder.
  const where = readFileSync(path.join(project.shell.home, "where.txt"), "utf8").trim();
  // Rules out the home folder and also those above it.
  expect(project.shell.home.startsWith(where)).toBe(false);
  // The empty folder is removed as soon as the command's shell exits.
  expect(existsSync(where)).toBe(false);
  expect(JSON.parse(readFileSync(path.join(project.root, "there.json"), "utf8"))).toMatchObject({
    prompt: "it's \\n",
  });
});

test("opening a folder with hooks asks once, and runs them after a yes", async () => {
  projectHooks({ workspaceOpen: [{ command: "cat >opened" }] });
  // Says yes only to folders whose name ends in "-yes", so one function plays both answers.
  const ask = vi.fn(async (folder: string) => folder.endsWith("-yes"));
  setWorkspaceRoot("");
  const stop = watchOpenedFolders(ask);
  setWorkspaceRoot(project.root);
  await vi.waitFor(() => expect(ask).toHaveBeenCalledWith(project.root, expect.stringContaining("hooks")));
  // Leaves the folder and opens it again after the refusal. The count of two calls further down
  // includes the second folder, so this must not ask anew.
  setWorkspaceRoot("");
  setWorkspaceRoot(project.root);

  const refused = project.root;
  project.root = `${refused}-yes`;
  projectHooks({ workspaceOpen: [{ command: "cat >opened" }] });
  setWorkspaceRoot(project.root);
  // The payload saved by `cat` shows both that the hook ran after the yes and that it was told the
  // folder.
  await vi.waitFor(() =>
    expect(readFileSync(path.join(project.root, "opened"), "utf8")).toContain(`"root":"${project.root}"`),
  );
  expect(ask).toHaveBeenCalledTimes(2);
  expect(existsSync(path.join(refused, "opened"))).toBe(false);
  stop();
  setWorkspaceRoot("");
});

test("hooks written for another editor get its seconds, and their script beside the file", async () => {
  const write = (hooks: Hooks) => {
    writeFiles(project.shell.home, { ".cursor/hooks.json": JSON.stringify({ hooks }) });
    notifyWorkspaceChanged();
  };
  // The script takes 0.2 seconds. A timeout of 30 read as milliseconds would end it before it
  // could refuse.
  writeFiles(project.shell.home, {
    ".cursor/hooks/guard.sh": `sleep 0.2; echo '{"decision":"block","user_message":"Guarded."}'`,
  });
  for (const command of ["sh ./hooks/guard.sh", 'sh "./hooks/guard.sh"']) {
    write({ beforeSubmitPrompt: [{ command, timeout: 30 }] });
    expect(await run("beforeSubmitPrompt")).toMatchObject({ allow: false, userMessage: "Guarded." });
  }
  // The shell can't find this script and fails with a code other than 2. Without `failClosed` the
  // prompt passes, but the user has to be told.
  write({ beforeSubmitPrompt: [{ command: "./hooks/missing.sh" }] });
  expect((await run("beforeSubmitPrompt")).allow).toBe(true);
  expect(toasts.get().at(-1)?.text).toContain(
    "it has checked nothing: ./hooks/missing.sh (~/.cursor/hooks.json)",
  );
  write({});
});

test("the user learns once that guards which a subagent or skill brings don't run", async () => {
  trustRoot(project.root);
  const guarded = "---\ndescription: x\nhooks:\n  PreToolUse:\n    - matcher: Bash\n---\n";
  // plain.md only mentions the word "hooks" in its description and must not be named in the
  // message.
  writeFiles(project.root, {
    ".tarnwick/agents/reader.md": guarded,
    ".claude/skills/careful/SKILL.md": guarded,
    ".tarnwick/agents/plain.md": "---\ndescription: hooks\n---\n",
  });
  notifyWorkspaceChanged();
  const said = () => toasts.get().filter(({ text }) => String(text).includes("don't run here"));
  // Toasts from before stay in the list, so the test counts what is added.
  const before = said().length;
  await checkPrompt("hello", "build", project.root);
  await vi.waitFor(() => expect(said()).toHaveLength(before + 1));
  expect(said().at(-1)?.text).toContain(
    ".tarnwick/agents/reader.md and .claude/skills/careful/SKILL.md don't run here",
  );
});

test("a guard runs beside comments, and the user learns of one that can't be read or sees no agent", async () => {
  // Takes raw text, since comments and broken JSON couldn't be written through JSON.stringify.
  const write = (text: string) => {
    writeFiles(project.shell.home, { ".cursor/hooks.json": text });
    notifyWorkspaceChanged();
  };
  const said = () => toasts.get().at(-1)?.text;
  // The comment and the comma before the closing bracket are no strict JSON, yet the guard must
  // still refuse.
  write('{"hooks":{"beforeSubmitPrompt":[{"command":"exit 2"}, // No secrets.\n]}}');
  await expect(checkPrompt("hello", "build", project.root)).rejects.toThrow("Blocked by hook");
  const inCloud = launchCloudAgent({ prompt: "hello", repoUrl: "github.com/a/b" }, { folder: project.root });
  await expect(inCloud).rejects.toThrow("Blocked by hook");
  // The first text lacks its last brace. The second is valid JSON, but has an object where a list
  // of hooks belongs.
  for (const [text, fault] of [
    ['{"hooks":{"beforeSubmitPrompt":[{"command":"exit 2"}]}', "it isn't valid"],
    ['{"hooks":{"beforeSubmitPrompt":{"command":"exit 2"}}}', "beforeSubmitPrompt must be a list"],
  ] as const) {
    write(text);
    expect(await checkPrompt("hello", "build", project.root)).toBe("");
    expect(said()).toContain(
      `~/.cursor/hooks.json don't run, so a guard there has checked nothing: ${fault}`,
    );
  }
  // The first two are never raised here, and the third is raised only for commands that the user
  // types.
  const events = ["preToolUse", "subagentStart", "beforeShellExecution"];
  write(
    JSON.stringify({ hooks: Object.fromEntries(events.map((event) => [event, [{ command: "exit 2" }]])) }),
  );
  await checkPrompt("hello", "build", project.root);
  expect(said()).toContain(
    "preToolUse and subagentStart and beforeShellExecution (~/.cursor/hooks.json) don't look at what agents do",
  );
  // An unchanged complaint must not be repeated with each prompt.
  const count = toasts.get().length;
  await checkPrompt("once more", "build", project.root);
  expect(toasts.get()).toHaveLength(count);
  // With `failClosed`, a guard that can't see agents stops the prompt instead of merely being
  // reported.
  write('{"hooks":{"preToolUse":[{"command":"exit 2","failClosed":true}]}}');
  const sent = () => checkPrompt("hello", "build", project.root);
  const refusal = "preToolUse (~/.cursor/hooks.json) must see what agents do";
  await expect(sent()).rejects.toThrow(refusal);
  // Plans, automations and loops pass no composer.
  trustRoot(project.root);
  // A launch through the fleet starts from no prompt box, so the refusal has to show up as the
  // session's error.
  const fleet = createFleet([]);
  const id = await fleet.launch("Tidy up", { workspaceRoot: project.root });
  await vi.waitFor(() =>
    expect(lastAgentError(fleet.sessions.getOpen(id) as AgentSession)).toContain(refusal),
  );
  fleet.dispose();
  // Switching the guard off is the way out: the same prompt then passes.
  setCustomizationEnabled({ kind: "hook", id: "user:preToolUse#0" }, false);
  expect(await sent()).toBe("");
  write("{}");
});

test("of a guard for typed commands, the user learns that it holds no agent back, and agents still work", async () => {
  // `failClosed` alone doesn't stop agents here: in the user's .tarnwick file, a hook for this
  // event is taken as meant for typed commands, which it does see.
  userHooks({ beforeShellExecution: [{ command: "./no-rm.sh", matcher: "rm ", failClosed: true }] });
  expect(await checkPrompt("hello", "build", project.root)).toBe("");
  expect(toasts.get().at(-1)?.text).toMatch(
    /^Your hooks for beforeShellExecution \(~\/\.tarnwick\/hooks\.json\) don't look at what agents do here.*deny rules/,
  );
  userHooks({});
});

// The second row nests its command under `hooks`, where it isn't looked for, so the hook counts as
// having none.
test.each([
  ["preToolUse", { command: "true" }, "Never runs"],
  ["stop", { hooks: [{ command: "true" }] }, "Never runs"],
  ["stop", { command: "true" }, "Command"],
])("a hook for %s with %j is listed as: %s", (event, def, kind) => {
  expect(describeHook({ event, def: def as object }).kind).toBe(kind);
});
