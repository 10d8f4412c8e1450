import type { AgentLaunchOptions, AgentSession } from "../../agents/types.ts";
import { askForHomeFolder, letAgentsWork } from "../../app/folderTrust/askForTrust.tsx";
import { projectOf } from "../../lib/agentWorktrees.ts";
import { exec, onceStarted } from "../../services/orchestrator/index.ts";
import { openFolder } from "../../services/repos/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { childOptions } from "./childSessions.ts";
import type { HomeHost } from "./homeHost.ts";

/** The user has let agents work without an open folder. Trusting the home folder for good would be too much. */
let isHomeAllowed = false;

async function mayStart(folder: string): Promise<boolean> {
  if (folder) return letAgentsWork(folder);
  if (isHomeAllowed) return true;
  // Without a root the service works in the user's home.
  const answer = await askForHomeFolder((await onceStarted(() => exec("pwd"))).stdout.trim());
  if (answer === "open") {
    const opened = await openFolder();
    return opened !== null && letAgentsWork(opened);
  }
  isHomeAllowed = answer === "home";
  return isHomeAllowed;
}

/** Answers the session's id; "" when the user doesn't want an agent in the folder, so that nothing was started. */
export async function launchInTrustedFolder(
  { fleet }: HomeHost,
  goal: string,
  options: AgentLaunchOptions,
  parent: AgentSession | null = null,
): Promise<string> {
  const place = { ...(parent && childOptions(parent)), ...options };
  const folder = place.worktree || place.workspaceRoot || getWorkspaceRoot();
  // Trust in one agent's copy would say nothing about the next one's.
  return (await mayStart(projectOf(folder))) ? fleet.launch(goal, place) : "";
}
