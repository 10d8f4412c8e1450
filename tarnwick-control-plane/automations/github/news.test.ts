/** What is new in a busy repository, as GitHub lists it: newest first, in pages. */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type GithubServer, startGithubServer } from "../../testing/githubServer.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";

let github: GithubServer;
let cloud: TestControlPlane;
let ada: TestAccount;
const prompts: string[] = [];
beforeAll(async () => {
  github = await startGithubServer();
  cloud = await startTestControlPlane({ github: github.settings });
  ada = await cloud.signUp("Ada");
  github.users.ada = { id: 1, login: "ada-gh" };
  await ada.request("/v1/github/account", { token: "ada" }, "PUT");
  // What the runs themselves do has tests of its own.
  vi.spyOn(cloud.services.runs, "launch").mockImplementation(
    (_account, { prompt }) => `run ${prompts.push(prompt)}`,
  );
});
afterAll(async () => {
  await cloud.close();
  await github.close();
});
beforeEach(() => void prompts.splice(0));

const look = () => {
  cloud.services.db.run("UPDATE due_times SET due_at = 0 WHERE kind = 'github-news'");
  return cloud.services.clock.runDue();
};
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
const answer = <T>(list: readonly T[], query: URLSearchParams, toBody: (page: T[]) => object) => {
  const [size, page] = [Number(query.get("per_page")), Number(query.get("page") ?? 1)];
  const link = page * size < list.length ? `<https://x?page=${page + 1}>; rel="next"` : "";
  return Response.json(toBody(list.slice((page - 1) * size, page * size)), { headers: { link } });
};
const waitFor = (trigger: string, repository: string, filters = {}) =>
  ada.json("/v1/automations", {
    name: trigger,
    prompt: "Look.",
    trigger,
    repo_url: `${github.settings.host}/${repository}`,
    filters,
  });
const started = () => prompts.map((prompt) => /“(.+?)”/.exec(prompt)?.[1]);

test("workflows are heard when they end, however many newer ones there are, and old ones never", async () => {
  github.answers["GET /repos/o/mill"] = { id: 5 };
  const workflow = (id: number, minutes: number, isDone = true) => ({
    id,
    name: `W${id}`,
    event: "push",
    status: isDone ? "completed" : "in_progress",
    conclusion: "failure",
    run_attempt: 1,
    head_branch: `b${id}`,
    head_repository: { full_name: "o/mill" },
    created_at: ago(minutes),
    updated_at: ago(minutes),
  });
  let runs = Array.from({ length: 250 }, (_, index) => workflow(250 - index, 600 + index * 10));
  github.answers["GET /repos/o/mill/actions/runs"] = (query: URLSearchParams) => {
    const done = runs.filter(({ status }) => status === "completed");
    return answer(done, query, (workflow_runs) => ({ total_count: done.length, workflow_runs }));
  };
  await waitFor("github_workflow_run", "o/mill");
  await look();
  // Somebody has these run once more, so that they leave the list.
  runs = runs.map((run) => (run.id > 245 ? { ...run, status: "in_progress" } : run));
  await look();
  expect(started()).toEqual([]);

  const slow = workflow(251, 50, false);
  const quick = Array.from({ length: 120 }, (_, index) => ({
    ...workflow(371 - index, 1),
    conclusion: "success",
  }));
  runs = [...quick, slow, ...runs];
  await look();
  runs = runs.map((run) => (run === slow ? { ...workflow(251, 50), updated_at: ago(0) } : run));
  await look();
  expect(started()).toEqual(["W251"]);
});

test("a comment is heard after a night with many other events, and under the repository's new name", async () => {
  const comment = (id: number) => ({
    id: String(id),
    type: "IssueCommentEvent",
    actor: { login: "bob" },
    payload: { action: "created", issue: { number: id, title: `C${id}` }, comment: { id, body: "Why?" } },
    created_at: ago(0),
  });
  const push = { type: "PushEvent", actor: { login: "bob" }, payload: {}, created_at: ago(0) };
  let events: object[] = [comment(1)];
  const list = (query: URLSearchParams) => answer(events, query, (page) => page);
  for (const name of ["o/old", "o/new"]) {
    github.answers[`GET /repos/${name}`] = { id: 6, full_name: "o/new" };
    github.answers[`GET /repos/${name}/events`] = list;
    github.answers[`GET /repos/${name}/collaborators/bob/permission`] = { permission: "write" };
  }
  await waitFor("github_issue_comment", "o/old");
  await look();
  const night = Array.from({ length: 140 }, (_, index) => ({ ...push, id: `push ${index}` }));
  events = [...night, comment(2), ...events];
  await look();
  expect(started()).toEqual(["C2"]);

  github.renamed["o/old"] = "o/new";
  events = [comment(3), ...events];
  await look();
  await look();
  expect(started()).toEqual(["C2", "C3"]);
});

