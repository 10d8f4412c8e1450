/** What GitHub sends to a control plane with a public address, and which automations it starts. */
import { createHash, createHmac } from "node:crypto";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { canClose } from "../../sandbox/walls.ts";
import { type GithubServer, startGithubServer } from "../../testing/githubServer.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";
import { findAutomation, listWaitingForGithub, TRIGGERS } from "../records.ts";
import { startAutomation } from "../start.ts";
import { answerAtGithub, OWN_MARK } from "./answer.ts";
import { defineNews } from "./news.ts";

/** A server with a public address starts no runs where their programs can't be closed off. */
const test = it.runIf(canClose());

/**
 * The app's settings and the signatures made by send share this value, so a request counts as
 * GitHub's unless a test passes another one.
 */
const SECRET = "hook secret";
const REPOSITORY = "engines/core";
const AGENT_BRANCH = "tarnwick/lamp";
/**
 * Both accounts get one automation for each of these, named after its trigger, which is why the
 * counts below can be read by trigger.
 */
const GITHUB_TRIGGERS = TRIGGERS.filter((trigger) => trigger.startsWith("github_"));

/** On which the runs go on, in their order. */
const branchesGiven: (string | undefined)[] = [];
/**
 * Filled only by runs that don't get a branch of their own. Several runs go on in the same pull
 * request, and the set keeps its address once.
 */
const pullsGiven = new Set<string | undefined>();
const prompts: string[] = [];
/**
 * The tests share these servers and accounts and run in order: run counts, branches and prompts
 * pile up, and later tests build on what earlier ones started.
 */
let github: GithubServer;
let cloud: TestControlPlane;
let ada: TestAccount;
let eve: TestAccount;

beforeAll(async () => {
  github = await startGithubServer();
  const app = { ...github.settings.app, webhook_secret: SECRET };
  cloud = await startTestControlPlane(
    { github: { ...github.settings, app } },
    { publicUrl: "https://tarnwick.example.com" },
  );
  // The keys are the tokens with which the two accounts connect to GitHub further down.
  github.users.ada = { id: 1, login: "ada-gh", roles: { engines: "admin" } };
  github.users.eve = { id: 2, login: "eve-gh" };
  github.installations.push({
    id: 12,
    account: { id: 9, login: "engines", type: "Organization" },
    suspended_at: null,
    repository_selection: "selected",
    repositories: [REPOSITORY],
  });
  const place = `/repos/${REPOSITORY}`;
  // Answers are looked up by method and path. The number belongs to the repository whatever its
  // name, and the test about new names sends it again with another one.
  github.answers[`GET ${place}`] = { id: 77 };
  // Bob is the sender unless a payload names another. He may write, so his events start runs,
  // while Mallory's permission to read isn't enough.
  github.answers[`GET ${place}/collaborators/bob/permission`] = { permission: "write" };
  github.answers[`GET ${place}/collaborators/mallory/permission`] = { permission: "read" };
  const jobs = [
    { id: 1, name: "build", conclusion: "success" },
    { id: 2, name: "test", conclusion: "failure" },
  ];
  // Only workflow run 21 has jobs here, and only its failed job has a log, so that text can reach
  // a prompt in just one way.
  github.answers[`GET ${place}/actions/runs/21/jobs`] = { jobs };
  github.answers[`GET ${place}/actions/jobs/2/logs`] = { log: "expected 1 to be 2" };
  // The slash in the branch's name has to be encoded, or it would split the path.
  github.answers[`GET ${place}/branches/release%2F2`] = {};
  github.answers[`GET ${place}/pulls`] = [{ html_url: "the agent's" }];
  // The two pull requests have the same branch name and differ in the repository that holds it: 5
  // can be pushed to, 6 belongs to a fork.
  github.answers[`GET ${place}/pulls/5`] = { head: { ref: "lamp", repo: { full_name: REPOSITORY } } };
  github.answers[`GET ${place}/pulls/6`] = { head: { ref: "lamp", repo: { full_name: "fork/core" } } };

  ada = await cloud.signUp("Ada");
  eve = await cloud.signUp("Eve");
  for (const [who, token] of [
    [ada, "ada"],
    [eve, "eve"],
  ] as const)
    await who.request("/v1/github/account", { token }, "PUT");
  await ada.json("/v1/github/installations", { installation_id: 12 });
  // Both can see the repository; only Ada's workspace has the installation that tells.
  for (const who of [ada, eve])
    for (const trigger of GITHUB_TRIGGERS)
      await who.json("/v1/automations", {
        name: trigger,
        prompt: "Say hello.",
        trigger,
        repo_url: `${github.settings.host}/${REPOSITORY}`,
        filters: { agent_mode: "ask" },
      });
  const launch = { prompt: "Say hello.", repo_url: `${github.settings.host}/${REPOSITORY}` };
  // This has to come before launch is replaced below: the update needs a row in agent_runs, and
  // the replacement writes none.
  const { id } = await ada.json<{ id: string }>("/v1/agent/sessions", launch);
  // Makes the branch one that an agent has worked on, which is what lets a failure there start
  // github_ci_failure as well.
  cloud.services.db.run("UPDATE agent_runs SET branch = ? WHERE id = ?", AGENT_BRANCH, id);
  // What the runs themselves do has tests of its own.
  vi.spyOn(cloud.services.runs, "launch").mockImplementation((_account, request) => {
    const { branch, ownBranch = true, prompt, pullUrl } = request;
    prompts.push(prompt);
    if (!ownBranch) pullsGiven.add(pullUrl);
    // push returns the new length, so the ids are "run 1", "run 2" and so on. They must differ,
    // because later tests insert them as ids into agent_runs.
    return `run ${branchesGiven.push(branch)}`;
  });
});
afterAll(async () => {
  // The control plane was given the address of the GitHub server, so it stops first and the server
  // that it asks stops after it.
  await cloud.close();
  await github.close();
});

