/*
 * Exercises the commit flows and the completions against real git repositories in a temporary
 * workspace, with a fake `gh` answering for GitHub. Most tests follow the same path: change files,
 * refresh the repository state, set a draft, run a flow, then compare git's own log with the draft
 * and the note. Several change something between the refresh and the commit, because the flows
 * must act on what the user was shown. Flows that ask for a branch name are answered through the
 * shared `questions` store while they are still pending.
 */
import { chmodSync, existsSync, rmSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { KeptFiles } from "../../../tarnwick-orchestrator/changes/keptFiles.ts";
import type { AgentSession } from "../../agents/types.ts";
import { commitOwnWork } from "../../agents/undo/commitOwnWork.ts";
import { type Question, questions } from "../../app/notices/notices.ts";
import { getActiveIssue, issueBranchName, setActiveIssue } from "../../services/git/activeIssue.ts";
import { commitAndPush } from "../../services/git/commitActions.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { type FakeGh, installFakeGh } from "../../services/testing/fakeGh.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../services/testing/localService.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { getRepository } from "../repository/repository.ts";
import {
  commitBeforePullRequest,
  commitHere,
  commitOnNewBranch,
  commitWithDraftOptions,
  setAmend,
  withIssueReference,
} from "./commitFlows.ts";
import { completionPlace, createCompletions } from "./completions.ts";

let workspace: TestWorkspace;
let gh: FakeGh;
// All tests share one workspace and one fake `gh`, so each creates repositories under names of its
// own. The fake is installed in the workspace's folder and therefore comes second.
beforeAll(async () => {
  workspace = await startTestWorkspace();
  gh = installFakeGh(workspace.folder);
});
afterAll(async () => {
  gh.restore();
  await workspace.close();
});
afterEach(() => vi.unstubAllGlobals());

/**
 * `%B` prints the whole message, body and trailers included, so references and sign-offs can be
 * compared too.
 */
const lastMessage = (root: string) => git(root, "log", "-1", "--format=%B").trim();

it("commits only what is staged, closes the issue, and keeps the words when git refuses", async () => {
  const root = createRepository(workspace, "flows", { "a.txt": "a\n", "b.txt": "b\n" });
  writeFiles(root, { "a.txt": "2\n", "b.txt": "2\n" });
  const repository = getRepository(root);
  // The state is read before `git add`, so it does not know that a.txt is staged. The commit must
  // still go by the index and leave b.txt out.
  await repository.refresh();
  // In a terminal, a moment before the button is pressed.
  git(root, "add", "a.txt");
  setActiveIssue({ number: 12, title: "Parser", url: "", root });
  // "#123" does not count as naming issue 12, because the pattern wants a word boundary after the
  // number. In "fix #12." the dot provides one.
  expect(withIssueReference("see #123", root)).toBe("see #123\n\nCloses #12");
  expect(withIssueReference("fix #12.", root)).toBe("fix #12.");
  // The trailing newline is trimmed before the reference is added; otherwise two blank lines would
  // separate them.
  repository.setDraft({ message: "Fix parser\n" });
  await commitHere(repository);
  expect(lastMessage(root)).toBe("Fix parser\n\nCloses #12");
  expect(repository.get()).toMatchObject({ draft: { message: "" }, note: { text: "Committed." } });
  expect(getActiveIssue(root)).toBeNull();
  expect(git(root, "status", "--short")).toBe(" M b.txt\n");

  // The hook refuses and explains itself on stderr. That text has to become the note, and the
  // draft has to survive, since runCommit empties it only on success.
  writeFiles(root, { ".git/hooks/pre-commit": "#!/bin/sh\necho no tests >&2\nexit 1\n" });
  git(root, "config", "core.hooksPath", ".git/hooks");
  chmodSync(`${root}/.git/hooks/pre-commit`, 0o755);
  trustRoot(root);
  repository.setDraft({ message: "Second" });
  await commitHere(repository);
  expect(repository.get()).toMatchObject({ draft: { message: "Second" }, note: { text: "no tests" } });
});

it("commits after an agent that commits at the same time, whose hook may have lines put aside", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, commitMessageSource: "files" });
  const root = createRepository(workspace, "at once", { "a.txt": "a\n", "b.txt": "b\n" });
  const kept = new KeptFiles(`${workspace.folder}/home/kept-files`);
  // The contents before and after the agent's edit, which the diff event below refers to as the
  // agent's own work.
  const [before, after] = [await kept.keep(Buffer.from("a\n")), await kept.keep(Buffer.from("agent\n"))];
  const events = [{ type: "diff", path: "a.txt", unified: "", before, after }] as AgentSession["events"];
  const session = { id: "a", title: "Agent", events } as AgentSession;
  // mkdir fails when the folder exists, so the hook refuses a commit that overlaps another. The
  // second of sleep keeps the first one running long enough for an overlap to happen.
  const hook = "#!/bin/sh\nmkdir .git/at-work || exit 1\nsleep 1\nrmdir .git/at-work\n";
  writeFiles(root, { "a.txt": "agent\n", "b.txt": "mine\n", ".git/hooks/pre-commit": hook });
  chmodSync(`${root}/.git/hooks/pre-commit`, 0o755);
  trustRoot(root);
  // Only the user's file is staged. The agent's edit to a.txt stays in the working tree for
  // commitOwnWork to pick up.
  git(root, "add", "b.txt");
  const repository = getRepository(root);
  await repository.refresh();
  repository.setDraft({ message: "Mine" });
  // Deliberately not awaited: the user's commit has to start while the agent's hook is still
  // running, which the folder at-work shows.
  const agent = commitOwnWork(session, events, root, "commit");
  await vi.waitFor(() => expect(existsSync(`${root}/.git/at-work`)).toBe(true));
  await commitHere(repository);
  expect((await agent)?.result).toMatchObject({ ok: true });
  // The log lists the newest commit first: the user's came after the agent's, and each holds only
  // its own file.
  expect(git(root, "log", "--format=%s", "--name-only", "-2").trim().split(/\n+/)).toEqual([
    "Mine",
    "b.txt",
    "Update a.txt",
    "a.txt",
  ]);
});