test("nobody is left waiting for comments in a repository that they may only read", async () => {
  github.answers["GET /repos/o/other"] = { id: 7, permissions: { push: false } };
  await expect(waitFor("github_pr_comment", "o/other")).rejects.toThrow("may only read o/other");
  await waitFor("github_workflow_run", "o/other");
});

test("comments wait, and their reader is told, while GitHub doesn't say who may write", async () => {
  const place = "/repos/o/lake";
  github.answers[`GET ${place}`] = { id: 8, permissions: { push: true } };
  const events: object[] = [];
  github.answers[`GET ${place}/events`] = () => events;
  const right = `GET ${place}/collaborators/bob/permission`;
  const message = "Must have push access to view collaborator permission.";
  github.answers[right] = new Response(JSON.stringify({ message }), { status: 403 });
  await waitFor("github_issue_comment", "o/lake");
  await look();
  events.push({
    id: "1",
    type: "IssueCommentEvent",
    actor: { login: "bob" },
    payload: { action: "created", issue: { number: 1, title: "C1" }, comment: { id: 80, body: "Why?" } },
    created_at: ago(0),
  });
  for (let minute = 0; minute < 2; minute++) await look();
  const { items } = await ada.json<{ items: { body: string }[] }>("/v1/notifications");
  expect(items.filter(({ body }) => body.includes("may write to o/lake"))).toHaveLength(1);
  github.answers[right] = { permission: "write" };
  await look();
  expect(started()).toEqual(["C1"]);
});

test.each([
  ["what a colleague has written above it", "write", "The lamp flickers."],
  ["that it doesn't get what a stranger has written above it", "read", "isn't shown here"],
])("an agent whom a comment asks is told %s", async (_, permission, text) => {
  const name = `o/lamp-${permission}`;
  const place = `/repos/${name}`;
  github.answers[`GET ${place}`] = { id: 20 + permission.length, permissions: { push: true } };
  github.answers[`GET ${place}/issues/1`] = { body: "The lamp flickers.", user: { login: "eve" } };
  github.answers[`GET ${place}/collaborators/eve/permission`] = { permission };
  github.answers[`GET ${place}/collaborators/bob/permission`] = { permission: "write" };
  const events: object[] = [];
  github.answers[`GET ${place}/events`] = () => events;
  // Issues have no branch that could be another one.
  await waitFor("github_issue_comment", name, { branch: "main" });
  await look();
  events.push({
    id: "1",
    type: "IssueCommentEvent",
    actor: { login: "bob" },
    payload: { action: "created", issue: { number: 1, title: "C1" }, comment: { id: 85, body: "Fix this." } },
    created_at: ago(0),
  });
  await look();
  expect(prompts).toEqual([expect.stringContaining(text)]);
});

test("a comment that GitHub has trouble with holds up no later one, and comes after them", async () => {
  const place = "/repos/o/weir";
  github.answers[`GET ${place}`] = { id: 9, permissions: { push: true } };
  const events: object[] = [];
  github.answers[`GET ${place}/events`] = () => events;
  const rightOf = (login: string) => `GET ${place}/collaborators/${login}/permission`;
  github.answers[rightOf("eve")] = new Response(null, { status: 500 });
  github.answers[rightOf("bob")] = { permission: "write" };
  await waitFor("github_issue_comment", "o/weir");
  await look();
  for (const [index, login] of ["bob", "eve"].entries())
    events.push({
      id: String(index),
      type: "IssueCommentEvent",
      actor: { login },
      payload: { action: "created", issue: { number: 1, title: login }, comment: { id: 90 + index } },
      created_at: ago(0),
    });
  await look();
  expect(started()).toEqual(["bob"]);
  // While it waits, the repository gets another name.
  github.renamed["o/weir"] = "o/dyke";
  github.answers["GET /repos/o/dyke"] = { id: 9, full_name: "o/dyke" };
  github.answers["GET /repos/o/dyke/events"] = () => events;
  const right = "GET /repos/o/dyke/collaborators/eve/permission";
  github.answers[right] = new Response(null, { status: 500 });
  await look();
  github.answers[right] = { permission: "write" };
  await expect.poll(started).toEqual(["bob", "eve"]);
});