/**
 * What the payload holds replaces the defaults. A field set to undefined disappears in the JSON,
 * which is how a test sends an event without a repository.
 */
const send = (kind: string, payload: object, secret = SECRET, isForm = false) => {
  const text = JSON.stringify({
    sender: { login: "bob" },
    repository: { full_name: REPOSITORY },
    installation: { id: 12 },
    ...payload,
  });
  // As a form, the JSON is the value of one field. The signature and the delivery's id are then
  // made from the encoded form, since they have to fit the bytes that are sent.
  const body = isForm ? new URLSearchParams({ payload: text }).toString() : text;
  const headers = {
    "x-github-event": kind,
    // GitHub's own id, which stays when it sends again.
    "x-github-delivery": createHash("sha256").update(body).digest("hex"),
    "x-hub-signature-256": `sha256=${createHmac("sha256", secret).update(body).digest("hex")}`,
  };
  return fetch(`${cloud.url}/hooks/github`, { method: "POST", headers, body });
};

/** How often each automation has run, of those that have. */
const counts = async (who: TestAccount): Promise<Record<string, number>> => {
  // Automations that haven't run are left out, so an empty object means that nothing has started,
  // and a case needs to name only what did.
  const list = await who.json<{ name: string; run_count: number }[]>("/v1/automations");
  return Object.fromEntries(
    list.filter(({ run_count }) => run_count > 0).map(({ name, run_count }) => [name, run_count]),
  );
};

/**
 * The id becomes part of the event's key, such as "github_issue_comment 11", so two events meant
 * to be different need different ids.
 */
const said = (id: number, body = "Why?") => ({ id, body, user: { login: "bob" } });
const pull = (number = 5) => ({ pull_request: { number, title: "A lamp", head: { ref: "lamp" } } });
/**
 * The defaults describe a run that passes readGithubEvent: a push in the repository itself that
 * failed. Each case changes the one field it is about. With no run_attempt given, run 21 gets the
 * key "workflow 21 1".
 */
