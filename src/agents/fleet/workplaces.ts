/** The agents' worktrees: which sessions work in them, and what runs there. */
import { agentWorktreeOf } from "../../lib/agentWorktrees.ts";
import { commandsLeftRunning, getSession, stopCommandsLeftIn } from "../../services/orchestrator/index.ts";
import { commandsInTerminals, endTerminalsIn } from "../../services/terminals.ts";
import { getCommandRuns, stopUserCommand } from "../../services/userCommands.ts";
import { isBusy } from "../session/record.ts";
import type { SessionHead } from "../types.ts";

export type Place = Pick<SessionHead, "worktree" | "workspaceRoot">;

/** The agents' worktree in which a session works: one of its own, or another's that the user had opened. */
export const worktreeOf = ({ worktree, workspaceRoot }: Place): string =>
  agentWorktreeOf(worktree || workspaceRoot || "") ?? "";

/** The worktrees in which a session works or may go on. */
export const worktreesOf = (sessions: readonly SessionHead[]): Set<string> =>
  new Set(
    sessions.flatMap((session) => (session.archived && !isBusy(session) ? [] : worktreeOf(session) || [])),
  );

/** What the user has started there and still runs, such as a development server. */
const commandsIn = (worktree: string) =>
  getCommandRuns().filter(({ root, done }) => !done && agentWorktreeOf(root) === worktree);

/** What a session's agent has left running, such as a server. */
export const leftBy = (sessionId: string): Promise<string[]> =>
  getSession(sessionId).then(
    ({ left_running = [] }) => left_running,
    () => [],
  );

/** All that would lose its folder: of agents that have done their work, of the user, and in terminals. */
export async function programsIn(worktree: string): Promise<string[]> {
  const ofAgents = commandsLeftRunning(worktree).catch(() => []);
  const ofUser = commandsIn(worktree).map(({ cmd }) => cmd);
  return [...(await ofAgents), ...ofUser, ...(await commandsInTerminals(worktree))];
}

export async function endProgramsIn(worktree: string): Promise<void> {
  endTerminalsIn(worktree);
  await Promise.all([
    stopCommandsLeftIn(worktree).catch(() => undefined),
    ...commandsIn(worktree).map(({ id }) => stopUserCommand(id)),
  ]);
}
