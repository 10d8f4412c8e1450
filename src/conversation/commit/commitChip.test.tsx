// @vitest-environment jsdom

import { chmodSync } from "node:fs";
import path from "node:path";
import { cleanup, render, screen, waitFor } from "@testing-library/react";
import userEvent, { type UserEvent } from "@testing-library/user-event";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { KeptFiles } from "../../../tarnwick-orchestrator/changes/keptFiles.ts";
import { startTestGateway, type TestGateway } from "../../agents/testing/gateway.ts";
import type { AgentSession } from "../../agents/types.ts";
import { WindowNotices } from "../../app/notices/WindowNotices.tsx";
import { wait } from "../../lib/wait.ts";
import { updateAccount } from "../../services/account.ts";
import { chooseBaseBranch } from "../../services/git/branches.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { installFakeGh } from "../../services/testing/fakeGh.ts";
import {
  createRepository,
  createTrustedRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../services/testing/localService.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { CommitChip } from "./CommitChip.tsx";
import { PullRequestDialog } from "./PullRequestDialog.tsx";

/**
 * Both are started once and shared by all tests here, so repositories, settings and the model's
 * answers outlive the test that made them. Tests therefore save the settings they depend on at
 * their start.
 */
let workspace: TestWorkspace;
let gateway: TestGateway;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  gateway = await startTestGateway();
});
afterAll(async () => {
  await gateway.close();
  await workspace.close();
});
/**
 * Holds only the fields these tests need, hence the cast through unknown. The title matters: the
 * branch varo/fix-it and the commit "WIP: Fix it" expected below come from it.
 */
const aSession = (place: Partial<AgentSession>) =>
  ({ id: "a", title: "Fix it", goal: "", events: [], ...place }) as unknown as AgentSession;

/** An agent has written these files: from one text, or none, to the other. */
async function edits(files: Record<string, [before: string | null, after: string | null]>) {
  // Events refer to kept contents rather than carry them, so each text is first stored in the
  // workspace's own folder. Null stays null: [null, "agent\n"] tells of a new file, ["moved\n",
  // null] of a deleted one. Nothing is written to the repository here; the tests do that
  // themselves, and can thus let the disk differ from what the agent reported.
  const kept = new KeptFiles(path.join(workspace.folder, "home/kept-files"));
  const keep = async (text: string | null) => (text === null ? null : kept.keep(Buffer.from(text)));
  const events: object[] = [];
  for (const [name, [before, after]] of Object.entries(files))
    events.push({
      type: "diff",
      path: name,
      unified: "",
      before: await keep(before),
      after: await keep(after),
    });
  return events as AgentSession["events"];
}

/**
 * The button stays disabled until the plan has loaded and a title is there, and a click before
 * that would do nothing.
 */
async function pushAndCreate(user: UserEvent) {
  const button = screen.getByRole<HTMLButtonElement>("button", { name: "Push & Create" });
  await waitFor(() => expect(button.disabled).toBe(false));
  await user.click(button);
}

test("commits with the model's words, then opens the pull-request form; failures are told", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit-push-pr" });
  const root = createRepository(workspace, "repo", { "a.txt": "a\n" });
  // No repository exists at this path, so the commit succeeds and the push fails.
  git(root, "remote", "add", "origin", `${workspace.folder}/no-origin`);
  writeFiles(root, { "a.txt": "b\n" });
  // The model's single answer serves twice: as the message of the commit and, split after its
  // first line, as title and description of the form.
  gateway.answers = ["fix: b for a\n\n- why"];
  const events = await edits({ "a.txt": ["a\n", "b\n"] });
  render(<CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, events })} />);
  await user.click(await screen.findByRole("button", { name: "Commit & Create PR" }));
  const title = await screen.findByRole<HTMLInputElement>("textbox", { name: "Title" });
  expect(title.value).toBe("fix: b for a");
  expect(screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Description" }).value).toBe("- why");
  expect(git(root, "log", "-1", "--format=%B").trim()).toBe("fix: b for a\n\n- why");
  await pushAndCreate(user);
  // The failure is told within the dialog, which remains open and is then cancelled by hand.
  expect((await screen.findByRole("alert")).textContent).toMatch(/origin/);
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  await user.click(screen.getByRole("button", { name: "Commit & Create PR" }));
  // Neither the failed push nor Cancel may cost the user the title.
  const again = await screen.findByRole<HTMLInputElement>("textbox", { name: "Title" });
  expect(again.value).toBe("fix: b for a");

  // The settings change while the chip is mounted, and its main button has to follow: it is found
  // as "Commit" two lines further on.
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit" });
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  await user.click(screen.getByRole("button", { name: "Commit" }));
  // The first click has already committed the only change, so this one finds nothing.
  await waitFor(() => expect(screen.getByRole("status").textContent).toMatch(/nothing to commit/));
});

