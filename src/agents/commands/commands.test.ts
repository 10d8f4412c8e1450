/*
 * Tests the commands through the folder's public index, against a project on disk and a model
 * gateway whose answers are set beforehand. Built-in commands run through composer(), which
 * dispatches a text to a host that records choices; custom commands, skills and rule commands are
 * called directly. Answers are used up in order and prompts are kept in gateway.asked, so the
 * order of calls within a test matters. Many checks then read the files that were written.
 */
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import path from "node:path";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { DEFAULT_SETTINGS, loadSettings, saveSettings } from "../../services/settings/appSettings.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { testProject } from "../testing/testProject.ts";
import {
  applySkillMode,
  dispatchSlashCommand,
  expandCustomCommand,
  expandPromptSkill,
  getSkillMode,
  loadPinnedSkills,
  parseSkillInvocation,
  runActionSkill,
  runBuiltinRuleCommand,
  SLASH_COMMANDS,
  type SlashCommandHost,
  setSkillMode,
  togglePinnedSkill,
} from "./index.ts";

const project = testProject({ "package.json": '{"name":"app"}' });
// The Remote Control test saves settings, so each test starts from the defaults again.
beforeEach(() => saveSettings(DEFAULT_SETTINGS));
/**
 * Reads from the disk itself, so a command that reports a file without writing it fails the test.
 */
const fileText = (name: string) => readFileSync(path.join(project.root, name), "utf8");

/** A composer that keeps what commands choose. */
function composer(more: Partial<SlashCommandHost> = {}) {
  // Setters write into this object and getters read from it, so a later command sees what an
  // earlier one chose. Fields given in "more" replace the defaults below.
  const chosen = { mode: "build", model: "auto", permission: "default-approvals", effort: "auto" };
  const host: SlashCommandHost = {
    getMode: () => chosen.mode,
    setMode: (mode) => Object.assign(chosen, { mode }),
    currentModelId: () => chosen.model,
    setModelId: (model) => Object.assign(chosen, { model }),
    currentPermission: () => chosen.permission,
    setPermission: (permission) => Object.assign(chosen, { permission }),
    currentEffort: () => chosen.effort,
    setEffort: (effort) => Object.assign(chosen, { effort }),
    openMarketplace: vi.fn(),
    copyText: () => true,
    // Echoes the query, so a test can tell which words reached the search.
    searchWorkspace: (query) => `a.ts:1:${query}`,
    lastRequestId: () => null,
    ...more,
  };
  return { chosen, run: (text: string) => dispatchSlashCommand(text, host) };
}

test("every word leads to one command", () => {
  // Compared in lower case because commands are found in any letter case: two aliases that differ
  // only in case would clash.
  const words = SLASH_COMMANDS.flatMap(({ name, aliases = [] }) => [name, ...aliases]).map((w) =>
    w.toLowerCase(),
  );
  // Adding or removing a built-in command means changing this number too.
  expect(SLASH_COMMANDS).toHaveLength(43);
  expect(words).toHaveLength(new Set(words).size);
});

/**
 * The selection is a lone space, which counts as nothing selected, so /explain quotes the full
 * text. That text holds a fence of three backticks, so the quote around it needs four.
 */
const editor = { path: "src/a.md", language: "markdown", selection: " ", full: "```sh\nls\n```" };

