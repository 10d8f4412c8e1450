import type { AgentFleet, AgentSession } from "../../agents/types.ts";

/**
 * What the home's operations work on: the same object for as long as the home is shown. Operations take a
 * while, so they read the members when they need them.
 */
export interface HomeHost {
  readonly fleet: AgentFleet;
  readonly selected: string | null;
  select(id: string | null): void;
  /** Shows a session beside the selected one. */
  openToSide(id: string): void;
  /** Takes a session off the screen. */
  close(id: string): void;
  /** Shows the composer for an agent that works where its parent does. */
  startSubSession(parent: AgentSession): void;
}
