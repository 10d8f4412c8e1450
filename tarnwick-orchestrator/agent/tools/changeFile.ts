import { writeText } from "../../workspace/files.ts";
import type { FilePlace } from "../agentFolders.ts";
import { fileDiff } from "../fileDiff.ts";
import type { ToolContext } from "../tool.ts";

/** Writes a file and reports the change; `before` is null for a new one. */
export async function changeFile(
  { absolute, shown }: FilePlace,
  before: string | null,
  after: string,
  { emit, history }: ToolContext,
): Promise<void> {
  await writeText(absolute, after, shown);
  history.noteChange(shown);
  emit("diff", { path: shown, unified: fileDiff(shown, before, after) });
}
