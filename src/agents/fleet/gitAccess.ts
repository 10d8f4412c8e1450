import type { SessionEventOf } from "../../lib/sessionEvents.ts";
import { remoteAccess } from "../../services/git/remoteAccess.ts";
import { isOnOtherComputer, resolveCard } from "../../services/orchestrator/index.ts";

/** An agent's plain fetch, pull or push signs in as the window's own does. */
export async function giveGitAccess({ session_id, id, folder }: SessionEventOf<"git_access">): Promise<void> {
  const choice = isOnOtherComputer(session_id) ? "" : await remoteAccess(folder).catch(() => "");
  // The command may have gone on without it.
  await resolveCard(session_id, id, { kind: "git_access", choice }).catch(() => {});
}