// In both cases the events don't tell what the agent wrote: there are none, or the diff lacks its
// contents before and after. The changed line might be the user's, so the chip must not commit it
// and offers Source Control instead.
test.each([
  ["has changed nothing", []],
  ["has changes of an earlier version", [{ type: "diff", path: "a.txt", unified: "" }]],
])("commits nothing of a folder in which the agent %s, and leads to Source Control", async (_, events) => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit" });
  // The number of events, 0 or 1, gives each case a repository of its own.
  const root = createRepository(workspace, `unknown ${events.length}`, { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "my half-written line\n" });
  const onOpenChanges = vi.fn();
  const session = aSession({ workspaceRoot: root, events: events as unknown as AgentSession["events"] });
  render(<CommitChip listed={["a.txt"]} session={session} onOpenChanges={onOpenChanges} />);
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Commit" });
  await waitFor(() => expect(button.disabled).toBe(false));
  await user.click(button);
  await user.click(await screen.findByRole("button", { name: "Source Control" }));
  expect(onOpenChanges).toHaveBeenCalled();
  // The leading blank counts: the file is modified but not staged, so the attempt has left the
  // index alone too. That is why the output isn't trimmed.
  expect(git(root, "status", "--porcelain")).toBe(" M a.txt\n");
});

// Guards the number of round trips between the click and the commit. A change that adds a request
// on this path fails here, even if the result is the same. The message is made from file names, so
// no model is involved.
test("a click on Commit asks the local service six times", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "requests", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "b\n" });
  const events = await edits({ "a.txt": ["a\n", "b\n"] });
  render(<CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, events })} />);
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Commit" });
  await waitFor(() => expect(button.disabled).toBe(false));
  // The spy lets requests through and only records them. The loop below waits for quiet: it notes
  // the count, waits 300 ms and stops when the count hasn't moved, so that requests from mounting
  // aren't taken for those of the click.
  const asked = vi.spyOn(globalThis, "fetch");
  // What the label wants to know is asked beside it.
  for (let seen = -1; seen !== asked.mock.calls.length; await wait(300)) seen = asked.mock.calls.length;
  // Forgets the calls so far but goes on recording.
  asked.mockClear();
  await user.click(button);
  // The last one commits; what is shown afterwards is looked for later.
  await waitFor(() => expect(git(root, "log", "-1", "--format=%s")).toBe("Update a.txt\n"));
  // Finds the first request that carries the commit. At index 5 it is the sixth; if there were
  // none, -1 would give 0 and the test would fail. Later requests, which refresh the display,
  // don't count.
  const commit = asked.mock.calls.findIndex(([, init]) => String(init?.body).includes("git commit"));
  // Restored before the assertion, so that a failure doesn't leave the spy in place for the next
  // tests.
  asked.mockRestore();
  expect(commit + 1).toBe(6);
  await screen.findByText("Committed.");
});

// While a merge is under way, a commit in the user's checkout would conclude it. The chip has to
// refuse, even though the agent's file has nothing to do with the merge.
test("an agent's commit concludes the user's merge as little as the user's own files", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "merging", { "a.txt": "a\n" });
  git(root, "checkout", "-qb", "other");
  git(root, "commit", "-qm", "theirs", "--allow-empty");
  git(root, "checkout", "-q", "-");
  // The other branch is directly ahead, so without --no-ff git would simply move forward and leave
  // no merge open. Its commit is empty, so the merge adds nothing to the status checked below.
  git(root, "merge", "-q", "--no-ff", "--no-commit", "other");
  writeFiles(root, { "new.txt": "agent\n" });
  const session = aSession({ workspaceRoot: root, events: await edits({ "new.txt": [null, "agent\n"] }) });
  render(<CommitChip listed={["new.txt"]} session={session} />);
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Commit" });
  await waitFor(() => expect(button.disabled).toBe(false));
  await user.click(button);
  await screen.findByText("A merge is under way. Finish or abort it first.");
  // The file is still untracked and the last commit is still the first one: the refusal came
  // before anything was staged or committed.
  expect(git(root, "status", "--porcelain")).toBe("?? new.txt\n");
  expect(git(root, "log", "-1", "--format=%s")).toBe("first\n");
});

