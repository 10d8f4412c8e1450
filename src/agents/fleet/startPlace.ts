/** The one place that decides where agents may begin, whoever or whatever starts them. */
import { askForHomeFolder, letTrust } from "../../app/folderTrust/askForTrust.tsx";
import { projectOf } from "../../lib/agentWorktrees.ts";
import { exec, onceStarted, registerRoot } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { openFolder } from "../../services/repos/index.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { lookAtTrustedFiles } from "../trustedFiles.ts";
import type { AgentLaunchOptions } from "../types.ts";
import { sessionRoot } from "./requests.ts";

type StartPlace = Pick<AgentLaunchOptions, "worktree" | "workspaceRoot" | "extraRoots" | "unattended">;

/** The user doesn't want agents there, or nobody could ask them. */
export class StartDeclined extends Error {}

/** The user has let agents work without an open folder. Trusting the home folder for good would be too much. */
let isHomeAllowed = false;

async function letAgentsWorkAtHome(): Promise<boolean> {
  if (isHomeAllowed) return true;
  // Without a root the service works in the user's home.
  const answer = await askForHomeFolder((await onceStarted(() => exec("pwd"))).stdout.trim());
  if (answer === "open") return (await openFolder()) !== null;
  isHomeAllowed = answer === "home";
  return isHomeAllowed;
}

/** Throws `StartDeclined` unless agents may begin in all the folders that they are given. */
export async function agreeOnPlace(place: StartPlace): Promise<void> {
  const { unattended = false, extraRoots = [] } = place;
  if (isVirtualRoot(sessionRoot(place)))
    throw new Error(
      "This repository is open on GitHub only, where no agent can work. Clone it first: Source Control, “Continue locally (clone)”.",
    );
  if (!sessionRoot(place) && !(unattended ? isHomeAllowed : await letAgentsWorkAtHome()))
    throw new StartDeclined("No folder is open, so no agent was started.");
  // The user may just have opened one. Trust in one agent's copy would say nothing about the next one's.
  const folders = new Set([sessionRoot(place), ...extraRoots].filter(Boolean).map(projectOf));
  for (const folder of folders) {
    const isElsewhere = folder !== getWorkspaceRoot();
    if (isElsewhere) await registerRoot(folder);
    if (!(isTrustedRoot(folder) || (!unattended && (await letTrust(folder)))))
      throw new StartDeclined(
        `You haven't trusted ${folder} yet${unattended ? ". Press Run to decide." : ", so no agent was started."}`,
      );
    // What an agent or a branch leaves there later must not pass for what the user has trusted.
    if (isElsewhere) await lookAtTrustedFiles(folder);
  }
}

/** Whether an agent may begin there: the same, for whoever has more to do before the start. */
export const mayBeginIn = (place: StartPlace): Promise<boolean> =>
  agreeOnPlace(place).then(
    () => true,
    (error: unknown) => {
      if (error instanceof StartDeclined) return false;
      throw error;
    },
  );
