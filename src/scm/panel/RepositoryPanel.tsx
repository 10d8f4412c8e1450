/*
 * Lays out the source control of one folder, with the sections sharing one repository object. They
 * read its state through useRepositoryState, so work started in one of them shows as a note or a
 * wait in the middle of the panel. Until a status has been read, the usual sections are in place
 * already; a status that denies a repository swaps them for NoRepository.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import type { Note } from "../../app/work/failureNote.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { type GitWait, stopGitWait } from "../../services/git/run.ts";
import { BranchRow } from "../branches/BranchRow.tsx";
import { ChangesList } from "../changes/ChangesList.tsx";
import { CommitArea } from "../commit/CommitArea.tsx";
import { ConflictsSection } from "../conflicts/ConflictsSection.tsx";
import { GitHubSetupNotice } from "../publish/GitHubSetupNotice.tsx";
import { getRepository } from "../repository/repository.ts";
import { useRepositoryState } from "../repository/useRepository.ts";
import { RemotesSection } from "../stored/RemotesSection.tsx";
import { StashesSection } from "../stored/StashesSection.tsx";
import { TagsSection } from "../stored/TagsSection.tsx";
import { GitignoreNotice } from "./GitignoreNotice.tsx";
import { NoRepository } from "./NoRepository.tsx";
import { PullRequestBanner } from "./PullRequestBanner.tsx";
import { Toolbar } from "./Toolbar.tsx";
import { TrackingLine } from "./TrackingLine.tsx";

/**
 * Shown in place of the repository's note while git waits, next to a Stop button. The Record type
 * demands a text for each kind of GitWait.
 */
const WAITING: Record<GitWait, Note> = {
  remote: { kind: "info", text: "Waiting for the remote…" },
  commit: { kind: "info", text: "Still committing. A hook may be at work…" },
};

interface RepositoryPanelProps {
  root: string;
  heading?: string | undefined;
  shown: boolean;
  onOpenFile(path: string): void;
}

export function RepositoryPanel({ root, heading, shown, onOpenFile }: RepositoryPanelProps) {
  // Looked up at the first render only, so a later change of root would go unnoticed. Whoever
  // renders the panel for changing folders has to give it a key made from the root.
  const [repository] = useState(() => getRepository(root));
  const { status, note, waitsFor } = useRepositoryState(repository);
  // Watching lasts as long as the panel is shown: what watch() returns is run by React as the
  // cleanup when shown turns false or the panel goes away.
  useEffect(() => (shown ? repository.watch() : undefined), [repository, shown]);

  // False also while status is null. The toolbar and the stored sections wait for a sure yes,
  // whereas NoRepository below needs a sure no, so it doesn't flash up before the first reading.
  const isRepository = status?.isRepo ?? false;
  return (
    <section className="scm-repo" aria-label={heading ?? "Repository"}>
      <header className="scm-head">
        {heading && <h2 className="scm-heading">{heading}</h2>}
        {isRepository && <Toolbar repository={repository} />}
      </header>
      {status && !isRepository ? (
        <NoRepository repository={repository} />
      ) : (
        <>
          <GitHubSetupNotice repository={repository} />
          <BranchRow repository={repository} />
          <TrackingLine repository={repository} />
          <ConflictsSection repository={repository} />
          <CommitArea repository={repository} />
          {waitsFor ? (
            <NoteLine note={WAITING[waitsFor]}>
              <Button onClick={() => stopGitWait(root)}>Stop</Button>
            </NoteLine>
          ) : (
            <NoteLine note={note} onDismiss={() => repository.setNote(null)} />
          )}
          <PullRequestBanner repository={repository} />
          <GitignoreNotice repository={repository} />
          <ChangesList repository={repository} onOpenFile={onOpenFile} />
          {isRepository && (
            <div className="scm-stored">
              <StashesSection repository={repository} />
              <RemotesSection repository={repository} />
              <TagsSection repository={repository} />
            </div>
          )}
        </>
      )}
    </section>
  );
}
