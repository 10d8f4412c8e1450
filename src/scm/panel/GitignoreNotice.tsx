/*
 * Shows a notice whose button creates a .gitignore, provided that the repository has none, the
 * untracked paths look noisy and the notice wasn't dismissed.
 */
import { useState } from "react";
import { createGitignore, hasNoisyPaths } from "../../services/git/gitignore.ts";
import { changedPath } from "../../services/git/paths.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { Notice } from "./Notice.tsx";

/** Offers the usual rules where build output is about to be committed. */
export function GitignoreNotice({ repository }: RepositoryProps) {
  const { status, hasGitignore, busy } = useRepositoryState(repository);
  // Kept only in this component, so a new mount can offer the file again.
  const [dismissed, setDismissed] = useState(false);
  // Git marks untracked paths with "??". Tracked files are left out because ignore rules have no
  // effect on them. Before a status is there, the list is empty.
  const untracked = status?.changes.filter((change) => change.status === "??") ?? [];
  if (dismissed || hasGitignore || !hasNoisyPaths(untracked.map(({ path }) => changedPath(path))))
    return null;
  const add = () => {
    // Comes before the run, so the notice goes at once and doesn't return if the run fails.
    setDismissed(true);
    void repository.run(() => createGitignore(repository.root), { files: [".gitignore"] });
  };
  return (
    <Notice
      icon="files"
      title="Add a recommended .gitignore?"
      action="Add recommended .gitignore"
      busy={busy}
      onAction={add}
      onDismiss={() => setDismissed(true)}
    >
      This repository has no .gitignore and some changes look like build or OS junk (node_modules, dist,
      .DS_Store…). Add a baseline .gitignore to keep them out of git.
    </Notice>
  );
}
