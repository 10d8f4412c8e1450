/*
 * Offers the actions for one local branch and runs them through the repository. The current branch
 * can be published and renamed; another branch can be merged, rebased onto, renamed or deleted.
 * Each handler first calls onChosen, so the surrounding menu is closed before a question appears
 * or git starts. Actions that could lose work ask first and run only on a yes.
 */
import { askText } from "../../app/controls/askText.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem } from "../../app/menu/MenuRows.tsx";
import {
  deleteBranch,
  listLostByRebase,
  mergeBranch,
  rebaseOnto,
  renameBranch,
} from "../../services/git/branches.ts";
import { pushCurrentBranch } from "../../services/git/remotes.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { ask } from "../repository/ask.ts";
import type { RepositoryProps } from "../repository/useRepository.ts";

interface BranchActionsProps extends RepositoryProps {
  branch: string;
  current: string;
  /** Closes the menu that the branch stands in, before anything runs or is asked. */
  onChosen(): void;
}

/** The menu of one local branch. */
export function BranchActions({ repository, branch, current, onChosen }: BranchActionsProps) {
  const isCurrent = branch === current;
  const { root } = repository;
  // Builds a click handler for actions that need no question. On the current branch that is only
  // the publish, which writes no working files and so passes an empty files list; a merge can
  // change files and passes none.
  const act = (action: () => Promise<GitActionResult>) => () => {
    onChosen();
    void repository.run(action, isCurrent ? { files: [] } : {});
  };
  const rename = async () => {
    onChosen();
    const name = await askText("Rename branch to:", branch);
    // A cancelled, empty or unchanged name ends here without a git call. The current branch is
    // handed over as an empty string, another one by its name.
    if (name && name !== branch)
      await repository.run(() => renameBranch(name, isCurrent ? "" : branch, root), { files: [] });
  };
  const remove = async () => {
    onChosen();
    if (!(await ask(`Delete branch ${branch}?`, "Delete"))) return;
    // The first try is without force, so git itself can refuse to drop unmerged commits.
    const { ok, output } = await repository.run(() => deleteBranch(branch, false, root), { files: [] });
    // Only a refusal that says "not fully merged" leads to the second question; another failure
    // ends here. The check reads git's text, so it depends on that wording.
    if (ok || !/not fully merged/i.test(output)) return;
    if (await ask(`${branch} is not fully merged. Force delete?`, "Force Delete"))
      await repository.run(() => deleteBranch(branch, true, root), { files: [] });
  };
  const rebase = async () => {
    onChosen();
    const lost = await listLostByRebase(branch, root);
    const question = `Rebase ${current} onto ${branch}? A rebase leaves merges out, and what was written into them: ${lost.join(", ")}. A merge keeps it.`;
    // Nothing lost means no question. If listLostByRebase names two entries, both stand in the
    // question, and the rebase waits for the answer.
    if (lost.length === 0 || (await ask(question, "Rebase")))
      await repository.run(() => rebaseOnto(branch, root));
  };
  return (
    <MenuButton
      label={`Actions for ${branch}`}
      placement={{ align: "end" }}
      button={(props) => (
        <IconButton
          {...props}
          icon="more-horizontal"
          size={13}
          label={`Actions for ${branch}`}
          tip="Branch actions"
        />
      )}
    >
      {() => (
        <>
          {isCurrent ? (
            <MenuItem label="Publish Branch" onClick={act(() => pushCurrentBranch(root))} />
          ) : (
            <>
              <MenuItem label={`Merge into ${current}`} onClick={act(() => mergeBranch(branch, root))} />
              <MenuItem label={`Rebase ${current} onto this`} onClick={() => void rebase()} />
            </>
          )}
          <MenuItem label="Rename…" onClick={() => void rename()} />
          {!isCurrent && <MenuItem label="Delete" danger onClick={() => void remove()} />}
        </>
      )}
    </MenuButton>
  );
}
