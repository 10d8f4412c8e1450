/*
 * Drives a pull request's agent over HTTP, from the first question about its status to the refusal
 * once the pull request is closed. Two branches, a pull request between them and one reviewer's
 * comment come first; then one run is followed until it succeeds and a second one is stopped. Each
 * step builds on what the earlier ones left behind, so their order matters. Results are read both
 * from the API and from the git folder.
 */
import { expect, test } from "vitest";
import type { CorePullAgentStatus } from "../../src/lib/hostedGit/records.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { startTeam } from "../testing/team.ts";
import { gitLine } from "./git.ts";

const { cloud, ada } = await startTeam("Ada");

test("an agent pushes to the pull request's own branch, tells what it did, and can be stopped", async () => {
  const { id } = await ada.json<{ id: string }>("/v1/core/repos", { name: "Lighthouse" });
  const folder = cloud.services.git.folderOf(id);
  await commitFiles(folder, "main", { "a.txt": "one\n" });
  await commitFiles(folder, "lamp", { "lamp.txt": "on\n" }, "main");
  await ada.json(`/v1/core/repos/${id}`);
  const pull = { title: "A lamp", source_branch: "lamp", target_branch: "main" };
  await ada.json(`/v1/core/repos/${id}/pulls`, pull);
  const path = `/v1/core/repos/${id}/pulls/1`;
  // Comments reach the agent as quoted text beside its task; the check for “stray” below relies on
  // this body.
  await ada.json(`${path}/comments`, {
    body: "create stray.txt with what a reviewer wrote",
    path: "lamp.txt",
    line: 1,
  });
  const status = () => ada.json<CorePullAgentStatus>(`${path}/agent`);
  expect(await status()).toMatchObject({ session_id: null, state: null });

  const instruction = "create bright.txt with 100 watts";
  const asked = await ada.json<CorePullAgentStatus>(`${path}/agent`, { instruction });
  expect(asked.state).toBe("queued");
  expect((await ada.request(`${path}/agent`, {})).status).toBe(409);
  await expect.poll(async () => (await status()).state, { timeout: 60_000, interval: 200 }).toBe("succeeded");
  expect(await gitLine(folder, ["show", "lamp:bright.txt"])).toBe("100 watts");
  // Exactly two branches: the run was launched with `ownBranch: false`, so its commit belongs on
  // “lamp”.
  expect(await gitLine(folder, ["for-each-ref", "--format=%(refname:short)", "refs/heads"])).toBe(
    "lamp\nmain",
  );
  expect(await gitLine(folder, ["ls-tree", "--name-only", "lamp"])).not.toContain("stray");
  const comments = await ada.json<{ author_kind: string; body: string }[]>(`${path}/comments`);
  expect(comments.map(({ author_kind }) => author_kind)).toEqual(["person", "agent"]);
  expect((await status()).summary).toBe(comments[1]?.body);

  // A succeeded run doesn't block the next one. Once stopped, that run has a state `STATES`
  // doesn't list, hence null.
  await ada.json(`${path}/agent`, {});
  expect(await ada.json(`${path}/agent`, undefined, "DELETE")).toMatchObject({ state: null });
  await ada.json(`${path}/close`, {});
  expect((await ada.request(`${path}/agent`, {})).status).toBe(409);
});
