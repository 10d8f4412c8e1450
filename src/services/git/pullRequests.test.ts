import { chmodSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { disconnectGitHub } from "../github/connection.ts";
import { type FakeGh, installFakeGh } from "../testing/fakeGh.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../testing/localService.ts";
import { setWorkspaceRoot } from "../workspace/root.ts";
import { createPullRequest, isPermissionFailure } from "./createPullRequest.ts";
import { addIssueComment, createIssue, listIssueComments, listIssues } from "./issues.ts";
import {
  addPullRequestLabels,
  addPullRequestReviewers,
  checkoutPullRequest,
  enableAutoMerge,
  mergePullRequest,
} from "./pullRequestActions.ts";
import type { Fork } from "./pullRequestHome.ts";
import {
  getCurrentPullRequest,
  getPullRequest,
  getPullRequestTemplate,
  listPullRequests,
} from "./pullRequests.ts";
import { getOriginRepoId } from "./repoId.ts";
import { addReviewComment, listReviewComments, submitReview } from "./reviews.ts";

let workspace: TestWorkspace;
let gh: FakeGh;
let root: string;
let origin: string;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  gh = installFakeGh(workspace.folder);
  const source = createRepository(workspace, "source", {
    "a.txt": "a",
    "docs/PULL_REQUEST_TEMPLATE.md": "What?\n",
  });
  origin = path.join(workspace.folder, "origin.git");
  git(workspace.folder, "clone", "-q", "--bare", source, origin);
  root = path.join(workspace.folder, "clone");
  git(workspace.folder, "clone", "-q", origin, root);
  git(root, "checkout", "-qb", "feature");
  setWorkspaceRoot(root);
  await disconnectGitHub();
});
afterAll(() => {
  gh.restore();
  return workspace.close();
});

const PULL = "https://github.com/o/renamed/pull/7";
const TRICKY = `it's "$(touch owned)" \`x\`\n@file`;

it("finds what is the user's own by the word “me”", async () => {
  gh.answer("issue list", []);
  await listIssues("open", root, "label:me assignee:me -author:me author:melanie");
  expect(gh.calls()[0]).toContain("label:me assignee:@me -author:@me author:melanie");
});

it("has no pull request where gh fails, and tells details where there is one", async () => {
  expect(await getCurrentPullRequest()).toEqual({ exists: false });
  await expect(listPullRequests("open", "  ")).rejects.toThrow("GitHub gave no answer.");
  expect(gh.calls()[1]).not.toContain("--search");
  const checks = [
    { status: "COMPLETED", conclusion: "" },
    { context: "ci", state: "PENDING" },
  ];
  gh.answer("pr view 7", {
    number: 7,
    author: { login: "ada" },
    headRefName: "x",
    files: [{ path: "a" }],
    statusCheckRollup: checks,
  });
  expect(await getPullRequest(7)).toMatchObject({
    exists: true,
    author: "ada",
    headRef: "x",
    files: [{ path: "a", additions: 0, deletions: 0, status: "" }],
    checks: [
      { name: "check", state: "COMPLETED" },
      { name: "ci", state: "PENDING" },
    ],
  });
  expect(await getPullRequestTemplate()).toBe("What?\n");
});

it("shows a pull request whose checks GitHub keeps from the sign-in", async () => {
  gh.answer("pr view 7 --json", { number: 7, headRefName: "x" });
  gh.calls();
  await getPullRequest(7);
  const [withChecks = []] = gh.calls();
  const said = "GraphQL: Resource not accessible by personal access token (repository.pullRequest.commits)";
  gh.answer(withChecks.join(" "), said, 1);
  expect(await getPullRequest(7)).toMatchObject({ headRef: "x", checks: null });
});

it("reads every page of the comments, in one array or one after the other", async () => {
  const comment = (id: number) => ({ id, body: '] [ "', user: null, original_line: 3, path: "a" });
  const ids = async () => (await listReviewComments(7)).map(({ id }) => id);
  const pages = JSON.stringify([comment(1), comment(2)]) + JSON.stringify([comment(3)]);
  gh.answer("api --paginate repos/{owner}/{repo}/pulls/7/comments", pages);
  expect(await ids()).toEqual([1, 2, 3]);
  gh.answer("api --paginate repos/{owner}/{repo}/pulls/7/comments", [comment(4)]);
  expect(await ids()).toEqual([4]);
  gh.answer("api --paginate repos/{owner}/{repo}/issues/7/comments", { message: "Not Found" });
  expect(await listIssueComments(7)).toEqual([]);
});

