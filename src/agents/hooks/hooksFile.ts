/** Where hooks are written down, and which of them are in force. */
import { projectOf } from "../../lib/agentWorktrees.ts";
import { isRecord } from "../../lib/isRecord.ts";
import { parseJsonc } from "../../lib/jsonc.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { type ConfigSource, readConfigFiles } from "../../services/configFiles.ts";
import { defaultConnectorLabel } from "../../services/mcp/brand.ts";
import { mayStartOwnPrograms } from "../../services/orchestrator/ownPrograms.ts";
import { onWorkspaceChanged } from "../../services/workspace/changes.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { agreedAmong, agreeTo } from "../agreedContent.ts";
import { isCustomizationEnabled, setCustomizationEnabled } from "../customizations.ts";

export interface HookDefinition {
  /** Names the marketplace's item that it came with. */
  id?: string;
  command?: string;
  type?: string;
  prompt?: string;
  model?: string;
  /** Regular expression on the event's subject. */
  matcher?: string;
  /** Milliseconds. */
  timeout?: number;
  failClosed?: boolean;
}

export interface HookEntry {
  id: string;
  event: string;
  def: HookDefinition;
  source: ConfigSource;
  path: string;
}

/** By the marketplace's item that it came with, else by its event. */
export const hookName = ({ event, def }: Pick<HookEntry, "event" | "def">): string =>
  def.id ? defaultConnectorLabel(def.id.replace(/^hook-/, "")) : event;

/** Everything else in the files is for other programs, where it may hold agents back. */
const RAISED_EVENTS = new Set([
  "sessionStart",
  "sessionEnd",
  "afterAgentResponse",
  "afterAgentThought",
  "postToolUse",
  "postToolUseFailure",
  "stop",
  "beforeSubmitPrompt",
  "beforeShellExecution",
  "afterShellExecution",
  "afterFileEdit",
  "beforeTabFileRead",
  "afterTabFileEdit",
  "workspaceOpen",
]);

/** Hooks that follow only the user here, though they follow agents as well in other programs. */
const FOLLOWS_USER: Partial<Record<string, string>> = {
  beforeShellExecution: "looks at commands that you type, not at agents'",
  afterShellExecution: "runs after commands that you type, not after agents'",
  afterFileEdit: "runs after your own edits, not after agents'",
  stop: "runs when you stop an agent, not when it is done",
};
const LOOKS_AT_AGENTS =
  /^(preToolUse|beforeShellExecution|beforeMCPExecution|beforeReadFile|subagentStart|userPromptSubmit)$/i;

/** Another editor has the file, too, and its own ways with it. */
export const isForeign = ({ path }: Pick<HookEntry, "path">): boolean => /(^|\/)\.cursor\//.test(path);

/** Whether the hook is meant to hold agents back, as it does in other programs, but never sees them here. */
export const isUnheededGuard = ({ event }: HookEntry): boolean => LOOKS_AT_AGENTS.test(event);

/** No agent may work without such a guard. One that was written for what the user types here does see that. */
export const mustSeeAgents = (guard: HookEntry): boolean =>
  Boolean(guard.def.failClosed) && (isForeign(guard) || !FOLLOWS_USER[guard.event]);

export const isPromptHook = (def: HookDefinition): boolean =>
  def.type === "prompt" || (!def.command && Boolean(def.prompt));

/** What a hook does, for lists: one that guards nothing must not look as if it did. */
export function describeHook({ event, def }: Pick<HookEntry, "event" | "def">): {
  kind: "Prompt" | "Command" | "Never runs";
  text: string;
  note?: string;
} {
  if (!RAISED_EVENTS.has(event))
    return { kind: "Never runs", text: `Tarnwick doesn't raise the event ${event}` };
  const isPrompt = isPromptHook(def);
  const text = (isPrompt ? def.prompt : def.command) ?? "";
  if (!text) return { kind: "Never runs", text: "it names no command" };
  const note = FOLLOWS_USER[event];
  return { kind: isPrompt ? "Prompt" : "Command", text, ...(note && { note }) };
}

interface HooksFile {
  version?: unknown;
  hooks: Record<string, unknown>;
}

/**
 * Either form of the file, a list of definitions being taken by their events; null for anything else. Comments are
 * read over, but who writes the file anew must not lose them: hence `parse`.
 */
function readHooksFile(text: string, parse: (text: string) => unknown = JSON.parse): HooksFile | null {
  let parsed: unknown;
  try {
    parsed = parse(text);
  } catch {
    return null;
  }
  if (Array.isArray(parsed)) {
    const named = parsed.filter((def) => isRecord(def) && typeof def.event === "string");
    return { hooks: Object.groupBy(named, (def) => def.event as string) };
  }
  if (!isRecord(parsed)) return null;
  const { hooks = {} } = parsed;
  return isRecord(hooks) ? { ...parsed, hooks } : null;
}

function parseHooksFile(text: string): Record<string, HookDefinition[]> {
  const { hooks } = readHooksFile(text, parseJsonc) ?? { hooks: {} };
  const lists = Object.entries(hooks).filter(([, list]) => Array.isArray(list));
  return Object.fromEntries(
    lists.map(([event, list]) => [event, (list as unknown[]).filter(isRecord) as HookDefinition[]]),
  );
}

/** Why hooks of the file are missing from those that run; null when none is. */
function faultOfHooksFile(text: string): string | null {
  const file = readHooksFile(text, parseJsonc);
  if (!file) return text.trim() ? "it isn't valid" : null;
  const odd = Object.entries(file.hooks).find(([, list]) => !Array.isArray(list));
  return odd ? `${odd[0]} must be a list` : null;
}

