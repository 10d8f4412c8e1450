import { randomUUID } from "node:crypto";
import { writeText } from "../../workspace/files.ts";
import type { FilePlace } from "../agentFolders.ts";
import { changeListener } from "../recordChanges.ts";
import type { ToolContext } from "../tool.ts";

/** Writes a file and reports the change; `before` is null for a new one. The model is told `output`. */
export async function changeFile(
  { absolute, shown }: FilePlace,
  before: string | null,
  after: string,
  output: string,
  context: ToolContext,
): Promise<void> {
  const { changes, folders, history } = context;
  const id = randomUUID();
  const listener = changeListener(context, id);
  await changes.edit(folders.folderOf(absolute), absolute, { before, after }, listener, async (diff) => {
    history.planEdit({ id, file: absolute, diff, output });
    await writeText(absolute, after, shown, before);
  });
}
