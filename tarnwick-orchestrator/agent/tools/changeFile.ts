import { writeText } from "../../workspace/files.ts";
import type { FilePlace } from "../agentFolders.ts";
import { changeListener } from "../recordChanges.ts";
import type { ToolContext } from "../tool.ts";

/** Writes a file and reports the change; `before` is null for a new one. */
export async function changeFile(
  { absolute, shown }: FilePlace,
  before: string | null,
  after: string,
  context: ToolContext,
): Promise<void> {
  await writeText(absolute, after, shown, before);
  await context.changes.noteEdit(context.folders.root, absolute, { before, after }, changeListener(context));
}
