/*
 * Checks that a refusal by GitHub, or by the `gh` program, reaches the caller as words and not as
 * an empty result. The setup starts a fake GitHub, a workspace and a fake `gh`, and leaves one
 * uncommitted edit that the tests share. Each test then sets what the fakes answer and runs its
 * features one after another. Features that ask GitHub directly are tried against a table of
 * refusals, the repository list also against partly refused answers, and those on a local folder
 * against messages from `gh`.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { listAssignees } from "../git/assignees.ts";
import { listIssues, listLabels, listMilestones } from "../git/issues.ts";
import { getCurrentPullRequest, getPullRequestDiff, listPullRequests } from "../git/pullRequests.ts";
import { listReviewComments, listReviews } from "../git/reviews.ts";
import { listTree, readFile, writeFile } from "../orchestrator/workspace.ts";
import { type FakeGh, installFakeGh } from "../testing/fakeGh.ts";
import { type FakeGitHub, startFakeGitHub } from "../testing/fakeGitHub.ts";
import { sendJson } from "../testing/httpServer.ts";
import { createRepository, startTestWorkspace, type TestWorkspace } from "../testing/localService.ts";
import { listAllFiles } from "../workspace/files.ts";
import { bringInCommits } from "./bringInCommits.ts";
import { commitPendingChanges } from "./commitPending.ts";
import { storeGitHubToken } from "./connection.ts";
import { createGitHubRepo, forkGitHubRepo } from "./createRepository.ts";
import { setGitHubHost } from "./host.ts";
import { listPendingChanges } from "./pendingChanges.ts";
import { listGitHubBranches } from "./refs.ts";
import { listGitHubRepos, searchGitHubRepos, validateGitHubRepo } from "./repositories.ts";
import { openGitHubRemote } from "./virtualRoots.ts";

let github: FakeGitHub;
let workspace: TestWorkspace;
let gh: FakeGh;
let folder: string;
let root: string;
// The order counts: the host must point to the fake before anything is asked of GitHub, and
// `a.txt` is read and written while the fake still answers normally. That write is the one pending
// change which the refusals must leave in place.
beforeAll(async () => {
  github = await startFakeGitHub();
  github.tokens = { good: "ada" };
  github.repos = { "ada/engine": { branches: { main: { "a.txt": "one\n" } } } };
  workspace = await startTestWorkspace();
  gh = installFakeGh(workspace.folder);
  folder = createRepository(workspace, "shop", { "a.txt": "a" });
  setGitHubHost(github.host);
  await storeGitHubToken("good", "ada");
  root = openGitHubRemote("ada", "engine", "main");
  await readFile("a.txt", root);
  await writeFile("a.txt", "two\n", root);
});
afterAll(async () => {
  gh.restore();
  await Promise.all([github.close(), workspace.close()]);
});

/** What is refused must not look like an empty list, nor like success. */
const ANSWERS: [what: string, status: number, message: string, words: RegExp][] = [
  ["an outage", 503, "No server is currently available to service your request.", /trouble/],
  ["a limit", 403, "You have exceeded a secondary rate limit.", /limit is used up/],
  ["an ended sign-in", 401, "Bad credentials", /Connect GitHub again|connect GitHub/],
  [
    "an organization's sign-in",
    403,
    "Resource protected by organization SAML enforcement. You must grant your token access.",
    /SSO/,
  ],
];

/**
 * Functions, not promises: nothing may be asked before a test has set its refusal, and `root` has
 * no value until the setup has run.
 */
const FEATURES: Record<string, () => Promise<unknown>> = {
  "the list of repositories": () => listGitHubRepos(),
  "the search for repositories": () => searchGitHubRepos("engine"),
  "opening a repository": () => validateGitHubRepo("ada", "engine", "topic"),
  "the list of branches": () => listGitHubBranches(root),
  "a folder": () => listTree("", root),
  "all files": () => listAllFiles(undefined, root),
  "a file": () => readFile("b.txt", root),
  "others' commits": () => bringInCommits(root),
  "a commit": () => commitPendingChanges(root, "Two"),
  "a new repository": () => createGitHubRepo("new"),
  "a fork": () => forkGitHubRepo("acme/web"),
};

it.each(ANSWERS)("%s is told by every feature that asks GitHub itself", async (_, status, message, words) => {
  // The same refusal is given whatever the request, so a feature that makes several requests meets
  // it at the first.
  github.override = (_request, response) => sendJson(response, status, { message });
  for (const [name, use] of Object.entries(FEATURES)) {
    // A feature may tell of a failure in two ways: by an `error` in its result or by rejecting.
    // Both become one text here. A plain list, even an empty one, yields undefined, which fails
    // the match below.
    const told = await use().then(
      (result) => (result as { ok?: boolean; error?: string } | undefined)?.error,
      (error: Error) => error.message,
    );
    // The name is passed along so that a failure shows which feature kept silent.
    expect(told, name).toMatch(words);
  }
  // The refused commit must not have cost the user the edit.
  expect(listPendingChanges(root)).toHaveLength(1);
});

// The second value is the header to send; "" selects the case of suspended installations instead.
it.each([
  ["an organization that wants SSO", "partial-results; organizations=21955855", /token for their SSO/],
  ["suspended installations", "", /acme: This installation has been suspended · motors: This/],
])("lists the other repositories beside %s, and says so", async (_, sso, words) => {
  github.override = ({ url }, response) => {
    if (sso) response.setHeader("x-github-sso", sso);
    // With undefined the fake gives its usual answer, so in the SSO case only the added header
    // differs.
    if (sso || !url.includes("/user/installations")) return undefined;
    // Installation 1 is the only one whose repositories can be listed. The address without a
    // number gets the three installations, and 2 and 3 end at the 403 below.
    if (url.includes("/installations/1/")) return { repositories: [{ full_name: "ada/engine" }] };
    const of = (login: string, id: number) => ({ id, account: { login } });
    if (!/installations\/\d/.test(url))
      return { installations: [of("ada", 1), of("acme", 2), of("motors", 3)] };
    return sendJson(response, 403, { message: "This installation has been suspended" });
  };
  const { repos, missing } = await listGitHubRepos();
  expect(repos.map(({ nameWithOwner }) => nameWithOwner)).toEqual(["ada/engine"]);
  // For the suspended ones, each account is named with its reason, and the two are joined by a
  // dot.
  expect(missing).toMatch(words);
});

const BY_GH: Record<string, () => Promise<unknown>> = {
  "the branch's pull request": () => getCurrentPullRequest(folder),
  "pull requests": () => listPullRequests("open", "", folder),
  "a pull request's changes": () => getPullRequestDiff(7, folder),
  reviews: () => listReviews(7, folder),
  "comments on lines": () => listReviewComments(7, folder),
  issues: () => listIssues("open", folder),
  labels: () => listLabels(folder),
  milestones: () => listMilestones(folder),
  people: () => listAssignees(folder),
};

// The third message has two lines. `toThrow` with a string looks for all of it within the error,
// so both lines must come through.
it.each([
  "HTTP 502: 502 Bad Gateway (https://api.github.com/graphql)",
  "GraphQL: API rate limit already exceeded for user ID 1.",
  "HTTP 401: Bad credentials (https://api.github.com/graphql)\nTry authenticating with:  gh auth login",
  "GraphQL: Resource not accessible by personal access token (repository)",
])("what gh couldn't ask is told: %s", async (said) => {
  gh.answer("", said, 1);
  // `rejects` fails for a feature that resolves, so an empty list in place of the message doesn't
  // pass.
  for (const [name, use] of Object.entries(BY_GH)) await expect(use(), name).rejects.toThrow(said);
});
