/** Links of other programs and pages that bring a repository, once the user has agreed. */
import { showToast } from "../app/notices/notices.ts";
import { openGitHubRemote, validateGitHubRepo } from "../services/github/index.ts";
import { type CloneResult, cloneFromUrl, emitRepoOpened } from "../services/repos/index.ts";

export async function cloneFromLink(url: string, branch?: string): Promise<CloneResult> {
  const stopping = new AbortController();
  // Does nothing until onStart puts up the toast, so the `finally` below can call it even when
  // cloning ended before it began.
  let dismiss = () => {};
  const onStart = () => {
    // The toast has no time limit, so this button works through the signal for as long as the
    // clone runs.
    const action = { label: "Stop", run: () => stopping.abort() };
    dismiss = showToast({ text: `Cloning ${url}…`, duration: 0, action });
  };
  try {
    return await cloneFromUrl(url, { branch, signal: stopping.signal, onStart });
  } finally {
    // Takes the toast away after success, failure and stop alike.
    dismiss();
  }
}

export async function openRemoteFromLink(owner: string, repo: string, ref: string): Promise<void> {
  const found = await validateGitHubRepo(owner, repo, ref);
  // A repository that can't be confirmed ends here, before anything is announced as opened.
  if (!found.ok) throw new Error(found.error);
  emitRepoOpened(openGitHubRemote(owner, repo, ref));
}
