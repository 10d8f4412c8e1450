/*
 * These tests check which rules, skills and notes reach a prompt, using real folders in a
 * temporary workspace. The helper open writes a project's files and makes it the current folder,
 * which the functions under test then read by default. Settings and the current folder are shared
 * state: settings are reset before each test in the group, and each test there opens its own
 * project. The test of cloud notes also signs in and points the control plane at a local server.
 */
import { readFileSync, symlinkSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { accountFromLogin } from "../../services/account.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import { setCustomizationEnabled } from "../customizations.ts";
import { installTestShell, type TestShell } from "../testing/testShell.ts";
import {
  addProjectMemory,
  buildRulesContext,
  buildSkillsContext,
  loadCloudNotes,
  loadProjectMemories,
  loadSkills,
  MEMORIES_FILE,
  pathMatchesGlobs,
  removeProjectMemory,
  runMemoryCommand,
} from "./index.ts";

test.each([
  ["src/**/*.ts", "src/b.ts", true],
  ["src/**/*.ts", "src/a/b.ts", true],
  ["*.ts", "x/y/z.ts", true],
  ["src/*.py", "src/a/b.py", false],
  ["**/setup.py", "a/my_setup.py", false],
  ["./docs/**", "docs/x/y.md", true],
  ["{a,b}.md", "b.md", true],
  ["{a,b}.md", "c.md", false],
  ["**/*.{ts,tsx}", "src/view.tsx", true],
  ["[ab]?.c", "a1.c", true],
  ["[z-a]", "z", false],
  ["a.c", "abc", false],
  ["src/(group)/*", "src/(group)/page.tsx", true],
])("%s fits %s: %s", (glob, file, expected) => {
  // The blank pattern in front must be dropped and must not change the result.
  expect(pathMatchesGlobs([" ", glob], file)).toBe(expected);
});

describe("in a project", () => {
  let workspace: TestWorkspace;
  let shell: TestShell;
  beforeEach(async () => {
    // The workspace comes first because the shell is installed inside its folder.
    workspace = await startTestWorkspace();
    shell = installTestShell(path.join(workspace.folder, "shell"));
    saveSettings(DEFAULT_SETTINGS);
  });
  afterEach(() => {
    shell.remove();
    // Returning the promise makes the test runner wait until the workspace is closed.
    return workspace.close();
  });
  const open = (name: string, files: Record<string, string>): string => {
    const root = path.join(workspace.folder, name);
    writeFiles(root, files);
    setWorkspaceRoot(root);
    return root;
  };

  test("rules come with the prompts that they are for", async () => {
    const root = open("rules", {
      ".tarnwick/rules/Style.mdc": "---\nalwaysApply: TRUE\n---\nUse tabs.",
      ".cursor/rules/deep/api.mdc": "---\ndescription: Endpoints of the server\n---\nReturn JSON.",
      ".tarnwick/rules/css.MDC": "---\nglobs: *.css, *.scss\n---\nNo colours.",
      ".tarnwick/rules/secret.mdc": "Only when asked.",
      ".tarnwickrules": "  \n",
      ".cursorrules": "Root.",
      "AGENTS.md": "Not read.",
      "src/AGENTS.md": "Source only.",
    });
    saveSettings({ ...DEFAULT_SETTINGS, userRules: " Be kind. " });
    // Of the root files, the blank one is passed over and ".cursorrules" is used; the text of
    // "AGENTS.md" doesn't appear. "TRUE" in capitals counts as true, and the user's own rules come
    // last, trimmed.
    expect(await buildRulesContext("hello", [])).toBe(
      "// rule: Style (always)\nUse tabs.\n\n// rule: .cursorrules\nRoot.\n\n// user rules (global)\nBe kind.",
    );
    // Each rule comes for its own reason: "api" shares the word "server" with the prompt, "secret"
    // is named, "css" fits the open file, and "agents:src" belongs to the folder that file is in.
    const named = await buildRulesContext("mend the SERVER, see @Secret", ["src/a.scss"]);
    // Only headings with a mode in brackets are caught, so ".cursorrules" and the user's rules are
    // missing from this list.
    expect(
      [...named.matchAll(/rule: (\S+) \((\w+)\)/g)].map(([, name, mode]) => `${name} ${mode}`).sort(),
    ).toEqual(["Style always", "agents:src auto", "api agent", "css auto", "secret manual"]);
    // The "api" rule lies in another tool's folder and goes away with this setting, though the
    // prompt still fits it.
    saveSettings({ ...DEFAULT_SETTINGS, includeThirdParty: false });
    expect(await buildRulesContext("mend the SERVER", [])).not.toContain("api");
    setCustomizationEnabled({ kind: "instruction", id: ".tarnwick/rules/Style.mdc" }, false, root);
    expect(await buildRulesContext("hello", [])).not.toContain("Use tabs");
  });

  test("skills of the project replace the user's, and come by name, file or word", async () => {
    writeFiles(shell.home, {
      ".tarnwick/skills/deploy/SKILL.md": "---\nname: Deploy\ndescription: Ship it\n---\nOld way.",
      ".agents/skills/tests/SKILL.md": "---\nglobs: *.test.ts\n---\nWrite tests.",
      ".cursor/skills/notes.txt": "",
    });
    // The target is relative to the link's own folder. The skill can now be reached by two paths
    // and must still be listed once.
    symlinkSync("../../.agents/skills/tests", path.join(shell.home, ".cursor/skills/tests"));
    open("skills", {
      ".claude/skills/deploy/SKILL.md": "---\ndescription: Ship a release\n---\nNew way.",
      ".codex/skills/quiet/SKILL.md":
        "---\ndescription: release notes\ndisable-model-invocation: true\n---\nQuiet.",
    });
    // The user's "Deploy" and the project's "deploy" count as the same name, and the project's
    // wins.
    expect((await loadSkills()).map(({ name, source }) => `${name} ${source}`)).toEqual([
      "deploy project",
      "tests user",
      "quiet project",
    ]);
    // "release" is in two descriptions, but "quiet" has switched off being chosen by the model, so
    // a shared word isn't enough for it.
    expect(await buildSkillsContext("make the release", [])).toBe("// skill: deploy\nNew way.");
    // Named outright, "quiet" does come, and "tests" comes through the open file.
    expect(await buildSkillsContext("@quiet", ["a.test.ts"])).toBe(
      "// skill: tests\nWrite tests.\n\n// skill: quiet\nQuiet.",
    );
  });

  test("notes are added and removed one by one, and everything else in their file stays", async () => {
    const root = open("notes", { "a.txt": "" });
    const file = () => readFileSync(path.join(root, MEMORIES_FILE), "utf8");
    expect(await removeProjectMemory("nothing")).toBe(false);
    // The four calls run at once, so each change has to see the one before it. Otherwise "use
    // pnpm" would be added as well, or a note would be lost. Double spaces shrink to one, and a
    // blank note is refused.
    expect(await Promise.all(["Use  pnpm", "use pnpm", " ", "Test first"].map(addProjectMemory))).toEqual([
      true,
      false,
      false,
      true,
    ]);
    expect(file()).toBe(
      "# Tarnwick memories\n\n<!-- Project memories. One note per line. Injected into agent context. -->\n\n- Use pnpm\n- Test first\n",
    );
    // The last line is a note, so "two" follows it without an empty line. "ONE" then removes
    // "one", and the heading and the free words stay.
    writeFiles(root, { [MEMORIES_FILE]: "## Mine\nFree words\n- one\n" });
    expect(await addProjectMemory("two")).toBe(true);
    expect(await removeProjectMemory("ONE")).toBe(true);
    expect(file()).toBe("## Mine\nFree words\n- two\n");
    expect(await loadProjectMemories()).toBe("- two");
    // The hooks file only makes sure that the folder for the link exists. The link leads to
    // another project's notes, so none may be read.
    const linked = open("linked", { ".tarnwick/hooks.json": "{}" });
    symlinkSync(path.join(root, MEMORIES_FILE), path.join(linked, MEMORIES_FILE));
    expect(await loadProjectMemories()).toBe("");
  });

  test("notes that are only in the cloud are known to agents and can be forgotten", async () => {
    const root = open("elsewhere", { [MEMORIES_FILE]: "- Use pnpm\n" });
    let kept = [
      { id: "1", content: "use PNPM" },
      { id: "2", content: "Test first" },
    ];
    const cloud = await startTestServer(({ method, url }) => {
      if (method === "DELETE") kept = kept.filter(({ id }) => !url.endsWith(`/${id}`));
      return kept;
    });
    // Requests go through the page: this shell has no way to the web.
    shell.remove();
    buildSettings.controlPlaneBase = cloud.url;
    // Without a token the cloud isn't asked for notes at all.
    accountFromLogin({ access_token: "t" }, { email: "a@b.c" });
    try {
      // "use PNPM" differs from the file's note only in case, so it is left out and the file's
      // spelling stays.
      expect(await loadProjectMemories()).toBe("- Use pnpm\n- Test first");
      // The path of an agent's copy leads to the notes of its project. Nothing is compared with
      // the file here, so both come back.
      expect(await loadCloudNotes(`${root}/.tarnwick/worktrees/a1`)).toEqual(["use PNPM", "Test first"]);
      // The file has no such note, so the answer depends on the cloud's deletion.
      expect(await runMemoryCommand("/Forget test first")).toBe("Forgot: test first");
      expect(await runMemoryCommand("/forget test first")).toBe("No matching memory to forget.");
      // A line break parts the command from its words as well as a space does.
      expect(await runMemoryCommand("/remember\nTest last")).toBe("Remembered: Test last");
      expect(await runMemoryCommand("/remember")).toMatch("Say what to remember");
      expect(await runMemoryCommand("remember me")).toBeNull();
    } finally {
      await cloud.close();
    }
  });

  test("a file of notes that can't be read is not written over", async () => {
    const root = open("unreadable", { [MEMORIES_FILE]: "" });
    // The byte 255 never occurs in UTF-8, so this isn't text. The error has to reach the caller:
    // if the file were taken for a missing one, a new header would replace it.
    writeFiles(root, { [MEMORIES_FILE]: new Uint8Array([0, 1, 255]) });
    await expect(addProjectMemory("new")).rejects.toThrow("readFile failed: 415");
  });
});