// Sets four kinds of change side by side in one folder: the agent's edit and move, the user's
// staged file, an untracked file of the user, and one whose author can't be told. Each must be
// treated in its own way through a series of commits.
test("commits what the agent has changed, and leaves the rest of a shared folder alone", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "shared", { "a.txt": "a\n", "old.txt": "moved\n" });
  const kept = new KeptFiles(path.join(workspace.folder, "home/kept-files"));
  const keep = (text: string) => kept.keep(Buffer.from(text));
  // Stored by hand instead of through edits, because the list below mixes diffs with an event of
  // another type. The moved text serves two events: as what old.txt held before and what new.txt
  // holds after.
  const [before, after, moved] = [await keep("a\n"), await keep("agent\n"), await keep("moved\n")];
  writeFiles(root, { "a.txt": "agent\n", "film.bin": "mine", "mine.txt": "m", "lock.json": "{}" });
  // Agents stage what they move, and users what they have looked at.
  git(root, "mv", "old.txt", "new.txt");
  // This file is in the index when the chip commits, so a plain commit of the index would take it
  // along.
  git(root, "add", "mine.txt");
  const events = [
    { type: "diff", path: "old.txt", unified: "", before: moved, after: null },
    { type: "diff", path: "new.txt", unified: "", before: null, after: moved },
    { type: "diff", path: "a.txt", unified: "", before, after },
    { type: "unclear_changes", paths: ["lock.json"] },
  ] as AgentSession["events"];
  // The file of unclear origin isn't listed, yet the chip must ask about it, because the events
  // name it.
  const listed = ["old.txt", "new.txt", "a.txt"];
  render(
    <>
      <CommitChip listed={listed} session={aSession({ workspaceRoot: root, events })} />
      <WindowNotices />
    </>,
  );
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>("button", { name: "Commit" }).disabled).toBe(false),
  );
  await user.click(screen.getByRole("button", { name: "Commit" }));
  await screen.findByText(/Also changed meanwhile, .*: lock\.json\./);
  // Leaving out the doubtful file doesn't stop the commit: the agent's own changes go in, and the
  // message names what stayed behind.
  await user.click(screen.getByRole("button", { name: "Leave out" }));
  await screen.findByText(/^Committed\. Changes that aren't surely the agent's own .* out: lock\.json\.$/);
  // R100 means that git sees a rename with unchanged content, so both halves of the move have
  // landed in the same commit.
  expect(git(root, "show", "--format=", "--name-status").trim()).toBe("M\ta.txt\nR100\told.txt\tnew.txt");
  // The user's file is still staged, as he left it, and the other two are still untracked.
  expect(git(root, "status", "--porcelain")).toBe("A  mine.txt\n?? film.bin\n?? lock.json\n");
  // Now only the doubtful file waits. Leaving it out leaves nothing to commit, and the chip must
  // say so rather than claim a commit.
  await user.click(await screen.findByRole("button", { name: "Commit" }));
  await user.click(await screen.findByRole("button", { name: "Leave out" }));
  await screen.findByText(/^Nothing was committed\..*lock\.json\.$/);
  await user.click(await screen.findByRole("button", { name: "Commit" }));
  await user.click(await screen.findByRole("button", { name: "Commit whole" }));
  await screen.findByText("Committed.");
  // After "Commit whole" the doubtful file is gone from the status, while the user's staged and
  // untracked files still aren't touched.
  expect(git(root, "status", "--porcelain")).toBe("A  mine.txt\n?? film.bin\n");
  // From now on it is the user's own.
  writeFiles(root, { "lock.json": "mine" });
  // The old event still names lock.json, but its change has been committed since. What is written
  // to it afterwards must not be attributed to the agent again, so no question comes up.
  await user.click(await screen.findByRole("button", { name: "Commit" }));
  await screen.findByText("There is nothing to commit.");
});

