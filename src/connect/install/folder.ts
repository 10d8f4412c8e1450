/** The folder's own files that installs write to. */
import { ROOT_RULE_FILES } from "../../agents/rules/index.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec, listTree, readFileIfExists } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/index.ts";

export const HOOKS_FILE = ".tarnwick/hooks.json";
export const SKILLS_FOLDER = ".tarnwick/skills";

/** Where installs go; a repository that is only looked at has no place for them. */
export const canInstall = (root: string): boolean => root !== "" && !isVirtualRoot(root);

export const listNames = async (folder: string, root: string): Promise<string[]> =>
  (await listTree(folder, root).catch(() => [])).map(({ name }) => name);

export async function removePath(path: string, root: string): Promise<void> {
  const { code, stderr } = await exec(`rm -rf -- ${quoteShellArg(path)}`, "", root);
  if (code !== 0) throw new Error(stderr.trim() || `${path} could not be removed.`);
  notifyWorkspaceChanged();
}

/** The file whose rules are in force: adding a preferred one beside it would switch its rules off. */
export async function rootRulesFile(root: string): Promise<{ path: string; text: string }> {
  const texts = await Promise.all(ROOT_RULE_FILES.map((path) => readFileIfExists(path, root)));
  const at = Math.max(
    texts.findIndex((text) => text?.trim()),
    0,
  );
  return { path: ROOT_RULE_FILES[at] as string, text: texts[at] ?? "" };
}
