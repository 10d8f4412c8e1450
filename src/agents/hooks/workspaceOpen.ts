/** Runs the workspaceOpen hooks of the user and of each folder that is opened. */
import { createLocalStore } from "../../services/localStore.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/root.ts";
import { trustRoot } from "../folderTrust.ts";
import { hasUntrustedHooks } from "./hooksFile.ts";
import { runHooks } from "./runHooks.ts";

/** Shows the question whether the user trusts the folder. */
export type AskForTrust = (root: string) => Promise<boolean>;

const asked = createLocalStore<string[]>({
  key: "tarnwick.hooks.trustAsked",
  read: (stored) => (Array.isArray(stored) ? stored.filter((root) => typeof root === "string") : []),
});

/** A folder that brings hooks is asked about once; they stay off until the user trusts it. */
async function openFolder(root: string, askForTrust?: AskForTrust): Promise<void> {
  if (askForTrust && !asked.get().includes(root) && (await hasUntrustedHooks(root))) {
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
