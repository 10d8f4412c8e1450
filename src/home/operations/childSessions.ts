/** Agents that are sent out from a running conversation. */
import { checkMessage } from "../../agents/hooks/checkPrompt.ts";
import { buildAgentPlan } from "../../agents/modes/index.ts";
import { runOnCreateTasks } from "../../agents/savedTasks.ts";
import { titleFromGoal } from "../../agents/session/record.ts";
import type { AgentLaunchOptions, AgentSession } from "../../agents/types.ts";
import { projectOf } from "../../lib/agentWorktrees.ts";
import { joinPath } from "../../lib/paths.ts";
import { createAgentWorktree } from "../../services/git/worktrees.ts";
import { shortTranscript } from "../transcripts.ts";
import type { HomeHost } from "./homeHost.ts";

const SIDE_CHAT_LENGTH = 12_000;

/** A child works where its parent does, and may do as much without asking. */
export const childOptions = ({ id, worktree, workspaceRoot, permission }: AgentSession) => ({
  parentId: id,
  ...(permission && { permission }),
  worktree,
  workspaceRoot,
});

const nameOf = ({ name, title }: AgentSession) => name || title;

async function launchReader(
  host: HomeHost,
  parent: AgentSession,
  mode: "ask" | "review",
  goal: string,
  options: Pick<AgentLaunchOptions, "displayGoal" | "title">,
): Promise<string> {
  const { goal: prompt, agents } = buildAgentPlan(mode, goal);
  const id = await host.fleet.launch(prompt, {
    agents,
    maxConcurrency: 1,
    mode,
    ...options,
    ...childOptions(parent),
  });
  host.openToSide(id);
  return id;
}

function sideChatPrompt(transcript: string, question: string): string {
  return [
    "This is a side chat. Answer the question using the main conversation below and the codebase. Read and search only; don't change files or run anything that does.",
    "",
    "<main_conversation>",
    transcript,
    "</main_conversation>",
    "",
    `Question: ${question}`,
  ].join("\n");
}

/** Answers a question about a conversation without interrupting it; gives the id of the side chat. */
export async function startSideChat(host: HomeHost, session: AgentSession, text: string): Promise<string> {
  if (text.trim()) await checkMessage(text, session);
  const question = text.trim() || "Summarise where the main conversation stands and what is still open.";
  return launchReader(
    host,
    session,
    "ask",
    sideChatPrompt(shortTranscript(session, SIDE_CHAT_LENGTH), question),
    {
      displayGoal: question,
      title: `Side: ${titleFromGoal(question)}`,
    },
  );
}

export function findIssues(host: HomeHost, session: AgentSession): Promise<string> {
  const name = nameOf(session);
  const prompt = `Review the uncommitted changes in this working tree (\`git diff HEAD\` plus new untracked files) made by the session "${name}". Go through them line by line. Look for bugs, missed edge cases, security problems, broken error handling, behaviour changes the task did not ask for, and missing tests. Report each issue as \`path:line — severity (high/medium/low) — problem — suggested fix\`, most severe first. Say plainly if you find nothing. Do not edit any files.`;
  return launchReader(host, session, "review", prompt, {
    displayGoal: "Find issues in this session's changes",
    title: `Issues: ${titleFromGoal(name)}`,
  });
}

/** The full path of a new worktree; null where none can be made. */
async function makeWorktree(name: string, root: string | undefined): Promise<string | null> {
  if (!root) return null;
  const made = await createAgentWorktree(name, "HEAD", root).catch(() => null);
  return made?.ok && made.path ? joinPath(projectOf(root), made.path) : null;
}

/** Each queued message becomes an agent of its own, with a worktree of its own. */
export async function splitQueuedMessages(host: HomeHost, session: AgentSession): Promise<void> {
  const stamp = Date.now().toString(36);
  const worktrees: (string | null)[] = [];
  // That takes time in a large repository. Until then the messages stay where a reload finds them.
  for (const i of (session.queued ?? []).keys())
    worktrees.push(await makeWorktree(`mt-${stamp}-${i}`, session.workspaceRoot));
  const note = `(Split off from the session "${nameOf(session)}" to run in parallel with ${worktrees.length - 1} other task(s); work only on this one.)`;
  const start = async (message: string, worktree: string | null) => {
    const { goal, agents, maxConcurrency } = buildAgentPlan("build", `${message}\n\n${note}`);
    await host.fleet.launch(goal, {
      agents,
      maxConcurrency,
      displayGoal: message,
      mode: "build",
      title: titleFromGoal(message),
      ...childOptions(session),
      ...(worktree && { worktree }),
    });
    if (worktree) void runOnCreateTasks(worktree);
  };
  // The session may have finished meanwhile, and works on the first ones itself.
  for (const worktree of worktrees)
    if (!(await host.fleet.handOverQueued(session.id, (message) => start(message, worktree)))) return;
}

/** The other results of a comparison are put away. */
export function keepCompared({ fleet, select, close }: HomeHost, kept: AgentSession): void {
  for (const { id, compareGroup, status } of fleet.agents) {
    if (id === kept.id || !kept.compareGroup || compareGroup !== kept.compareGroup) continue;
    if (status === "running" || status === "starting") fleet.cancel(id);
    fleet.setArchived(id, true);
    close(id);
  }
  select(kept.id);
}
