/*
 * Offers the git actions that concern the whole repository, as two buttons and a menu. Nearly all
 * of them go through repository.run, which carries out the action and yields its result. Menu
 * entries close the menu first and then act; those that lose or undo something ask the user in
 * between.
 */
import { useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { commitWithOptions, undoLastCommit } from "../../services/git/commit.ts";
import { getLog } from "../../services/git/log.ts";
import {
  fetchPrune,
  pullCurrentBranch,
  pushCurrentBranch,
  updateSubmodules,
} from "../../services/git/remotes.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { cleanUntracked, discardAll } from "../../services/git/staging.ts";
import type { LostFiles } from "../../services/git/writtenSince.ts";
import { CommitGraphDialog } from "../history/CommitGraphDialog.tsx";
import { ask, askBeforeLoss } from "../repository/ask.ts";
import type { Repository } from "../repository/repository.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";

/** Whoever asks for news from the server means the pull request, too. */
async function fetchNow(repository: Repository): Promise<void> {
  // The result isn't looked at: the pull request is asked for also after a fetch that ended
  // without ok. The order matters, as the second request starts only when the fetch is over.
  await repository.run(() => fetchPrune(repository.root), { files: [] });
  await repository.refreshPullRequest();
}

export function Toolbar({ repository }: RepositoryProps) {
  const { busy } = useRepositoryState(repository);
  const [showsGraph, setShowsGraph] = useState(false);
  return (
    <div className="scm-tools" role="toolbar" aria-label="Repository">
      <IconButton icon="refresh" label="Fetch" disabled={busy} onClick={() => void fetchNow(repository)} />
      <IconButton icon="history" label="Commit Graph & History" onClick={() => setShowsGraph(true)} />
      <MenuButton
        label="More actions"
        placement={{ align: "end" }}
        button={(props) => (
          <IconButton {...props} icon="more-horizontal" label="More actions" disabled={busy} />
        )}
      >
        {(close) => <MoreActions repository={repository} onClose={close} />}
      </MenuButton>
      {showsGraph && <CommitGraphDialog repository={repository} onClose={() => setShowsGraph(false)} />}
    </div>
  );
}

function MoreActions({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { status, draft } = useRepositoryState(repository);
  // Builds a handler instead of acting at once, so it can be given to onClick directly or called
  // on the spot, as in act(action, ["."])(). The files go on to run unchanged: an empty list for a
  // push, nothing at all for a pull.
  const act = (action: (root: string) => Promise<GitActionResult>, files?: readonly string[]) => () => {
    onClose();
    return repository.run(() => action(repository.root), { files });
  };
  // Question first, action second: a refusal ends here with nothing run. The last argument tells
  // askBeforeLoss which files are at stake, “both” for discarding everything and “new” for
  // deleting untracked files.
  const throwAway =
    (
      question: string,
      confirmLabel: string,
      action: (root: string) => Promise<GitActionResult>,
      lost: LostFiles,
    ) =>
    async () => {
      // The menu goes before the question appears. After a yes, act calls onClose again, so
      // onClose must bear a second call.
      onClose();
      if (await askBeforeLoss(question, confirmLabel, repository.root, lost)) await act(action, ["."])();
    };
  /** The last commit may be an agent's, made a moment ago. */
  const undoCommit = async () => {
    onClose();
    // Read at the moment of the click, not taken from the state, so that the question names the
    // commit that is last now. Without any commit the list is empty, the name is left out and the
    // sha below is undefined.
    const [last] = await getLog({ limit: 1, branch: "HEAD" }, repository.root);
    const name = last ? ` The commit is “${last.subject}” by ${last.author}, ${last.relative}.` : "";
    // The sha of the commit named in the question goes along with the undo, since another commit
    // may be made while the question is open.
    if (await ask(`Undo last commit? Changes are kept and re-staged.${name}`, "Undo Commit"))
      await act((root) => undoLastCommit(root, last?.sha), [])();
  };
  const amend = async () => {
    // Subject and sign-off come from the draft in the commit area; the message is trimmed before
    // it replaces the old one.
    const { ok } = await act(
      (root) => commitWithOptions(draft.message.trim(), { amend: true, signoff: draft.signoff }, root),
      [],
    )();
    // Cleared after a success only, so a refused amend doesn't cost the user the text.
    if (ok) repository.setDraft({ message: "" });
  };
  return (
    <>
      <MenuItem label="Pull" onClick={act(pullCurrentBranch)} />
      <MenuItem label="Push" onClick={act(pushCurrentBranch, [])} />
      <MenuItem
        label="Fetch"
        onClick={() => {
          onClose();
          void fetchNow(repository);
        }}
      />
      <MenuItem label="Update Submodules" onClick={act(updateSubmodules)} />
      <MenuLine />
      <MenuItem
        label="Commit Staged (Amend)"
        disabled={!status?.changes.length}
        onClick={() => void amend()}
      />
      <MenuItem label="Undo Last Commit" onClick={() => void undoCommit()} />
      <MenuLine />
      <MenuItem
        label="Discard All Changes"
        danger
        onClick={throwAway(
          "Discard ALL changes (tracked + untracked)? This cannot be undone.",
          "Discard All",
          discardAll,
          "both",
        )}
      />
      <MenuItem
        label="Delete Untracked Files"
        danger
        onClick={throwAway("Delete all untracked files & folders?", "Delete", cleanUntracked, "new")}
      />
    </>
  );
}
