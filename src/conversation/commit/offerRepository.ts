/*
 * Finds out why git shows no repository in a folder and, if there simply is none, makes one after
 * the user agrees. Each way out returns a sentence to show; nothing is committed here, so the user
 * has to press Commit again.
 */
import { confirmAction } from "../../app/notices/notices.ts";
import { gitInit, holdsRepositories } from "../../services/git/publish.ts";
import { whyNoRepository } from "../../services/git/status.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";

/** For a folder in which git shows no repository; answers what came of it. */
export async function offerRepository(folder: string): Promise<string> {
  const problem = await whyNoRepository(folder);
  // Null alone leads on to the offer; a problem without text still ends here, with the general
  // sentence.
  if (problem !== null) return `Not committed. ${problem || "git can't work in this folder."}`;
  const others = (await holdsRepositories(folder))
    ? " It holds other repositories: open one of them to commit there. A repository here would take their files for its own."
    : "";
  const isAgreed = await confirmAction({
    title: "Make a git repository here?",
    message: `This folder isn't a git repository yet, so there is nothing to commit to. Your files stay as they are.${others}`,
    confirmLabel: "Make Repository",
  });
  if (!isAgreed) return "Not committed: this folder has no git repository.";
  const { ok, output } = await gitInit(folder);
  if (!ok) return output.trim();
  notifyWorkspaceChanged();
  return "The repository is ready. Press Commit to put the files into it.";
}
