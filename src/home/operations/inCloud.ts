/*
 * Hands a local conversation to a cloud agent. It finds the repository and the branch first, and
 * launches only when both are settled, with the task and a shortened transcript as the prompt.
 * Each way to fail ends in a thrown error, so a returned text means that the launch went through.
 */
import { launchCloudAgent } from "../../agents/cloudAgent.ts";
import { chooseStartBranch } from "../../agents/cloudStart.ts";
import type { AgentSession } from "../../agents/types.ts";
import { projectOf } from "../../lib/agentWorktrees.ts";
import { getOriginRepoId, SpendLimitRequired, taskWithConversation } from "../../services/cloudRuns/index.ts";
import { shortTranscript } from "../transcripts.ts";

/** Characters of the conversation. */
const HANDED_OVER = 6000;

/** Lets a cloud agent go on with a conversation held here. Answers what to tell the user, and throws it when that fails. */
export async function startInCloud(session: AgentSession, task: string): Promise<string> {
  const folder = session.worktree || session.workspaceRoot;
  const repoUrl = await getOriginRepoId(folder);
  if (!repoUrl) throw new Error("This folder has no GitHub remote, so a cloud agent can't check it out.");
  // Null ends the attempt here. Undefined goes on, and is told to the user as the default branch.
  const branch = await chooseStartBranch(folder);
  if (branch === null) throw new Error("Nothing was started in the cloud.");
  try {
    const prompt = taskWithConversation(task, shortTranscript(session, HANDED_OVER));
    await launchCloudAgent({ prompt, repoUrl, branch }, { folder: folder && projectOf(folder) });
  } catch (error) {
    // Only a missing spend limit gets its own words; other errors pass unchanged.
    if (!(error instanceof SpendLimitRequired)) throw error;
    throw new Error("Set a monthly cloud spend limit first (Cloud Setup), then try again.");
  }
  return `Cloud agent started on ${branch ?? "the default branch"} — it's in your sessions list. Only pushed commits are visible to it.`;
}
