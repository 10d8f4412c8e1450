/** Links of other programs and pages that bring a repository: the user sees what comes before anything does. */
import { confirmAction, showToast } from "../app/notices/notices.ts";
import { openGitHubRemote, validateGitHubRepo } from "../services/github/index.ts";
import { type CloneResult, cloneFromUrl, emitRepoOpened } from "../services/repos/index.ts";

export async function cloneFromLink(url: string, branch?: string): Promise<CloneResult | undefined> {
  const agreed = await confirmAction({
    title: "Clone a repository?",
    message: `A link asks to copy ${url}${branch ? ` (${branch})` : ""} to this computer and to open it.`,
    confirmLabel: "Choose Folder…",
  });
  if (!agreed) return undefined;
  const stopping = new AbortController();
  let dismiss = () => {};
  const onStart = () => {
    const action = { label: "Stop", run: () => stopping.abort() };
    dismiss = showToast({ text: `Cloning ${url}…`, duration: 0, action });
  };
  try {
    return await cloneFromUrl(url, { branch, signal: stopping.signal, onStart });
  } finally {
    dismiss();
  }
}

export async function openRemoteFromLink(owner: string, repo: string, ref: string): Promise<void> {
  const found = await validateGitHubRepo(owner, repo, ref);
  if (!found.ok) throw new Error(found.error);
  emitRepoOpened(openGitHubRemote(owner, repo, ref));
}