// Separates two mixtures. In a.txt the user's line was there before the agent, so taking it needs
// consent; in b.txt it came afterwards, so the file is committed and merely named in the message.
test("asks once before it takes a file in which the user had begun, and names one that he has gone on with", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const names = ["a.txt", "b.txt"];
  const root = createRepository(workspace, "mixed", { "a.txt": "1\n2\n", "b.txt": "1\n2\n" });
  writeFiles(root, { "a.txt": "agent\nmine\n", "b.txt": "agent\nmine\n" });
  // For a.txt the event starts from "1\nmine\n", which differs from the committed "1\n2\n":
  // someone had begun before. For b.txt it starts from the committed text but ends in
  // "agent\n2\n", while the disk has "agent\nmine\n": someone has gone on since.
  const events = await edits({ "a.txt": ["1\nmine\n", "agent\nmine\n"], "b.txt": ["1\n2\n", "agent\n2\n"] });
  render(
    <>
      <CommitChip listed={names} session={aSession({ workspaceRoot: root, events })} />
      <WindowNotices />
    </>,
  );
  // Each round has to raise the same question about a.txt alone. The pattern allows for a count,
  // because the label gains one when fewer files wait than are listed.
  const press = async (answer: string) => {
    const button = await screen.findByRole<HTMLButtonElement>("button", { name: /^Commit( · 1 file)?$/ });
    await waitFor(() => expect(button.disabled).toBe(false));
    await user.click(button);
    await screen.findByText("a.txt also holds changes from before the agent: commit it whole?");
    await user.click(screen.getByRole("button", { name: answer }));
  };
  await press("Cancel");
  // Cancel means no commit at all, not one without the file, so no message appears and both files
  // remain modified.
  await waitFor(() => expect(screen.queryByRole("status")).toBeNull());
  expect(git(root, "status", "--porcelain")).toBe(" M a.txt\n M b.txt\n");
  await press("Leave out");
  // b.txt goes in as it stands on the disk, including the line of the user, and the message says
  // so; a.txt stays behind.
  await screen.findByText(
    /^Committed\. With what others have changed there since: b\.txt\. .* left out: a\.txt\.$/,
  );
  expect(git(root, "status", "--porcelain")).toBe(" M a.txt\n");
  await press("Commit whole");
  await screen.findByText("Committed.");
  // Taking the file whole includes both lines, the agent's and the one from before.
  expect(git(root, "show", "HEAD:a.txt")).toBe("agent\nmine\n");
});

// Three files begin alike and part ways: a.txt is committed and then changed by the user, b.txt is
// committed and left alone, and c.txt still waits. Only the last may count, which gives "1 file"
// for three listed ones.
test("neither counts nor offers a file in which the user alone writes since its commit", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const names = ["a.txt", "b.txt", "c.txt"];
  const root = createRepository(workspace, "went on", { "a.txt": "a\n", "b.txt": "b\n", "c.txt": "c\n" });
  writeFiles(root, { "a.txt": "agent\n", "b.txt": "agent\n", "c.txt": "agent\n" });
  const events = await edits({
    "a.txt": ["a\n", "agent\n"],
    "b.txt": ["b\n", "agent\n"],
    "c.txt": ["c\n", "agent\n"],
  });
  // Committed directly with git, not through the chip, which therefore has to learn from the
  // repository that the agent's work in these files is done.
  git(root, "commit", "-qm", "the agent's", "a.txt", "b.txt");
  writeFiles(root, { "a.txt": "agent\nmine\n" });
  render(<CommitChip listed={names} session={aSession({ workspaceRoot: root, events })} />);
  await user.click(await screen.findByRole("button", { name: "Commit · 1 file" }));
  await screen.findByText("Committed.");
  // What the user added to a.txt is still uncommitted, and the next click doesn't offer it either.
  expect(git(root, "status", "--porcelain")).toBe(" M a.txt\n");
  await user.click(await screen.findByRole("button", { name: "Commit" }));
  await screen.findByText("There is nothing to commit.");
});

test("doesn't call committed what the agent has done after the commit", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "further", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "agent\n" });
  const events = await edits({ "a.txt": ["a\n", "agent\n"] });
  // Builds the same chip with other events and files, so that rerender updates the mounted one and
  // its message is really put to the test.
  const chip = (events: AgentSession["events"], ...listed: string[]) => (
    <CommitChip listed={listed} session={aSession({ workspaceRoot: root, events })} />
  );
  const { rerender } = render(chip(events, "a.txt"));
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>("button", { name: "Commit" }).disabled).toBe(false),
  );
  await user.click(screen.getByRole("button", { name: "Commit" }));
  await screen.findByText("Committed.");
  expect(git(root, "status", "--porcelain")).toBe("");
  writeFiles(root, { "b.txt": "b\n" });
  const more = { type: "diff", path: "b.txt", unified: "", before: null, after: "b" };
  rerender(chip([...events, more] as AgentSession["events"], "a.txt", "b.txt"));
  // Checked at once, without waiting: "Committed." must be gone with the very render that brings
  // the new file, or it would for a while claim too much.
  expect(screen.queryByRole("status")).toBeNull();
});

