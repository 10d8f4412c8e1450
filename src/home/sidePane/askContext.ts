/** What a question brings along besides its words. */
import { resolveMentions } from "../../agents/context/index.ts";
import { buildRulesContext, buildSkillsContext, loadProjectMemories } from "../../agents/rules/index.ts";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { getCachedRepoId } from "../../services/git/repoId.ts";

const ACTIVE_FILE_TEXT = 6000;

/** `openFiles` are those of the editor, the shown one first; it goes along when the question names nothing itself. */
export async function buildAskContext(question: string, openFiles: SourceFile[]): Promise<string[]> {
  const paths = openFiles.map(({ path }) => path);
  const nothing = () => "";
  const [rules, skills, memories, mentioned] = await Promise.all([
    buildRulesContext(question, paths).catch(nothing),
    buildSkillsContext(question, paths).catch(nothing),
    loadProjectMemories().catch(nothing),
    resolveMentions(question, openFiles, getCachedRepoId()),
  ]);
  const [active] = openFiles;
  const blocks = [
    rules && `// rules\n${rules}`,
    skills && `// skills\n${skills}`,
    memories && `// project memories (.tarnwick/memories.md)\n${memories}`,
    mentioned.length === 0 &&
      active &&
      `// active ${active.path}\n${active.content.slice(0, ACTIVE_FILE_TEXT)}`,
  ];
  return [...blocks.filter((block): block is string => Boolean(block)), ...mentioned];
}
