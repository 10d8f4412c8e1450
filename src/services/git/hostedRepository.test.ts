/*
 * Takes one repository through its life against a test control plane: created on the service,
 * cloned while empty, given two commits, merged through a pull request and pruned. It is one long
 * test because each step reads what the one before left in the clone or on the service. The
 * control plane is started and signed in to beforehand, as creating and cloning need it.
 */
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  startTestControlPlane,
  type TestControlPlane,
} from "../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { controlPlaneBase } from "../controlPlane/client.ts";
import { createCoreRepo, getCorePull, mergeCorePull, openCorePull } from "../hostedGit/client.ts";
import { exec } from "../orchestrator/workspace.ts";
import { git, writeFiles } from "../testing/localService.ts";
import { signInTo } from "../testing/signInTo.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { trustRoot } from "../workspace/folderTrust.ts";
import { branchCommitPush } from "./commitActions.ts";
import { getCurrentPullRequest } from "./pullRequests.ts";
import { cloneAccess } from "./remoteAccess.ts";
import { fetchPrune } from "./remotes.ts";
import { getGitStatus } from "./status.ts";

const workspace = await openTestWorkspace();
let cloud: TestControlPlane;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  await signInTo(cloud);
});
afterAll(() => cloud.close());

it("leads from an empty repository to a merged pull request, whose branch is gone", async () => {
  const { id, tenant_id, slug } = await createCoreRepo({ name: "shop" } as never);
  const url = `${controlPlaneBase()}/v1/core/git/${tenant_id}/${slug}.git`;
  const access = await cloneAccess(url, workspace.folder);
  expect(await exec(`${access}git clone -q ${url} shop`, "", workspace.folder)).toMatchObject({ code: 0 });
  const root = path.join(workspace.folder, "shop");
  trustRoot(root);
  // Both calls name the same branch. With no commit yet the first lands on main, which gives the
  // later pull request a target; only the second creates varo/task.
  const commit = async (text: string) => {
    writeFiles(root, { "a.txt": text });
    return branchCommitPush("varo/task", text, await getGitStatus(root), root, undefined, "thread");
  };
  expect(await getGitStatus(root)).toMatchObject({ branch: "main", upstream: "", isUnborn: true });
  expect(await commit("First")).toEqual({
    ok: true,
    note: "Committed & pushed. It is the first commit, so it went to main.",
  });
  expect(await commit("Task")).toEqual({ ok: true, note: "On varo/task · pushed." });

  const branches = { source_branch: "varo/task", target_branch: "main" };
  const { number, source_commit } = await openCorePull(id, { title: "A task", body: "", ...branches });
  expect(await getCurrentPullRequest(root)).toMatchObject({ number, state: "OPEN" });
  // This deletes the branch on the service alone. The clone keeps its remote-tracking ref until
  // fetchPrune, so isGone can be expected only after that.
  await mergeCorePull(id, number, { delete_source: true, source_commit });
  expect(await getCurrentPullRequest(root)).toMatchObject({ number, state: "MERGED" });
  expect(await fetchPrune(root)).toMatchObject({ ok: true });
  expect(await getGitStatus(root)).toMatchObject({ upstream: "", isGone: true });
  // A pull request that is no longer open is matched by its source_commit, which still equals HEAD
  // here.
  expect(await getCurrentPullRequest(root)).toMatchObject({ number, state: "MERGED" });
  expect((await getCorePull(id, number)).merge_commit).toBe(git(root, "rev-parse", "origin/main").trim());
  expect(git(root, "log", "-1", "--format=%s", "origin/main")).toBe("Merge #1: A task\n");

  // An empty commit is enough to move HEAD past the merged source_commit; with none open for the
  // branch either, nothing matches.
  git(root, "commit", "-q", "--allow-empty", "-m", "Later");
  expect(await getCurrentPullRequest(root)).toEqual({ exists: false });
});