test("commits what the agent has done since the window last looked", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "fresh", { "a.txt": "a\n" });
  // The event already tells of the agent's text while the disk still has the old one, so at first
  // there is nothing to commit.
  const events = await edits({ "a.txt": ["a\n", "agent\n"] });
  render(<CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, events })} />);
  await screen.findByText("There is nothing to commit.");
  // No notice of the change is sent, so the chip still shows its old finding. The click has to
  // look at the folder again instead of trusting what is displayed.
  writeFiles(root, { "a.txt": "agent\n" });
  await user.click(screen.getByRole("button", { name: "Commit" }));
  await waitFor(() => expect(git(root, "show", "HEAD:a.txt")).toBe("agent\n"));
});

// The first try makes the branch and the commit but can't push. The second has nothing new to
// commit and must still push what is there, without making another branch or commit.
test("pushes what an earlier try couldn't", async () => {
  const user = userEvent.setup();
  saveSettings({
    ...DEFAULT_SETTINGS,
    defaultCommitAction: "branch-commit-push",
    commitMessageSource: "files",
  });
  const root = createRepository(workspace, "offline", { "a.txt": "a\n" });
  // The path is only a name at first; the repository is made there between the two clicks, which
  // stands for a remote that can be reached again.
  const remote = `${workspace.folder}/away.git`;
  git(root, "remote", "add", "origin", remote);
  writeFiles(root, { "a.txt": "agent\n" });
  const session = aSession({ workspaceRoot: root, events: await edits({ "a.txt": ["a\n", "agent\n"] }) });
  render(<CommitChip listed={["a.txt"]} session={session} />);
  await user.click(await screen.findByRole("button", { name: "Create Branch, Commit & Push" }));
  await screen.findByText(/Not pushed/);
  git(root, "init", "-q", "--bare", remote);
  await user.click(screen.getByRole("button", { name: "Create Branch, Commit & Push" }));
  await screen.findByText("On varo/fix-it · pushed.");
  // Read from the remote itself, so the message "pushed" is backed by the commit having arrived.
  expect(git(remote, "log", "-1", "--format=%s", "varo/fix-it").trim()).toBe("Update a.txt");
});

// Plays a server that rejects pushes to a branch by rule. The commit is then already on the local
// main, and the way out is to carry it over to a new branch for a pull request.
test("tells why a branch takes no commits, and proposes them from another", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit-push", commitMessageSource: "files" });
  const server = createRepository(workspace, "ruled", { "a.txt": "a\n" });
  const rule = "GH013: Repository rule violations found\n\n- Changes must be made through a pull request.";
  // Git runs this hook before it accepts a push; the exit code 1 refuses all of it, and what is
  // echoed reaches the client.
  writeFiles(server, { ".git/hooks/pre-receive": `#!/bin/sh\necho "error: ${rule}"\nexit 1\n` });
  // Git skips a hook that isn't executable, and the push would then go through.
  chmodSync(`${server}/.git/hooks/pre-receive`, 0o755);
  const root = `${workspace.folder}/ruled clone`;
  git(workspace.folder, "clone", "-q", server, root);
  writeFiles(root, { "a.txt": "agent\n" });
  const session = aSession({ workspaceRoot: root, events: await edits({ "a.txt": ["a\n", "agent\n"] }) });
  render(<CommitChip listed={["a.txt"]} session={session} />);
  await user.click(await screen.findByRole("button", { name: "Commit & Push" }));
  const said = (await screen.findByRole("alert")).textContent;
  // The s flag lets the dot match line breaks, because the server's reason may stand some lines
  // below "Not pushed:".
  expect(said).toMatch(/^Committed on main\. Not pushed:.*Changes must be made through a pull request\./s);
  expect(said).toContain("create a branch for your commits");
  await user.click(screen.getByRole("button", { name: "More commit actions" }));
  await user.click(await screen.findByRole("menuitem", { name: /^Commit & Create PR/ }));
  await user.type(await screen.findByRole("textbox", { name: "Title" }), "Fix");
  const create = screen.getByRole<HTMLButtonElement>("button", { name: "Push & Create" });
  await waitFor(() => expect(create.disabled).toBe(false));
  await screen.findByText("Committed on varo/fix-it.");
  // The range lists what the new branch has beyond the remote's main. Exactly one commit shows
  // that the one made on main was carried over and not made a second time.
  expect(git(root, "log", "--format=%s", "origin/main..varo/fix-it")).toBe("Update a.txt\n");
});

