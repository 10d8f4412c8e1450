/**
 * The one place that says whether what lies in a folder may start by itself: hooks, tasks, allowed commands, programs
 * that were installed there. git's settings count where the user trusts the folder.
 */
import { projectOf } from "../../lib/agentWorktrees.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { isTrustedRoot, onTrustedRootsChanged, trustedAbove } from "../workspace/folderTrust.ts";
import { serviceFor } from "./baseUrl.ts";
import { callService, expectOk } from "./http.ts";
import { foldersKnown } from "./workspace.ts";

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

/**
 * Where the user trusts the folder itself, or it is part of a project that they trust.
 * What merely lies below a trusted folder, like an archive that was unpacked there, may be a stranger's.
 */
export async function mayStartOwnPrograms(folder: string): Promise<boolean> {
  if (!isTrustedRoot(folder)) return false;
  const isTrustedItself = [folder, projectOf(folder)].some(
    (place) => isTrustedRoot(place) && !trustedAbove(place),
  );
  return isTrustedItself || (await recent.get(folder).catch(() => false));
}
