/** The application asks the practice model in its own words: the requests are made where the window makes them. */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createHookFromDescription } from "../../src/agents/commands/authoring/createHook.ts";
import {
  createCursorRule,
  createRule,
  createSkill,
  createSubagent,
} from "../../src/agents/commands/authoring/guidanceFiles.ts";
import { runBuiltinRuleCommand } from "../../src/agents/commands/authoring/ruleCommands.ts";
import { AUTHORING_COMMANDS } from "../../src/agents/commands/builtin/authoring.ts";
import { initCommand } from "../../src/agents/commands/builtin/init.ts";
import { runPromptHook } from "../../src/agents/hooks/runHooks.ts";
import { classifyCommandSafety } from "../../src/agents/permissions/gate.ts";
import type { AgentSession } from "../../src/agents/types.ts";
import { buildMailReplyPrompt } from "../../src/comms/mail/compose/replyPrompt.ts";
import type { HomeHost } from "../../src/home/operations/homeHost.ts";
import { compactSession } from "../../src/home/operations/sessionCommands.ts";
import { splitPlan } from "../../src/home/plans/lanes.ts";
import { buildSettings } from "../../src/lib/buildSettings.ts";
import { shorten } from "../../src/lib/shorten.ts";
import { REVIEW_INSTRUCTION } from "../../src/scm/pullRequests/aiReview.ts";
import { updateAccount } from "../../src/services/account.ts";
import { chatOnce } from "../../src/services/controlPlane/chat.ts";
import { foldImagesIntoMessage } from "../../src/services/controlPlane/index.ts";
import { commitMessageFor, generateCommitMessage } from "../../src/services/git/commitMessage.ts";
import { getNextCommitDiff } from "../../src/services/git/diff.ts";
import { generatePullRequestText } from "../../src/services/git/pullRequestText.ts";
import {
  createRepository,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../src/services/testing/localService.ts";
import { memoryStorage } from "../../src/services/testing/memoryStorage.ts";
import { setWorkspaceRoot } from "../../src/services/workspace/root.ts";
import { describedCommand } from "../../src/workbench/terminal/describedCommand.ts";
import { compactConversation } from "../../tarnwick-orchestrator/agent/compaction.ts";
import { emptyHistory } from "../../tarnwick-orchestrator/agent/history.ts";
import { startTestControlPlane, type TestControlPlane } from "../testing/testControlPlane.ts";

// Static imports are evaluated before this line runs, so the stub reaches only code that looks up
// localStorage when it is called, not code that reads it while loading.
vi.stubGlobal("localStorage", memoryStorage());
let cloud: TestControlPlane;
let workspace: TestWorkspace;
let root: string;
/**
 * Raised before use, so the first repository is project1 and no two tests of this file share a
 * folder.
 */
let count = 0;
// The order matters: the address exists only once the control plane runs, and the token comes from
// signing up there. Both servers then serve the whole file, so what one test leaves in them is
// still there for the next.
beforeAll(async () => {
  cloud = await startTestControlPlane();
  workspace = await startTestWorkspace();
  buildSettings.controlPlaneBase = cloud.url;
  updateAccount({ apiToken: (await cloud.signUp("Ada")).apiToken });
});
afterAll(async () => {
  await workspace.close();
  await cloud.close();
});
// Runs before each row of a table too. As root changes every time, a test has to look it up while
// it runs; a table row is built earlier, when root has no value yet.
beforeEach(() => {
  const readme = "# Shop\n";
  root = createRepository(workspace, `project${++count}`, { "README.md": readme, "src/total.ts": "1;\n" });
  setWorkspaceRoot(root);
});
const read = (file: string) => readFileSync(path.join(root, file), "utf8");
/**
 * If no command has this name, the optional call in the table below does nothing, and the test
 * fails on reading a file that was not written.
 */
const prompt = AUTHORING_COMMANDS.find(({ name }) => name === "create-prompt");

// A line is judged as a whole: ls alone would pass, but not with rm behind it, and cat only reads
// until its output is sent into a file.
test.each([
  ["git status && ls -la", "allow"],
  ["npm test", "allow"],
  ["ls; rm -rf build", "ask"],
  ["cat a > b", "ask"],
  ["git push", "ask"],
])("%s: %s", async (command, decision) => {
  expect(await classifyCommandSafety(command)).toBe(decision);
});

// The first two rows share one policy and differ in the command, so an answer drawn from the
// policy alone would fail one of them.
test.each([
  ["Deny pushing to git. Allow the rest.", "git push origin main", "deny"],
  ["Deny pushing to git. Allow the rest.", "git status", "allow"],
  ['Ask before anything that contains "sudo".', "sudo ls", "ask"],
])("policy “%s” for %s: %s", async (policy, command, permission) => {
  const input = { hook_event_name: "beforeShellExecution", command };
  // The decision is looked for with its quotes, as a complete JSON string. The word “Deny” in the
  // policy could not satisfy this, and the name of the field around the decision is left open.
  expect(JSON.stringify(await runPromptHook({ prompt: policy }, input))).toContain(`"${permission}"`);
});

// Each row gives a label, the action, the file it must leave and a pattern for its text. The
// actions are functions, so they run after beforeEach has set the root. In “tidy tidy imports” the
// first word becomes the file name and the rest the description.
test.each<[string, () => unknown, string, RegExp]>([
  [
    "a rule",
    () => createRule("use tabs"),
    ".tarnwick/rules/use-tabs.mdc",
    /alwaysApply: true\n---\n\n# Use tabs/,
  ],
  [
    "a rule of another editor",
    () => createCursorRule("use tabs"),
    ".cursor/rules/use-tabs.mdc",
    /# Use tabs/,
  ],
  [
    "a skill",
    () => createSkill("release the app"),
    ".tarnwick/skills/release-the-app/SKILL.md",
    /name: "release-the-app"\ndescription/,
  ],
  [
    "a subagent",
    () => createSubagent("check links"),
    ".tarnwick/agents/check-links.md",
    /name: "check-links"/,
  ],
  [
    "a command",
    () => prompt?.run({ args: "tidy tidy imports" } as never),
    ".tarnwick/commands/tidy.md",
    /description: "Tidy imports\."[\s\S]*\$ARGUMENTS/,
  ],
  ["a guide", () => initCommand.run({ args: "" } as never), "AGENTS.md", /^# /],
  [
    "a hook",
    () => createHookFromDescription("run `npm run format` after each edit"),
    ".tarnwick/hooks.json",
    /afterFileEdit[\s\S]*npm run format/,
  ],
])("writes %s", async (_what, write, file, expected) => {
  // The actions return unknown; await takes a plain value as well as a promise, so the file is
  // read once either kind has finished.
  await write();
  expect(read(file)).toMatch(expected);
});

test("makes one skill of old rules", async () => {
  // One source has front matter and the other is plain text. The pattern at the end also fixes
  // their order: the rule first, then AGENTS.md.
  writeFiles(root, {
    ".tarnwick/rules/a.mdc": "---\ndescription: x\n---\nUse tabs",
    "AGENTS.md": "No semicolons",
  });
  await runBuiltinRuleCommand("/migrate-to-skills");
  expect(existsSync(path.join(root, ".tarnwick/skills/migrated/SKILL.md"))).toBe(true);
  expect(read(".tarnwick/skills/migrated/SKILL.md")).toMatch(/Use tabs[\s\S]*No semicolons/);
});

test("texts for commits, pull requests and reviews come from the diff", async () => {
  const added = "export function total(prices: number[]) {\n  console.log(prices);\n}\n";
  // The old line “1;” stays in front, so the change to this file is the added function alone. Its
  // console.log is what the review further down has to notice.
  writeFiles(root, { "src/total.ts": `1;\n${added}`, "NEWS.md": "# News\n" });
  const commit = await generateCommitMessage(root);
  expect(commit).toMatch(/^feat: .*total\.ts/);
  expect(commit).toContain("- Add total to src/total.ts");
  const { title, body } = await generatePullRequestText(root);
  expect(title).toContain("total.ts");
  expect(body).toMatch(/^## Summary\n\n- [\s\S]*\n\n## Testing\n\n- /);
  // The review is asked for directly with the application's own instruction, and the diff goes in
  // a separate user message.
  const review = await chatOnce([
    { role: "system", content: REVIEW_INSTRUCTION },
    { role: "user", content: `Diff:\n\n${await getNextCommitDiff(root)}` },
  ]);
  expect(review).toContain("`src/total.ts` leaves debug output");
  // An agent's own edits, two of them in one file.
  const edits = "--- /dev/null\n+++ b/a.ts\n@@ -0,0 +1 @@\n+1\n--- a/a.ts\n+++ b/a.ts\n@@ -1 +1 @@\n-1\n+2\n";
  // The diff is handed over here instead of being taken from the repository. a.ts is first created
  // and then changed in it, and together that must still read as one added file.
  expect(await commitMessageFor(["a.ts"], root, edits)).toBe("feat: add a.ts");
  const move = "--- a/b.ts\n+++ /dev/null\n@@ -1 +0,0 @@\n-1\n--- /dev/null\n+++ b/c.ts\n@@ -0,0 +1 @@\n+1\n";
  // Four sections name three files: a.ts twice, b.ts removed and c.ts added. The list of paths is
  // empty, so the count of 3 has to come from the diff.
  expect(await commitMessageFor([], root, edits + move)).toMatch(/^feat: update 3 files\n/);
});

test("a plan becomes at most five lanes, those with a common file one after the other", async () => {
  // Six steps are one more than the limit of lanes. The expected goals begin with steps 1, 3 and
  // 5, so the steps are taken in pairs.
  const steps = ["Write api.ts", "Write form.tsx", "Test api.ts", "Docs", "Style", "Ship"];
  const lanes = await splitPlan(`# Login\n${steps.map((step, i) => `${i + 1}. ${step}`).join("\n")}`);
  expect(lanes?.map(({ goal }) => goal.split("\n")[0])).toEqual(["Write api.ts", "Test api.ts", "Style"]);
  // The second lane begins with “Test api.ts” and waits for the first, which writes that file. The
  // third shares no file with them and may start at once.
  expect(lanes?.map(({ depends_on }) => depends_on.length)).toEqual([0, 1, 0]);
});

test("a conversation is summed up, for a new one and for a full window", async () => {
  const session = { id: "a", title: "Fix login", goal: "Fix login", events: [] } as unknown as AgentSession;
  let launched = "";
  const fleet = {
    agents: [session],
    open: async () => session,
    launch: async (goal: string) => {
      launched = goal;
      return "b";
    },
  };
  await compactSession({ fleet, selected: "a", select: () => {} } as unknown as HomeHost);
  expect(launched).toContain("Goal: Fix login");

  // Each message has a little over 100 characters, so the 40 together have more than 4000, well
  // above the limit of 1000 passed below.
  const said = Array.from({ length: 40 }, (_, n) => ({
    role: "user" as const,
    content: `${n} ${"word ".repeat(20)}`,
  }));
  const texts = { keep: () => "/conversation/a.txt", cut: shorten };
  // The last argument is how the compaction reaches a model: its text goes to the practice model
  // as a single user message. The kept text gets a fixed path, so nothing is written to disk here.
  const shorter = await compactConversation(emptyHistory(said), 1000, texts, (text) =>
    chatOnce([{ role: "user", content: text }]),
  );
  expect(shorter.length).toBeLessThan(said.length);
  expect(JSON.stringify(shorter[0])).not.toContain("find an instruction");
});

test("replies to mail, names commands and describes images", async () => {
  const message = {
    from: { name: "Bo", address: "bo@example.org" },
    subject: "Lunch",
    text: "Lunch at noon?",
  };
  const reply = await chatOnce(
    buildMailReplyPrompt(message as never, { name: "Ada", email: "ada@example.org" }, "say yes"),
  );
  const command = await describedCommand("list the files");
  const images = [
    {
      mediaType: "image/png",
      data: "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=",
    },
  ];
  const described = await foldImagesIntoMessage("See this", images as never);
  // One check for three different requests: none of the answers may contain either phrase,
  // whatever else it says.
  for (const text of [reply, command, described]) expect(text).not.toMatch(/find an instruction|unavailable/);
  // The anchor at the start demands a bare command; a sentence or a code fence in front of it
  // would fail.
  expect(command).toMatch(/^(?:ls|find)/);
});
