/*
 * Checks what a cloud run needs, in order: a token, a remote, a branch to start from. Each missing
 * one throws a message meant for the user, before anything is launched. Only then is the agent
 * launched, and the answer is a sentence for the composer's notice.
 */
import { launchCloudAgent } from "../../../agents/cloudAgent.ts";
import { chooseStartBranch } from "../../../agents/cloudStart.ts";
import type { SendDraft } from "../../../app/useDraft.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import {
  getCloudRecordPref,
  getOriginRepoId,
  hasCloudToken,
  SpendLimitRequired,
} from "../../../services/cloudRuns/index.ts";

/** Starts a run on the open folder's repository and branch; only the words go along. Answers what to tell the user. */
export async function startCloudRun(prompt: string, modelId: string, sendOnce: SendDraft): Promise<string> {
  if (!hasCloudToken()) throw new Error("Sign in to run agents in the cloud.");
  const repoUrl = await getOriginRepoId();
  if (!repoUrl) {
    throw new Error(
      "This folder has no remote, so there is nothing for a cloud agent to clone. Make a repository in Core and push the folder to it.",
    );
  }
  const branch = await chooseStartBranch();
  // Only null stops the start. An undefined branch goes on to the launch and is worded as "the
  // default branch" in the answer.
  if (branch === null) throw new Error("Nothing was started in the cloud.");
  try {
    await launchCloudAgent({ prompt, repoUrl, branch, modelId }, { send: sendOnce });
  } catch (error) {
    // A missing spend limit gets its own sentence, as the user can set one and try again.
    throw new Error(
      error instanceof SpendLimitRequired
        ? "Cloud run cancelled — set a monthly cloud limit to start one."
        : `Couldn't start the cloud run. ${messageOf(error)}`,
    );
  }
  const media = getCloudRecordPref()
    ? ", and will end with screenshots and a video (extra cloud time, charged to credit)"
    : "";
  return `Running in the cloud — it is in your sessions list${media}. Starts from ${branch ?? "the default branch"}. Only pushed commits are visible to it.`;
}
