/** A run's files, made ready for its agent. */
import { messageOf } from "../../src/lib/messageOf.ts";
import type { Account } from "../accounts/accounts.ts";
import { splitRecords } from "../hosted-git/git.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import type { RunDesk } from "./desk.ts";
import { newBranchName } from "./publish.ts";
import { copyOf, defaultBranchOf, fetchBranch, hasBranch, openSource } from "./source.ts";
import type { RunServices } from "./work.ts";
import {
  checkOutRepositories,
  gitInside,
  placeOf,
  restoreSnapshot,
  runSetup,
  type Workplace,
} from "./workspace.ts";

const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";

export async function prepareFiles(
  sandbox: Sandbox,
  workplace: Workplace,
  desk: RunDesk,
  signal: AbortSignal,
): Promise<void> {
  const { folder, environment, repos } = workplace;
  const [first] = repos as [Workplace["repos"][number]];
  const { id, request, branch: pushed, progress } = desk.run();
  if (sandbox.isClosed) desk.tell("egress_restricted");
  else desk.tell("not_closed_off", {}, "Its programs have your own rights on this computer.");
  const copy = copyOf(folder);
  const baseBranch = first.branch || (await defaultBranchOf(copy)) || "";
  if (first.branch && !(await hasBranch(copy, first.branch)))
    throw failure(422, `The repository has no branch “${first.branch}”.`);
  let setupFailures: string[] = [];
  if (environment?.snapshot) {
    desk.tell("snapshot_restore_started");
    await restoreSnapshot(environment.snapshot, folder, signal);
    desk.tell("snapshot_restored");
  }
  await checkOutRepositories(sandbox, workplace, signal, { isPrepared: Boolean(environment?.snapshot) });
  if (!environment?.snapshot) setupFailures = await runSetup(sandbox, workplace, desk.tell, signal);
  const place = placeOf(sandbox, first);
  const git = (...args: string[]) => gitInside(sandbox, place, args, signal);
  await ignoreSetupFiles(sandbox, place, signal);
  const commit = baseBranch ? await git("rev-parse", "HEAD") : EMPTY_TREE;
  const branch = request.ownBranch === false ? baseBranch : newBranchName(request.prompt, id);
  const isThere = pushed !== null && (await hasBranch(copy, pushed));
  if (isThere) await git("switch", "--quiet", pushed);
  else if (branch !== baseBranch) await git("switch", "--quiet", "--create", branch);
  desk.progress({
    isPrepared: true,
    setupFailures,
    branch: isThere ? pushed : branch,
    base: (isThere && progress.base) || { commit, branch: baseBranch },
    session: null,
  });
}

/** What the setup has made and the project doesn't ignore isn't part of the change. */
export async function ignoreSetupFiles(sandbox: Sandbox, place: string, signal: AbortSignal): Promise<void> {
  const list = ["ls-files", "--others", "--exclude-standard", "--directory", "-z"];
  const names = splitRecords(await gitInside(sandbox, place, list, signal));
  const lines = names.map((name) => `/${name.replace(/[\\*?[ ]/g, "\\$&")}\n`);
  await sandbox.run("sh", ["-c", "cat >> .git/info/exclude"], {
    cwd: place,
    signal,
    onStart(write) {
      write(lines.join(""));
      write(null);
    },
  });
}

/** Others may have pushed since the run ended: to its branch, which is merged, and to the one that it started from. */
export async function takeOverPushes(
  services: RunServices,
  account: Account,
  sandbox: Sandbox,
  { folder, repos: [first], environment }: Workplace,
  desk: RunDesk,
  signal: AbortSignal,
): Promise<void> {
  const { request, progress } = desk.run();
  const { branch } = progress;
  if (!branch || !first) return;
  const source = await openSource(services, account, request.repoUrl, environment?.secrets);
  const place = placeOf(sandbox, first);
  const git = (...args: string[]) => gitInside(sandbox, place, args, signal);
  const follow = async (name: string) => {
    if (!name || !(await fetchBranch(source, folder, name, signal))) return false;
    await git("fetch", "--quiet", copyOf(folder), `+refs/heads/${name}:refs/remotes/origin/${name}`);
    return true;
  };
  await follow(progress.base?.branch ?? "");
  if (!(await follow(branch))) return;
  // The run may have ended after its push, before it could be told.
  if (request.ownBranch !== false) desk.keep({ branch });
  await git("merge", "--quiet", "--no-edit", `refs/remotes/origin/${branch}`).catch(
    async (error: unknown) => {
      signal.throwIfAborted();
      await git("merge", "--abort").catch(() => {});
      throw failure(409, `“${branch}” has changed where this run has, too. ${messageOf(error)}`);
    },
  );
}