/** As the user does in the form that asks. */
const nameIt = (name: string) => vi.waitFor(() => (questions.get()[0] as Question).answer([name]));

it("goes to a new branch, amends without a message, and signs off", async () => {
  const root = createRepository(workspace, "branches", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "2\n" });
  const repository = getRepository(root);
  await repository.refresh();
  repository.setDraft({ message: "On a branch" });
  // The flow waits for the name, so the answer has to be given alongside it. Awaiting the flow
  // alone first would never finish.
  await Promise.all([commitOnNewBranch(repository), nameIt("work")]);
  // There is no remote to push to; the commit is made all the same.
  expect(repository.get()).toMatchObject({
    note: { text: "Committed on work. Not pushed: this repository has no remote." },
    status: { branch: "work", changes: [] },
  });
  expect(lastMessage(root)).toBe("On a branch");
  // The path does not exist, so the push fails after the commit has been made. The result is not
  // ok, yet the note has to say that the commit exists.
  git(root, "remote", "add", "origin", "/nowhere");
  writeFiles(root, { "a.txt": "2b\n" });
  expect(await commitAndPush("More", null, root)).toMatchObject({
    ok: false,
    note: "Committed. Not pushed: '/nowhere' does not appear to be a git repository",
  });
  // Drops the commit "More", so that "On a branch" is the last one again and can be amended below.
  git(root, "reset", "--hard", "HEAD~1");

  writeFiles(root, { "a.txt": "3\n", ".git/hooks/pre-commit": "#!/bin/sh\nexit 1\n" });
  git(root, "config", "core.hooksPath", ".git/hooks");
  chmodSync(`${root}/.git/hooks/pre-commit`, 0o755);
  await repository.refresh();
  repository.setDraft({ message: "Not taken" });
  const committed = commitOnNewBranch(repository);
  // With a remote configured, the question itself must say that the branch will be pushed.
  await vi.waitFor(() => expect(questions.get()[0]?.title).toContain("pushed to origin"));
  await Promise.all([committed, nameIt("refused")]);
  // When the hook refuses the commit, the new branch must not be left behind, and the user is back
  // on the branch they came from.
  expect(git(root, "branch", "--format=%(refname:short)")).toBe("main\nwork\n");
  expect(git(root, "branch", "--show-current")).toBe("work\n");
  git(root, "config", "--unset", "core.hooksPath");
  rmSync(`${root}/.git/hooks/pre-commit`);

  git(root, "add", "-A");
  // Sets the tick without setAmend, so no sha is remembered and the check for a changed last
  // commit is skipped. The empty message keeps the old one, to which the sign-off is added.
  repository.setDraft({ message: "", amend: true, signoff: true });
  await commitWithDraftOptions(repository);
  expect(lastMessage(root)).toBe("On a branch\n\nSigned-off-by: Ada <ada@example.org>");
  expect(git(root, "show", "HEAD:a.txt")).toBe("3\n");
  // Amend is cleared after success while the sign-off stays ticked. toEqual disregards the key
  // `amended`, which is left undefined.
  expect(repository.get().draft).toEqual({ message: "", amend: false, signoff: true });
});

