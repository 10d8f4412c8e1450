import { runHooks } from "../../agents/hooks/runHooks.ts";
import { readFileIfExists, writeFileOver } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import type { ComposerEdit } from "./fileCodeBlocks.ts";

export interface PreparedEdit extends ComposerEdit {
  /** "" for a new file. */
  oldContent: string;
  isNew: boolean;
}

/** Fails when a file is there but can't be read: it would look like a new one. */
export async function prepareComposerEdits(edits: ComposerEdit[]): Promise<PreparedEdit[]> {
  const prepared: PreparedEdit[] = [];
  for (const edit of edits) {
    const present = await readFileIfExists(edit.path);
    prepared.push({ ...edit, oldContent: present ?? "", isNew: present === null });
  }
  return prepared;
}

/** Refuses where somebody has written the file since it was shown: all of it would be replaced. */
export async function applyComposerFile({ path, content, oldContent, isNew }: PreparedEdit): Promise<void> {
  if (!(await writeFileOver(isNew ? null : oldContent, path, content, getWorkspaceRoot())))
    throw new Error(`${path} has changed since it was shown here. Close this window, and look at it again.`);
  void runHooks("afterFileEdit", { file_path: path, edits: [{ path }] });
}
