/*
 * Checks that uncommitted lines survive when ending a merge or rebase is cut short, by a window
 * that goes away or a hook that is stopped. Each case starts from begin, which leaves a conflict
 * in a.txt and an uncommitted line on top of b.txt. What counts afterwards is that this line is
 * back in the file and that no stash is left over.
 */
import { chmodSync, existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { createTrustedRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { listCheckpoints } from "./checkpoints.ts";
import { abortMerge, continueRebase, markResolved } from "./conflicts.ts";
import { stopGitWait } from "./run.ts";

const workspace = await openTestWorkspace();
afterEach(() => vi.unstubAllGlobals());

/** The window is gone once it has sent so many requests: it hears no answer, and asks nothing more. */
function leaveAfter(count: number) {
  // Kept before the stub takes its place, as the stub sends through it.
  const send = globalThis.fetch;
  let sent = 0;
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    // With count 3, requests 1 and 2 are answered as usual, the third is carried out but its
    // answer is lost, and the fourth is never sent.
    if (++sent < count) return send(...request);
    // What it has asked for is done all the same.
    if (sent === count) await send(...request).then((answer) => answer.text());
    throw new Error("The window is gone.");
  });
}

const LINES = "1\n2\n3\n4\n5\n6\n7\n8\n";

const firstLine = (root: string) => readFileSync(path.join(root, "b.txt"), "utf8").split("\n")[0];

/** In conflict over a.txt. The other branch has changed b.txt too, where the user has written a line of his own since. */
function begin(operation: "merge" | "rebase", name: string): string {
  const root = createTrustedRepository(workspace, name, { "a.txt": "1\n", "b.txt": LINES });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, { "a.txt": "feat\n", "b.txt": LINES.replace("8", "feat") });
  git(root, "commit", "-qam", "Feature");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n", "b.txt": LINES.replace("5", "main") });
  git(root, "commit", "-qam", "Main");
  expect(() => git(root, operation, "feat")).toThrow();
  writeFiles(root, { "b.txt": `own\n${readFileSync(path.join(root, "b.txt"), "utf8")}` });
  return root;
}

it("keeps the user's lines in their file whenever the window is loaded anew while a merge is aborted", async () => {
  // Each turn takes a new repository and cuts the abort off one request later, until a turn gets
  // through whole.
  for (let moment = 1, ended = false; !ended; moment++) {
    const root = begin("merge", `moment-${moment}`);
    leaveAfter(moment);
    ended = await abortMerge(root).then(
      ({ ok }) => ok,
      () => false,
    );
    vi.unstubAllGlobals();
    expect([firstLine(root), git(root, "stash", "list")], `request ${moment}`).toEqual(["own", ""]);
    if (!ended) {
      // Whoever finds the merge still there aborts it once more.
      if (existsSync(path.join(root, ".git/MERGE_HEAD"))) await abortMerge(root);
      expect([firstLine(root), git(root, "stash", "list")], `after request ${moment}`).toEqual(["own", ""]);
      continue;
    }
    // Shows that at least five turns were cut short; an abort that ended sooner would have tested
    // little.
    expect(moment).toBeGreaterThan(5);
    expect(git(root, "status", "--short")).toBe(" M b.txt\n");
    expect(await listCheckpoints(root)).toMatchObject([{ title: "Before “Abort” in a merge" }]);
  }
});

it("brings the user's lines back when a hook is stopped that they wait for", async () => {
  const root = begin("rebase", "stopped");
  const hook = ".git/hooks/prepare-commit-msg";
  // The hook leaves a file to show that it runs, then sleeps so long that only stopGitWait can end
  // it in time.
  writeFiles(root, { "a.txt": "both\n", [hook]: "#!/bin/sh\ntouch .git/hook-runs\nsleep 600\n" });
  chmodSync(path.join(root, hook), 0o755);
  await markResolved("a.txt", root);
  const ended = continueRebase(root);
  await expect.poll(() => existsSync(path.join(root, ".git/hook-runs"))).toBe(true);
  // The user's line is out of the file while the rebase goes on, so stopping now really puts it at
  // risk.
  expect(firstLine(root)).toBe("1");
  stopGitWait(root);
  expect(await ended).toMatchObject({ ok: false });
  // Polled, since the lines may come back a little after the answer.
  await expect.poll(() => [firstLine(root), git(root, "stash", "list")]).toEqual(["own", ""]);
});
