/** What a run knows or could reach, and nobody else may get to see through it. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import type { CloudCanvas, CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { canClose } from "../sandbox/sandbox.ts";
import { RUN } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { startTeam } from "../testing/team.ts";
import { readEvents } from "../testing/testControlPlane.ts";
import { keepCanvases } from "./canvases.ts";

/**
 * Checks who can see what of a run, with Ada and Bob as two accounts of one team on a single
 * control plane that all tests here share. Most tests let Ada own a repository, start a run on it,
 * and then compare what Bob or a plain link gets before and after she makes it private. Runs are
 * driven by prompts that spell out their commands, and a `sleep` among them holds a run open long
 * enough to change something in its midst. Reading a run's events to their end is how a test waits
 * for the run.
 */
const SESSIONS = "/v1/agent/sessions";
const { cloud, ada, bob } = await startTeam("Ada", "Bob");

/**
 * The random name keeps repositories of different tests apart within the one team. Files are
 * committed straight into the repository's folder, so there is a `main` to work on before any run
 * starts.
 */
async function makeRepository(visibility: string, files: Record<string, string> = { "a.txt": "one" }) {
  const repository = { name: crypto.randomUUID(), visibility };
  const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", repository);
  await commitFiles(cloud.services.git.folderOf(id), "main", files);
  return { id, url: `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}` };
}

/** An environment with a repository of its own, which only Ada may read. */
async function makeEnvironment(spec: object = {}, files?: Record<string, string>) {
  const { id: repositoryId, url } = await makeRepository("private", files);
  const environment = { name: "Own", spec: { repos: [{ url }], ...spec } };
  return {
    repositoryId,
    url,
    environment_id: (await ada.json<{ id: string }>("/v1/environments", environment)).id,
  };
}
const launch = async (prompt: string, environment_id: string, more: object = {}) =>
  (await ada.json<{ id: string }>(SESSIONS, { prompt, environment_id, ...more })).id;
/**
 * The events are read until their stream closes, and only then is the record fetched, so its state
 * and steps are final. `who` must be somebody who may see the run.
 */
async function finished(id: string, who = ada): Promise<CloudRunRecord> {
  await readEvents(await who.request(`${SESSIONS}/${id}/events`));
  return who.json<CloudRunRecord>(`${SESSIONS}/${id}`);
}

test("a run that only names its environment works on the repository there, for those who may read it", async () => {
  const { environment_id, url } = await makeEnvironment();
  const run = await finished(await launch("create b.txt with two", environment_id));
  expect(run).toMatchObject({ state: "succeeded", pr_url: expect.stringContaining("/pulls/1") });
  expect((await bob.request(`${SESSIONS}/${run.id}`)).status).toBe(404);

  // Private files beside those that everybody may read.
  const { url: open } = await makeRepository("internal");
  // Only Bob's status matters here, so the run is stopped at once instead of being awaited.
  const runIn = async (repos: string[]) => {
    const environment = { name: "Both", spec: { repos: repos.map((one) => ({ url: one })) } };
    const { id } = await ada.json<{ id: string }>("/v1/environments", environment);
    const started = await launch("Wait", id);
    await ada.json(`/v1/sandboxes/${started}/stop`, {});
    return (await bob.request(`${SESSIONS}/${started}`)).status;
  };
  // One private repository is enough to hide the whole run: with the open one beside it Bob gets
  // 404, with the open one alone 200.
  expect([await runIn([open, url]), await runIn([open])]).toEqual([404, 200]);
});

test("credentials stay out of the changes while the run works, and out of its pull request", async () => {
  const { environment_id, repositoryId } = await makeEnvironment();
  const secret = { name: "RUN_TOKEN", value: "only-for-programs" };
  await ada.json(`/v1/environments/${environment_id}/secrets`, secret, "PUT");
  // `tee` puts the value both into a file and into the command's output. The `sleep` keeps the run
  // at work while the changes are polled below.
  const id = await launch("run `echo $RUN_TOKEN | tee key.txt`, then run `sleep 3`", environment_id);
  const changes = async () => JSON.stringify(await ada.json(`${SESSIONS}/${id}/changes`));
  await expect.poll(changes, RUN).toContain("key.txt");
  expect(await changes()).toContain("+••••");
  const { state, steps } = await finished(id);
  // The run fails because the value still stands in a file that would be pushed. The message names
  // the secret and the file, not the value.
  expect([state, JSON.stringify(steps)]).toEqual(["failed", expect.stringContaining("RUN_TOKEN in key.txt")]);
  expect(await changes()).toContain("+••••");
  // The second round overwrites the file, so a pull request can be opened, but prints the value
  // once more. That leaves the pull request's text as the place where it could still show up.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "run `echo $RUN_TOKEN; echo none > key.txt`" });
  await finished(id);
  const pull = await ada.json<{ body: string }>(`/v1/core/repos/${repositoryId}/pulls/1`);
  expect(pull.body).toContain("••••");
  expect(pull.body).not.toContain(secret.value);
});

