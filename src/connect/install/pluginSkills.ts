/** Skills of plugins: files of public repositories, taken one by one. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { writeFile } from "../../services/orchestrator/index.ts";
import type { PluginRecord, PluginSkill } from "../catalog/types.ts";
import { removePath, SKILLS_FOLDER } from "./folder.ts";

/**
 * Whatever isn't a letter, digit, underscore, dot or hyphen becomes a hyphen, and leading dots go,
 * so an id can't lead out of the skills folder: `a/b` becomes `a-b`.
 */
export function bundleSkillFolder(id: string): string {
  const name = id.replace(/[^\w.-]/g, "-").replace(/^\.+/, "");
  // Without a name it would be the folder of all skills.
  if (!name) throw new Error("The skill has no name.");
  return `${SKILLS_FOLDER}/${name}`;
}

export async function fetchBundleSkill(
  plugin: PluginRecord,
  skill: PluginSkill,
  root: string,
): Promise<void> {
  // Segments are encoded one by one so that the slashes between them stay. The ref counts as one
  // segment: `x/y` would become `x%2Fy`.
  const path = [...plugin.repo.split("/"), plugin.ref, ...skill.path.split("/")].map(encodeURIComponent);
  const address = `${buildSettings.rawFilesUrl}/${path.join("/")}`;
  // Rejects only when no answer comes; a 404 is an answer and is dealt with below.
  const reply = await fetch(address, { credentials: "omit" }).catch(() => {
    throw new Error(
      `${new URL(address).host} can't be reached, where this plugin's files lie. Try again later.`,
    );
  });
  if (!reply.ok) throw new Error(`${skill.id}: ${reply.status} ${reply.statusText}`.trim());
  await writeFile(`${bundleSkillFolder(skill.id)}/SKILL.md`, await reply.text(), root);
}

/**
 * Derives the folder from the id just as the fetch does, so both always mean the same one.
 */
export const removeBundleSkill = (id: string, root: string): Promise<void> =>
  removePath(bundleSkillFolder(id), root);
