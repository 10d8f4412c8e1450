/*
 * Checks how a cloud run's record turns into a session entry: the repository's short path from
 * several forms of address, then the id, title, status and marks. Everything here is a plain
 * function call, with no store or network set up.
 */
import { expect, test } from "vitest";
import { cloudRunToSession, repoPathFromUrl } from "./cloudRunSession.ts";

test.each([
  ["git@example.org:acme/site.git", "acme/site"],
  ["https://example.org/acme/site.git", "acme/site"],
  ["127.0.0.1:8200/git/acme/site", "acme/site"],
  ["127.0.0.1:8200/v1/core/git/ws_1/site", "site"],
  ["http://127.0.0.1:8200/v1/core/git/ws_1/site.git", "site"],
  ["", ""],
])("the repository %j is %j", (url, path) => expect(repoPathFromUrl(url)).toBe(path));

test("a run is an entry of the session list, with the user's marks", () => {
  // The outer spaces are trimmed from the title, but the line break inside stays.
  const steps = [{ step: "user", content: " Fix the login\nIt fails. " }];
  const run = { id: "r", state: "queued", repo_url: "https://example.org/acme/site", steps };
  expect(cloudRunToSession(run, { pinned: true })).toMatchObject({
    id: "cloud:r",
    title: "Fix the login\nIt fails.",
    worktree: "cloud:r",
    workspaceRoot: "cloud://acme/site",
    status: "starting",
    pinned: true,
  });
  // "cancelled" counts as a failure, not as a completed run.
  const states = ["running", "cancelled", "succeeded"];
  expect(states.map((state) => cloudRunToSession({ id: "r", state }).status)).toEqual([
    "running",
    "failed",
    "completed",
  ]);
  expect(cloudRunToSession({ id: "r", state: "running" }).title).toBe("Untitled run");
});
