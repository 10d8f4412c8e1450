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
}

export async function loadSubagents(root?: string): Promise<SubagentFile[]> {
  const files = (await readProjectFolder(SUBAGENTS_FOLDER, /\.md$/, root)).filter(isOwn);
  return files.map(({ path, text }) => ({
    name: baseName(path).slice(0, -3),
    description: parseFrontMatter(text).data.description ?? "",
    path,
  }));
}