const workflow = (id: number, fields: object = {}) => ({
  action: "completed",
  workflow_run: {
    id,
    name: "Tests",
    event: "push",
    conclusion: "failure",
    head_branch: "main",
    head_repository: { full_name: REPOSITORY },
    ...fields,
  },
});

test("a request that GitHub hasn't signed is refused", async () => {
  const comment = { action: "created", issue: { number: 7 }, comment: said(1) };
  // The first request is signed with another secret, the second has no signature at all.
  expect((await send("issue_comment", comment, "guessed")).status).toBe(403);
  expect((await fetch(`${cloud.url}/hooks/github`, { method: "POST", body: "{}" })).status).toBe(403);
});

/**
 * The order matters, because each case expects the starts of all cases before it too, and the
 * names must be unique, because a case finds its place by its name. A failed workflow carries both
 * workflow triggers, yet github_ci_failure starts only on the agent's branch.
 */
const CASES: [what: string, kind: string, payload: object, started: string[]][] = [
  [
    "a comment on an issue",
    "issue_comment",
    { action: "created", issue: { number: 7 }, comment: said(11) },
    ["github_issue_comment"],
  ],
  ["a changed comment", "issue_comment", { action: "edited", issue: { number: 7 }, comment: said(12) }, []],
  [
    "a comment on a pull request",
    "issue_comment",
    { action: "created", issue: { number: 5, pull_request: {} }, comment: said(13) },
    ["github_pr_comment"],
  ],
  [
    "a comment of somebody who may only read",
    "issue_comment",
    { action: "created", sender: { login: "mallory" }, issue: { number: 7 }, comment: said(14) },
    [],
  ],
  [
    "a comment on a line",
    "pull_request_review_comment",
    { action: "created", ...pull(), comment: { ...said(15), path: "a.ts", diff_hunk: "@@ -1 +1 @@" } },
    ["github_pr_review_comment"],
  ],
  [
    "a comment on a line of a fork, to which nothing can be pushed",
    "pull_request_review_comment",
    { action: "created", ...pull(6), comment: said(16) },
    [],
  ],
  [
    "a review without words",
    "pull_request_review",
    { action: "submitted", ...pull(), review: { ...said(17), body: null, state: "approved" } },
    ["github_pr_review"],
  ],
  [
    "a resolved thread",
    "pull_request_review_thread",
    { action: "resolved", ...pull(), thread: { comments: [said(18)] } },
    ["github_review_thread"],
  ],
  ["a new pull request", "pull_request", { action: "opened", ...pull() }, ["github_pr_opened"]],
  ["a failed workflow", "workflow_run", workflow(21, { head_branch: "release/2" }), ["github_workflow_run"]],
  ["a workflow that went well", "workflow_run", workflow(22, { conclusion: "success" }), []],
  [
    "a failed workflow on an agent's branch",
    "workflow_run",
    workflow(23, { head_branch: AGENT_BRANCH }),
    ["github_ci_failure", "github_workflow_run"],
  ],
  [
    "a failed workflow of a fork",
    "workflow_run",
    workflow(24, { head_repository: { full_name: "fork/core" } }),
    [],
  ],
  ["a merged pull request", "pull_request", { action: "closed", ...pull() }, []],
  [
    "a review of a second pull request",
    "pull_request_review",
    { action: "submitted", ...pull(6), review: { ...said(25), state: "commented" } },
    ["github_pr_review"],
  ],
];

