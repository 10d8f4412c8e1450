/** What the user writes to an agent passes here, whether the agent is new or has long been at work. */
import { showToast } from "../../app/notices/notices.ts";
import { projectOf } from "../../lib/agentWorktrees.ts";
import { createLocalStore } from "../../services/localStore.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { newContentDecided } from "../agreedContent.ts";
import { isFollowed, loadSkills, loadSubagents } from "../rules/index.ts";
import type { AgentSession } from "../types.ts";
import {
  enumerateHooks,
  type HookEntry,
  hasHooks,
  hookText,
  isUnheededGuard,
  mustSeeAgents,
} from "./hooksFile.ts";
import { runHooks } from "./runHooks.ts";

/** Hooks of which the user knows that they don't hold agents back. */
const toldStore = createLocalStore<string[]>({
  key: "tarnwick.hooks.unheeded",
  read: (stored) => (Array.isArray(stored) ? (stored as string[]) : []),
});

const namesOf = (hooks: readonly HookEntry[]): string => {
  const list = (values: string[]) => [...new Set(values)].join(" and ");
  return `${list(hooks.map(({ event }) => event))} (${list(hooks.map(({ path }) => path))})`;
};

/** Tells the user once about hooks that a subagent or a skill brings for itself: other programs run them. */
async function tellOfCarriedHooks(folder: string): Promise<void> {
  const files = (await Promise.all([loadSubagents(folder), loadSkills(folder)])).flat();
  const carriers = files.filter(({ path, unused }) => unused?.includes("hooks") && isFollowed(path, folder));
  const placeOf = (path: string) => (path.startsWith("~/") ? path : `${projectOf(folder)}/${path}`);
  const told = toldStore.get();
  const news = carriers.map(({ path }) => path).filter((path) => !told.includes(placeOf(path)));
  if (news.length === 0) return;
  toldStore.set([...told, ...news.map(placeOf)]);
  showToast({
    kind: "error",
    duration: 0,
    text: `The hooks in ${news.join(" and ")} don't run here, so they hold no agent back.`,
  });
}

/**
 * Guards that can't look at agents here: the user is told once, unless nothing may pass without them. Then no agent may
 * work, whoever sends it: a plan, an automation or a loop as well as the user's own words.
 */
export async function judgeUnheeded(folder: string): Promise<void> {
  // Reading all these files may take a while, and decides nothing.
  void tellOfCarriedHooks(folder).catch(() => {});
  const guards = (await enumerateHooks(true, folder).catch(() => [])).filter(isUnheededGuard);
  const strict = guards.filter(mustSeeAgents);
  if (strict.length > 0)
    throw new Error(
      `Nothing was sent: your hooks for ${namesOf(strict)} must see what agents do (failClosed), and can't here. To go on without them, switch them off under Connect › Hooks.`,
    );
  const told = toldStore.get();
  const news = guards.filter((hook) => !told.includes(hookText(hook)));
  if (news.length === 0) return;
  toldStore.set([...told, ...news.map(hookText)]);
  showToast({
    kind: "error",
    // Said once.
    duration: 0,
    text: `Your hooks for ${namesOf(news)} don't look at what agents do here. Connect › Hooks says what each of them does. To keep commands from agents, write deny rules into .tarnwick/permissions.json.`,
  });
}

/** Answers what hooks have to add. Throws the words of one that refuses the prompt. */
export async function checkPrompt(
  prompt: string,
  mode: string,
  folder = getWorkspaceRoot(),
): Promise<string> {
  // Looking for hooks also finds new ones of the project, about which the user is asked.
  await hasHooks(undefined, folder);
  await newContentDecided();
  await judgeUnheeded(folder);
  const verdict = await runHooks("beforeSubmitPrompt", { prompt, mode }, { cwd: folder });
  if (!verdict.allow) throw new Error(verdict.userMessage || "Prompt blocked by a hook.");
  return verdict.additionalContext ?? "";
}

/**
 * The same for what is written to an agent that is there. What hooks have to add, it knows from its first prompt.
 */
export async function checkMessage(
  text: string,
  { mode = "build", worktree, workspaceRoot }: Pick<AgentSession, "mode" | "worktree" | "workspaceRoot">,
): Promise<void> {
  await checkPrompt(text, mode, projectOf(worktree || workspaceRoot || "") || undefined);
}
