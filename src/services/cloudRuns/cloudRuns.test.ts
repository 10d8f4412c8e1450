/*
 * Runs launches, the spend limit, the event stream, deletion and checkout against a test server
 * that answers for the cloud and against real git repositories. The server and the workspace are
 * started once and shared. Tests steer the answers through two variables, settings and stream, and
 * read back what was sent from the server's list of requests. Storage, that list and settings
 * start afresh before each test; stream keeps its text until a test sets it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import type { CloudRunStep } from "../../lib/cloudRuns/records.ts";
import { sendJson, startTestServer, type TestServer } from "../testing/httpServer.ts";
import {
  createRepository,
  git,
  refuseTrust,
  startTestWorkspace,
  type TestWorkspace,
  trustWhenAsked,
  writeFiles,
} from "../testing/localService.ts";
import { memoryStorage } from "../testing/memoryStorage.ts";
import { setWorkspaceRoot } from "../workspace/root.ts";
import {
  checkoutCloudBranch,
  cloudLogLine,
  cloudRunTitle,
  deleteCloudSession,
  formatRunDuration,
  launchCloudSession,
  missingOnBranch,
  monthSpendUsd,
  SpendLimitRequired,
  setCloudSpendLimit,
  setSpendLimitPrompt,
  streamCloudSessionEvents,
} from "./index.ts";

let cloud: TestServer;
let workspace: TestWorkspace;
/** What the workspace's settings answer: a status, or the settings. */
let settings: number | { team_follow_ups: boolean; cloud_spend_limit_usd: number | null };
let stream = "";

beforeAll(async () => {
  cloud = await startTestServer(({ method, url, body }, response) => {
    if (url === "/v1/org/cloud-settings") {
      if (method === "PUT") return body;
      return typeof settings === "number" ? sendJson(response, settings, {}) : settings;
    }
    if (url.endsWith("/events")) {
      response.writeHead(200);
      // In two pieces, cut in the middle of a message.
      response.write(stream.slice(0, 20));
      // With the stream used below, the first 20 characters end inside the second "step" key, so
      // neither piece holds the whole message. The pause lets them arrive apart.
      setTimeout(() => response.end(stream.slice(20)), 20);
      return undefined;
    }
    // The end of the id picks the outcome: "gone" gives 404, another id 500.
    if (method === "DELETE") return sendJson(response, url.endsWith("gone") ? 404 : 500, {});
    return { id: "run-1" };
  });
  buildSettings.controlPlaneBase = cloud.url;
  workspace = await startTestWorkspace();
});
afterAll(async () => {
  await cloud.close();
  await workspace.close();
});
// A settled spend limit is remembered in storage, so without a fresh one an earlier test would
// decide whether a later launch asks.
beforeEach(() => {
  globalThis.localStorage = memoryStorage() as unknown as Storage;
  cloud.requests.length = 0;
  settings = { team_follow_ups: true, cloud_spend_limit_usd: null };
});

/**
 * Only the exact address counts, which leaves out calls on a single run, such as its events or its
 * deletion.
 */
const launched = () =>
  cloud.requests.filter(({ url }) => url === "/v1/agent/sessions").map(({ body }) => body);
/**
 * Counts reads and writes of the settings alike.
 */
const asked = () => cloud.requests.filter(({ url }) => url === "/v1/org/cloud-settings").length;

test("a launch sends what was chosen and the stored preferences, and nothing else", async () => {
  localStorage.setItem("tarnwick.cloud.record", "1");
  // The empty environmentId becomes undefined and so is missing from the expected body. The stored
  // "1" turns record on; subscribe was never stored and is false.
  await launchCloudSession({ prompt: "Fix it", repoUrl: "example.org/a/b", environmentId: "" });
  expect(launched()).toEqual([
    {
      prompt: "Fix it",
      mode: "remote",
      repo_url: "example.org/a/b",
      record: true,
      subscribe: false,
      source: "desktop",
    },
  ]);
  // An explicit false wins over the stored "1", because the preference is read only when the
  // option is null or undefined.
  await launchCloudSession({ prompt: "", repoUrl: "", modelId: "auto", record: false });
  expect(launched()[1]).toMatchObject({ model_override: "auto", record: false });
});