test.each(CASES)("%s", async (what, kind, payload) => {
  const expected: Record<string, number> = {};
  // Takes the cases up to and including this one. At the third, that gives one
  // github_issue_comment and one github_pr_comment; at the last, github_pr_review and
  // github_workflow_run stand at two each. A case run without those before it would therefore
  // fail.
  const soFar = CASES.slice(0, CASES.findIndex(([name]) => name === what) + 1);
  for (const trigger of soFar.flatMap(([, , , started]) => started))
    expected[trigger] = (expected[trigger] ?? 0) + 1;
  // GitHub sends again what it believes lost.
  for (let time = 0; time < 2; time++) expect((await send(kind, payload)).status).toBe(200);
  // What nothing was to start for shows at the next one that something is.
  await vi.waitFor(async () => expect(await counts(ada)).toEqual(expected));
  // Eve has the same automations for the same repository, so a start here would mean that events
  // reach accounts without the installation.
  expect(await counts(eve)).toEqual({});
});

test("a repository and an organization with new names are still heard", async () => {
  const before = await counts(ada);
  // Joins both columns so that one comparison covers them. With DISTINCT, a single row means that
  // all of Ada's automations have the same new name.
  const names = () =>
    cloud.services.db.all<{ name: string }>(
      "SELECT DISTINCT github_repository || ' ' || repo_url AS name FROM automations WHERE account_id = ?",
      ada.account.id,
    );
  const { host } = github.settings;
  // The second round gives the repository its old name back, on which the tests after this one
  // rely.
  for (const full_name of ["motors/kernel", REPOSITORY]) {
    // The length of the name tells the two comments apart: 113 for "motors/kernel" and 112 for
    // "engines/core". With one id, the second would count as a repetition of the first.
    const comment = { action: "created", issue: { number: 7 }, comment: said(100 + full_name.length) };
    github.answers[`GET /repos/${full_name}/collaborators/bob/permission`] = { permission: "write" };
    const payload = { ...comment, repository: { id: 77, full_name } };
    // The first name is sent as a form and the second as plain JSON, so both ways of delivery are
    // covered.
    expect((await send("issue_comment", payload, SECRET, full_name !== REPOSITORY)).status).toBe(200);
    // Read without waiting, so the new name must be stored by the time the request is answered.
    expect(names()).toEqual([{ name: `${full_name} ${host}/${full_name}` }]);
  }
  const { github_issue_comment: count = 0 } = before;
  await vi.waitFor(async () => expect((await counts(ada)).github_issue_comment).toBeGreaterThan(count));
});

test("a run for a failed workflow is given the end of the failing job's log", () => {
  // Uses the prompts that the cases above have left. Run 23 failed too, but has no jobs here, so
  // exactly one prompt may hold the log.
  const given = prompts.filter((prompt) => prompt.includes("expected 1 to be 2"));
  expect(given).toEqual([expect.stringContaining("the job “test”")]);
});

test("runs go on where the comment or the failure was", () => {
  // Those that only look at the pull request get its files as well, but for a fork's.
  const onThePull = GITHUB_TRIGGERS.filter((trigger) => /_pr_|_review_/.test(trigger));
  // The order is that of the cases, and runs without a branch are dropped. The comment on a pull
  // request brings no branch in its payload, so its "lamp" has to come from asking for pull
  // request 5.
  expect(branchesGiven.filter(Boolean)).toEqual([...onThePull.map(() => "lamp"), "release/2", AGENT_BRANCH]);
  // Each knows the pull request, which may be merged while it works.
  const lamp = expect.stringMatching(/engines\/core\/pull\/5$/);
  // A set keeps the order in which its values first came, so the pull request of the comments
  // stands before the one that the list of pull requests gives.
  expect([...pullsGiven]).toEqual([lamp, "the agent's"]);
});

