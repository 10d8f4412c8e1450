/**
 * The one place that says whether what lies in a folder may start by itself: hooks, tasks, allowed commands, programs
 * that were installed there. git's settings count where the user trusts the folder.
 */
import { projectOf } from "../../lib/agentWorktrees.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import type { ForeignCommits } from "../../lib/foreignCommits.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { notifyWorkspaceChanged, onWorkspaceChanged } from "../workspace/changes.ts";
import { isTrustedRoot, onTrustedRootsChanged, trustedAbove } from "../workspace/folderTrust.ts";
import { serviceFor } from "./baseUrl.ts";
import { callService, expectOk } from "./http.ts";
import { acceptCommits, findForeignCommits, foldersKnown } from "./workspace.ts";

/** Typing asks at every key. */
const recent = rememberFor(20_000, async (folder) => {
  await foldersKnown();
  const { base, root } = serviceFor(folder);
  const query = new URLSearchParams({ root, above: pathOnHost(trustedAbove(folder)) });
  const reply = await callService(`/v1/workspace/is-part?${query}`, {}, base);
  expectOk("mayStartOwnPrograms", reply);
  return (await reply.json()) as boolean;
});
onTrustedRootsChanged(recent.forget);

const foreign = rememberFor(3000, findForeignCommits);
onWorkspaceChanged(foreign.forget);

/** What keeps a trusted folder's programs from starting until the user has agreed to it: a stranger's pull request, say. */
export const foreignCommitsIn = foreign.get;

/** `withRemote`: also to whatever comes from there later. */
export async function letCommitsRun(
  folder: string,
  { tip, remote }: ForeignCommits,
  withRemote = false,
): Promise<void> {
  await acceptCommits(folder, tip, withRemote ? remote : undefined);
  notifyWorkspaceChanged();
}

/**
 * Where the user trusts the folder itself, or it is part of a project that they trust, and nobody else's branch is in it.
 * What merely lies below a trusted folder, like an archive that was unpacked there, may be a stranger's.
 */
export async function mayStartOwnPrograms(folder: string): Promise<boolean> {
  if (!isTrustedRoot(folder)) return false;
  const isTrustedItself = [folder, projectOf(folder)].some(
    (place) => isTrustedRoot(place) && !trustedAbove(place),
  );
  if (!isTrustedItself && !(await recent.get(folder).catch(() => false))) return false;
  return (await foreignCommitsIn(folder).catch(() => undefined)) === null;
}
