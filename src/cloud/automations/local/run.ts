/*
 * Launches the agent of a saved automation and writes the outcome into its list of runs. A failed
 * launch is recorded and answered with null, not thrown.
 */
import type { AgentFleet } from "../../../agents/types.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { bindLocalAutomationRoot, type LocalAutomation, recordLocalAutomationRun } from "./store.ts";

/** Starts the automation's agent. Answers its session, or null when it could not be started. */
export async function runLocalAutomation(
  { id, name, prompt, root }: LocalAutomation,
  launch: AgentFleet["launch"],
  currentRoot: string,
  { unattended = false } = {},
): Promise<string | null> {
  // The start time is reused for the closing entry. Each start thus leaves two entries, "running"
  // and then "ok" or "fail".
  const { at } = recordLocalAutomationRun(id, { status: "running" });
  const workspaceRoot = root || currentRoot;
  try {
    const session = await launch(prompt, {
      title: `Automation: ${name}`,
      ...(workspaceRoot && { workspaceRoot }),
      ...(unattended && { unattended }),
    });
    // Comes after the launch, so a refused start doesn't tie the automation to this folder.
    if (currentRoot) bindLocalAutomationRoot(id, currentRoot);
    recordLocalAutomationRun(id, { status: "ok", summary: "Launched agent", at });
    return session;
  } catch (error) {
    recordLocalAutomationRun(id, { status: "fail", summary: `Error: ${messageOf(error)}`, at });
    return null;
  }
}
