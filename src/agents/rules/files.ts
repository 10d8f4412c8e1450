/** Where standing instructions lie in a project, and how they are found. */
import { OTHER_TOOLS } from "../../lib/guidanceFiles.ts";
import { type ConfigFile, readProjectFiles } from "../../services/configFiles.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { walkTree } from "../../services/workspace/files.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { disabledGuidance } from "../customizations.ts";

export { PROJECT_SKILL_DIRS, ROOT_RULE_FILES, RULE_DIRS, USER_SKILL_DIRS } from "../../lib/guidanceFiles.ts";

/** So many characters of a text go into a prompt. */
export const MAX_GUIDANCE_TEXT = 4000;

/** Whether the user wants questions to follow what lies in this file. One that is switched off may be its folder. */
export function isFollowed(path: string, root = getWorkspaceRoot()): boolean {
  if (disabledGuidance(root).some((off) => path === off || path.startsWith(`${off}/`))) return false;
  const isOthers = OTHER_TOOLS.some((folder) => path.replace(/^~\//, "").startsWith(`${folder}/`));
  return !isOthers || loadSettings().includeThirdParty;
}

/** These texts go to models unasked, so a project's links to files elsewhere aren't followed, as by agents. */
export const isOwn = ({ leadsOut }: ConfigFile): boolean => !leadsOut;

export const readGuidance = async (paths: string[], root?: string): Promise<ConfigFile[]> =>
  (await readProjectFiles(paths, root)).filter(isOwn);

const MAX_FILES = 4000;

/** Files below the folders, whatever git ignores there: such settings are often kept out of a repository. */
export async function listFilesBelow(folders: string[], root?: string): Promise<string[]> {
  const leadsTo = (path: string) => folders.some((folder) => folder.startsWith(`${path}/`));
  const isBelow = (path: string) => folders.some((folder) => `${path}/`.startsWith(`${folder}/`));
  const files = await walkTree(({ path }) => leadsTo(path) || isBelow(path), MAX_FILES, root);
  return files.filter(isBelow);
}
