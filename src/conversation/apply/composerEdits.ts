import { runHooks } from "../../agents/hooks/runHooks.ts";
import { readFileIfExists, writeFile } from "../../services/orchestrator/index.ts";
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

export async function applyComposerFile({ path, content }: ComposerEdit): Promise<void> {
  await writeFile(path, content);
  void runHooks("afterFileEdit", { file_path: path, edits: [{ path }] });
}
