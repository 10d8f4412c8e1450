/** Agents with a task of their own that the project defines. */
import { parseFrontMatter } from "../../lib/frontMatter.ts";
import { baseName } from "../../lib/paths.ts";
import { readProjectFolder } from "../../services/configFiles.ts";
import { isOwn } from "./files.ts";

export const SUBAGENTS_FOLDER = ".tarnwick/agents";

export interface SubagentFile {
  name: string;
  description: string;
  path: string;
  unused: string[];
}

const USED = new Set([
  ...["name", "description", "tools", "disallowedTools", "disallowed-tools"],
  ...["permission", "permissionMode", "readonly"],
]);
const ONLY_DESCRIBES = new Set(["mode", "color", "icon", "version", "author", "license", "metadata", "tags"]);

/** What else of its maker's words was meant to count. "inherit" asks for what happens anyway. */
const unusedEntries = (data: Record<string, string>): string[] =>
  Object.keys(data).filter(
    (name) => !USED.has(name) && !ONLY_DESCRIBES.has(name) && data[name] !== "inherit",
  );

export async function loadSubagents(root?: string): Promise<SubagentFile[]> {
  const files = (await readProjectFolder(SUBAGENTS_FOLDER, /\.md$/, root)).filter(isOwn);
  return files.map(({ path, text }) => {
    const { data } = parseFrontMatter(text);
    return {
      name: baseName(path).slice(0, -3),
      description: data.description ?? "",
      path,
      unused: unusedEntries(data),
    };
  });
}
