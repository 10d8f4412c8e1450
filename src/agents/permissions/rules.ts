/** Allow and deny rules of the user and the project, merged. */

import { projectOf } from "../../lib/agentWorktrees.ts";
import { judgeCommand } from "../../lib/commandRules.ts";
import { isRecord } from "../../lib/isRecord.ts";
import type { PermissionLevel } from "../../lib/orchestratorApi.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { type ConfigSource, readConfigFiles } from "../../services/configFiles.ts";
import { allowCommands } from "../../services/orchestrator/index.ts";
import { onTrustedRootsChanged } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { agreedAmong, agreeTo, onAgreedContentChanged } from "../agreedContent.ts";
import type { RunMode } from "./choices.ts";
import { approvalLevelLabel, normalizeApprovalLevel } from "./levels.ts";

/**
 * The merged answer. defaultLevel is missing, not undefined, when no grant that counts names a
 * level.
 */
export interface CommandRules {
  allow: string[];
  deny: string[];
  defaultLevel?: PermissionLevel;
}

/**
 * The fields are unknown because the file is written by hand. Commands stand plainly under
 * "terminal", or wrapped as in "Shell(npm test)" under "permissions".
 */
interface PermissionsFile {
  defaultLevel?: unknown;
  terminal?: { allow?: unknown; deny?: unknown };
  permissions?: { allow?: unknown; deny?: unknown };
}

/**
 * A value that isn't a list gives no rules, and entries that aren't strings are skipped.
 */
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((rule) => typeof rule === "string") : [];
/**
 * Rules for other tools, such as "Read(x)", don't match and vanish in flatMap.
 */
const wrappedRules = (value: unknown) =>
  texts(value).flatMap((rule) => /^\s*(?:shell|terminal|run)\s*\(([\s\S]*)\)\s*$/i.exec(rule)?.[1] ?? []);

/**
 * Answers null both for broken JSON and for JSON that isn't an object, so callers have one case to
 * handle.
 */
function parsePermissions(text: string): PermissionsFile | null {
  try {
    const parsed = JSON.parse(text) as unknown;
    return isRecord(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

/**
 * Trims before comparing, so " make " and "make" become one rule; the first place in the list is
 * kept.
 */
const distinct = (rules: string[]) => [...new Set(rules.map((rule) => rule.trim()).filter(Boolean))];

/** What a file lets agents do without a question. */
type Grant = { command: string } | { level: PermissionLevel };

function grantsIn({ terminal, permissions, defaultLevel }: PermissionsFile): Grant[] {
  const level = normalizeApprovalLevel(defaultLevel);
  const commands = distinct([...texts(terminal?.allow), ...wrappedRules(permissions?.allow)]);
  return [...commands.map((command) => ({ command })), ...(level ? [{ level }] : [])];
}

/**
 * A grant is matched with the user's agreement by this text, so other wording here would no longer
 * fit what was agreed to.
 */
const grantText = (grant: Grant): string =>
  "command" in grant ? grant.command : `the level “${approvalLevelLabel(grant.level)}”`;

interface SourcedFile {
  source: ConfigSource;
  file: PermissionsFile;
}

/**
 * A file that can't be parsed is left out, and the rules of the other files still hold.
 */
const readFiles = async (root: string): Promise<SourcedFile[]> =>
  (await readConfigFiles("permissions.json", root)).flatMap(({ source, text }) => {
    const file = parsePermissions(text);
    return file ? [{ source, file }] : [];
  });

const grantsOf = (wanted: ConfigSource, files: readonly SourcedFile[]): Grant[] =>
  files.filter(({ source }) => source === wanted).flatMap(({ file }) => grantsIn(file));

/** The project's allow rules, in the form in which the user agrees to them. */
export const listProjectGrants = async (root: string): Promise<string[]> =>
  grantsOf("project", await readFiles(root)).map(grantText);

/**
 * Allow rules and levels of the project pass through the user's agreement first; deny rules are
 * taken from each file without it.
 */
async function readRules(root: string): Promise<CommandRules> {
  const files = await readFiles(root);
  // A repository may forbid, but it can't give itself rights.
  const own = await agreedAmong("permission", root, grantsOf("project", files), grantText);
  const users = grantsOf("user", files);
  // The project's grants stand behind the user's, so the last level found is the project's if it
  // was agreed to. With "bypass-approvals" from the user and "full-auto" from the project,
  // "full-auto" wins.
  const defaultLevel = [...users, ...own].findLast((grant) => "level" in grant)?.level;
  return {
    allow: distinct([...users, ...own].flatMap((grant) => ("command" in grant ? grant.command : []))),
    deny: distinct(
      files.flatMap(({ file }) => [...texts(file.terminal?.deny), ...wrappedRules(file.permissions?.deny)]),
    ),
    ...(defaultLevel && { defaultLevel }),
  };
}

/**
 * An answer may be handed out again without reading the files, so code that changes rules or
 * agreement has to call forget, or the old rules go on for a while.
 */
const recent = rememberFor(3000, readRules);
// An agent may start right after the user's yes to its folder, or to what has come into it.
onTrustedRootsChanged(recent.forget);
onAgreedContentChanged(recent.forget);

/**
 * The default root is looked up at each call and so follows a change of folder. Use force after a
 * file was changed by other means.
 */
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

/**
 * The run mode decides only what no rule settles: a denied command stays denied in
 * "run-everything".
 */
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
  // From an agent's copy of the project, the rule goes to the project itself.
  const root = projectOf(getWorkspaceRoot());
  agreeTo("permission", root, [pattern]);
  await allowCommands(root, [pattern]);
  recent.forget();
}