test("what an agent says of lines becomes a review, and a comment where GitHub doesn't know the line", async () => {
  const posted: Record<string, unknown>[] = [];
  const place = `/repos/${REPOSITORY}`;
  const keep = (body: Record<string, unknown>) => {
    posted.push(body);
    return {};
  };
  github.answers[`POST ${place}/pulls/5/reviews`] = keep;
  github.answers[`POST ${place}/issues/5/comments`] = keep;
  const answer = { to: "github", repository: REPOSITORY, number: 5, isPull: true } as const;
  // Split at the two marker lines, this gives the review's own text and two comments. The path may
  // contain a space, and the first comment keeps its blank line, since only the next marker ends
  // it.
  const text = "Two things.\n\n@@ src/a b.ts:4\nHigh: injection.\n\nBind it.\n@@ c.ts:12\nLow: a log.";
  const tell = (words: string) =>
    answerAtGithub(cloud.services, ada.account, answer, words, AbortSignal.timeout(20_000));
  await tell(text);
  const own = (words: string) => `${words}\n\n${OWN_MARK}`;
  const side = "RIGHT";
  // pop also takes the review out of the list, so that the last expectation sees just what is
  // posted afterwards.
  expect(posted.pop()).toEqual({
    event: "COMMENT",
    body: own("Two things."),
    comments: [
      { path: "src/a b.ts", line: 4, side, body: own("High: injection.\n\nBind it.") },
      { path: "c.ts", line: 12, side, body: own("Low: a log.") },
    ],
  });
  // With 422 the whole text goes out again as a plain comment, marker lines included. Any other
  // refusal would throw instead.
  github.answers[`POST ${place}/pulls/5/reviews`] = new Response(null, { status: 422 });
  await tell(text);
  await tell("Nothing found.");
  // "Nothing found." has no marker line, so it becomes a comment without a review being tried,
  // although the answer is for a pull request.
  expect(posted).toEqual([{ body: own(text) }, { body: own("Nothing found.") }]);
});

test("an event outlasts a moment in which GitHub doesn't answer", async () => {
  const place = `GET /repos/${REPOSITORY}/collaborators/bob/permission`;
  const before = (await counts(ada)).github_issue_comment ?? 0;
  let asked = 0;
  // Fails at the first question and answers from the second on. This stays in place for the tests
  // that follow, where Bob may still write.
  github.answers[place] = () =>
    ++asked === 1 ? new Response(null, { status: 502 }) : { permission: "write" };
  await send("issue_comment", { action: "created", issue: { number: 8 }, comment: said(31) });
  await vi.waitFor(async () => expect((await counts(ada)).github_issue_comment).toBe(before + 1));
  // Two questions mean one failure and one repetition; a third would show that the event was
  // handled again after its success.
  expect(asked).toBe(2);
});

test("what GitHub told while nothing ran here is found after the start, and starts nothing twice", async () => {
  const place = `/repos/${REPOSITORY}`;
  // The same event as it stands in GitHub's list, with its own type name and an actor in place of
  // the sender. The comment's id is the same in both forms, and so is the key that keeps it from
  // starting twice.
  const entry = (id: number) => ({
    id: String(id),
    type: "IssueCommentEvent",
    actor: { login: "bob" },
    payload: { action: "created", issue: { number: 9 }, comment: said(id) },
    created_at: new Date().toISOString(),
  });
  const events = [entry(40)];
  // A function, so that each look sees the list as it is then, with the entries added later.
  github.answers[`GET ${place}/events`] = () => events;
  github.answers[`GET ${place}/actions/runs`] = { workflow_runs: [] };
  // Does what a start does: defines the task anew, then makes it due at once, since otherwise the
  // clock would wait for its usual time.
  const startAgain = async () => {
    defineNews(cloud.services);
    cloud.services.db.run("UPDATE due_times SET due_at = 0 WHERE kind = 'github-news'");
    await cloud.services.clock.runDue();
  };
  await startAgain();
  // Counted after the first look, so whatever comment 40 did there makes no difference below.
  const before = (await counts(ada)).github_issue_comment ?? 0;
  await send("issue_comment", { action: "created", issue: { number: 9 }, comment: said(41) });
  await vi.waitFor(async () => expect((await counts(ada)).github_issue_comment).toBe(before + 1));
  // Puts the newest first: 42, 41, 40. Of these, 41 has already come through the hook and 42 is
  // new.
  events.unshift(entry(42), entry(41));
  await startAgain();
  // One start for 41 through the hook and one for 42 from the list. If the list started 41 again,
  // this would be three.
  expect((await counts(ada)).github_issue_comment).toBe(before + 2);
});

