import type { CloudRunRecord } from "../../lib/cloudRuns/records.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { getHomeRemote, getOriginUrl, runRemoteGit } from "../git/remotes.ts";
import { runGit } from "../git/run.ts";
import { unlessWaiting } from "../git/waiting.ts";
import { repoNameFromUrl } from "./display.ts";

/** What git allows in a branch's name; a teammate's run must not smuggle in an option or a second name. */
const isBranchName = (name: string) => !/^[-+/]|[\s:~^?*[\\]|\.\.|@\{/.test(name);

/**
 * Goes on with a run's branch in the open folder. Local edits stay: git refuses a branch that would overwrite
 * them, and commits of one's own that the run doesn't have. Answers the branch.
 */
export async function checkoutCloudBranch(run: CloudRunRecord): Promise<string> {
  const branch = run.branch || run.artifacts?.snapshot?.branch;
  if (!branch || !isBranchName(branch)) throw new Error("session has no branch to check out");
  const [here, there] = [repoNameFromUrl({ repo_url: await getOriginUrl() }), repoNameFromUrl(run)];
  if (here && there && here !== there) {
    throw new Error(`This run worked in “${there}”, and “${here}” is open here. Open that folder first.`);
  }
  const remote = quoteShellArg(await getHomeRemote());
  const fetched = await runRemoteGit(`fetch -- ${remote} ${quoteShellArg(branch)}`);
  if (!fetched.ok && /couldn't find remote ref/.test(fetched.output)) {
    throw new Error(
      `“${branch}” is gone on the server. If it was merged, pull the branch that it went into.`,
    );
  }
  await orFail(fetched, "git fetch failed");
  // "--": a file of the branch's name is never meant.
  const checkout = () => runGit(`checkout ${quoteShellArg(branch)} --`);
  await orFail(unlessWaiting(undefined, checkout), "git checkout failed");
  await orFail(runGit("merge --ff-only FETCH_HEAD"), "git merge failed");
  return branch;
}

interface Result {
  ok: boolean;
  output: string;
}

async function orFail(running: Result | Promise<Result>, otherwise: string): Promise<void> {
  const { ok, output } = await running;
  if (!ok) throw new Error(output.trim() || otherwise);
}
