/** Runs the workspaceOpen hooks of the user and of each folder that is opened. */
import { createLocalStore } from "../../services/localStore.ts";
import { mayRunGitPrograms, onTrustedRootsChanged, trustRoot } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/root.ts";
import { lookAtTrustedFiles } from "../trustedFiles.ts";
import { hasUntrustedHooks } from "./hooksFile.ts";
import { runHooks } from "./runHooks.ts";

/** Shows the question whether the user trusts the folder. */
export type AskForTrust = (root: string, reason?: string) => Promise<boolean>;

const HOOKS = "There are hooks, its own or yours, which start programs there by themselves.";

const asked = createLocalStore<string[]>({
  key: "tarnwick.hooks.trustAsked",
  read: (stored) => (Array.isArray(stored) ? stored.filter((root) => typeof root === "string") : []),
});

/** A folder with hooks is asked about once; they stay off until the user trusts it. */
async function openFolder(root: string, askForTrust?: AskForTrust): Promise<void> {
  const isNew = askForTrust && !asked.get().includes(root) && !mayRunGitPrograms(root);
  if (isNew && (await hasUntrustedHooks(root))) {
    asked.set((roots) => [...roots, root]);
    if (await askForTrust(root, HOOKS)) trustRoot(root);
  }
  await lookAtTrustedFiles(root);
  await runHooks("workspaceOpen", { root }, { cwd: root });
}

/** Runs the hooks for each folder that opens, and for the one that is open already. Answers the function that ends this. */
export function watchOpenedFolders(askForTrust?: AskForTrust): () => void {
  const open = (root: string) => {
    if (root) void openFolder(root, askForTrust);
  };
  open(getWorkspaceRoot());
  const stops = [
    onWorkspaceRootChanged(open),
    onTrustedRootsChanged(() => void lookAtTrustedFiles(getWorkspaceRoot())),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
