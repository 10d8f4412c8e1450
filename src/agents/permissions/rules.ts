/** Allow and deny rules of the user and the project, merged. */

import { projectOf } from "../../lib/agentWorktrees.ts";
import { judgeCommand } from "../../lib/commandRules.ts";
import { isRecord } from "../../lib/isRecord.ts";
import type { PermissionLevel } from "../../lib/orchestratorApi.ts";
import { PERMISSIONS_FILE, withAllowRules } from "../../lib/permissionsFile.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { readConfigFiles } from "../../services/configFiles.ts";
import { changeFile } from "../../services/orchestrator/index.ts";
import { isTrustedRoot, onTrustedRootsChanged } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import type { RunMode } from "./choices.ts";
import { normalizeApprovalLevel } from "./levels.ts";

export interface CommandRules {
  allow: string[];
  deny: string[];
  defaultLevel?: PermissionLevel;
}

interface PermissionsFile {
  defaultLevel?: unknown;
  terminal?: { allow?: unknown; deny?: unknown };
  permissions?: { allow?: unknown; deny?: unknown };
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((rule) => typeof rule === "string") : [];
const wrappedRules = (value: unknown) =>
  texts(value).flatMap((rule) => /^\s*(?:shell|terminal|run)\s*\(([\s\S]*)\)\s*$/i.exec(rule)?.[1] ?? []);

function parsePermissions(text: string): PermissionsFile | null {
  try {
    const parsed = JSON.parse(text) as unknown;
    return isRecord(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

const distinct = (rules: string[]) => [...new Set(rules.map((rule) => rule.trim()).filter(Boolean))];

async function readRules(root: string): Promise<CommandRules> {
  const allow: string[] = [];
  const deny: string[] = [];
  let defaultLevel: PermissionLevel | undefined;
  for (const { source, text } of await readConfigFiles("permissions.json", root)) {
    const file = parsePermissions(text);
    if (!file) continue;
    deny.push(...texts(file.terminal?.deny), ...wrappedRules(file.permissions?.deny));
    // A repository may forbid, but it can't give itself rights in a folder that the user doesn't trust.
    if (source === "project" && !isTrustedRoot(root)) continue;
    allow.push(...texts(file.terminal?.allow), ...wrappedRules(file.permissions?.allow));
    defaultLevel = normalizeApprovalLevel(file.defaultLevel) ?? defaultLevel;
  }
  return { allow: distinct(allow), deny: distinct(deny), ...(defaultLevel && { defaultLevel }) };
}

const recent = rememberFor(3000, readRules);
// An agent may start right after the user's yes to its folder.
onTrustedRootsChanged(recent.forget);

export function loadPermissionRules({
  root = getWorkspaceRoot(),
  force = false,
}: {
  root?: string;
  force?: boolean;
} = {}): Promise<CommandRules> {
  if (force) recent.forget();
  return recent.get(root);
}

export function matchCommandRules(
  rules: Pick<CommandRules, "allow" | "deny">,
  command: string,
  runMode: RunMode,
): "deny" | "allow" | "ask" {
  const verdict = judgeCommand(rules, command);
  if (verdict !== "unknown") return verdict;
  return runMode === "run-everything" ? "allow" : "ask";
}

/** Refuses to write over a file that it can't read. */
export async function allowCommandInProject(pattern: string): Promise<void> {
  const root = projectOf(getWorkspaceRoot());
  await changeFile(PERMISSIONS_FILE, root, (text) => withAllowRules(text, [pattern]));
  recent.forget();
}
