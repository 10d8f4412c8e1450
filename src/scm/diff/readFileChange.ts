import { getFileDiff, getStagedFileDiff } from "../../services/git/diff.ts";
import { type DiffLine, parseUnifiedDiff } from "../../services/git/unifiedDiff.ts";
import { readFile } from "../../services/orchestrator/workspace.ts";
import { type FileHunks, splitDiffHunks } from "./fileHunks.ts";

export interface FileChangeText {
  /** None where there is no text to compare. */
  lines: readonly DiffLine[];
  hunks: FileHunks;
}

export async function readFileChange(path: string, staged: boolean, root: string): Promise<FileChangeText> {
  const diff = await (staged ? getStagedFileDiff : getFileDiff)(path, root);
  return { lines: parseUnifiedDiff(diff)[0]?.lines ?? [], hunks: splitDiffHunks(diff) };
}

/** A file that git doesn't know yet, as a change that adds all of it. */
export async function readNewFile(path: string, root: string): Promise<DiffLine[]> {
  const { content } = await readFile(path, root);
  if (!content) return [];
  const texts = content.replace(/\n$/, "").split("\n");
  return [
    { type: "hunk", text: `@@ -0,0 +1,${texts.length} @@` },
    ...texts.map((text, index): DiffLine => ({ type: "add", text, newLine: index + 1 })),
  ];
}
