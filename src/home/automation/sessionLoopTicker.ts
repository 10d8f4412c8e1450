import { applySkillMode, expandPromptSkill, getSkillMode } from "../../agents/commands/index.ts";
import { isBusy } from "../../agents/session/record.ts";
import {
  dueSessionLoops,
  loadSessionLoops,
  recordSessionLoopRun,
  stopSessionLoop,
} from "../../agents/sessionLoops.ts";
import type { AgentFleet } from "../../agents/types.ts";

const PERIOD_MS = 15_000;

type LoopFleet = Pick<AgentFleet, "agents" | "followUp">;

/** Sends the messages that are due to the sessions that are idle. */
export function sendDueLoops({ agents, followUp }: LoopFleet, now = Date.now()): void {
  const sessionOf = (agentId: string) => agents.find(({ id }) => id === agentId);
  for (const { agentId } of loadSessionLoops()) {
    const session = sessionOf(agentId);
    // Nobody would see what goes on in one that was put away, and what it costs.
    if (!session || session.archived) stopSessionLoop(agentId);
  }
  const due = dueSessionLoops(now, (agentId) => {
    const session = sessionOf(agentId);
    return !session || isBusy(session);
  });
  for (const { agentId, prompt } of due) {
    // Counted first: a message that can't be sent must not be tried at every tick.
    recordSessionLoopRun(agentId, now);
    const text = applySkillMode(prompt, getSkillMode(agentId));
    void followUp(agentId, expandPromptSkill(text) ?? text);
  }
}

export function startLoopTicker(fleet: () => LoopFleet): () => void {
  const timer = setInterval(() => sendDueLoops(fleet()), PERIOD_MS);
  return () => clearInterval(timer);
}