test("GitHub is asked from the moment on in which it stops telling", async () => {
  const [installation] = github.installations;
  const events = `GET /repos/${REPOSITORY}/events`;
  // Runs the task once and returns how often it asked for the repository's events. The calls are
  // cleared first, so earlier looks don't count.
  const look = async () => {
    github.calls.splice(0);
    cloud.services.db.run("UPDATE due_times SET due_at = 0 WHERE kind = 'github-news'");
    await cloud.services.clock.runDue();
    // Eve's workspace isn't told at any time.
    return github.calls.filter((call) => call === events).length;
  };
  // The first look takes up what earlier tests left; the second gives the number to compare with.
  await look();
  const before = await look();
  // Changes the server's own object, so that GitHub also says so when asked, not just in the event
  // sent next.
  Object.assign(installation ?? {}, { suspended_at: "2026-01-01T00:00:00Z" });
  await send("installation", { action: "suspend", repository: undefined });
  // Compared with the number before and not with zero, because the questions for Eve's workspace
  // are asked all along.
  expect(await look()).toBeGreaterThan(before);
  Object.assign(installation ?? {}, { suspended_at: null });
});

test("the pause ends an hour after the starts, however much happened since", async () => {
  const { db } = cloud.services;
  const automation = listWaitingForGithub(db).find(({ accountId }) => accountId === ada.account.id);
  if (!automation) throw new Error("Ada has no automation.");
  const runs = () => findAutomation(db, automation.id)?.runCount ?? 0;
  const before = runs();
  // The keys differ, so no start is dropped as a repetition. The subject is the same, which is
  // what the limit counts by.
  const start = (key: string) =>
    startAutomation(cloud.services, automation, { key, subject: "busy", source: "github" });
  for (let time = 0; time < 12; time++) start(`busy ${time}`);
  // Twelve occasions within a moment lead to five runs; the other seven fall into the pause.
  expect(runs()).toBe(before + 5);
  // Moves back only the starts that led to a run. Whatever the refused ones left keeps its present
  // time, so the next start shows that they don't lengthen the pause.
  db.run(
    "UPDATE automation_starts SET created_at = ? WHERE subject = 'busy' AND run_id IS NOT NULL",
    new Date(Date.now() - 2 * 3600_000).toISOString(),
  );
  start("busy again");
  expect(runs()).toBe(before + 6);
});

