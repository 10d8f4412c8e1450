/*
 * Shows the current branch with buttons to open the branch menu, create a branch and sync with the
 * remote. All parts read the same repository state, so the counts, the labels and the disabled
 * buttons change together. The ahead and behind counts stand in the sync button when there is one,
 * and otherwise in the branch button. BranchMenu uses askForNewBranch from here as well.
 */
import { useRef, useState } from "react";
import { askText } from "../../app/controls/askText.ts";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { createBranch } from "../../services/git/branches.ts";
import { syncBranch } from "../../services/git/remotes.ts";
import type { Repository } from "../repository/repository.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { BranchMenu } from "./BranchMenu.tsx";
import "./branches.css";

/**
 * An empty or cancelled name creates nothing. This module and BranchMenu import each other, which
 * works because each uses the other's export only when called or drawn, not while loading.
 */
export async function askForNewBranch(repository: Repository): Promise<void> {
  const name = await askText("New branch name:");
  if (name) await repository.run(() => createBranch(name, repository.root), { files: [] });
}

/** The branch with its way to all others, and with what separates it from the remote. */
export function BranchRow({ repository }: RepositoryProps) {
  const { status, busy, remote } = useRepositoryState(repository);
  const [open, setOpen] = useState(false);
  // The popup is anchored to this button.
  const button = useRef<HTMLButtonElement>(null);
  // Before the first status both names are empty, and the button shows "—" as its text.
  const { branch = "", upstream = "" } = status ?? {};
  // Needs a loaded status and a known remote. It also decides where Distance is drawn, so the
  // counts never appear twice.
  const hasSync = status !== null && remote !== "";
  return (
    <div className="branch-row">
      <button
        ref={button}
        type="button"
        className="branch-button"
        disabled={busy}
        aria-haspopup="menu"
        aria-expanded={open}
        aria-label={`Branch ${branch}`}
        data-tip={upstream ? `${branch} → ${upstream}` : `${branch} (no upstream)`}
        onClick={() => setOpen(!open)}
      >
        <Icon name="git-branch" size={14} />
        <span>{branch || "—"}</span>
        {!hasSync && <Distance repository={repository} />}
        <Icon name="chevron-down" size={13} />
      </button>
      <IconButton
        icon="plus"
        label="Create branch"
        disabled={busy}
        onClick={() => void askForNewBranch(repository)}
      />
      {hasSync && <SyncButton repository={repository} />}
      {open && <BranchMenu repository={repository} anchor={button} onClose={() => setOpen(false)} />}
    </div>
  );
}

/** How many commits each side has that the other lacks. */
function Distance({ repository }: RepositoryProps) {
  // A zero draws nothing: behind 2 and ahead 0 give just "↓2".
  const { ahead = 0, behind = 0 } = useRepositoryState(repository).status ?? {};
  return (
    <>
      {behind > 0 && <span>↓{behind}</span>}
      {ahead > 0 && <span>↑{ahead}</span>}
    </>
  );
}

/**
 * Syncs with the counts of the current render, which go to syncBranch together. The tip takes the
 * remote's name from the upstream, so "origin/main" gives "origin"; with an empty upstream it
 * falls back to the repository's remote.
 */
function SyncButton({ repository }: RepositoryProps) {
  const { status, busy, remote } = useRepositoryState(repository);
  // With both counts at 0 the label is "Up to date" only if there is an upstream. Without one it
  // stays "Sync Changes", because the branch still has to be pushed.
  const { ahead = 0, behind = 0, upstream = "" } = status ?? {};
  // A branch that was never pushed has no commits to count.
  const label = ahead || behind || !upstream ? "Sync Changes" : "Up to date";
  const texts = { working: "Syncing…", done: `Synced with ${remote}.` };
  return (
    <Button
      icon="refresh"
      className="branch-sync"
      disabled={busy}
      aria-label={[label, behind > 0 && `${behind} behind`, ahead > 0 && `${ahead} ahead`]
        .filter(Boolean)
        .join(", ")}
      data-tip={`Sync Changes (pull from ${upstream.split("/", 1)[0] || remote}, then push)`}
      onClick={() => void repository.run(() => syncBranch(behind, ahead, repository.root), texts)}
    >
      <Distance repository={repository} />
      <span className="branch-sync-label">{label}</span>
    </Button>
  );
}
