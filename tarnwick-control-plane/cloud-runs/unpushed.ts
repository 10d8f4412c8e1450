/** What a run leaves that was stopped, or whose work couldn't be pushed. */
import type { Account } from "../accounts/accounts.ts";
import { EMPTY_TREE, readFiles } from "../workplace/ground.ts";
import {
  gitAt,
  mendRepositories,
  openWorkplace,
  placeOf,
  type RunEnvironment,
} from "../workplace/workspace.ts";
import { readChanges } from "./changes.ts";
import type { RunDesk } from "./desk.ts";
import { nameSome } from "./leftWork.ts";
import { workplaceOf } from "./prepare.ts";
import type { RunServices } from "./work.ts";

const LONGEST_LOOK_MS = 60_000;

/** In a sandbox of its own, since that of the work is closed. */
export async function tellUnpushed(
  services: RunServices,
  account: Account,
  desk: Pick<RunDesk, "run" | "leave">,
  chosen: RunEnvironment | null,
  folder: string,
): Promise<void> {
  const run = desk.run();
  const { isPrepared, ground, base } = run.progress;
  if (!isPrepared || !ground || !base || run.request.mode === "ask") return;
  const workplace = workplaceOf(run, chosen, folder);
  const signal = AbortSignal.timeout(LONGEST_LOOK_MS);
  const sandbox = await openWorkplace(services, account, workplace, {});
  try {
    await mendRepositories(sandbox, workplace, signal);
    const git = gitAt(sandbox, placeOf(sandbox, workplace.repos[0]), signal);
    const list = ["diff-tree", "-r", "-z", "--name-only", ground.start || EMPTY_TREE, await readFiles(git)];
    const names = (await git(list)).split("\0").filter(Boolean);
    if (names.length > 0) desk.leave(await readChanges(git, ground, base), nameSome(names));
  } finally {
    await sandbox.close();
  }
}
