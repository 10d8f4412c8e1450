/** Installing and removing what the marketplace offers. Everything lands in the files of one folder. */

import { agreeToHook, hasHookId, withHook, withoutHook } from "../../agents/hooks/hooksFile.ts";
import { SUBAGENTS_FOLDER } from "../../agents/rules/index.ts";
import { isRecord } from "../../lib/isRecord.ts";
import { mirrorTokenToSecretStore } from "../../services/github/index.ts";
import {
  loadMergedMcpConfig,
  MCP_CONFIG_PATHS,
  type McpConfigSource,
  removeMcpServer,
  saveMcpServer,
  setMcpServerEnabled,
  setOrganizationServer,
} from "../../services/mcp/index.ts";
import { changeFile, readFileIfExists } from "../../services/orchestrator/index.ts";
import { type ListedItem, mustBeSeen } from "../catalog/marketplace.ts";
import type { MarketplaceItem } from "../catalog/types.ts";
import { HOOKS_FILE, listNames, removePath, rootRulesFile, SKILLS_FOLDER } from "./folder.ts";
import { bundleSkillFolder, fetchBundleSkill, removeBundleSkill } from "./pluginSkills.ts";
import { hasRuleBlock, withoutRuleBlock, withRuleBlock } from "./ruleBlocks.ts";

/** What a folder has of the things that can be installed. */
export interface Installed {
  /**
   * By server name, the config file that declares it; any of the merged files counts, not just the
   * project's.
   */
  servers: Record<string, McpConfigSource>;
  /** Names of folders. */
  skills: ReadonlySet<string>;
  /** Names of files. */
  agents: ReadonlySet<string>;
  /**
   * The whole text of `rulesFile`, empty when there is none or it can't be read.
   */
  rules: string;
  /** The one whose rules are in force, which new rules join. */
  rulesFile: string;
  /**
   * The raw text of the hooks file, empty when it is missing or can't be read.
   */
  hooks: string;
}

/**
 * Also supplies the rules file's name when `readInstalled` can't read the root rules.
 */
export const NOTHING_INSTALLED: Installed = {
  servers: {},
  skills: new Set(),
  agents: new Set(),
  rules: "",
  rulesFile: ".tarnwickrules",
  hooks: "",
};

/** The files tell, so that what was removed by hand, or never was in this folder, doesn't count. */
export async function readInstalled(root: string): Promise<Installed> {
  // Four of the reads fall back to nothing when they fail. The MCP config has no such fallback
  // here, so its failure rejects the whole call.
  const [{ sources }, skills, agents, rules, hooks] = await Promise.all([
    loadMergedMcpConfig(root),
    listNames(SKILLS_FOLDER, root),
    listNames(SUBAGENTS_FOLDER, root),
    rootRulesFile(root).catch(() => ({ path: NOTHING_INSTALLED.rulesFile, text: "" })),
    readFileIfExists(HOOKS_FILE, root).catch(() => null),
  ]);
  return {
    servers: sources,
    skills: new Set(skills),
    agents: new Set(agents),
    rules: rules.text,
    rulesFile: rules.path,
    hooks: hooks ?? "",
  };
}

/**
 * Compares folder names, not ids, because the id was changed on its way to disk: `a b` lies in
 * `.tarnwick/skills/a-b`, and cutting off the folder and its slash leaves `a-b`.
 */
export const hasBundleSkill = ({ skills }: Installed, id: string): boolean =>
  skills.has(bundleSkillFolder(id).slice(SKILLS_FOLDER.length + 1));

export function isInstalled(item: MarketplaceItem, installed: Installed): boolean {
  const { id, kind, mcp, bundle } = item;
  // A server or a bundle decides before the kind does. `hasOwn` keeps names such as `constructor`
  // from being found on every object.
  if (mcp) return Object.hasOwn(installed.servers, mcp.name);
  // One skill is enough, so a bundle that was fetched only in part still counts as installed and
  // can be removed.
  if (bundle) return bundle.skills.some((skill) => hasBundleSkill(installed, skill.id));
  switch (kind) {
    case "skill":
      return installed.skills.has(id);
    case "subagent":
      return installed.agents.has(`${id}.md`);
    case "rule":
      return hasRuleBlock(installed.rules, id);
    case "hook":
      return hasHookId(installed.hooks, id);
    // Reached only by an item of this kind that carries no server definition.
    case "mcp":
      return false;
  }
}

/**
 * An empty body is still a body; only one that isn't text gives way to the description.
 */
const textOf = ({ body, description }: MarketplaceItem) => (typeof body === "string" ? body : description);

/**
 * Without a body, the description has to serve as the guidance. Its white space is folded to
 * single spaces because a line break would end the `description:` line of the front matter: `Run`
 * and `tests` on two lines become `Run tests`.
 */
function guidanceText(item: MarketplaceItem): string {
  if (typeof item.body === "string") return item.body;
  const description = item.description.replace(/\s+/g, " ");
  return `---\nname: ${item.name}\ndescription: ${description}\n---\n\n${description}\n`;
}