// The number is the first of eight workflow ids, 90 to 97 for example. The ranges overlap neither
// each other nor the ids used above, so each round is a new event.
test.each([
  ["here", 90],
  ["elsewhere", 80],
  ["merged by a robot", 400],
])("agents %s whose work is an occasion again don't set each other going forever", async (where, first) => {
  const { db } = cloud.services;
  const { tenantId, id: accountId } = ada.account;
  const { id: automation } = await ada.json<{ id: string }>("/v1/automations", {
    name: "Mend",
    prompt: "Mend it.",
    trigger: "github_workflow_run",
    repo_url: `${github.settings.host}/${REPOSITORY}`,
  });
  // Looks at this automation alone, because Ada's others with the same trigger are started by
  // these events too.
  const started = () =>
    db.all<{ run_id: string | null }>(
      "SELECT run_id FROM automation_starts WHERE automation_id = ?",
      automation,
    );
  // Eight rounds go past the limit of five, so the last three show that the chain stays broken.
  for (let round = 0; round < 8; round++) {
    // Each works on a branch of its own.
    const own = `tarnwick/${where}-${round}`;
    const isMerged = where.startsWith("merged");
    const place = `GET /repos/${REPOSITORY}`;
    // For work that a robot merged, the workflow runs on main, and just the commit leads back to
    // the agent: from c0 to pull request 500, and from there to the branch and to who merged it.
    github.answers[`${place}/commits/c${round}/pulls`] = [{ number: 500 + round }];
    github.answers[`${place}/pulls/${500 + round}`] = { head: { ref: own }, merged_by: { type: "Bot" } };
    const head = isMerged ? { head_branch: "main", head_sha: `c${round}` } : { head_branch: own };
    await send("workflow_run", workflow(first + round, head));
    await vi.waitFor(() => expect(started()).toHaveLength(round + 1));
    // Not so often within an hour that this alone would end it.
    const before = new Date(Date.now() - 2 * 3600_000).toISOString();
    db.run("UPDATE automation_starts SET created_at = ? WHERE automation_id = ?", before, automation);
    const run = started().at(-1)?.run_id;
    // Elsewhere, the run isn't recorded here, so no row of agent_runs knows the branch. After a
    // refused start there is no run to record, but the rounds go on.
    if (!run || where !== "here") continue;
    // Records the run with the branch of the next round: the run of round 0 has worked on
    // "here-1", whose failed workflow is the occasion of round 1. That makes the chain.
    db.run(
      `INSERT INTO agent_runs (id, tenant_id, account_id, state, request, branch, created_at)
       VALUES (?, ?, ?, 'succeeded', '{}', ?, ?)`,
      ...[run, tenantId, accountId, `tarnwick/${where}-${round + 1}`, new Date().toISOString()],
    );
  }
  // All eight occasions are recorded, but only five have a run; the others have null in its place.
  expect(started().filter(({ run_id }) => run_id)).toHaveLength(5);
});

test("an agent that comments in its owner's name doesn't answer itself forever, however slowly it works", async () => {
  const { db } = cloud.services;
  const { tenantId, id: accountId } = ada.account;
  const { id: automation } = await ada.json<{ id: string }>("/v1/automations", {
    name: "Answer",
    prompt: "Answer it.",
    trigger: "github_issue_comment",
    repo_url: `${github.settings.host}/${REPOSITORY}`,
  });
  // Sorted by insertion, since the update below gives all these starts the same time and the last
  // one has to be the newest.
  const started = () =>
    db.all<{ run_id: string | null }>(
      "SELECT run_id FROM automation_starts WHERE automation_id = ? ORDER BY rowid",
      automation,
    );
  const hour = 3600_000;
  // Ten hours back leaves room for eight rounds of an hour each, the last of which would end two
  // hours ago, so no time lies in the future.
  const begin = Date.now() - 10 * hour;
  for (let round = 0; round < 8; round++) {
    // The end of one round is the beginning of the next: round 0 lasts from ten to nine hours ago,
    // and round 1 begins nine hours ago.
    const [now, next] = [0, 1].map((later) => new Date(begin + (round + later) * hour).toISOString());
    // The comment is written at the very time at which the run before it finished. Its author is
    // Bob as elsewhere, so the name doesn't show that an agent wrote it.
    const comment = { ...said(300 + round), created_at: now };
    await send("issue_comment", { action: "created", issue: { number: 70 }, comment });
    await vi.waitFor(() => expect(started()).toHaveLength(round + 1));
    // Puts the starts at least three hours back, so the limit within an hour can't be what ends
    // the chain.
    db.run("UPDATE automation_starts SET created_at = ? WHERE automation_id = ?", String(now), automation);
    const run = started().at(-1)?.run_id;
    // Without an agent there is nobody to go on.
    if (!run) break;
    db.run(
      `INSERT INTO agent_runs (id, tenant_id, account_id, state, request, created_at, finished_at)
       VALUES (?, ?, ?, 'succeeded', '{}', ?, ?)`,
      ...[run, tenantId, accountId, String(now), String(next)],
    );
  }
  // The sixth comment is recorded without a run, which ends the loop and leaves five.
  expect(started().filter(({ run_id }) => run_id)).toHaveLength(5);
});