test.each([
  ["GitHub doesn't show as a whole", new Response(null, { status: 406 })],
  ["GitHub takes too long to make", new Response(null, { status: 500 })],
  ["are too long for an agent", new Response("+x\n".repeat(50_000))],
])("an agent learns that it sees only a part of changes that %s", async (what, diff) => {
  const name = `o/dam${what.length}`;
  const place = `/repos/${name}`;
  github.answers[`GET ${place}`] = { id: what.length, permissions: { push: true } };
  const events: object[] = [];
  github.answers[`GET ${place}/events`] = () => events;
  github.answers[`GET ${place}/collaborators/bob/permission`] = { permission: "write" };
  github.answers[`GET ${place}/pulls/1/files`] = [{ filename: "a.txt", patch: "@@ -0,0 +1 @@\n+x" }];
  const pull = { number: 1, title: "P1", head: { ref: "dam", repo: null } };
  github.answers[`GET ${place}/pulls/1`] = (_: unknown, accept: string) =>
    /diff/.test(accept) ? diff : pull;
  await waitFor("github_pr_opened", name);
  await look();
  const payload = { action: "opened", pull_request: { number: 1 } };
  events.push({ id: "1", type: "PullRequestEvent", actor: { login: "bob" }, payload, created_at: ago(0) });
  await look();
  expect(prompts).toEqual([expect.stringMatching(/only the beginning of its changes.*\+x/s)]);
});

test("all comments of one review are one task, where the pull request's files are", async () => {
  const place = "/repos/o/lock";
  github.answers[`GET ${place}`] = { id: 10, permissions: { push: true } };
  github.answers[`GET ${place}/collaborators/bob/permission`] = { permission: "write" };
  const pull = { number: 5, title: "A lock", head: { ref: "lock", repo: { full_name: "o/lock" } } };
  github.answers[`GET ${place}/pulls/5`] = pull;
  const remarks = Array.from({ length: 8 }, (_, index) => ({
    id: 200 + index,
    pull_request_review_id: 77,
    body: `Mend part ${index}.`,
    path: "lock.ts",
  }));
  github.answers[`GET ${place}/pulls/5/reviews/77/comments`] = remarks;
  const events: object[] = [];
  github.answers[`GET ${place}/events`] = () => events;
  github.answers[`GET ${place}/branches/lock`] = {};
  await waitFor("github_pr_review_comment", "o/lock");
  await waitFor("github_pr_review", "o/lock");
  await look();
  for (const comment of remarks)
    events.unshift({
      id: String(comment.id),
      type: "PullRequestReviewCommentEvent",
      actor: { login: "bob" },
      payload: { action: "created", pull_request: { number: 5 }, comment },
      created_at: ago(0),
    });
  events.unshift({
    id: "review",
    type: "PullRequestReviewEvent",
    actor: { login: "bob" },
    payload: { action: "created", pull_request: { number: 5 }, review: { id: 77, state: "commented" } },
    created_at: ago(0),
  });
  await look();
  const whole = expect.stringMatching(/Mend part 0\..*Mend part 7\./s);
  expect(prompts).toEqual([whole, whole]);
  const launched = vi.mocked(cloud.services.runs.launch).mock.calls.slice(-2);
  expect(launched.map(([, { branch, ownBranch }]) => [branch, ownBranch])).toEqual([
    ["lock", false],
    ["lock", undefined],
  ]);
});

test("a new automation hears what is said right after, also where another may not see the workflows", async () => {
  const place = "/repos/o/pier";
  github.answers[`GET ${place}`] = { id: 11, permissions: { push: true } };
  github.answers[`GET ${place}/collaborators/bob/permission`] = { permission: "write" };
  const noRight = { message: "Resource not accessible by personal access token" };
  github.answers[`GET ${place}/actions/runs`] = Response.json(noRight, { status: 403 });
  const events: object[] = [];
  github.answers[`GET ${place}/events`] = () => events;
  await waitFor("github_workflow_run", "o/pier");
  await waitFor("github_issue_comment", "o/pier");
  await cloud.services.clock.runDue();
  events.push({
    id: "1",
    type: "IssueCommentEvent",
    actor: { login: "bob" },
    payload: { action: "created", issue: { number: 1, title: "C1" }, comment: { id: 300, body: "Why?" } },
    created_at: ago(0),
  });
  await look();
  expect(started()).toEqual(["C1"]);
});