it("takes what the user saw, whatever others do meanwhile", async () => {
  const root = createRepository(workspace, "meanwhile", { "a.txt": "a\n" });
  const repository = getRepository(root);
  // The refresh fixes what the user has seen; whatever `act` changes afterwards happens behind
  // their back.
  const press = async (message: string, act: () => unknown) => {
    writeFiles(root, { "a.txt": `${message}\n` });
    await repository.refresh();
    repository.setDraft({ message });
    await act();
  };
  await press("Mine", async () => {
    const committing = commitOnNewBranch(repository);
    await vi.waitFor(() => expect(questions.get()).toHaveLength(1));
    // These files appear while the question is open. The flow took its status before asking, so
    // neither may end up in the commit, not even the one with a space and an accent in its name.
    writeFiles(root, { "half é.txt": "half\n", "new/half.txt": "half\n" });
    await Promise.all([committing, nameIt("work")]);
  });
  expect(git(root, "show", "--format=%s", "--name-only").trim().split(/\n+/)).toEqual(["Mine", "a.txt"]);

  // The state still says "work" while git is on "other" already, so onBranch refuses and no commit
  // is made.
  await press("On work", () => {
    git(root, "switch", "-qc", "other");
    return commitHere(repository);
  });
  expect(repository.get().note?.text).toContain("“other” is checked out by now, not “work”");
  expect(lastMessage(root)).toBe("Mine");

  // setAmend remembers the sha of "Mine", and the agent's commit then makes it outdated. The first
  // attempt refuses and stores the new sha, so the second one, pressed knowingly, amends the
  // agent's commit.
  await setAmend(repository, true);
  git(root, "commit", "-q", "--allow-empty", "-m", "An agent's");
  repository.setDraft({ message: "Mine, reworded" });
  await commitWithDraftOptions(repository);
  expect(repository.get().note?.text).toContain("The last commit is “An agent's” by Ada now");
  expect(lastMessage(root)).toBe("An agent's");
  git(root, "add", "a.txt");
  await commitWithDraftOptions(repository);
  expect(git(root, "log", "--format=%s", "main..")).toBe("Mine, reworded\nMine\n");
});

it.each([
  ["Thanks @Ad", { kind: "person", query: "ad", start: 7 }],
  ["(@", { kind: "person", query: "", start: 1 }],
  ["Fix #1", { kind: "issue", query: "1", start: 4 }],
  ["mail ada@example", null],
  ["#1a", null],
  ["@ada ", null],
])("looks for a name to complete in %j", (text, place) => {
  expect(completionPlace(text)).toEqual(place);
});

it("completes people and issues, asking GitHub once", async () => {
  const root = createRepository(workspace, "completions", {});
  gh.answer("api --paginate repos/{owner}/{repo}/assignees", [{ login: "ada" }, { login: "Grace" }]);
  gh.answer(
    "issue list",
    [12, 21].map((number) => ({ number, title: "T", state: "OPEN" })),
  );
  const complete = createCompletions(root);
  const find = async (text: string) => {
    const place = completionPlace(text);
    return place && (await complete(place)).map(({ insert }) => insert);
  };
  // Matching ignores case but goes from the beginning: "gr" finds Grace, and "#2" finds 21 but not
  // 12. Three lookups cost two calls, one for people and one for issues.
  expect(await find("@gr")).toEqual(["@Grace"]);
  expect(await find("@")).toEqual(["@ada", "@Grace"]);
  expect(await find("#2")).toEqual(["#21"]);
  // Others may ask for the sign-in meanwhile.
  expect(gh.calls().filter(([command]) => command !== "auth")).toHaveLength(2);
});