/** The event and the command that a hook brings. */
export function hookOf({ body }: MarketplaceItem): { event: string; hook: Record<string, unknown> } {
  // A body that isn't a record becomes an empty one and so ends in the error below. What remains
  // beside the event is the hook itself.
  const { event, ...hook } = isRecord(body) ? body : {};
  if (typeof event !== "string" || !event) throw new Error("This hook names no event.");
  return { event, hook };
}

/**
 * Agreement is given to the hook as the catalog has it; the id is added only to what is written,
 * so that `hasHookId` and the removal can find it again.
 */
function addHook(item: MarketplaceItem, root: string): Promise<boolean> {
  const { event, hook } = hookOf(item);
  agreeToHook(event, hook, root);
  return changeFile(HOOKS_FILE, root, (text) => {
    // Looked for in the text handed to the change, not in an earlier reading, so installing twice
    // doesn't add the hook twice.
    if (text !== null && hasHookId(text, item.id)) return null;
    const next = withHook(text, event, { ...hook, id: item.id });
    if (next === null)
      throw new Error(`${HOOKS_FILE} is not valid, so it was left as it is. Mend it, then try again.`);
    return next;
  });
}

/** The user wants it, and has seen what `mustBeSeen` names. */
export async function installItem(item: ListedItem, root: string): Promise<void> {
  const { id, name, kind, mcp, bundle, org } = item;
  // Comes before the first write, so a refused item leaves nothing behind.
  if (org === "blocked") throw new Error(`Your organization doesn't allow ${name}.`);
  if (mcp) {
    // These steps run in order: if the token can't be mirrored, the server is not declared at all,
    // and it is turned on only after it has been saved.
    await mirrorTokenToSecretStore();
    await saveMcpServer(mcp.name, mcp.def, root);
    await setMcpServerEnabled(mcp.name, true, root, mcp.def);
  } else if (bundle) {
    // Stops at the first failure, and the skills fetched before it stay on disk.
    for (const skill of bundle.skills) await fetchBundleSkill(bundle, skill, root);
  } else if (kind === "skill") {
    // A file that is already there keeps its text, even an empty one; only a missing file gets the
    // catalog's guidance.
    await changeFile(`${SKILLS_FOLDER}/${id}/SKILL.md`, root, (text) => text ?? guidanceText(item));
  } else if (kind === "subagent") {
    await changeFile(`${SUBAGENTS_FOLDER}/${id}.md`, root, (text) => text ?? guidanceText(item));
  } else if (kind === "rule") {
    const { path } = await rootRulesFile(root);
    await changeFile(path, root, (text) => withRuleBlock(text ?? "", id, name, textOf(item)));
  } else {
    // Everything left comes here, also an item of kind `mcp` without a server, which `hookOf`
    // turns down unless its body names an event.
    await addHook(item, root);
  }
}

/**
 * Into the user's own settings: a project's file would go to everybody who works on it. What must be seen is only written
 * down: agents ask before they start it.
 */
export async function installForOrganization(item: ListedItem, root: string): Promise<void> {
  const { mcp } = item;
  // Other kinds are passed over silently, as only servers have a place in the user's settings
  // here.
  if (!mcp) return;
  await mirrorTokenToSecretStore();
  await setOrganizationServer(mcp.name, mcp.def, root);
  if (!mustBeSeen(item)) await setMcpServerEnabled(mcp.name, true, root, mcp.def);
}

async function removeServer(name: string, root: string): Promise<void> {
  const { sources, mcpServers } = await loadMergedMcpConfig(root);
  const source = sources[name];
  // What the organization put into the user's settings is taken out by storing null in its place.
  // Servers the user declared there themselves are refused below instead.
  if (source === "user" && mcpServers[name]?.byOrganization) return setOrganizationServer(name, null, root);
  if (source && source !== "project")
    throw new Error(`${name} is declared in ${MCP_CONFIG_PATHS[source]}. Remove it there.`);
  // Reached for the project's own servers and for names that no file declares.
  await removeMcpServer(name, root);
}

export async function uninstallItem(item: ListedItem, root: string): Promise<void> {
  const { id, name, kind, mcp, bundle, org } = item;
  if (org === "required") throw new Error(`${name} is required by your organization.`);
  // No `else` follows: an item with both a server and a bundle has both removed.
  if (mcp) await removeServer(mcp.name, root);
  if (bundle) {
    // Read once before the loop, so that only folders which are there get a removal command.
    const installed = await readInstalled(root);
    for (const skill of bundle.skills)
      if (hasBundleSkill(installed, skill.id)) await removeBundleSkill(skill.id, root);
  } else if (kind === "skill") {
    await removePath(`${SKILLS_FOLDER}/${id}`, root);
  } else if (kind === "subagent") {
    await removePath(`${SUBAGENTS_FOLDER}/${id}.md`, root);
  } else if (kind === "rule") {
    const { path } = await rootRulesFile(root);
    // A missing or empty file is handed back as it came, so removing a rule doesn't search where
    // there is no text.
    await changeFile(path, root, (text) => text && withoutRuleBlock(text, id));
  } else if (kind === "hook") {
    await changeFile(HOOKS_FILE, root, (text) => text && withoutHook(text, id));
  }
}
