/** Runs the workspaceOpen hooks of the user and of each folder that is opened. */
import { createLocalStore } from "../../services/localStore.ts";
import { foreignCommitsIn, mayAskGit } from "../../services/orchestrator/ownPrograms.ts";
import { lookUponChanges } from "../../services/workspace/changes.ts";
import {
  isTrustedRoot,
  mayRunGitPrograms,
  onTrustedRootsChanged,
  trustRoot,
} from "../../services/workspace/folderTrust.ts";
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

/** Why only the missing trust keeps the folder from starting programs by itself; null when nothing would start. */
async function reasonToAsk(root: string): Promise<string | null> {
  if (mayRunGitPrograms(root)) return null;
  if (await hasUntrustedHooks(root)) return HOOKS;
  return (await mayAskGit(root).catch(() => true)) ? null : "";
}

/** Such a folder is asked about once; its hooks stay off, and git too, until the user trusts it. */
async function openFolder(root: string, askForTrust?: AskForTrust): Promise<void> {
  const reason = askForTrust && !asked.get().includes(root) ? await reasonToAsk(root) : null;
  if (askForTrust && reason !== null) {
    asked.set((roots) => [...roots, root]);
    if (await askForTrust(root, reason)) trustRoot(root);
  }
  await lookAtTrustedFiles(root);
  await runHooks("workspaceOpen", { root }, { cwd: root });
}

/** Whose commits have come in is easiest to tell while they do. */
async function lookAtCommits(): Promise<void> {
  const root = getWorkspaceRoot();
  if (root && isTrustedRoot(root)) await foreignCommitsIn(root).catch(() => null);
}

/** Also for the folder that is open already. Answers the function that ends it. */
export function watchOpenedFolders(askForTrust?: AskForTrust): () => void {
  const open = (root: string) => {
    if (root) void openFolder(root, askForTrust);
  };
  open(getWorkspaceRoot());
  const stops = [
    onWorkspaceRootChanged(open),
    lookUponChanges(lookAtCommits),
    onTrustedRootsChanged(() => void lookAtTrustedFiles(getWorkspaceRoot())),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