// Passthrough means the text is no command and is left to the caller. The /plan rows show both
// results of a mode command: a bare name only switches, while a task, trimmed at its ends but with
// its inner line breaks kept, is submitted.
test.each([
  ["/help/x", { kind: "passthrough" }],
  ["/", { kind: "passthrough" }],
  ["/nothing", { kind: "passthrough" }],
  ["/HELP /branch", { kind: "info", title: "/fork", body: expect.stringContaining("Aliases: /branch") }],
  ["/? nothing", { kind: "notice", message: 'No slash command named "/nothing". Type /help to list them.' }],
  ["/plan", { kind: "notice", message: "Switched to Plan mode." }],
  ["/plan\na new\nhome ", { kind: "submit", goal: "a new\nhome", mode: "plan" }],
  ["/auto-run maybe", { kind: "notice", message: "Usage: /auto-run [on|off|status]" }],
  ["/autorun", { kind: "notice", message: "Auto-run is OFF (autonomy: Default Approvals)." }],
  ["/model no such", { kind: "notice", message: 'No model matches "no such". Try /model to list them.' }],
  ["/fork", { kind: "notice", message: "Open a session first, then /fork to branch it." }],
  ["/resume", { kind: "notice", message: "No sessions to resume yet." }],
  ["/grep todo", { kind: "info", title: "Search: todo", body: "a.ts:1:todo" }],
  ["/explain", { kind: "submit", mode: "ask", goal: expect.stringContaining("````markdown\n```sh") }],
  ["/mcp login", { kind: "notice", message: 'No MCP server named "". Try /mcp list.' }],
  ["/mcp stop x", { kind: "notice", message: expect.stringContaining("Usage: /mcp [list|") }],
  ["/vim", { kind: "notice", message: "Vim mode is unavailable here." }],
  ["/diagnose", { kind: "submit", mode: "debug", goal: expect.stringContaining("Problem: (the user") }],
])("%j", async (text, expected) => {
  // Each row gets a new composer, so the mode set by one /plan row can't leak into the next.
  expect(await composer({ editorSnapshot: () => editor }).run(text)).toEqual(expected);
});

// One composer is used throughout, since each step builds on the one before.
test("choices of the composer follow the commands", async () => {
  const { chosen, run } = composer();
  await run("/yolo");
  expect(chosen.permission).toBe("full-auto");
  await run("/auto-run off");
  await run("/max-mode");
  expect(chosen).toMatchObject({ permission: "default-approvals", effort: "max" });
  expect(await run("/max-mode status")).toMatchObject({ message: "Max mode is ON (effort: Max)." });
  // Turning max mode off sets medium; it does not go back to the auto that the composer began
  // with.
  await run("/max-mode off");
  expect(chosen.effort).toBe("medium");
});

test("/mcp names what is configured, whether the service knows it or not", async () => {
  // The server is configured as "Docs" but enabled as "docs": the name is found in any letter case
  // and reported as it is written in the file.
  writeFiles(project.root, { ".tarnwick/mcp.json": '{"mcpServers":{"Docs":{"url":"https://x.y"}}}' });
  const { run } = composer();
  expect(await run("/mcp list")).toEqual({ kind: "info", title: "MCP servers", body: "? unknown   Docs" });
  expect(await run("/mcp enable docs")).toMatchObject({
    message: expect.stringMatching(/^Could not enable "Docs": /),
  });
});

test("feedback is added to what is there", async () => {
  const { run } = composer();
  await run("/feedback first");
  await run("/feedback second");
  // Anchored at both ends: had the second command replaced the log, or added a stray line, this
  // would not match.
  expect(fileText(".tarnwick/feedback.log")).toMatch(/^\[\S+Z\] first\n\[\S+Z\] second\n$/);
});

describe("commands of the user's own", () => {
  test("are found in both places, the project's first, and take the user's words as they are", async () => {
    // The user's own review.md has the same name as the project's and must lose to it.
    writeFiles(project.shell.home, {
      ".tarnwick/commands/review.md": "old",
      ".cursor/commands/mine.md": "Mine",
    });
    // The backslash keeps the template literal from filling in the placeholder, so the file really
    // holds a dollar sign and ARGUMENTS in braces.
    writeFiles(project.root, {
      ".tarnwick/commands/review.md": `---\ndescription: "Reviews"\n---\nReview $1, $\{ARGUMENTS} and $10.`,
    });
    writeFiles(project.workspace.folder, { "secret.md": "A key." });
    // The target is resolved from the folder of the link: three levels up from .tarnwick/commands
    // is the folder around the project. A link that leads out of the project is passed over, so
    // /mine below finds the user's file and not "A key."
    symlinkSync("../../../secret.md", path.join(project.root, ".tarnwick/commands/mine.md"));
    // The placeholders $1 and ARGUMENTS both take the whole of the user's words, while $10 is not
    // read as $1 followed by 0. The $& in the words must come out unchanged, though String.replace
    // gives it a meaning in a replacement string.
    expect(await expandCustomCommand("/Review costs $1 & $&")).toBe(
      "Review costs $1 & $&, costs $1 & $& and $10.",
    );
    // A command without placeholders gets the words behind a blank line, trimmed at the end.
    expect(await expandCustomCommand("/mine\ntwo words ")).toBe("Mine\n\ntwo words");
    expect(await expandCustomCommand("/mine")).toBe("Mine");
    // Null tells the caller that no such command exists, unlike a command with an empty text.
    expect(await expandCustomCommand("/other")).toBeNull();
    expect(await composer().run("/commands")).toMatchObject({
      body: "/mine  (user)\n/review  —  Reviews  (project)",
    });
    expect(await composer().run("/help")).toMatchObject({
      body: expect.stringContaining("— Custom —\n  /mine\n  /review  ·  Reviews\n"),
    });
  });

  test("can be written by a model", async () => {
    // The whole answer stands in a fence, which is taken off before writing; compare the /init
    // test, where a fence inside the answer stays.
    project.gateway.answers = ["```markdown\n---\ndescription: x\n---\nDo $ARGUMENTS\n```"];
    expect(await composer().run("/create-prompt Fix-Imports! tidy them")).toMatchObject({
      message: "Created .tarnwick/commands/fix-imports.md — use it with /fix-imports.",
    });
    expect(fileText(".tarnwick/commands/fix-imports.md")).toBe("---\ndescription: x\n---\nDo $ARGUMENTS\n");
    // The model is told the cleaned name, the same one that the file gets: "Fix-Imports!" becomes
    // "fix-imports".
    expect(project.gateway.asked[0]?.user).toBe('Write a slash command named "fix-imports": tidy them');
  });
});

