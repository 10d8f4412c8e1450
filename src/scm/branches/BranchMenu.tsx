/*
 * Shows the popup in which a user filters, checks out, creates and deletes branches. Local and
 * remote names come from the repository, pass through one filter and are drawn by the same list
 * and entry components. Choosing something closes the popup first and then runs the action on the
 * repository, which outlives the popup. BranchRow mounts this component only while it is open, so
 * what must survive a close is kept outside it.
 */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuItem, MenuLabel, MenuLine } from "../../app/menu/MenuRows.tsx";
import { moveFocusByKey } from "../../app/popup/listKeys.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import {
  checkoutBranch,
  checkoutRemoteBranch,
  listLocalBranches,
  listRemoteBranches,
} from "../../services/git/branches.ts";
import { deleteRemoteBranch } from "../../services/git/remotes.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryList, useRepositoryState } from "../repository/useRepository.ts";
import { BranchActions } from "./BranchActions.tsx";
import { askForNewBranch } from "./BranchRow.tsx";

interface BranchMenuProps extends RepositoryProps {
  anchor: RefObject<HTMLElement | null>;
  onClose(): void;
}

/** Kept while the window lives, so that the user finds the same branches again. */
let lastFilter = "";

export function BranchMenu({ repository, anchor, onClose }: BranchMenuProps) {
  const { status, revision } = useRepositoryState(repository);
  // Both lists are asked for with the revision, so that they can be read again once the repository
  // has changed.
  const local = useRepositoryList(repository, revision, listLocalBranches);
  const remote = useRepositoryList(repository, revision, listRemoteBranches);
  const [filter, setFilter] = useState(lastFilter);
  const list = useRef<HTMLDivElement>(null);
  // Copies each new filter to the module variable, from which the next opening takes its first
  // value. State alone would be lost when the popup unmounts.
  useEffect(() => {
    lastFilter = filter;
  }, [filter]);

  // Empty until a status is there; no entry is marked as current then.
  const current = status?.branch ?? "";
  // Finds the text anywhere in the name and ignores case: "FIX" matches "bugfix/a". An empty
  // filter matches every name.
  const matches = (name: string) => name.toLowerCase().includes(filter.toLowerCase());
  // For checkouts. They can change working files, so run gets no empty files list here, unlike the
  // remote deletion below.
  const act = (action: () => Promise<GitActionResult>) => {
    onClose();
    void repository.run(action);
  };
  // Closing removes this component while the question is still open. The function can go on
  // because it needs only the name and the repository, not the popup's state.
  const deleteRemote = async (name: string) => {
    onClose();
    if (await ask(`Delete remote branch ${name}?`, "Delete"))
      await repository.run(() => deleteRemoteBranch(name, repository.root), { files: [] });
  };
  // Worked out before drawing, because the Remote heading is left out when nothing matches. The
  // Local heading stays even above an empty list.
  const shownRemote = remote.filter(matches);
  return (
    <Popup
      ref={list}
      anchor={anchor}
      role="dialog"
      aria-label="Branches"
      className="branch-menu"
      onClose={onClose}
    >
      <TextField
        icon="search"
        placeholder="Filter branches…"
        aria-label="Filter branches"
        autoFocus
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
        onKeyDown={(event) => event.key.startsWith("Arrow") && moveFocusByKey(event, list.current)}
      />
      <div role="menu" aria-label="New branch">
        <MenuItem
          icon="plus"
          label="Create new branch…"
          onClick={() => {
            // Close before asking, so that the prompt doesn't stand over an open popup.
            onClose();
            void askForNewBranch(repository);
          }}
        />
      </div>
      <MenuLine />
      <MenuLabel>Local</MenuLabel>
      <BranchList names={local.filter(matches)}>
        {(name) => (
          <BranchEntry
            key={name}
            name={name}
            current={name === current}
            onChoose={() => act(() => checkoutBranch(name, repository.root))}
          >
            <BranchActions repository={repository} branch={name} current={current} onChosen={onClose} />
          </BranchEntry>
        )}
      </BranchList>
      {shownRemote.length > 0 && (
        <>
          <MenuLabel>Remote</MenuLabel>
          <BranchList names={shownRemote}>
            {(name) => (
              <BranchEntry
                key={name}
                name={name}
                remote
                onChoose={() => act(() => checkoutRemoteBranch(name, repository.root))}
              >
                <IconButton
                  icon="trash"
                  size={13}
                  label={`Delete remote branch ${name}`}
                  tip="Delete remote branch"
                  onClick={() => void deleteRemote(name)}
                />
              </BranchEntry>
            )}
          </BranchList>
        </>
      )}
    </Popup>
  );
}

/**
 * Draws long lists in portions. With 250 names and a count of 100, the first 100 are drawn and a
 * "…" row follows, whose ref belongs to useGrowingCount. That row goes once the count reaches the
 * length. The children function must set the key itself, since its result goes straight into the
 * array.
 */
function BranchList({ names, children }: { names: string[]; children(name: string): ReactNode }) {
  const [count, end] = useGrowingCount(names.length, 100);
  return (
    <>
      {names.slice(0, count).map(children)}
      {count < names.length && <div ref={end}>…</div>}
    </>
  );
}

interface BranchEntryProps {
  name: string;
  current?: boolean;
  remote?: boolean;
  onChoose(): void;
  children: ReactNode;
}

/**
 * The extra controls stand beside the main button, not inside it, because they are buttons
 * themselves and HTML doesn't allow a button within a button.
 */
const BranchEntry = ({ name, current, remote, onChoose, children }: BranchEntryProps) => (
  <div className={`branch-entry ${current ? "is-current" : ""}`}>
    <button type="button" className="menu-row" data-tip={name} onClick={onChoose}>
      <Icon name={remote ? "cloud" : "git-branch"} size={14} />
      <span className="menu-row-label">{name}</span>
      {current && <Icon name="check" size={14} />}
    </button>
    {children}
  </div>
);