// A worktree belongs to the session, yet other programs may write there too. What the events name
// is committed, whether staged or not; a file that they don't name stays out.
test("commits what a session has done in a folder of its own, staged or not, and nothing else", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "with copy", { "a.txt": "a\n", "old.txt": "moved\n" });
  const worktree = `${workspace.folder}/copy`;
  git(root, "worktree", "add", "-q", "-b", "agent/move", worktree);
  // This stages both sides of the move, while the files written next stay unstaged, so both kinds
  // occur in one commit.
  git(worktree, "mv", "old.txt", "new.txt");
  writeFiles(worktree, { "a.txt": "see new.txt\n", "more.txt": "more\n" });
  // By a program of the user's checkout.
  writeFiles(worktree, { "formatted.txt": "" });
  const events = await edits({
    "old.txt": ["moved\n", null],
    "new.txt": [null, "moved\n"],
    "a.txt": ["a\n", "see new.txt\n"],
    "more.txt": [null, "more\n"],
  });
  const session = aSession({ workspaceRoot: root, worktree, events });
  render(<CommitChip listed={["a.txt"]} session={session} />);
  // The chip lists one file but counts four: a.txt, more.txt, and old.txt and new.txt, since both
  // sides of the move have an event.
  await user.click(await screen.findByRole("button", { name: "Commit · 4 files" }));
  await screen.findByText("Committed.");
  expect(git(worktree, "status", "--porcelain")).toBe("?? formatted.txt\n");
});

// The counterpart to the merge in the user's checkout: here the folder is the session's own, so
// the open merge is the agent's, and the commit is meant to conclude it.
test("concludes a merge that the agent has made in a folder of its own", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit", commitMessageSource: "files" });
  const root = createRepository(workspace, "merged apart", { "a.txt": "a\n" });
  const worktree = `${workspace.folder}/apart`;
  git(root, "worktree", "add", "-q", "-b", "agent/merge", worktree);
  writeFiles(root, { "theirs.txt": "theirs\n" });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "theirs");
  // The agent's branch is directly behind main, so --no-ff is needed for a real merge, and
  // --no-commit leaves it open with theirs.txt staged.
  git(worktree, "merge", "-q", "--no-ff", "--no-commit", "main");
  writeFiles(worktree, { "a.txt": "agent\n" });
  const events = await edits({ "a.txt": ["a\n", "agent\n"] });
  render(<CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, worktree, events })} />);
  // Counts a.txt and also theirs.txt, which comes from the merge and has no event.
  await user.click(await screen.findByRole("button", { name: "Commit · 2 files" }));
  await screen.findByText("Committed.");
  expect(git(worktree, "status", "--porcelain")).toBe("");
  // %p prints the parents of the commit; two of them prove that it concluded the merge and isn't
  // an ordinary commit.
  expect(git(worktree, "log", "-1", "--format=%p").trim().split(" ")).toHaveLength(2);
});

// The session has no events, yet a.txt is changed. The chip must not call that finished before the
// change is really gone, nor afterwards claim a commit that it never made.
test("says when nothing is left to commit, and claims no commit that it hasn't made", async () => {
  const root = createRepository(workspace, "elsewhere", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "b\n", "mine.txt": "staged" });
  git(root, "add", "mine.txt");
  const session = aSession({ workspaceRoot: root });
  render(<CommitChip listed={["a.txt"]} session={session} />);
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Commit" });
  await waitFor(() => expect(button.disabled).toBe(false));
  // The enabled button shows that the chip has looked at the folder, so the missing status isn't
  // merely a matter of being too early.
  expect(screen.queryByRole("status")).toBeNull();
  // Drops both the change and the staged file without a commit. The chip learns of it only through
  // the notice on the next line.
  git(root, "reset", "-q", "--hard");
  notifyWorkspaceChanged();
  await screen.findByText("There is nothing to commit.");
});

