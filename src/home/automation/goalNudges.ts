/** Sends an agent back to work that stops before the checklist of its goal is done. */
import { lastAgentSummary } from "../../agents/session/record.ts";
import { hasCompleted, promptTurnsOfSession } from "../../agents/session/turns.ts";
import type { AgentFleet, AgentStatus, ListedSession } from "../../agents/types.ts";
import { readFile } from "../../services/orchestrator/index.ts";

const MAX_GOAL_NUDGES = 3;
const MAX_LISTED_ITEMS = 20;
const GOAL_FILE = ".tarnwick/goal.md";

const isGoalSkillPrompt = (goal: string): boolean => goal.includes("# Skill: goal");
const isBlockedReply = (summary: string): boolean => /^\s*BLOCKED\b/i.test(summary);

const uncheckedGoalItems = (text: string): string[] =>
  [...text.matchAll(/^[ \t]*[-*][ \t]*\[ \][ \t]*(\S.*)$/gm)].map(([, item = ""]) =>
    item.trim().slice(0, 200),
  );

const goalNudgePrompt = (items: readonly string[]): string =>
  [
    `The goal is not met yet. Still unchecked in ${GOAL_FILE}:`,
    ...items.slice(0, MAX_LISTED_ITEMS).map((item) => `- ${item}`),
    "",
    "Keep working, or reply starting BLOCKED: with what you need.",
  ].join("\n");

/**
 * Told of every change of the sessions; it sees those that finish while it watches. Answers when it has sent
 * what there was to send.
 */
export function createGoalWatcher(fleet: () => Pick<AgentFleet, "agents" | "followUp">) {
  const statuses = new Map<string, AgentStatus>();
  const nudges = new Map<string, number>();

  async function nudge({ id, worktree, workspaceRoot, turnStartedAt }: ListedSession): Promise<void> {
    const { content } = await readFile(GOAL_FILE, worktree || workspaceRoot);
    const items = uncheckedGoalItems(content);
    const { agents, followUp } = fleet();
    const now = agents.find((session) => session.id === id);
    // Meanwhile the user, or a queued message, may have given the agent something else to do.
    const isIdle = now?.status === "completed" && now.turnStartedAt === turnStartedAt && !now.queued?.length;
    if (items.length === 0 || !isIdle) return;
    nudges.set(id, (nudges.get(id) ?? 0) + 1);
    await followUp(id, goalNudgePrompt(items));
  }

  return async (sessions: readonly ListedSession[]): Promise<void> => {
    const nudged: Promise<void>[] = [];
    for (const session of sessions) {
      const { id, status, goal } = session;
      const before = statuses.get(id);
      statuses.set(id, status);
      const hasFinished = status === "completed" && before !== undefined && before !== "completed";
      if (
        !hasFinished ||
        !session.events ||
        !isGoalSkillPrompt(goal) ||
        !hasCompleted(promptTurnsOfSession(session).at(-1) ?? [])
      )
        continue;
      if ((nudges.get(id) ?? 0) >= MAX_GOAL_NUDGES) continue;
      if (isBlockedReply(lastAgentSummary(session) ?? "")) continue;
      // A goal without a readable checklist asks for nothing.
      nudged.push(nudge(session).catch(() => undefined));
    }
    await Promise.all(nudged);
  };
}