describe("files written by a model", () => {
  test("hold its answer", async () => {
    // One answer for each of the three commands below, in this order. The first merely ends with a
    // fence, so it is kept whole and only gains a final line break.
    project.gateway.answers = ["# App\n\n```sh\nnpm test\n```", "rule", "skill"];
    expect(await composer().run("/init")).toMatchObject({ message: "Created AGENTS.md." });
    expect(fileText("AGENTS.md")).toBe("# App\n\n```sh\nnpm test\n```\n");
    expect(project.gateway.asked[0]?.user).toContain('# package.json\n{"name":"app"}');
    expect(await runActionSkill("/create-rule Use tabs!")).toBe("Created .tarnwick/rules/use-tabs.mdc");
    expect(await runBuiltinRuleCommand("/migrate-to-skills")).toBe(
      "Created .tarnwick/skills/migrated/SKILL.md",
    );
    // The third prompt is built from the files that the first two commands wrote, so those have to
    // run first. Rules come before AGENTS.md.
    expect(project.gateway.asked[2]?.user).toMatch(
      /# \.tarnwick\/rules\/use-tabs\.mdc\nrule\n\n\n# AGENTS\.md\n# App/,
    );
  });

  // Neither wish has a letter that can be used in the file name, so both fall back to "untitled",
  // and the second gets a number instead of overwriting the first.
  test("take no other file's place, whatever letters they are asked for in", async () => {
    project.gateway.answers = ["first", "second"];
    for (const [wish, path] of [
      ["/create-rule Всегда тесты", ".tarnwick/rules/untitled.mdc"],
      ["/create-rule Без классов", ".tarnwick/rules/untitled-2.mdc"],
    ] as const)
      expect(await runActionSkill(wish)).toBe(`Created ${path}`);
    expect(fileText(".tarnwick/rules/untitled.mdc")).toBe("first\n");
  });

  // No answer is set here. /init rejects, whereas the skill and rule runners resolve to a text
  // that names the failure; in either case nothing is written.
  test("stay as they are when it has no answer", async () => {
    writeFiles(project.root, { "AGENTS.md": "mine" });
    await expect(composer().run("/init")).rejects.toThrow("nothing was written");
    expect(await runActionSkill("/create-skill x")).toMatch(/^Skill failed: /);
    expect(await runBuiltinRuleCommand("/generate-cursor-rules")).toMatch(/^Command failed: /);
    expect(fileText("AGENTS.md")).toBe("mine");
    expect(existsSync(path.join(project.root, ".tarnwick/skills/x"))).toBe(false);
  });
});