test("names what waits for a commit in a repository within", async () => {
  const user = userEvent.setup();
  const root = createRepository(workspace, "around", { "a.txt": "a\n" });
  // The outer repository treats this folder as a unit of its own and can't commit the files in it,
  // so a commit from outside finds nothing although the agent's file is changed.
  createRepository(workspace, "around/inner", { "b.txt": "b\n" });
  writeFiles(root, { "inner/b.txt": "agent\n" });
  const events = [
    { type: "diff", path: "inner/b.txt", unified: "", before: null, after: "x" },
  ] as AgentSession["events"];
  render(<CommitChip listed={["inner/b.txt"]} session={aSession({ workspaceRoot: root, events })} />);
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Commit" });
  await waitFor(() => expect(button.disabled).toBe(false));
  expect(screen.queryByText("There is nothing to commit.")).toBeNull();
  await user.click(button);
  // The message names the file with its path from the outer root, which tells the user where to go
  // on.
  await screen.findByText("Nothing was committed. To be committed elsewhere: inner/b.txt.");
  // Once the inner repository has committed the file, the same button reports that nothing is
  // left.
  git(`${root}/inner`, "commit", "-qam", "agent's");
  await user.click(button);
  await screen.findByText("There is nothing to commit.");
});

// The folder is no repository yet, but the button is enabled all the same: the click leads to the
// offer to make one.
test("offers a repository where there is none", async () => {
  const user = userEvent.setup();
  const root = `${workspace.folder}/plain`;
  writeFiles(root, { "a.txt": "a" });
  const events = await edits({ "a.txt": [null, "a"] });
  render(
    <>
      <CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, events })} />
      <WindowNotices />
    </>,
  );
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>("button", { name: "Commit" }).disabled).toBe(false),
  );
  await user.click(screen.getByRole("button", { name: "Commit" }));
  await user.click(await screen.findByRole("button", { name: "Make Repository" }));
  await screen.findByText(/The repository is ready/);
  // Making the repository doesn't commit the file along the way. A second click is needed, and
  // a.txt then goes in as the agent's change.
  await user.click(screen.getByRole("button", { name: "Commit" }));
  await screen.findByText("Committed.");
  expect(git(root, "show", "--format=", "--name-only").trim()).toBe("a.txt");
});

// Follows the draft of a form through three openings: typed on one branch, absent on another, and
// back on the first. The labels of the first opening and the reviewers of the last must then reach
// the command together.
test("a pull request gets the labels that were typed for its branch, blanks and all", async () => {
  const user = userEvent.setup();
  const gh = installFakeGh(workspace.folder);
  try {
    gh.answer("pr create", "https://github.com/ada/engine/pull/3");
    const root = createRepository(workspace, "labels", { "a.txt": "a\n" });
    // A bare clone serves as origin, so the push works without a network; only the call to gh is
    // faked.
    git(workspace.folder, "clone", "-q", "--bare", root, "labels.git");
    git(root, "remote", "add", "origin", `${workspace.folder}/labels.git`);
    git(root, "checkout", "-qb", "fix");
    const onCreated = vi.fn();
    render(<PullRequestDialog root={root} message="Fix" onClose={() => {}} onCreated={onCreated} />);
    await user.type(await screen.findByRole("combobox", { name: "Labels" }), "good first issue, bug");
    // Closed by accident.
    cleanup();
    git(root, "checkout", "-qb", "other");
    render(
      <PullRequestDialog root={root} message={"Other\n\n- other"} onClose={() => {}} onCreated={onCreated} />,
    );
    // The draft is stored by branch, so the other branch starts with no labels.
    expect((await screen.findByRole<HTMLInputElement>("combobox", { name: "Labels" })).value).toBe("");
    cleanup();
    git(root, "checkout", "-q", "fix");
    render(<PullRequestDialog root={root} message="Fix" onClose={() => {}} onCreated={onCreated} />);
    await user.type(await screen.findByRole("combobox", { name: "Reviewers" }), "ada, grace bo");
    // The text "- other" came with the message of the other branch and must not turn up here.
    expect(screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Description" }).value).toBe("");
    await pushAndCreate(user);
    await waitFor(() => expect(onCreated).toHaveBeenCalled());
    // If no such call was made, the empty list lets the comparisons below fail with a readable
    // difference.
    const flags = gh.calls().find((call) => call.join(" ").startsWith("pr create")) ?? [];
    // Collects each value that directly follows the flag: in ["--label", "bug"] the element at 1
    // is taken, because the one at 0 is "--label".
    const valuesOf = (flag: string) => flags.filter((_, at) => flags[at - 1] === flag);
    // Labels are split at commas alone, so "good first issue" stays one label. Logins are split at
    // blanks as well, so "ada, grace bo" gives three.
    expect(valuesOf("--label")).toEqual(["good first issue", "bug"]);
    expect(valuesOf("--reviewer")).toEqual(["ada", "grace", "bo"]);
  } finally {
    // Put back even after a failed assertion, so that later tests don't meet the fake.
    gh.restore();
  }
});

test("opens no pull request before it is known where to", async () => {
  const root = createTrustedRepository(workspace, "trunk", { "a.txt": "a\n" });
  // A default branch with an unusual name shows whether the base comes from the repository or is
  // still the form's initial "main".
  git(root, "branch", "-qm", "trunk");
  git(workspace.folder, "clone", "-q", "--bare", root, "trunk.git");
  git(root, "remote", "add", "origin", `${workspace.folder}/trunk.git`);
  git(root, "fetch", "-q");
  git(root, "checkout", "-qb", "fix");
  render(<PullRequestDialog root={root} message="Fix" onClose={() => {}} onCreated={() => {}} />);
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Push & Create" });
  // A function, because the text has to be read anew each time waitFor tries.
  const base = () => screen.getByRole("button", { name: /^Base branch/ }).textContent;
  // Read directly after the form appears, before the plan has arrived. Button and base are
  // compared as a pair, since the button may be enabled only together with the real base.
  expect([button.disabled, base()]).toEqual([true, "main"]);
  await waitFor(() => expect([button.disabled, base()]).toEqual([false, "trunk"]));
});

test("says how many files it takes, names new ones to the model, and asks for a missing name", async () => {
  const user = userEvent.setup();
  saveSettings({ ...DEFAULT_SETTINGS, defaultCommitAction: "commit-push" });
  updateAccount({ email: "nora@example.org", name: "Nora" });
  const root = createRepository(workspace, "fresh", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "b\n", "notes.txt": "my notes\n" });
  // Empty values in the repository's own configuration override those of the machine, so git has
  // no name to commit with, wherever the test runs.
  for (const key of ["name", "email"]) git(root, "config", `user.${key}`, "");
  gateway.answers = ["docs: notes"];
  const events = await edits({ "a.txt": ["a\n", "b\n"], "notes.txt": [null, "my notes\n"] });
  render(
    <>
      <CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, events })} />
      <WindowNotices />
    </>,
  );
  // There is no remote to push to.
  await user.click(await screen.findByRole("button", { name: "Commit · 2 files" }));
  // The name offered is that of the account set above, and the commit goes on after the consent
  // without another click.
  await user.click(await screen.findByRole("button", { name: "Commit as Nora" }));
  await screen.findByText("Committed.");
  // A new file isn't part of a plain git diff, so this proves that its content was given to the
  // model on purpose.
  expect(gateway.asked.at(-1)?.user).toContain("+my notes");
  expect(git(root, "log", "-1", "--format=%an %s")).toBe("Nora docs: notes\n");
});

