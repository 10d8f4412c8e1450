/** Starts agents on a prompt. */
import { mayBeginIn } from "../../../agents/fleet/startPlace.ts";
import { checkPrompt } from "../../../agents/hooks/checkPrompt.ts";
import { buildAgentPlan } from "../../../agents/modes/index.ts";
import { runOnCreateTasks } from "../../../agents/savedTasks.ts";
import { titleFromGoal } from "../../../agents/session/record.ts";
import type { AgentLaunchOptions } from "../../../agents/types.ts";
import { projectOf } from "../../../lib/agentWorktrees.ts";
import type { PermissionLevel } from "../../../lib/orchestratorApi.ts";
import { joinPath } from "../../../lib/paths.ts";
import { createAgentWorktree } from "../../../services/git/worktrees.ts";
import type { ImageAttachment } from "../../../services/images.ts";
import { resolveModel } from "../../../services/models/index.ts";
import { getWorkspaceRoot } from "../../../services/workspace/index.ts";
import { attachImages, IMAGES_ONLY_PROMPT, mentionedContext } from "../prepareMessage.ts";

export interface LaunchRequest {
  /** What the agents are to do: the user's words with commands expanded. */
  goal: string;
  /** The user's words. */
  typed: string;
  mode: string;
  permission: PermissionLevel;
  effort: string;
  modelId: string;
  /** Tokens. */
  contextSize: number;
  images: ImageAttachment[];
  /** Paths of files that the prompt names. */
  attached: string[];
  extraRoots: string[];
  /** Further models that get the same prompt. */
  compareWith: string[];
  /** Each agent works in a checkout of its own. */
  isolated: boolean;
}

/** Answers the session's id, or nothing when the user decided against it. */
export type LaunchAgent = (goal: string, options: AgentLaunchOptions) => Promise<string | null | undefined>;

/** Nothing was started; the message says why. */
class LaunchRefused extends Error {}

/** Answers the ids of the sessions that it started. */
export async function launchPrompt(request: LaunchRequest, launch: LaunchAgent): Promise<string[]> {
  // Only then do the project's own hooks see the first prompt, too.
  if (getWorkspaceRoot() && !(await mayBeginIn({ extraRoots: request.extraRoots }))) return [];
  const { goal, options } = await prepareLaunch(request);
  const time = Date.now().toString(36);
  const models = [...new Set([request.modelId, ...request.compareWith])];
  if (models.length > 1) return launchCompared(models, goal, options, time, launch);
  const worktree = request.isolated ? await addWorktree(`wt-${time}`) : undefined;
  const id = await launch(goal, { ...options, ...(worktree && { worktree }) });
  if (id && worktree) void runOnCreateTasks(worktree);
  return id ? [id] : [];
}

async function prepareLaunch(request: LaunchRequest): Promise<{ goal: string; options: AgentLaunchOptions }> {
  const mentions = request.attached.map((path) => ` @${path}`).join("");
  const prompt = (request.goal || IMAGES_ONLY_PROMPT) + mentions;
  // Behind the plan: lines of it must not be taken for tasks.
  const context = await mentionedContext(prompt);
  const added = await checkPrompt(prompt + context, request.mode);
  const plan = buildAgentPlan(request.mode, prompt);
  const hookContext = added && `\n\n<hook_context>\n${added}\n</hook_context>`;
  const message = await attachImages(plan.goal + context + hookContext, request.images, request.modelId);
  // Each agent reads its own task only, so what was added to the prompt is added there as well.
  const behind = message.text.slice(plan.goal.length);
  return {
    goal: message.text,
    options: {
      agents: plan.agents.map((agent) => ({ ...agent, goal: agent.goal + behind })),
      maxConcurrency: plan.maxConcurrency,
      displayGoal: (request.typed || IMAGES_ONLY_PROMPT) + mentions,
      title: titleFromGoal(request.typed || "image"),
      mode: request.mode,
      permission: request.permission,
      reasoningEffort: request.effort,
      contextSize: request.contextSize,
      images: message.images,
      previews: message.previews,
      ...(request.extraRoots.length > 0 && { extraRoots: request.extraRoots }),
    },
  };
}

const TITLE_LENGTH = 60;

/** All checkouts first: agents that shared the user's files would overwrite one another's work. */
async function launchCompared(
  models: string[],
  goal: string,
  options: AgentLaunchOptions,
  time: string,
  launch: LaunchAgent,
): Promise<string[]> {
  const worktrees: string[] = [];
  for (const index of models.keys()) worktrees.push(await addWorktree(`cmp-${time}-${index}`));
  const ids: string[] = [];
  for (const [index, model] of models.entries()) {
    const worktree = worktrees[index] as string;
    const title = `${resolveModel(model).label} · ${options.title}`.slice(0, TITLE_LENGTH);
    const id = await launch(goal, { ...options, model, compareGroup: `cmp-${time}`, worktree, title });
    if (!id) break;
    ids.push(id);
    void runOnCreateTasks(worktree);
  }
  return ids;
}

async function addWorktree(name: string): Promise<string> {
  const { path, output } = await createAgentWorktree(name);
  if (path) return joinPath(projectOf(getWorkspaceRoot()), path);
  throw new LaunchRefused(
    `The isolated worktree could not be made, so nothing was started. ${output.trim()}`,
  );
}