test("the question for a limit comes until it is settled, and keeps a run from starting", async () => {
  const launch = () => launchCloudSession({ prompt: "", repoUrl: "" });
  // No prompt is set yet, and the launch goes through.
  await launch();
  const answers = [false, true];
  // The first question is answered no and the second yes. After that the list is empty and the
  // answer is no again, so one question too many would make a launch fail.
  const forget = setSpendLimitPrompt(async () => answers.shift() ?? false);
  await expect(launch()).rejects.toThrow(SpendLimitRequired);
  await launch();
  // The launch before the prompt and the one after the yes; the refused one sent nothing.
  expect(launched()).toHaveLength(2);
  await setCloudSpendLimit(20);
  const read = { team_follow_ups: true, cloud_spend_limit_usd: null };
  // The write carries the settings as they were read, with the new limit put over them, and the
  // untouched copy under "read".
  expect(cloud.requests.at(-1)?.body).toEqual({ ...read, cloud_spend_limit_usd: 20, read });
  const questions = asked();
  await launch();
  expect(asked()).toBe(questions);
  forget();
});

// A limit of 0 is a limit that somebody set, unlike null.
test.each([403, 500, { team_follow_ups: false, cloud_spend_limit_usd: 0 }])(
  "settings %j leave nothing to ask",
  async (answer) => {
    settings = answer;
    // Would refuse if it were asked, so a launch that succeeds shows that it wasn't.
    const forget = setSpendLimitPrompt(async () => false);
    await launchCloudSession({ prompt: "", repoUrl: "" });
    expect(localStorage.getItem("tarnwick.cloud.spendLimitAcknowledged")).toBe("1");
    forget();
  },
);

test("steps are read as they come, until the run is done", async () => {
  const block = (data: unknown, before = "") => `${before}data: ${JSON.stringify(data)}\n\n`;
  // The ping and the unreadable data must be passed over without ending the stream, and the block
  // with an event name must still be read. The step after "done" must not be handed over.
  stream = [
    block({ step: { step: "user", content: "Fix it" } }),
    ": ping\n\n",
    "data: nonsense\n\n",
    block({ step: { step: "plan" } }, "event: step\n"),
    block({ done: true }),
    block({ step: { step: "late" } }),
  ].join("");
  const steps: CloudRunStep[] = [];
  // Errors while reading are swallowed without calling done, so such a failure shows as a test
  // that runs out of time.
  await new Promise<void>((done) => streamCloudSessionEvents("run-1", (step) => steps.push(step), done));
  expect(steps.map(({ step }) => step)).toEqual(["user", "plan"]);
});

test("a run that is gone already counts as deleted", async () => {
  await deleteCloudSession("gone");
  await expect(deleteCloudSession("kept")).rejects.toThrow("Could not delete this run (500).");
});