// The agent's file isn't committed yet, so it must first be saved in a commit of its own;
// otherwise checking out the branch in the user's folder would leave it behind.
test("brings an agent's branch into the user's checkout", async () => {
  const user = userEvent.setup();
  const root = createRepository(workspace, "main", { "a.txt": "a\n" });
  const worktree = `${workspace.folder}/agent`;
  git(root, "worktree", "add", "-q", "-b", "agent/fix", worktree);
  writeFiles(worktree, { "b.txt": "b\n" });
  render(<CommitChip listed={["a.txt"]} session={aSession({ workspaceRoot: root, worktree })} />);
  await user.click(screen.getByRole("button", { name: "More commit actions" }));
  await user.click(screen.getByRole("menuitem", { name: /^Bring to my checkout/ }));
  await screen.findByText("Checked out agent/fix in your workspace.");
  // Asked in the user's checkout, not in the worktree: its latest commit is now the agent's, with
  // b.txt in it.
  expect(git(root, "show", "--stat", "--format=%s").trim()).toMatch(/^WIP: Fix it\n\n b.txt/);
});

// Without a root there is no folder to ask about, so the buttons are disabled from the first
// render and nothing has to be awaited.
test("a session without a folder has nothing to commit in", () => {
  render(<CommitChip listed={["a.txt"]} session={aSession({})} />);
  for (const button of screen.getAllByRole<HTMLButtonElement>("button")) expect(button.disabled).toBe(true);
});

// The order of preference is main, then master, then what else there is. The place in the list
// doesn't decide: main wins although it comes second. Without branches there is no base.
test.each([
  [["develop", "master"], "master"],
  [["master", "main"], "main"],
  [["develop"], "develop"],
  [[], undefined],
])("of %j a pull request goes into %s", (branches, base) => {
  expect(chooseBaseBranch(branches)).toBe(base);
});