it("names a branch after an issue", () => {
  const title = "Fix: Login fails on Safari!";
  expect(issueBranchName(DEFAULT_SETTINGS.issueBranchTitle, 42, title)).toBe(
    "issue/issue-42-fix-login-fails-on-safari",
  );
});

/**
 * Refreshes first because commitBeforePullRequest decides by the status whether anything is left
 * to commit. Gives back the message, or null when there is nothing to propose.
 */
async function propose(root: string, message: string): Promise<string | null> {
  const repository = getRepository(root);
  await repository.refresh();
  repository.setDraft({ message });
  return commitBeforePullRequest(repository);
}

it("goes on to the pull request of what is committed already", async () => {
  const root = createRepository(workspace, "proposed", { "a.txt": "a\n" });
  git(root, "remote", "add", "origin", "https://github.com/acme/proposed.git");
  git(root, "switch", "-qc", "topic");
  // The branch has neither changes nor commits of its own yet, so there is nothing to propose.
  expect(await propose(root, "Nothing")).toBeNull();
  writeFiles(root, { "a.txt": "2\n" });
  // The two calls run in order. The second finds no changes and goes on with the existing commit,
  // so "Again" is returned but never appears in the log.
  expect([await propose(root, "Two"), await propose(root, "Again")]).toEqual(["Two", "Again"]);
  expect(git(root, "log", "--format=%s", "main..")).toBe("Two\n");
});

it("proposes from a new branch what the protected one has refused", async () => {
  const server = createRepository(workspace, "protected", { "a.txt": "a\n" });
  const root = path.join(workspace.folder, "refused");
  git(workspace.folder, "clone", "-q", server, root);
  // The commit exists only on the local main, ahead of origin. Proposing it has to move on to a
  // new branch named after the message.
  git(root, "commit", "-q", "--allow-empty", "-m", "On main");
  expect(await propose(root, "Mine")).toBe("Mine");
  expect(git(root, "branch", "--show-current")).toBe("varo/mine\n");
  // Already on a branch of its own, a second attempt stays there instead of creating another one
  // named after "Again".
  expect(await propose(root, "Again")).toBe("Again");
  expect(git(root, "branch", "--show-current")).toBe("varo/mine\n");
  // Without commits ahead of origin/main there is nothing left to propose.
  git(root, "reset", "-q", "--hard", "origin/main");
  expect(await propose(root, "Nothing")).toBeNull();
});

it("says where commits on a pull request went whose author takes none", async () => {
  const server = createRepository(workspace, "company", { "a.txt": "a\n" });
  const root = path.join(workspace.folder, "helped");
  git(workspace.folder, "clone", "-q", server, root);
  // As `gh pr checkout` does.
  git(root, "switch", "-qc", "eve/main", "--no-track");
  // The branch follows the head of a pull request, but pushes go to origin, where they do not
  // reach that pull request.
  const followed = { remote: "origin", pushRemote: "origin", merge: "refs/pull/6/head" };
  for (const [key, value] of Object.entries(followed)) git(root, "config", `branch.eve/main.${key}`, value);
  gh.answer("pr view --json", { number: 6, state: "OPEN", headRefName: "main" });
  const repository = getRepository(root);
  await repository.refresh();
  await vi.waitFor(() => expect(repository.get().pullRequest).toMatchObject({ number: 6 }));
  // The state still holds pull request 6 while `gh` now finds none for this branch. The note after
  // the push has to explain the difference.
  gh.answer("pr view --json", 'no pull requests found for branch "eve/main"', 1);
  const push = async (text: string) => {
    writeFiles(root, { "a.txt": text });
    await repository.refresh();
    repository.setDraft({ message: text });
    await commitHere(repository, true);
    return repository.get().note?.text;
  };
  expect(await push("Help")).toMatch(
    /^Committed & pushed\. .* on the branch eve\/main of origin, not in pull request #6/,
  );
  expect(git(server, "log", "-1", "--format=%s", "eve/main")).toBe("Help\n");
  // Once the state has caught up, the next push has nothing to explain and gets the plain note.
  await vi.waitFor(() => expect(repository.get().pullRequest).toEqual({ exists: false }));
  expect(await push("More")).toBe("Committed & pushed.");
});
