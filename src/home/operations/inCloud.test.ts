/*
 * Runs startInCloud against a real git repository and a local HTTP server that stands in for the
 * control plane. One repository goes through three states in turn: its branch is pushed, then gone
 * from the remote, then ahead of it again. Each state builds on the one before, so the steps can't
 * be reordered. The requests the server has collected show at the end which branch was really sent
 * each time.
 */
import path from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { questions } from "../../app/notices/notices.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { createRepository, git } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { session } from "../testing/sessions.ts";
import { startInCloud } from "./inCloud.ts";

const workspace = await openTestWorkspace();
/**
 * Requests for settings get an empty object, all others the id of a run.
 */
const cloud = await startTestServer(({ url }) => (url.endsWith("settings") ? {} : { id: "run-1" }));
buildSettings.controlPlaneBase = cloud.url;
afterAll(() => cloud.close());

test("a cloud agent begins on the branch that is checked out, which may have to be pushed first", async () => {
  const root = createRepository(workspace, "lamp", { "a.txt": "a\n" });
  const origin = path.join(workspace.folder, "lamp.git");
  // A bare clone on disk serves as origin, so pushes need no network.
  git(workspace.folder, "clone", "-q", "--bare", root, origin);
  git(root, "remote", "add", "origin", origin);
  git(root, "checkout", "-qb", "brighter");
  git(root, "push", "-q", "origin", "brighter");
  trustRoot(root);
  const start = () => startInCloud(session({ workspaceRoot: root }), "Go on.");
  expect(await start()).toContain("started on brighter");
  git(origin, "branch", "-D", "brighter");
  // Merged, and removed with that.
  expect(await start()).toContain("started on main");
  git(root, "commit", "-q", "--allow-empty", "-m", "More");
  // Not awaited here: the start waits for the answer to its question, which is only given two
  // lines below.
  const started = start();
  await vi.waitFor(() => expect(questions.get()[0]?.title).toBe("“brighter” isn't pushed"));
  questions.get()[0]?.answer("push");
  expect(await started).toContain("started on brighter");
  // The commit made above has reached the remote, so the answer did push before the agent began.
  expect(git(origin, "log", "-1", "--format=%s", "brighter").trim()).toBe("More");
  const sent = cloud.requests.filter(({ url }) => url === "/v1/agent/sessions");
  expect(sent.map(({ body }) => (body as { branch?: string }).branch)).toEqual([
    "brighter",
    "main",
    "brighter",
  ]);
});
