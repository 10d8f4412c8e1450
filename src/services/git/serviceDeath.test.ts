import { chmodSync, existsSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, expect, it } from "vitest";
import {
  killProcess,
  killServiceProcesses,
  startServiceProcess,
} from "../../../tarnwick-orchestrator/testing/serviceProcess.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { getOrchestratorBaseUrl, setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { createTrustedRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { commitAll, commitFiles } from "./commit.ts";

const workspace = await openTestWorkspace();
const present = getOrchestratorBaseUrl();
afterEach(() => setOrchestratorOverride(present));
afterAll(killServiceProcesses);

/** Has words to say when nobody listens any more. */
const HOOK = `#!/bin/sh
touch .git/hook-runs
until [ -e .git/go-on ]; do sleep 0.05; done
for line in 1 2 3; do echo "line $line"; echo "line $line" >&2; done
rm .git/hook-runs .git/go-on
`;

it.each(
  (["SIGKILL", "SIGTERM"] as const).flatMap((signal) =>
    ["chosen files", "all"].flatMap((which) =>
      ["pre-commit", "post-commit"].map((hook) => ({ signal, which, hook })),
    ),
  ),
)("commits $which when the service gets a $signal in a $hook hook", async ({ signal, which, hook }) => {
  const name = `${signal}-${which.replace(" ", "-")}-${hook}`;
  const root = createTrustedRepository(workspace, name, { "dates.ts": "1\n", "README.md": "mine\n" });
  const data = path.join(workspace.folder, `data-${name}`);
  const { child, client } = await startServiceProcess({ base: "", root, data, remove: () => {} });
  setOrchestratorOverride(client.base);

  const hookFile = path.join(root, ".git/hooks", hook);
  writeFiles(root, { "dates.ts": "2\n", "dates2.ts": "new\n", [`.git/hooks/${hook}`]: HOOK });
  chmodSync(hookFile, 0o755);
  const files = which === "all" ? null : ["dates.ts", "dates2.ts"];
  const commit = files ? commitFiles("Dates", files, root) : commitAll("Dates", root);
  const answer = commit.catch(messageOf);
  await expect.poll(() => existsSync(path.join(root, ".git/hook-runs"))).toBe(true);
  await killProcess(child, signal);
  expect(await answer).toContain("goes on by itself");

  writeFileSync(path.join(root, ".git/go-on"), "");
  const left = () =>
    readdirSync(path.join(root, ".git")).filter((file) => /tarnwick|lock|hook-|go-on/.test(file));
  await expect.poll(() => [git(root, "status", "--short"), ...left()], { timeout: 10_000 }).toEqual([""]);
  // The user's next commit takes nothing back.
  git(root, "-c", "core.hooksPath=", "commit", "-q", "--allow-empty", "-m", "Mine");
  expect(git(root, "show", "HEAD:dates.ts", "HEAD:dates2.ts")).toBe("2\nnew\n");
});