/** The file's text with one more hook; null when the present text can't be read and so must stay. */
export function withHook(text: string | null, event: string, hook: HookDefinition): string | null {
  const file = text === null ? { hooks: {} } : readHooksFile(text);
  if (!file) return null;
  const { version = 1, hooks, ...rest } = file;
  const present = Object.hasOwn(hooks, event) ? hooks[event] : [];
  const list = [...(Array.isArray(present) ? present : []), hook];
  return `${JSON.stringify({ version, ...rest, hooks: { ...hooks, [event]: list } }, null, 2)}\n`;
}

/** The file's text without the hooks that carry the id; null when there are none or it can't be read. */
export function withoutHook(text: string, id: string): string | null {
  const file = readHooksFile(text);
  if (!file || !hasHookId(text, id)) return null;
  const kept = Object.entries(file.hooks).flatMap(([event, list]) => {
    if (!Array.isArray(list)) return [[event, list]];
    const others = list.filter((hook) => !isRecord(hook) || hook.id !== id);
    return others.length > 0 ? [[event, others]] : [];
  });
  return `${JSON.stringify({ ...file, hooks: Object.fromEntries(kept) }, null, 2)}\n`;
}

export const hasHookId = (text: string, id: string): boolean =>
  Object.values(parseHooksFile(text)).some((list) => list.some((hook) => hook.id === id));

async function readHooks(folder: string): Promise<HookEntry[]> {
  const files = await readConfigFiles("hooks.json", folder);
  return files.flatMap(({ source, path, text }) =>
    Object.entries(parseHooksFile(text)).flatMap(([event, definitions]) =>
      definitions.map((def, index) => ({ id: `${source}:${event}#${index}`, event, def, source, path })),
    ),
  );
}

export interface FaultyFile {
  path: string;
  fault: string;
}

/** Files of the user and of the folder whose hooks don't run, or not all. */
export async function listFaultyHookFiles(folder: string): Promise<FaultyFile[]> {
  const files = await readConfigFiles("hooks.json", folder);
  return files.flatMap(({ path, text }) => {
    const fault = faultOfHooksFile(text);
    return fault ? [{ path, fault }] : [];
  });
}

/** Typing asks whether there are hooks at every key: what was read is good for a moment. */
const recent = rememberFor(3000, readHooks);
let watching = false;

function recentHooks(folder: string): Promise<HookEntry[]> {
  if (!watching) {
    watching = true;
    onWorkspaceChanged(recent.forget);
  }
  return recent.get(folder);
}

/** What the user agrees to. */
export const hookText = ({ event, def }: Pick<HookEntry, "event" | "def">): string =>
  `${event}: ${(isPromptHook(def) ? def.prompt : def.command) ?? ""}`;

/** Names a hook by its content: its place in the file may be another hook's tomorrow. */
const lastingId = (hook: HookEntry): string =>
  [hook.path, hookText(hook), hook.def.matcher].filter(Boolean).join(" ");

const scopeOf = ({ source }: HookEntry, folder: string) =>
  source === "project" ? projectOf(folder) : undefined;

/** Switches were once kept by a hook's place, and still hold. */
export const isHookOn = (hook: HookEntry, folder: string): boolean =>
  [hook.id, lastingId(hook)].every((id) =>
    isCustomizationEnabled({ kind: "hook", id }, scopeOf(hook, folder)),
  );

export function switchHook(hook: HookEntry, on: boolean, folder: string): void {
  setCustomizationEnabled({ kind: "hook", id: lastingId(hook) }, on, scopeOf(hook, folder));
  if (on) setCustomizationEnabled({ kind: "hook", id: hook.id }, on, scopeOf(hook, folder));
}

/** The user has made the hook here, or has seen it. */
export const agreeToHook = (event: string, def: HookDefinition, folder = getWorkspaceRoot()): void =>
  agreeTo("hook", folder, [hookText({ event, def })]);

async function hooksInForce(hooks: readonly HookEntry[], folder: string): Promise<HookEntry[]> {
  const isProjects = ({ source }: HookEntry) => source === "project";
  const own = await agreedAmong("hook", folder, hooks.filter(isProjects), hookText);
  return hooks.filter((hook) => isHookOn(hook, folder) && (!isProjects(hook) || own.includes(hook)));
}

/**
 * User hooks first, then the project's. With `onlyEnabled` those that would run: a folder that the user
 * doesn't trust brings none, since its hooks are commands of whoever wrote the repository.
 */
export async function enumerateHooks(onlyEnabled = false, folder = getWorkspaceRoot()): Promise<HookEntry[]> {
  if (!onlyEnabled) return readHooks(folder);
  return hooksInForce(await recentHooks(folder), folder);
}

export async function hasHooks(event?: string, folder?: string): Promise<boolean> {
  const hooks = await enumerateHooks(true, folder).catch(() => []);
  return event === undefined ? hooks.length > 0 : hooks.some((hook) => hook.event === event);
}

/** What follows the user's own work in a folder, where no agent may have been yet. */
const WORKS_IN_FOLDER = /^(workspaceOpen|after(Tab)?FileEdit)$/;
const isUsersAtWork = (hook: HookEntry): boolean =>
  hook.source === "user" && WORKS_IN_FOLDER.test(hook.event) && isHookOn(hook, "");

/** Whether only the missing trust keeps hooks from working in the folder, its own or the user's. */
export async function hasUntrustedHooks(folder: string): Promise<boolean> {
  if (!folder) return false;
  const hooks = await recentHooks(folder).catch(() => []);
  if (!isTrustedRoot(folder) && hooks.some(({ source }) => source === "project")) return true;
  // The user's own hooks run on this computer, also for a folder on another one.
  return folder.startsWith("/") && hooks.some(isUsersAtWork) && !(await mayStartOwnPrograms(folder));
}
