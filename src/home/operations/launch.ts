import { isTrustedRoot, trustRoot } from "../../agents/folderTrust.ts";
import type { AgentLaunchOptions, AgentSession } from "../../agents/types.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { askForTrust } from "../askForTrust.tsx";
import { childOptions } from "./childSessions.ts";
import type { HomeHost } from "./homeHost.ts";

/** Answers the session's id; "" when the user doesn't trust the folder, so that nothing was started. */
export async function launchInTrustedFolder(
  { fleet }: HomeHost,
  goal: string,
  options: AgentLaunchOptions,
  parent: AgentSession | null = null,
): Promise<string> {
  const place = { ...(parent && childOptions(parent)), ...options };
  const folder = place.worktree || place.workspaceRoot || getWorkspaceRoot();
  if (folder && !isTrustedRoot(folder)) {
    if (!(await askForTrust(folder))) return "";
    trustRoot(folder);
  }
  return fleet.launch(goal, place);
}
