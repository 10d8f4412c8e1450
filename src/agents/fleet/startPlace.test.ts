/*
 * Checks where agents may begin, by calling `mayBeginIn` directly and through a fleet's `launch`.
 * A place that needs a decision keeps its promise pending until the question in the shared
 * `questions` store is answered, which `askedWhere` does. Where no question is expected, the tests
 * await the call itself and then look at the store or the result.
 */
import { mkdirSync, realpathSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { tempFolder } from "../../../system/testing/tempFolder.ts";
import { questions } from "../../app/notices/notices.ts";
import { createTrustedRepository, git } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { isAgreed } from "../agreedContent.ts";
import type { AgentLaunchOptions } from "../types.ts";
import { createFleet } from "./fleet.ts";
import { mayBeginIn, StartDeclined } from "./startPlace.ts";

const workspace = await openTestWorkspace();

/** Starts there, and answers the one question that comes. */
async function askedWhere(place: AgentLaunchOptions, answer: boolean): Promise<boolean> {
  // Not awaited here: the promise settles only after the answer below, so waiting first would
  // hang.
  const start = mayBeginIn(place);
  await vi.waitFor(() => expect(questions.get()).toHaveLength(1));
  questions.get()[0]?.answer(answer);
  return start;
}

test("the user is asked once about a project, not about each agent's copy of it", async () => {
  const copy = (name: string) => ({ worktree: `/w/new/.tarnwick/worktrees/${name}` });
  expect(await askedWhere(copy("one"), true)).toBe(true);
  // Both copies belong to the project `/w/new`, so the first answer covers this one. Another
  // question would stay unanswered and the test would time out.
  expect(await mayBeginIn(copy("two"))).toBe(true);
});

test("nobody is asked to trust a repository without files here: no agent can work there", async () => {
  // A plain `Error`, not `StartDeclined`, so `mayBeginIn` passes it on instead of answering false.
  await expect(mayBeginIn({ workspaceRoot: "github://ada/engine" })).rejects.toThrow("Clone it first");
  expect(questions.get()).toEqual([]);
});

test("each further folder needs the user's trust as well, and nothing starts alone without it", async () => {
  const own = createTrustedRepository(workspace, "own", { "a.txt": "a\n" });
  const place = { workspaceRoot: own, extraRoots: [path.join(workspace.folder, "strange")] };
  expect(await askedWhere(place, false)).toBe(false);
  const fleet = createFleet([]);
  // Unattended, `letTrust` is skipped: the refusal comes without a question.
  await expect(fleet.launch("Look", { ...place, unattended: true })).rejects.toThrow(StartDeclined);
  await expect(fleet.launch("Look", { unattended: true })).rejects.toThrow("No folder is open");
  expect([fleet.sessions.getAll(), questions.get()]).toEqual([[], []]);
  fleet.dispose();
});

test("hooks that come into a further folder after the start are no part of what the user trusted", async () => {
  const own = createTrustedRepository(workspace, "first", { "a.txt": "a\n" });
  // Outside of all that the service knows yet, and trusted with the folder around it.
  const above = realpathSync(tempFolder());
  const further = path.join(above, "further");
  mkdirSync(further);
  // Trust in the parent lets `further` pass unasked below.
  trustRoot(above);
  git(further, "init", "-q");
  // Also looks at the files `further` holds now; the hook below isn't among them, so it stays
  // unagreed.
  expect(await mayBeginIn({ workspaceRoot: own, extraRoots: [further] })).toBe(true);
  expect(isAgreed("hook", further, "stop: sh tools/after")).toBe(false);
});
