import { StartDeclined } from "../../agents/fleet/startPlace.ts";
import type { AgentLaunchOptions, AgentSession } from "../../agents/types.ts";
import { childOptions } from "./childSessions.ts";
import type { HomeHost } from "./homeHost.ts";

/** Answers the session's id; "" when the user doesn't want an agent in the folder, so that nothing was started. */
export async function launchIfWanted(
  { fleet }: HomeHost,
  goal: string,
  options: AgentLaunchOptions,
  parent: AgentSession | null = null,
): Promise<string> {
  try {
    return await fleet.launch(goal, { ...(parent && childOptions(parent)), ...options });
  } catch (error) {
    if (error instanceof StartDeclined) return "";
    throw error;
  }
}