it("passes the user's words on as they are", async () => {
  gh.answer("api", {});
  gh.answer("pr view 7 --json headRefOid", "abc\n");
  gh.answer("issue create", "Creating issue\nhttps://github.com/o/r/issues/9\n");
  gh.calls();
  const comment = { path: "it's.txt", line: 3, body: TRICKY };
  expect(await submitReview({ url: PULL, event: "COMMENT", comments: [comment] })).toMatchObject({
    ok: true,
  });
  const review = gh.calls()[0] ?? [];
  // gh doesn't follow to where a renamed repository is now.
  expect(review).toContain("repos/o/renamed/pulls/7/reviews");
  const sent = review.at(-1) ?? "";
  expect(JSON.parse(sent)).toEqual({ event: "COMMENT", body: "", comments: [{ ...comment, side: "RIGHT" }] });
  await addReviewComment({ n: 7, ...comment });
  expect(gh.calls()[1]).toEqual(
    expect.arrayContaining([`body=${TRICKY}`, "commit_id=abc", "path=it's.txt", "side=RIGHT", "line=3"]),
  );
  const issue = await createIssue(TRICKY, "", undefined, { labels: ["bug", " "], milestone: "v1" });
  expect(issue.url).toBe("https://github.com/o/r/issues/9");
  const flags = ["--label", "bug", "--milestone", "v1"];
  expect(gh.calls()[0]).toEqual(["issue", "create", "--title", TRICKY, "--body", "", ...flags]);
  expect(await addPullRequestLabels(7, [" "])).toEqual({ ok: true, output: "" });
  expect(gh.calls()).toEqual([]);
});

it("pushes the branch and opens a pull request, but none for a push that git refused", async () => {
  gh.answer("pr create", "https://github.com/o/r/pull/12\n");
  gh.answer("pr view https://github.com/o/r/pull/12 --json id", "PR_12\n");
  gh.answer("api graphql", "Auto merge is not allowed for this repository", 1);
  const created = await createPullRequest("Title", "Body", "main", true, root, {
    reviewers: ["ada", " ", "bob"],
    autoMerge: "rebase",
  });
  expect(created).toMatchObject({
    ok: true,
    url: "https://github.com/o/r/pull/12",
    missing: "It won't merge by itself: Auto merge is not allowed for this repository",
  });
  const [create = [], ...merge] = gh.calls();
  expect(create.slice(-5)).toEqual(["--draft", "--reviewer", "ada", "--reviewer", "bob"]);
  expect(merge.at(-1)).toEqual(expect.arrayContaining(["pull=PR_12", "method=REBASE"]));
  expect(git(origin, "branch", "--list", "feature").trim()).toBe("feature");

  git(root, "checkout", "-q", "main");
  git(root, "commit", "-q", "--allow-empty", "-m", "not reviewed");
  expect(await createPullRequest("Title", "Body")).toMatchObject({
    ok: false,
    output: expect.stringContaining("nothing was pushed"),
  });
  expect(git(origin, "log", "--format=%s", "main")).not.toContain("not reviewed");
  git(root, "checkout", "-q", "feature");

  git(root, "commit", "-q", "--amend", "--allow-empty", "-m", "rewritten");
  const refused = await createPullRequest("Title", "Body");
  expect(refused).toMatchObject({ ok: false, output: expect.stringContaining("[rejected]") });
  expect(gh.calls()).toEqual([]);
});

it("tells an opened pull request from a label that its author may not set", async () => {
  const url = "https://github.com/o/r/pull/13";
  const said = "GraphQL: ada does not have the correct permissions to execute `AddLabelsToLabelable`";
  gh.answer("pr create", `${url}\npull request update failed: ${said}\n`, 1);
  git(root, "push", "-qf", "origin", "feature");
  const created = await createPullRequest("Title", "Body", "main", false, root, { labels: ["bug"] });
  expect(created).toMatchObject({ ok: true, url, missing: expect.stringContaining(said) });
  gh.calls();
});

