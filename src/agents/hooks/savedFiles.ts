/** Runs the afterFileEdit hooks for what the user saves in the editor. */
import { type FilePlace, notifyWorkspaceChanged, onFileSaved } from "../../services/workspace/changes.ts";
import { agreeToTrustedFile, isTrustedFile } from "../trustedFiles.ts";
import { hasHooks } from "./hooksFile.ts";
import { runHooks } from "./runHooks.ts";

async function runFor({ path, root }: FilePlace): Promise<void> {
  if (isTrustedFile(path)) await agreeToTrustedFile(path, root);
  if (!(await hasHooks("afterFileEdit"))) return;
  await runHooks("afterFileEdit", { file_path: path }, { cwd: root });
  // The hooks may have formatted the file.
  notifyWorkspaceChanged();
}

/** Answers the function that ends it. */
export const watchSavedFiles = (): (() => void) => onFileSaved((file) => void runFor(file).catch(() => {}));