test("going on with a run here keeps local edits and brings what is new", async () => {
  // One file has the same name as the branch, "fix". If checkout took the name for a path, it
  // could overwrite the edit made to that file below.
  const origin = createRepository(workspace, "site", { "a.txt": "one\n", "b.txt": "one\n", fix: "a file\n" });
  const clone = `${workspace.folder}/here/site`;
  git(workspace.folder, "clone", "-q", origin, clone);
  setWorkspaceRoot(clone);
  const commit = (text: string) => {
    writeFiles(origin, { "a.txt": text });
    git(origin, "commit", "-qam", text);
  };
  git(origin, "checkout", "-qb", "fix");
  commit("two\n");
  // The branch changes a.txt only, so git can carry these two edits across the checkout.
  writeFiles(clone, { "b.txt": "mine\n", fix: "mine too\n" });
  const run = { id: "1", state: "succeeded", repo_url: "example.org/acme/site", branch: "fix" };
  const asked = refuseTrust();
  await expect(checkoutCloudBranch(run)).rejects.toThrow("until you trust this folder");
  expect(asked).toHaveLength(1);
  trustWhenAsked();
  await checkoutCloudBranch(run);
  // The clone is on the branch already, so this commit can only arrive through the fast-forward
  // merge.
  commit("three\n");
  await checkoutCloudBranch(run);
  expect(git(clone, "log", "--format=%s", "-1").trim()).toBe("three");
  expect(git(clone, "status", "--short")).toBe(" M b.txt\n M fix\n");

  commit("four\n");
  writeFiles(clone, { "a.txt": "mine\n" });
  await expect(checkoutCloudBranch(run)).rejects.toThrow(/overwritten/);
  expect(git(clone, "diff", "a.txt")).toContain("+mine");
  git(clone, "checkout", "-q", "a.txt");
  // FETCH_HEAD still names "four", as the refused call had fetched before its merge failed.
  // Without --no-ff git would simply move the branch forward, and no merge would be left in
  // progress.
  git(clone, "merge", "-q", "--no-commit", "--no-ff", "FETCH_HEAD");
  await expect(checkoutCloudBranch(run)).rejects.toThrow("A merge is in progress.");
  // The first has no branch at all. The others begin with "-" or "+", which git could read as an
  // option or a refspec, and are refused before git runs.
  for (const branch of [undefined, "-f", "--upload-pack=touch x", "+fix:main"]) {
    await expect(checkoutCloudBranch({ ...run, branch })).rejects.toThrow(
      "session has no branch to check out",
    );
  }
  // The merge is still in progress, but the fetch fails before that is looked at. The comparison
  // of repository names comes earlier still.
  await expect(checkoutCloudBranch({ ...run, branch: "merged" })).rejects.toThrow("gone on the server");
  await expect(checkoutCloudBranch({ ...run, repo_url: "example.org/acme/shop" })).rejects.toThrow("“shop”");
});

test("whoever goes on with a run here learns what isn't on its branch", () => {
  const kept = { step: "kept_unpushed", content: "a.txt" };
  const missing = (state: string, ...steps: CloudRunStep[]) => missingOnBranch({ state, steps });
  // The last step about delivery decides: "failed" isn't one, so "kept_unpushed" counts here. In
  // the last case "pushed" comes after it, and nothing is missing.
  expect(missing("failed", { step: "pushed" }, { step: "follow_up" }, kept, { step: "failed" })).toContain(
    "a.txt",
  );
  expect(missing("running", { step: "pushed" }, { step: "follow_up" })).toContain("still at work");
  expect(missing("succeeded", kept, { step: "follow_up" }, { step: "pushed" })).toBe("");
});

test("what lists say of a run", () => {
  const run = { id: "1", state: "running" };
  const from = "2030-01-31T23:59:00Z";
  // "cloned" yields no task, so the search goes on to the next step, which gives its kind as
  // "name" instead of "step".
  expect(cloudRunTitle({ ...run, steps: [{ step: "cloned" }, { name: "user", content: "Fix it" }] })).toBe(
    "Fix it",
  );
  expect(cloudRunTitle({ ...run, steps: [{ step: "plan_start", payload: { task: "Plan" } }] })).toBe("Plan");
  // From 23:59:00 these are 42, 185 and 4859 seconds. Hours drop the seconds without rounding up:
  // 4859 is 80 full minutes, so 1h 20m.
  const durations = ["2030-01-31T23:59:42Z", "2030-02-01T00:02:05Z", "2030-02-01T01:19:59Z"].map(
    (finished_at) => formatRunDuration({ ...run, created_at: from, finished_at }),
  );
  expect(durations).toEqual(["42s", "3m 5s", "1h 20m"]);
  // One run began a minute before February by UTC, one at its first instant and one at no known
  // time. Only the second counts, hence 2.
  const spent = [from, "2030-02-01T00:00:00Z", undefined].map((created_at) => ({
    ...run,
    created_at,
    cost_usd: 2,
  }));
  expect(monthSpendUsd(spent, Date.parse("2030-02-03"))).toBe(2);
  expect(cloudLogLine({ step: "tool_call", payload: { tool: "read_file" } })).toBe("tool_call: read_file");
});
