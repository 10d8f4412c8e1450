/** Skills: instructions for one kind of task, sent when the task comes up. */
import { parseFrontMatter } from "../../lib/frontMatter.ts";
import { readSkillText, type SkillText } from "../../lib/guidance.ts";
import { baseName, parentPath } from "../../lib/paths.ts";
import {
  type ConfigFile,
  type ConfigSource,
  listUserFolder,
  readUserFiles,
} from "../../services/configFiles.ts";
import {
  isFollowed,
  listFilesBelow,
  MAX_GUIDANCE_TEXT,
  PROJECT_SKILL_DIRS,
  readGuidance,
  USER_SKILL_DIRS,
} from "./files.ts";
import { type Occasion, occasionOf } from "./matching.ts";

export interface SkillRecord extends SkillText {
  path: string;
  source: ConfigSource;
  unused?: string[];
}

export function parseSkillFile(
  text: string,
  folderName: string,
  path: string,
  source: ConfigSource,
): SkillRecord {
  const skill = readSkillText(text, folderName);
  return { ...skill, body: skill.body.slice(0, MAX_GUIDANCE_TEXT), path, source };
}

const toSkill = ({ text, path, source }: ConfigFile): SkillRecord => ({
  ...parseSkillFile(text, baseName(parentPath(path)), path, source),
  ...("hooks" in parseFrontMatter(text).data && { unused: ["hooks"] }),
});

/** Installers keep a skill in one place and link it into each tool's folder: a link isn't listed as a folder. */
async function userSkillFiles(): Promise<ConfigFile[]> {
  const folders = await Promise.all(
    USER_SKILL_DIRS.map(async (folder) =>
      (await listUserFolder(folder)).map(({ name }) => `${folder}/${name}/SKILL.md`),
    ),
  );
  return readUserFiles(folders.flat());
}

async function projectSkillFiles(root?: string): Promise<ConfigFile[]> {
  const files = await listFilesBelow(PROJECT_SKILL_DIRS, root);
  return readGuidance(
    files.filter((path) => /\/SKILL\.md$/i.test(path)),
    root,
  );
}

/** A project's skill takes the place of the user's of the same name. */
export async function loadSkills(root?: string): Promise<SkillRecord[]> {
  const files = await Promise.all([userSkillFiles(), projectSkillFiles(root)]);
  const skills = files.flat().map(toSkill);
  return [...new Map(skills.map((skill) => [skill.name.toLowerCase(), skill])).values()];
}

function applies(skill: SkillRecord, occasion: Occasion): boolean {
  if (occasion.mentions(skill.name)) return true;
  return (
    skill.modelInvocable && (occasion.hasOpenFile(skill.paths) || occasion.sharesWord(skill.description))
  );
}

/** "" when no skill fits. `activePaths` are the files open in the editor. */
export async function buildSkillsContext(
  prompt: string,
  activePaths: readonly string[],
  root?: string,
): Promise<string> {
  const occasion = occasionOf(prompt, activePaths);
  return (await loadSkills(root))
    .filter((skill) => isFollowed(skill.path, root) && applies(skill, occasion))
    .map(({ name, body }) => `// skill: ${name}\n${body}`)
    .join("\n\n");
}
