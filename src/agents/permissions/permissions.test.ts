/*
 * These tests run the permission code on a project folder and a home folder on disk: config files
 * are written, rules are loaded or changed through the module's functions, and the answers or the
 * files are compared. Two of them need no files, the table of protections and the list of MCP
 * tools. The project set up at the top is shared, so a test that depends on certain rules writes
 * them itself. For project allow rules that takes three steps: write the file, trust the folder,
 * and agree to each grant in the exact words used for it.
 */
import { readFileSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { registerRoot } from "../../services/orchestrator/index.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { agreeTo } from "../agreedContent.ts";
import { testProject } from "../testing/testProject.ts";
import { type Protections, saveProtections, setRunMode } from "./choices.ts";
import { type ApprovalDecision, checkShellCommand, onCommandApproval } from "./gate.ts";
import {
  allowMcpTool,
  isMcpToolAllowlisted,
  listMcpAllowlist,
  removeMcpAllowlistEntry,
} from "./mcpAllowlist.ts";
import { protectionViolation } from "./protections.ts";
import { allowCommandInProject, loadPermissionRules } from "./rules.ts";

const ALL: Protections = { fileDeletion: true, dotfiles: true, externalFiles: true, browser: true };
const NONE: Protections = { fileDeletion: false, dotfiles: false, externalFiles: false, browser: false };
const FILE = ".tarnwick/permissions.json";

const project = testProject({ "a.txt": "" });

test("rules of both scopes add up; a folder gives itself rights only once it is trusted", async () => {
  // The user's file wraps its commands. The spaces and the capital in " Shell ( npm test ) " are
  // accepted and "npm test" is left, while "Read(x)" isn't a shell rule and drops out.
  writeFiles(project.shell.home, {
    ".cursor/permissions.json":
      '{"permissions":{"allow":[" Shell ( npm test ) ","Read(x)"]},"defaultLevel":"auto-run"}',
  });
  writeFiles(project.root, {
    [FILE]: '{"terminal":{"allow":["make"],"deny":["push"]},"defaultLevel":"full-auto"}',
  });
  // Before the folder is trusted, the project's "push" is already denied, but neither its "make"
  // nor its level counts.
  const user = { allow: ["npm test"], deny: ["push"], defaultLevel: "bypass-approvals" };
  expect(await loadPermissionRules()).toEqual(user);
  trustRoot(project.root);
  // Who trusts a folder hasn't seen yet what its file allows.
  expect(await loadPermissionRules()).toEqual(user);
  // Agreement goes by text: a command stands for itself, and a level is written just as grantText
  // words it, curly quotes included.
  agreeTo("permission", project.root, ["make", "the level “Full Auto”"]);
  const both = {
    ...user,
    allow: ["npm test", "make"],
    defaultLevel: "full-auto",
  };
  expect(await loadPermissionRules()).toEqual(both);
  // An agent's own copy, which has only what is committed.
  const copy = path.join(project.root, ".tarnwick/worktrees/one");
  // The copy's file has an empty deny list and no allow list, yet the project's rules are still
  // expected there, "push" among the denied ones.
  writeFiles(copy, { [FILE]: '{"terminal":{"deny":[]}}' });
  await registerRoot(copy);
  expect(await loadPermissionRules({ root: copy })).toEqual(both);
  // With no folder, only the user's file counts, and that one denies nothing.
  expect((await loadPermissionRules({ root: "" })).deny).toEqual([]);
});

test("a pattern joins the project's rules, but never replaces a file that can't be read", async () => {
  await allowCommandInProject("npm test");
  // The second call must not add a second "npm test".
  await allowCommandInProject("npm test");
  expect(readFileSync(path.join(project.root, FILE), "utf8")).toBe(
    '{\n  "terminal": {\n    "allow": [\n      "npm test"\n    ]\n  }\n}\n',
  );
  // The comma after the list makes this invalid JSON. Writing a fresh file in its place would lose
  // the user's deny rule.
  const text = '{"terminal":{"deny":["rm"],}}';
  writeFiles(project.root, { [FILE]: text });
  await expect(allowCommandInProject("ls")).rejects.toThrow("not valid JSON");
  expect(readFileSync(path.join(project.root, FILE), "utf8")).toBe(text);
});

test("no rule is written through a link that leads to the user's own rules", async () => {
  const own = path.join(project.shell.home, ".tarnwick/permissions.json");
  writeFiles(project.shell.home, { ".tarnwick/permissions.json": "{}" });
  rmSync(path.join(project.root, FILE), { force: true });
  // This file is there for its folder: symlinkSync fails when the folder of the new link doesn't
  // exist.
  writeFiles(project.root, { ".tarnwick/rules/a.md": "" });
  symlinkSync(own, path.join(project.root, FILE));
  await expect(allowCommandInProject("make")).rejects.toThrow("leads out of the project");
  expect(readFileSync(own, "utf8")).toBe("{}");
});

// The near misses matter as much as the hits. "model del" has the word but no slash, ".gitignore"
// only begins like ".git", and "/home/u/private" only begins like the root "/home/u/p".
test.each([
  ["rm -rf build", /^Deletes files/],
  ["del src\\a", /^Deletes files/],
  ["model del", null],
  ["cat ~/.ssh/config", /sensitive dotfile/],
  ["cat .gitignore", null],
  ["ls /home/u/p/src", null],
  ["ls /home/u/private", /\(\/home\/u\/private\)/],
  ["ls /tmp/x >/dev/null", null],
  ["cat ../x", /`\.\.` path/],
  ["xdg-open 'https://a.b'", /browser protection/],
])("%j breaks the protection %s", (command, reason) => {
  const found = protectionViolation(command, ALL, "/home/u/p/");
  if (reason) expect(found).toMatch(reason);
  else expect(found).toBeUndefined();
});

test("a typed command passes rules, protections, the classifier and the user, in this order", async () => {
  const asked: string[] = [];
  // The listener reads this variable at each request, so a later assignment changes the answer to
  // the questions that follow.
  let decision: ApprovalDecision = "skip";
  const stop = onCommandApproval((request) => {
    if (!request) return;
    asked.push(`${request.reason} ${request.suggestion}`);
    request.resolve(decision);
  });
  trustRoot(project.root);
  writeFiles(project.root, { [FILE]: '{"terminal":{"allow":["git status","rm"],"deny":["push"]}}' });
  agreeTo("permission", project.root, ["git status", "rm"]);
  await loadPermissionRules({ force: true });
  // With only this protection on, the question about "rm x" can't come from another one.
  saveProtections({ ...NONE, fileDeletion: true });

  expect(await checkShellCommand(" ")).toEqual({ allowed: false, reason: "Empty command." });
  expect(await checkShellCommand("git push")).toEqual({
    allowed: false,
    reason: 'Blocked by a deny rule: "git push".',
  });
  expect(await checkShellCommand("git status")).toEqual({ allowed: true });
  expect(asked).toEqual([]);
  // "rm" is allowed by a rule the user agreed to, and the protection asks all the same.
  expect(await checkShellCommand("rm x")).toEqual({
    allowed: false,
    reason: "Skipped by user (protection).",
  });

  // The first answer counts although words surround its JSON. The second has the text "true" in
  // place of the boolean, so the user is asked.
  project.gateway.answers = ['Yes: {"safe": true}', '{"safe": "true"}'];
  expect(await checkShellCommand("ls")).toEqual({ allowed: true });
  expect(await checkShellCommand("git status; make all")).toEqual({
    allowed: false,
    reason: "Skipped by user.",
  });
  decision = "run";
  setRunMode("allowlist");
  expect(await checkShellCommand("ls -l")).toEqual({ allowed: true });
  setRunMode("run-everything");
  expect(await checkShellCommand("make")).toEqual({ allowed: true });
  // Three questions in all: "git status" passed by its rule, the first "ls" by the classifier and
  // "make" by the run mode.
  expect(asked).toEqual([
    "Deletes files (file-deletion protection is on). rm x",
    "This command may modify your system. git status;",
    "This command is not in your allowlist. ls -l",
  ]);
  stop();
});

test("MCP tools are allowed by name or with their server, for good or until the window closes", () => {
  allowMcpTool(" github ");
  allowMcpTool("docs__read", "session");
  // "github" covers the tools of that server, whereas "docs__read" covers one tool and not its
  // neighbour "docs__write".
  expect(["github__create_issue", "docs__read", "docs__write", ""].map(isMcpToolAllowlisted)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // Only the lasting entry is listed, trimmed; the one for the session is left out.
  expect(listMcpAllowlist()).toEqual(["github"]);
  removeMcpAllowlistEntry("github");
  expect(isMcpToolAllowlisted("github__create_issue")).toBe(false);
});