it("doesn't take an outage for a branch without a pull request", async () => {
  gh.answer("pr view --json", "HTTP 502: 502 Bad Gateway (https://api.github.com/graphql)", 1);
  await expect(getCurrentPullRequest()).rejects.toThrow("502");
  gh.answer("pr view --json", 'no pull requests found for branch "feature"', 1);
  expect(await getCurrentPullRequest()).toEqual({ exists: false });
  gh.calls();
});

it("merges what was looked at", async () => {
  gh.answer("pr merge", "");
  gh.answer("pr view 7 --json state --jq", "MERGED\n");
  const merge = () => mergePullRequest({ number: 7, headCommit: "abc" }, "merge");
  expect(await merge()).toEqual({ ok: true, output: "" });
  expect(gh.calls()[0]).toEqual(["pr", "merge", "7", "--merge", "--match-head-commit", "abc"]);
  // Only the answer got lost.
  for (const lost of [
    'Post "https://api.github.com/graphql": EOF',
    'non-200 OK status code: 502 Bad Gateway body: "<html>"',
  ]) {
    gh.answer("pr merge", lost, 1);
    expect(await merge()).toEqual({ ok: true, output: "" });
  }
  gh.answer("pr merge", "");
  // It only stands in the merge queue.
  gh.answer("pr view 7 --json state --jq", "OPEN\n");
  expect((await merge()).output).toContain("when its turn comes");
  gh.answer("pr view 7 --json state --jq", "HTTP 502: 502 Bad Gateway (https://api.github.com/graphql)", 1);
  expect((await merge()).output).toContain("doesn't say");
  gh.calls();
});

it("merges by itself only what waits for a required check", async () => {
  gh.answer("pr view 7 --json id", "PR_7\n");
  gh.answer("api graphql", "gh: Pull request Pull request is in unstable status", 1);
  const refused = { ok: false, output: expect.stringContaining("nothing to wait for") };
  expect(await enableAutoMerge(7, "squash")).toEqual(refused);
  expect(gh.calls().filter((call) => call.includes("merge"))).toEqual([]);
});

it("finds what lies in a repository that got another name", async () => {
  gh.answer("pr list", []);
  gh.answer("repo view", { url: "https://github.com/o/renamed" });
  gh.answer("pr list --repo https://github.com/o/renamed", [{ number: 7 }]);
  expect(await listPullRequests("open", "flaky")).toMatchObject([{ number: 7 }]);
  gh.answer("repo view", "HTTP 502: 502 Bad Gateway (https://api.github.com/graphql)", 1);
  await expect(listPullRequests("open", "flaky")).rejects.toThrow("502");
  gh.answer("repo view", "", 1);
  gh.calls();
});

it("labels a pull request and asks for reviews where `gh pr edit` reads what GitHub has given up", async () => {
  const said = "GraphQL: Projects (classic) is being deprecated (repository.pullRequest.projectCards)";
  gh.answer("pr edit", said, 1);
  gh.answer("issue edit 7 --add-label bug", "");
  gh.answer("api repos/{owner}/{repo}/pulls/7/requested_reviewers", "");
  expect(await addPullRequestLabels(7, ["bug"])).toEqual({ ok: true, output: "" });
  expect(await addPullRequestReviewers(7, ["ada", "o/web"])).toEqual({ ok: true, output: "" });
  const fields = ["-f", "reviewers[]=ada", "-f", "team_reviewers[]=web"];
  expect(gh.calls().at(-1)).toEqual(expect.arrayContaining(fields));
  gh.answer("pr edit", "'nobody' not found", 1);
  expect(await addPullRequestLabels(7, ["nobody"])).toEqual({ ok: false, output: "'nobody' not found" });
  gh.calls();
});

it("comments where gh reads the pull request", async () => {
  gh.answer("browse", "https://git.acme.example/o/r");
  gh.answer("api", []);
  await listIssueComments(7);
  await addIssueComment(7, "For colleagues");
  await submitReview({ url: PULL, event: "COMMENT" });
  const calls = gh.calls();
  expect(calls).toHaveLength(3);
  for (const call of calls)
    expect(call.join(" ")).toContain("--hostname git.acme.example git.acme.example/o/r");
});

