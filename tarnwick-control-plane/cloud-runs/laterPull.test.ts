/** Work gets into a pull request, though GitHub was too busy for one at first. */
import { expect, test } from "vitest";
import { gitLine } from "../hosted-git/git.ts";
import { RUN } from "../testing/cloudRuns.ts";
import { startGithubRuns } from "../testing/githubRuns.ts";

/**
 * Plays GitHub through `github.answers`, whose entries are keyed by method and path and hold a
 * value, a response or a function. Each test sets an answer, launches a run, waits with `settled`,
 * then often swaps the answer and looks at what becomes of `pr_url`. The swaps must come before
 * the message or the wait that depends on them, as the run may ask at any moment. `settled` takes
 * 0 for the first task and one more for each message after it.
 */
const { github, ada, addProject, launch, read, settled, fileAt } = await startGithubRuns();

test("work that GitHub's answer kept from being proposed is in a pull request after the next message", async () => {
  await addProject("ada-gh/bells");
  const place = "/repos/ada-gh/bells";
  const pull = (number: number) => ({
    html_url: `https://${github.settings.host}/ada-gh/bells/pull/${number}`,
  });
  github.answers[`POST ${place}/pulls`] = pull(1);
  const id = await launch(`${github.settings.host}/ada-gh/bells`);
  expect((await settled(id, 0)).pr_url).toContain("/pull/1");

  const ends = { head: { sha: "abc" }, base: { ref: "main", sha: "def" } };
  // With the first pull request closed, the next work needs a new one, and the 500 below keeps the
  // run from learning of any.
  github.answers[`GET ${place}/pulls/1`] = { ...ends, state: "closed" };
  github.answers[`POST ${place}/pulls`] = new Response(null, { status: 500 });
  await ada.json(`/v1/agent/sessions/${id}/messages`, { content: "create c.txt with two" });
  // The failed attempt leaves the old address in the record instead of clearing it.
  expect((await settled(id, 1)).pr_url).toContain("/pull/1");
  // It was opened all the same; only the answer got lost.
  github.answers[`GET ${place}/pulls`] = [pull(2)];
  // This message asks for no change to the files, and creating still answers 500. So number 2 can
  // only come from the list, for work that was pushed earlier.
  await ada.json(`/v1/agent/sessions/${id}/messages`, { content: "Say hello." });
  expect((await settled(id, 2)).pr_url).toContain("/pull/2");
});

test("a moment in which GitHub is busy, and a merge of what is amended, keep no work from being proposed", async () => {
  const origin = await addProject("ada-gh/wheels");
  const place = "/repos/ada-gh/wheels";
  let asked = 0;
  // The count doubles as the pull request's number: the first request gets a 502, the second
  // becomes `/pull/2`. That number thus proves that the run asked again by itself.
  github.answers[`POST ${place}/pulls`] = () =>
    ++asked === 1
      ? new Response(null, { status: 502 })
      : { html_url: `https://${github.settings.host}/ada-gh/wheels/pull/${asked}` };
  const id = await launch(`${github.settings.host}/ada-gh/wheels`);
  const { branch, pr_url } = await settled(id, 0);
  expect(pr_url).toContain("/pull/2");

  const sha = await gitLine(origin, ["rev-parse", `refs/heads/${branch}`]);
  // Moves `main` to the tip of the run's branch, as a merge would, so the commit amended below is
  // already part of `main`.
  await gitLine(origin, ["update-ref", "refs/heads/main", sha]);
  let looks = 0;
  // Open when the run begins and before it pushes, merged right after.
  github.answers[`GET ${place}/pulls/2`] = () => ({
    state: ++looks <= 2 ? "open" : "closed",
    merged: looks > 2,
    head: { sha },
    base: { ref: "main", sha },
  });
  // Amending replaces the merged commit by another, so the branch no longer simply continues
  // `main`.
  const content = "run `echo two > c.txt; git add .; git commit -q --amend --no-edit`";
  await ada.json(`/v1/agent/sessions/${id}/messages`, { content });
  const moved = await settled(id, 1);
  // The third request to create one, after the 502 and `/pull/2`, so the work didn't stay with the
  // merged pull request.
  expect(moved.pr_url).toContain("/pull/3");
  expect(await fileAt(origin, moved, "c.txt")).toBe("two");
});

test("a pull request that GitHub was too busy for is opened when that is over", async () => {
  await addProject("ada-gh/cogs");
  const open = "POST /repos/ada-gh/cogs/pulls";
  github.answers[open] = new Response(null, { status: 503 });
  const id = await launch(`${github.settings.host}/ada-gh/cogs`);
  // The run settles although nothing could be opened; it doesn't stay at work until GitHub
  // answers.
  expect(await settled(id, 0)).not.toHaveProperty("pr_url");
  github.answers[open] = { html_url: `https://${github.settings.host}/ada-gh/cogs/pull/1` };
  // No message is sent in between, so the pull request has to come without the user's doing. It is
  // polled for because the run had settled before.
  await expect.poll(async () => (await read(id)).pr_url, RUN).toContain("/pull/1");
});

test("one that GitHub refuses when the outage is over isn't waited for in vain", async () => {
  await addProject("ada-gh/pins");
  const open = "POST /repos/ada-gh/pins/pulls";
  github.answers[open] = new Response(null, { status: 503 });
  await settled(await launch(`${github.settings.host}/ada-gh/pins`), 0);
  // Unlike the 503, a 422 is a final answer. Its message has to reach the user as a notice, since
  // no pull request will come.
  github.answers[open] = Response.json({ message: "Not today" }, { status: 422 });
  const notices = async () => (await ada.json<{ items: object[] }>("/v1/notifications")).items;
  await expect.poll(notices, RUN).toContainEqual(expect.objectContaining({ body: "Not today" }));
});

test("a run outlasts a GitHub that gives out no tokens, lost connections, and half an answer", async () => {
  const name = "ada-gh/levers";
  await addProject(name);
  github.installations.push({
    id: 12,
    account: { id: 1, login: "ada-gh", type: "User" },
    suspended_at: null,
    repository_selection: "selected",
    repositories: [name],
  });
  await ada.json("/v1/github/installations", { installation_id: 12 });
  const tokens = "POST /app/installations/12/access_tokens";
  github.answers[tokens] = new Response(null, { status: 503 });
  // One failure is set up here, and the check at the end that `left` is 0 proves that the run
  // really met it.
  Object.assign(github.outage, { left: 1, isSilent: true });
  github.answers[`POST /repos/${name}/pulls`] = () => {
    const pull = { html_url: `https://${github.settings.host}/${name}/pull/1` };
    github.answers[`GET /repos/${name}/pulls`] = [pull];
    // The body is far shorter than the announced 999 bytes and the connection closes, so the
    // answer breaks off. The pull request exists by then, and the list set just above is where it
    // can be found.
    const headers = { "content-type": "application/json", "content-length": "999", connection: "close" };
    return new Response(JSON.stringify(pull), { headers });
  };
  const id = await launch(`${github.settings.host}/${name}`);
  // Waits until a token was asked for before the 503 is taken away; otherwise the run might never
  // have met it.
  await expect.poll(() => github.calls, RUN).toContain(tokens);
  delete github.answers[tokens];
  expect((await settled(id, 0)).pr_url).toContain("/pull/1");
  expect(github.outage.left).toBe(0);
});
