/**
 * Where a run's next commits belong: on its branch while that is still proposed, else on a new one that begins at what
 * became of the proposal. Asked before and after each push, since a reviewer may merge at any moment.
 */
import type { Account } from "../accounts/accounts.ts";
import { OUTAGE_MS, outlast } from "../shared/outlast.ts";
import { carryOver, type Git, type Ground, moveTo } from "../workplace/ground.ts";
import { githubTokenIn } from "../workplace/secrets.ts";
import { openSource } from "../workplace/source.ts";
import type { Site } from "../workplace/workspace.ts";
import { nextBranchName } from "./branches.ts";
import type { RunDesk } from "./desk.ts";
import { fetchTarget } from "./publish.ts";
import { type PullState, readPullState } from "./pullNews.ts";
import type { Progress, Run } from "./records.ts";
import type { RunServices } from "./work.ts";

/** Also one that was there before the run, whose branch it works on. */
export const pullUrlOf = ({ prUrl, request }: Run): string | null => prUrl ?? request.pullUrl ?? null;

/** Null for a run without a pull request, and for one that is known to be over. */
export async function readPlace(
  services: RunServices,
  account: Account,
  desk: Pick<RunDesk, "run">,
  { secrets, signal }: Pick<Site, "secrets" | "signal">,
): Promise<PullState | null> {
  const run = desk.run();
  const url = pullUrlOf(run);
  if (!url || url === run.progress.formerPull) return null;
  const read = () => readPullState(services, account, { ...run, prUrl: url }, githubTokenIn(secrets));
  return outlast(read, signal, OUTAGE_MS);
}

/** Answers the files in which others have changed the same as the agent. */
export async function leaveOldPlace(
  services: RunServices,
  account: Account,
  desk: Pick<RunDesk, "run" | "progress" | "hide">,
  git: Git,
  { folder, secrets, signal }: Pick<Site, "folder" | "secrets" | "signal">,
  pull: PullState | null,
): Promise<string[]> {
  const run = desk.run();
  const { base, ground, earlier = 0 } = run.progress;
  if (!pull || pull.state === "open" || !base || !ground) return [];
  const formerPull = pullUrlOf(run) ?? undefined;
  // What was only closed is proposed again from the same branch.
  const source =
    pull.state === "merged" &&
    (await openSource(services, account, run.request.repoUrl, { secrets, signal }));
  const target = source && (await fetchTarget(git, source, folder, pull.target ?? base.branch, signal));
  if (!target) {
    // A run on a branch that was there before it knows only now what that is for.
    desk.progress({ formerPull, ...(pull.target && { base: { ...base, branch: pull.target } }) });
    return [];
  }
  const branch = nextBranchName(desk, earlier + 1);
  const moved = await moveTo(
    git,
    await groundAt(git, run.progress, ground, pull.commit),
    target.commit,
    branch,
  );
  desk.progress({
    formerPull,
    branch,
    earlier: earlier + 1,
    ground: moved.ground,
    base: target,
    isUnproposed: false,
  });
  return moved.conflicts;
}

/** Whether the merge lacks what was pushed last. */
export async function wasLeftBehind(git: Git, pull: PullState | null, progress: Progress): Promise<boolean> {
  if (pull?.state !== "merged") return pull?.state === "closed";
  return isBefore(git, pull.commit, progress);
}

/** Whether the run has pushed since, be it a further commit or another one in place of what was merged. */
async function isBefore(git: Git, merged: string | null, { ground, replaced }: Progress): Promise<boolean> {
  if (!merged || !ground || merged === ground.known) return false;
  if (merged === replaced) return true;
  return (await git(["merge-base", merged, ground.known], { answers: [0, 1, 128] })) === merged;
}

/** Only what the merge contained is known to others: later pushes are still the run's own work. */
async function groundAt(
  git: Git,
  progress: Progress,
  ground: Ground,
  merged: string | null,
): Promise<Ground> {
  const { known, start } = ground;
  if (!merged || !(await isBefore(git, merged, progress))) return ground;
  if (start === known) return { known: merged, start: merged };
  const setup = await carryOver(git, { known: merged, start: known }, `${start}^{tree}`);
  return { known: merged, start: await git(["commit-tree", setup, "-p", merged, "-m", "Setup"]) };
}