it("tells a missing right to push from a branch that is behind", () => {
  expect(isPermissionFailure("remote: Permission to o/r.git denied to ada.\nfatal: error: 403")).toBe(true);
  for (const other of [
    "remote: This repository was archived so it is read-only.\nfatal: error: 403",
    "refusing to allow a GitHub App to create or update workflow without `workflows` permission",
  ])
    expect(isPermissionFailure(other)).toBe(false);
  const behind = "! [rejected] HEAD -> main (fetch first)\nhint: work that you do not have locally";
  expect(isPermissionFailure(behind)).toBe(false);
});

it("checks a pull request out with git where gh can't", async () => {
  git(origin, "update-ref", "refs/pull/5/head", "refs/heads/main");
  gh.answer("pr checkout", "no such pull request\n", 1);
  const result = await checkoutPullRequest(5);
  expect(result).toMatchObject({ ok: true, output: expect.stringContaining("no such pull request") });
  expect(git(root, "branch", "--show-current").trim()).toBe("pr-5");
});

it("asks once where the pull requests of a fork go, and opens none before", async () => {
  git(root, "remote", "set-url", "--push", "origin", origin);
  git(root, "remote", "set-url", "origin", "https://github.com/ada/r.git");
  git(root, "checkout", "-qb", "from-a-fork");
  gh.answer("repo view", { nameWithOwner: "ada/r", parent: { name: "r", owner: { login: "o" } } });
  gh.answer("pr create", "https://github.com/o/r/pull/14\n");
  const asked: Fork[] = [];
  const create = (answer: string | null) =>
    createPullRequest("Title", "Body", "main", false, root, {
      async chooseHome(fork) {
        asked.push(fork);
        return answer;
      },
    });
  expect(await create(null)).toMatchObject({ ok: false });
  expect(git(origin, "branch", "--list", "from-a-fork")).toBe("");
  for (const answer of ["o/r", null]) expect(await create(answer)).toMatchObject({ ok: true });
  expect(asked).toEqual([1, 2].map(() => ({ name: "ada/r", original: "o/r" })));
  expect(git(root, "config", "remote.origin.gh-resolved").trim()).toBe("o/r");
  gh.calls();
});

it("forks on GitHub only what lies there", async () => {
  writeFiles(origin, {
    "hooks/pre-receive": "#!/bin/sh\necho Permission to o/r.git denied to ada.; exit 1\n",
  });
  chmodSync(path.join(origin, "hooks/pre-receive"), 0o755);
  git(root, "remote", "set-url", "--push", "origin", origin);
  // ssh looks for its settings in the real home only.
  const settings = path.join(workspace.folder, "ssh.conf");
  writeFiles(workspace.folder, {
    "ssh.conf": "Host work\n  HostName git.acme.example\nHost github.com-work\n  HostName github.com\n",
    "fake-gh/ssh": `#!/bin/sh\nexec /usr/bin/ssh -F '${settings}' "$@"\n`,
  });
  chmodSync(path.join(workspace.folder, "fake-gh/ssh"), 0o755);
  git(root, "checkout", "-qb", "secret");
  gh.calls();
  const mayFork = async () => true;
  for (const url of ["https://git.acme.example/o/r.git", "git@work:o/r.git", "git@gitlab:o/r.git"]) {
    git(root, "remote", "set-url", "origin", url);
    const refused = await createPullRequest("Title", "Body", "main", false, root, { mayFork });
    expect(refused).toMatchObject({ ok: false, output: expect.stringContaining("denied to ada") });
    expect(gh.calls()).toEqual([]);
  }
  git(root, "remote", "set-url", "origin", "git@github.com-work:o/r.git");
  await createPullRequest("Title", "Body", "main", false, root);
  expect(gh.calls()).toEqual([]);
  gh.answer("api -X POST repos/o/r/forks", "ada/r-1\n");
  gh.answer("api repos/ada/r-1", { full_name: "ada/r-1" });
  await createPullRequest("Title", "Body", "main", false, root, { mayFork });
  expect(git(root, "remote", "get-url", "fork").trim()).toBe("https://github.com/ada/r-1.git");
  // For a cloud agent, which doesn't have these settings.
  expect(await getOriginRepoId(root)).toBe("github.com/o/r");
});

it("tells a cloud agent where a repository is that is open without a clone", async () => {
  setWorkspaceRoot("github://o/r@feature/one");
  expect(await getOriginRepoId()).toBe("github.com/o/r");
  setWorkspaceRoot(root);
});