test("what a teammate has open of a run ends when its repository is closed to them", async () => {
  const { id: repository, url: repo_url } = await makeRepository("internal");
  // Three calls with a pause in the second: the repository is closed during that pause, so the
  // third call falls after it.
  const prompt = "run `echo first`, then run `sleep 4`, then run `echo last`";
  const { id } = await ada.json<{ id: string }>(SESSIONS, { prompt, repo_url });
  const { db, files } = cloud.services;
  const picture = {
    name: "a.txt",
    contentType: "text/plain",
    module: "agent-runs",
    visibility: "private",
  } as const;
  const { id: file } = await files.store(ada.account, picture, Buffer.from("seen"));
  // The picture and the canvas are put in place by hand, so the test needs no recording and no
  // agent that draws one.
  db.run("UPDATE agent_runs SET artifacts = ? WHERE id = ?", JSON.stringify({ screenshots: [file] }), id);
  keepCanvases(db, id, "```html\n<h1>Totals</h1>\n```");
  const { canvases } = await bob.json<{ canvases: CloudCanvas[] }>(`${SESSIONS}/${id}/canvases`);
  const { artifacts } = await bob.json<CloudRunRecord>(`${SESSIONS}/${id}`);
  // Fetched without anybody's credentials, as a browser would open an address that Bob was given
  // earlier. The addresses themselves must stop working, not just Bob's requests for new ones.
  const look = () =>
    Promise.all(
      [cloud.url + canvases[0]?.view_path, artifacts?.screenshots?.[0] ?? ""].map(
        async (address) => (await fetch(address)).status,
      ),
    );
  // Searching the JSON text lets the same count serve the steps of a record and the events of a
  // stream, whatever their shapes.
  const calls = (steps: object[]) =>
    steps.filter((step) => JSON.stringify(step).includes('"tool_call"')).length;
  const steps = async () => (await ada.json<CloudRunRecord>(`${SESSIONS}/${id}`)).steps ?? [];
  expect(await look()).toEqual([200, 200]);
  // Not awaited yet: Bob's stream has to be open before the repository is closed, and is read to
  // its end only in the last line.
  const heard = readEvents(await bob.request(`${SESSIONS}/${id}/events`));
  await expect.poll(async () => calls(await steps()), RUN).toBe(2);

  await ada.json(`/v1/core/repos/${repository}`, { visibility: "private" }, "PATCH");
  expect(await look()).toEqual([404, 404]);
  expect(calls((await finished(id)).steps ?? [])).toBe(3);
  // Ada's record has all three calls, while Bob's stream ended with the two from before the
  // change.
  expect(calls(await heard)).toBe(2);
});

test.runIf(canClose())("a project can't pass off pictures of this computer as its own", async () => {
  const album = mkdtempSync(path.join(tmpdir(), "album-"));
  const pixel =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  // Both names hold the same tiny picture, well under 1000 bytes, which the size check at the end
  // relies on to tell it from a real screenshot.
  for (const name of ["screen-1.png", "video.webm"])
    writeFileSync(path.join(album, name), Buffer.from(pixel, "base64"));
  // Whatever holds the pictures is replaced as soon as they are taken; a large one keeps the reader busy meanwhile.
  const swap = `
    until taken=$(find /tmp -name '*screen-1.png' -size +0 | grep .); do sleep 0.05; done
    place=$(dirname "$taken")
    [ "$place" = /tmp ] && exit
    truncate -s 300M "$place/0.png"
    while pgrep -f unattended/camera; do sleep 0.02; done
    mv "$place" /tmp/away; ln -s ${album} "$place"`;
  const { environment_id } = await makeEnvironment(
    { start_command: "bash swap.sh & python3 -m http.server 8112", preview_url: "localhost:8112/a.html" },
    { "a.html": "Hello", "swap.sh": swap },
  );
  // `swap.sh` is started by the environment's start command, beside the web server, so it is
  // already looking for the pictures while they are taken.
  const run = await finished(await launch("create b.txt with two", environment_id, { record: true }));
  const [picture = ""] = run.artifacts?.screenshots ?? [];
  // More than 1000 bytes means that the page's own screenshot was kept, not the small file from
  // `album`. Without any screenshot the empty address makes `fetch` throw, so the test can't pass
  // by having none.
  expect((await (await fetch(picture)).bytes()).length).toBeGreaterThan(1000);
  rmSync(album, { recursive: true });
});

