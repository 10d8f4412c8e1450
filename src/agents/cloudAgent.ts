import { launchCloudSession } from "../services/cloudRuns/index.ts";
import { checkPrompt } from "./hooks/checkPrompt.ts";

type Launch = Parameters<typeof launchCloudSession>;

/**
 * Answers the new run's id. Hooks see its prompt as they see those for agents here: it leaves this computer. What they
 * would add stays, since it tells of this computer.
 */
export async function launchCloudAgent(
  options: Launch[0],
  { folder, send }: { folder?: string | undefined; send?: Launch[1] } = {},
): Promise<string> {
  await checkPrompt(options.prompt, "build", folder);
  return launchCloudSession(options, send);
}
