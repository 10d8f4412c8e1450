/** Runs the workspaceOpen hooks of the user and of each folder that is opened. */
import { createLocalStore } from "../../services/localStore.ts";
import { listGitPrograms } from "../../services/orchestrator/workspace.ts";
import { isTrustedRoot, trustRoot } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/root.ts";
import { hasUntrustedHooks } from "./hooksFile.ts";
import { runHooks } from "./runHooks.ts";

/** Shows the question whether the user trusts the folder. */
export type AskForTrust = (root: string) => Promise<boolean>;

const asked = createLocalStore<string[]>({
  key: "tarnwick.hooks.trustAsked",
  read: (stored) => (Array.isArray(stored) ? stored.filter((root) => typeof root === "string") : []),
});

/** Whether only the missing trust keeps the folder from starting programs by itself. */
async function bringsPrograms(root: string): Promise<boolean> {
  if (isTrustedRoot(root)) return false;
  return (await hasUntrustedHooks(root)) || (await listGitPrograms(root).catch(() => [])).length > 0;
}

/** Such a folder is asked about once; its hooks stay off, and git too, until the user trusts it. */
async function openFolder(root: string, askForTrust?: AskForTrust): Promise<void> {
  if (askForTrust && !asked.get().includes(root) && (await bringsPrograms(root))) {
    asked.set((roots) => [...roots, root]);
    if (await askForTrust(root)) trustRoot(root);
  }
  await runHooks("workspaceOpen", { root }, { cwd: root });
}

/** Also for the folder that is open already. Answers the function that ends it. */
export function watchOpenedFolders(askForTrust?: AskForTrust): () => void {
  const open = (root: string) => {
    if (root) void openFolder(root, askForTrust);
  };
  open(getWorkspaceRoot());
  return onWorkspaceRootChanged(open);
}
