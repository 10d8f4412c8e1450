import type { AgentFleet } from "../../../agents/types.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { bindLocalAutomationRoot, type LocalAutomation, recordLocalAutomationRun } from "./store.ts";

/**
 * Starts the automation's agent. Answers its session, or null when it could not be started. `mayWork`: whether agents may
 * work in a folder; where the user is there, it asks them.
 */
export async function runLocalAutomation(
  { id, name, prompt, root }: LocalAutomation,
  launch: AgentFleet["launch"],
  currentRoot: string,
  mayWork: (folder: string) => Promise<boolean>,
): Promise<string | null> {
  const { at } = recordLocalAutomationRun(id, { status: "running" });
  const workspaceRoot = root || currentRoot;
  try {
    if (workspaceRoot && !(await mayWork(workspaceRoot)))
      throw new Error(`You haven't trusted ${workspaceRoot} yet. Press Run to decide.`);
    if (currentRoot) bindLocalAutomationRoot(id, currentRoot);
    const session = await launch(prompt, {
      title: `Automation: ${name}`,
      ...(workspaceRoot && { workspaceRoot }),
    });
    recordLocalAutomationRun(id, { status: "ok", summary: "Launched agent", at });
    return session;
  } catch (error) {
    recordLocalAutomationRun(id, { status: "fail", summary: `Error: ${messageOf(error)}`, at });
    return null;
  }
}