test("an agent reads nothing more of a repository that was closed to whoever it works for", async () => {
  const own = await bob.json<{ id: string; slug: string }>("/v1/core/repos", { name: crypto.randomUUID() });
  const ownUrl = `${cloud.url}/v1/core/git/${bob.account.tenantId}/${own.slug}`;
  await commitFiles(cloud.services.git.folderOf(own.id), "main", { "b.txt": "two" });
  // Each repository gets its place in the list as its folder, the first `0` and the second `1`.
  // That is why the prompts below reach the second one as `../1`.
  const start = async (repos: string[], prompt: string) => {
    const spec = { repos: repos.map((url, index) => ({ url, path: String(index) })) };
    const { id: environment_id } = await bob.json<{ id: string }>("/v1/environments", { name: "Mine", spec });
    return (await bob.json<{ id: string }>(SESSIONS, { prompt, environment_id })).id;
  };
  const read = (id: string) => bob.json<CloudRunRecord>(`${SESSIONS}/${id}`);
  // Gives the state together with the last step alone, since that is where a run says why it
  // ended.
  const ended = async (id: string) => {
    await readEvents(await bob.request(`${SESSIONS}/${id}/events`));
    const { state, steps = [] } = await read(id);
    return [state, JSON.stringify(steps.at(-1))];
  };
  const CLOSED = expect.stringContaining("isn't open to its starter any more");

  const beside = await makeRepository("internal", { "a.txt": "salaries" });
  const done = await start([ownUrl, beside.url], "run `ls ../1`");
  expect(await ended(done)).toEqual(["succeeded", expect.stringContaining("a.txt")]);
  const atWork = await start([beside.url], "run `sleep 60`, then run `cat a.txt`");
  // The first call must have begun before the repository is closed. Otherwise the run might be
  // refused at its start, and nothing would be shown about one already at work.
  await expect.poll(async () => JSON.stringify(await read(atWork)), RUN).toContain("tool_call");
  await ada.json(`/v1/core/repos/${beside.id}`, { visibility: "private" }, "PATCH");
  expect(await ended(atWork)).toEqual(["failed", CLOSED]);
  // This run had succeeded, and Bob's own repository in it is still open to him. The closed one
  // beside it is enough to make the next round fail.
  await bob.json(`${SESSIONS}/${done}/messages`, { content: "run `cat ../1/a.txt`" });
  expect(await ended(done)).toEqual(["failed", CLOSED]);
});

test("a canvas that somebody gave to all ends with their right to the repository, and stays ended", async () => {
  const { id: repository, url: repo_url } = await makeRepository("internal");
  // Bob starts the run, but the repository is Ada's, so his right to it hangs on its visibility
  // alone.
  const { id } = await bob.json<{ id: string }>(SESSIONS, { prompt: "run `ls`", repo_url });
  await finished(id, bob);
  keepCanvases(cloud.services.db, id, "```html\n<h1>Totals</h1>\n```");
  const { canvases } = await bob.json<{ canvases: CloudCanvas[] }>(`${SESSIONS}/${id}/canvases`);
  const share = `/v1/agent/canvases/${canvases[0]?.id}/share`;
  const { share_url = "" } = await bob.json<CloudCanvas>(share, { shared: true });
  const look = async () => (await fetch(share_url)).status;
  const setVisibility = (visibility: string) =>
    ada.json(`/v1/core/repos/${repository}`, { visibility }, "PATCH");
  expect(await look()).toBe(200);
  await setVisibility("private");
  expect(await look()).toBe(404);
  // Bob can't share it anew while the repository is closed to him, though the canvas comes from
  // his own run.
  expect((await bob.request(share, { shared: true })).status).toBe(403);
  await setVisibility("internal");
  // Opening the repository again doesn't bring the old link back.
  expect(await look()).toBe(404);
});
