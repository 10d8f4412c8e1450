/** Project rules, the root rules file and the user's own rule, as text for a prompt. */
import { type RuleText, readRuleText } from "../../lib/guidance.ts";
import { baseName, parentPath } from "../../lib/paths.ts";
import type { ConfigFile } from "../../services/configFiles.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { listAllFiles } from "../../services/workspace/files.ts";
import {
  isFollowed,
  listFilesBelow,
  MAX_GUIDANCE_TEXT,
  ROOT_RULE_FILES,
  RULE_DIRS,
  readGuidance,
} from "./files.ts";
import { type Occasion, occasionOf } from "./matching.ts";

/**
 * `mode` decides which test `applies` makes, `globs` and `description` are what it tests, and
 * `path` is what `isFollowed` is asked about before the body may enter a prompt.
 */
export interface ProjectRule extends RuleText {
  name: string;
  path: string;
}

/**
 * `style.mdc` and `style.MDC` both become "style"; a name with another ending stays whole. A
 * prompt has to mention this name to call the rule up.
 */
export const ruleNameFromPath = (path: string): string => baseName(path).replace(/\.mdc$/i, "");

/**
 * The cut comes after `readRuleText`, so the limit counts the body it returns and not the raw
 * file.
 */
function ruleFromFile({ path, text }: ConfigFile): ProjectRule {
  const rule = readRuleText(text);
  return { name: ruleNameFromPath(path), path, ...rule, body: rule.body.slice(0, MAX_GUIDANCE_TEXT) };
}

/** An AGENTS.md below the root holds for the files of its folder. */
function ruleOfFolder({ path, text }: ConfigFile): ProjectRule {
  const folder = parentPath(path);
  return {
    name: `agents:${folder}`,
    path,
    description: `Directory rules for ${folder}/`,
    globs: [`${folder}/**`],
    alwaysApply: false,
    body: text.trim().slice(0, MAX_GUIDANCE_TEXT),
    mode: "auto",
  };
}

export async function loadProjectRules(root?: string): Promise<ProjectRule[]> {
  const [inRuleFolders, all] = await Promise.all([
    listFilesBelow(RULE_DIRS, root),
    listAllFiles(undefined, root),
  ]);
  // The slash in the second pattern demands a folder before the name, so a bare `AGENTS.md` isn't
  // taken for a folder's rule.
  const [ruleFiles, folderFiles] = await Promise.all([
    readGuidance(
      inRuleFolders.filter((path) => /\.mdc$/i.test(path)),
      root,
    ),
    readGuidance(
      all.filter((path) => /\/AGENTS\.md$/i.test(path)),
      root,
    ),
  ]);
  // Folder files that hold only white space are dropped here, while blank rule files stay in.
  // `buildRulesContext` keeps this order in the prompt.
  return [...ruleFiles.map(ruleFromFile), ...folderFiles.filter(({ text }) => text.trim()).map(ruleOfFolder)];
}

/**
 * A mention of the name wins whatever the mode is. Without one, "auto" looks only at open files
 * and "agent" only at the description; any mode besides these and "always" doesn't apply.
 */
function applies(rule: ProjectRule, occasion: Occasion): boolean {
  if (rule.mode === "always" || occasion.mentions(rule.name)) return true;
  if (rule.mode === "auto") return occasion.hasOpenFile(rule.globs);
  return rule.mode === "agent" && occasion.sharesWord(rule.description);
}

/** The one file of rules that holds for the whole project. */
export async function loadRootRules(root?: string): Promise<ConfigFile | undefined> {
  return (await readGuidance(ROOT_RULE_FILES, root)).find(({ text }) => text.trim());
}

/** "" when no rule applies. `activePaths` are the files open in the editor. */
export async function buildRulesContext(
  prompt: string,
  activePaths: readonly string[],
  root?: string,
): Promise<string> {
  const occasion = occasionOf(prompt, activePaths);
  // `isFollowed` is asked further down, not while loading, so `loadProjectRules` also returns
  // rules that never reach a prompt. The length limit holds for each part by itself, not for the
  // joined text.
  const [rules, rootFile] = await Promise.all([loadProjectRules(root), loadRootRules(root)]);
  const userRules = loadSettings().userRules.trim();
  return [
    ...rules
      .filter((rule) => isFollowed(rule.path, root) && applies(rule, occasion))
      .map(({ name, mode, body }) => `// rule: ${name} (${mode})\n${body}`),
    ...(rootFile && isFollowed(rootFile.path, root)
      ? [`// rule: ${rootFile.path}\n${rootFile.text.slice(0, MAX_GUIDANCE_TEXT)}`]
      : []),
    ...(userRules ? [`// user rules (global)\n${userRules.slice(0, MAX_GUIDANCE_TEXT)}`] : []),
  ].join("\n\n");
}
