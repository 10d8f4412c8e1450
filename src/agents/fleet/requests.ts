/** What the fleet asks of the local service for a turn. */
import { OTHER_TOOLS } from "../../lib/guidanceFiles.ts";
import type {
  AgentSpec,
  AgentWishes,
  PromptImage,
  SessionSpec,
  TurnOptions,
} from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { fitTogether } from "../../lib/shorten.ts";
import { findModel, modelRequestParams } from "../../services/models/index.ts";
import { hasStatus } from "../../services/orchestrator/index.ts";
import { type AppSettings, loadSettings } from "../../services/settings/appSettings.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { disabledGuidance } from "../customizations.ts";
import type { CommandRules } from "../permissions/rules.ts";
import { promptsOf, promptTurnsOfSession } from "../session/turns.ts";
import type { AgentSession, SessionHead } from "../types.ts";

export const sessionRoot = (place: { worktree?: string; workspaceRoot?: string }): string =>
  place.worktree || place.workspaceRoot || getWorkspaceRoot();

/** Who takes the thread's next message; null when a new session has to be told what it is about. */
export const nextSession = ({ sessionId, past }: Pick<SessionHead, "sessionId" | "past">): string | null =>
  sessionId ?? past ?? null;

export const singleAgent = (goal: string): AgentSpec[] => [
  { key: "main", name: "Composer", role: "worker", goal, depends_on: [] },
];

/** The thread's present mode. The service holds what the built-in ones may do; others are part of the goal. */
export const modeForService = ({ mode }: Pick<SessionHead, "mode">): { mode?: string } =>
  mode && !mode.startsWith("custom:") ? { mode } : {};

/** So many characters of the user's own rules go along with each turn. */
const MAX_RULES = 20_000;

function wishesOf(settings: Readonly<AppSettings>, root: string): AgentWishes {
  const off = [
    ...disabledGuidance(root),
    ...(settings.includeThirdParty ? [] : OTHER_TOOLS.flatMap((folder) => [folder, `~/${folder}`])),
  ];
  const { exploreSubagentModel: explorer, browserAutomation } = settings;
  const without = [
    ...(browserAutomation === "off" ? ["open_browser"] : []),
    ...(settings.webSearchTool ? [] : ["web_search"]),
    ...(settings.webFetchTool ? [] : ["web_fetch"]),
  ];
  const rules = settings.userRules.trim().slice(0, MAX_RULES);
  return {
    ...(rules && { rules }),
    ...(explorer !== "auto" && findModel(explorer) && { explore_model: modelRequestParams(explorer) }),
    ...(without.length > 0 && { without_tools: without }),
    ...(!settings.waitForMcpAuth && { no_sign_in_wait: true }),
    ...(settings.autoAcceptWebSearch && { search_freely: true }),
    ...(off.length > 0 && { without_guidance: off }),
    ...(settings.hierarchicalIgnore && { ignore_from_parents: true }),
    ...(settings.ignoreSymlinks && { ignore_skips_links: true }),
  };
}

type Choices = Pick<SessionHead, "permission" | "reasoningEffort" | "contextSize" | "maxMode"> &
  Partial<Pick<SessionHead, "workspaceRoot">>;

export function turnOptions(
  choices: Choices,
  model: string,
  images?: PromptImage[],
  notes: string[] = [],
): TurnOptions {
  const settings = loadSettings();
  const { agentSpendWarningEnabled, agentSpendWarningUsd, privacyStrict } = settings;
  return {
    ...(choices.permission && { permission: choices.permission }),
    ...(choices.reasoningEffort && { reasoning_effort: choices.reasoningEffort }),
    ...(choices.contextSize && { context_size: choices.contextSize }),
    ...(choices.maxMode && { max_mode: true }),
    ...(images?.length && { images }),
    spend_chunk_usd: agentSpendWarningEnabled ? agentSpendWarningUsd : 0,
    ...modelRequestParams(model),
    ...(privacyStrict && { privacy_strict: true }),
    wishes: {
      ...wishesOf(settings, choices.workspaceRoot || getWorkspaceRoot()),
      ...(notes.length > 0 && { notes }),
    },
  };
}

export const commandLists = ({ allow, deny }: CommandRules) => ({
  allow,
  deny,
});

export function sessionSpec(
  goal: string,
  place: { root: string; extraRoots?: string[] },
  options: TurnOptions,
  rules: CommandRules,
  plan: { agents?: AgentSpec[]; maxConcurrency?: number } = {},
): SessionSpec {
  const permission = options.permission ?? rules.defaultLevel;
  return {
    ...options,
    goal,
    agents: plan.agents ?? singleAgent(goal),
    max_concurrency: plan.maxConcurrency ?? 1,
    root: place.root,
    ...(place.extraRoots?.length && { extra_roots: place.extraRoots }),
    ...(permission && { permission }),
    ...commandLists(rules),
  };
}

/** Beside its work, a model can take so many characters of what was said in a long thread. */
const MAX_SAID = 60_000;

const answerIn = (turn: readonly SessionEvent[]): string[] =>
  turn.flatMap((event) =>
    event.type === "agent_completed" && event.summary ? [`You: ${event.summary}`] : [],
  );

/** The prompt for a thread whose session the service no longer knows, with what was said before `text`. */
export function buildResumePrompt(session: AgentSession, text: string): string {
  const prompts = promptsOf(session);
  const turns = promptTurnsOfSession(session);
  const earlier = prompts.at(-1) === text ? prompts.slice(0, -1) : prompts;
  const said = earlier.flatMap((prompt, index) => [`User: ${prompt}`, ...answerIn(turns[index] ?? [])]);
  return [
    "You are resuming an existing task in this same workspace. The prior work is already saved on disk — read the relevant files before changing them, and build on what is there rather than starting over.",
    ...(said.length > 0
      ? [`What was said in this thread so far:\n\n${fitTogether(said, MAX_SAID).join("\n\n")}`]
      : []),
    `New request to address now:\n${text}`,
  ].join("\n\n");
}

/** Whether the service no longer knows the session that it was asked for. */
export const isSessionGoneError = (error: unknown): boolean => hasStatus(error, 400, 404);