describe("a new hook", () => {
  const answer = '{"event":"stop","hook":{"command":"b"}}';
  // Each row holds a title, the file before and the file after. Unknown keys and the version of an
  // existing file are kept, and a bare list is turned into the object form, its entries grouped by
  // event.
  test.each([
    ["a missing file", null, { version: 1, hooks: { stop: [{ command: "b" }] } }],
    [
      "the hooks that are there",
      '{"version":2,"note":"x","hooks":{"stop":[{"command":"a"}]}}',
      { version: 2, note: "x", hooks: { stop: [{ command: "a" }, { command: "b" }] } },
    ],
    [
      "a list of hooks",
      '[{"event":"stop","command":"a"}]',
      { version: 1, hooks: { stop: [{ event: "stop", command: "a" }, { command: "b" }] } },
    ],
  ])("goes into %s", async (_, before, after) => {
    // Null means that there is no file to begin with.
    if (before) writeFiles(project.root, { ".tarnwick/hooks.json": before });
    project.gateway.answers = [answer];
    expect(await runActionSkill("/create-hook")).toBe("Added a stop hook to .tarnwick/hooks.json");
    expect(JSON.parse(fileText(".tarnwick/hooks.json"))).toEqual(after);
  });

  test("leaves a file alone that it can't read, and is refused when half made", async () => {
    // Not valid JSON, so merging a hook into it is impossible without losing what the user wrote.
    writeFiles(project.root, { ".tarnwick/hooks.json": "{,}" });
    project.gateway.answers = [answer, "Sure!", '{"event":"stop"}'];
    // The elements are awaited one after another, so the first call gets the good hook, the second
    // "Sure!" and the third a hook without its command part.
    const said = [
      await runActionSkill("/create-hook"),
      await runActionSkill("/create-hook"),
      await runActionSkill("/create-hook"),
    ];
    expect(said).toEqual([
      expect.stringContaining("left as it is"),
      expect.stringMatching(/^Could not parse/),
      expect.stringContaining("incomplete"),
    ]);
    expect(fileText(".tarnwick/hooks.json")).toBe("{,}");
  });
});

describe("skills", () => {
  test("expand into a prompt with the task behind it", () => {
    const body = expandPromptSkill("/GOAL") as string;
    expect(body).toMatch(/^# Skill: goal\n/);
    expect(expandPromptSkill("/goal ship\nit ")).toBe(`${body}\n\n## Task\nship\nit`);
    // The first has a character that no name may hold; the second is an action skill, which is run
    // and not expanded into a prompt.
    expect([expandPromptSkill("/goal!"), expandPromptSkill("/create-rule x")]).toEqual([null, null]);
  });

  test("let the phone in, but not in Ghost Mode", async () => {
    expect(await runActionSkill("/remote-control awake")).toMatch(/stay awake while Remote Control is on\.$/);
    // Without args only Remote Control is switched on; keepAwake stays as "awake" left it.
    await runActionSkill("/remote-control");
    expect(loadSettings()).toMatchObject({ remoteControl: true, keepAwake: true });
    saveSettings({ ...loadSettings(), privacyMode: "ghost" });
    // Switching off must work in Ghost Mode too. It also clears keepAwake, and the refused attempt
    // after it leaves both settings off.
    expect(await runActionSkill("/remote-control off")).toMatch(/^Remote Control is off/);
    expect(await runActionSkill("/remote-control")).toContain("Ghost Mode");
    expect(loadSettings()).toMatchObject({ remoteControl: false, keepAwake: false });
  });

  test("can stand before every message of a session, and be pinned", () => {
    setSkillMode("s", "goal");
    // A message gets the skill put before it, but a text that is already a command stays as it is.
    expect([applySkillMode("go on", getSkillMode("s")), applySkillMode("/plan", "goal")]).toEqual([
      "/goal go on",
      "/plan",
    ]);
    setSkillMode("s", null);
    expect(getSkillMode("s")).toBeNull();
    // The name keeps its letters as typed, while the rest is trimmed.
    expect(parseSkillInvocation("/Split-prs  now ")).toEqual({ skill: "Split-prs", rest: "now" });
    expect(parseSkillInvocation("go /x")).toBeNull();
    expect(loadPinnedSkills()).toEqual(["babysit", "split-prs"]);
    // Toggled off and on again, a skill goes to the end of the list.
    togglePinnedSkill("babysit");
    expect(togglePinnedSkill("babysit")).toEqual(["split-prs", "babysit"]);
    // Seven more on top of the two pinned ones would make nine; the list stops at eight.
    for (const name of "abcdefg") togglePinnedSkill(name);
    expect(loadPinnedSkills()).toHaveLength(8);
  });
});
