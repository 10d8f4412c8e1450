/*
 * Shows source control for a repository that has no local checkout: edits wait as pending changes
 * and a commit sends them to GitHub. The panel parses the root once and hands the parts on; the
 * pending list, the branches and the upstream head each have their own hook, all bound to that
 * root. Committing, reloading and cloning run through one `work`, so they share a busy state and a
 * note. After anything that changes what the files contain, `notifyWorkspaceChanged` must be
 * called, or open views would keep the old text.
 */
import { useEffect, useState } from "react";
import { askText } from "../../app/controls/askText.ts";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { showError, showUndo } from "../../app/notices/notices.ts";
import { useDraft } from "../../app/useDraft.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { useWork } from "../../app/work/useWork.ts";
import { slug } from "../../lib/slug.ts";
import {
  bringInCommits,
  commitPendingChanges,
  discardAllPendingChanges,
  discardPendingChange,
  encodePath,
  type GitHubRootRef,
  getBranchHeadSha,
  githubWebBase,
  listGitHubBranches,
  listPendingChanges,
  MOST_BRANCHES,
  onPendingChangesChanged,
  openGitHubRemote,
  type PendingChange,
  parseGitHubRootUri,
  requireGitHubRoot,
  resolveGitHubRef,
  validateGitHubRepo,
} from "../../services/github/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { cloneFromUrl } from "../../services/repos/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { CommitMessageBox } from "../commit/CommitMessageBox.tsx";
import { ask } from "../repository/ask.ts";
import { useUpstreamHead } from "./useUpstreamHead.ts";
import "./virtualScm.css";

interface VirtualScmPanelProps {
  /** "github://owner/repo@ref" */
  root: string;
  shown: boolean;
  onOpenFile(path: string): void;
}

export function VirtualScmPanel(props: VirtualScmPanelProps) {
  // A root that can't be parsed renders nothing. The inner component can thus rely on `parts` and
  // call its hooks without conditions.
  const parts = parseGitHubRootUri(props.root);
  return parts && <VirtualRepository {...props} parts={parts} />;
}

/** Source control of a repository that is edited on GitHub itself. */
function VirtualRepository(props: VirtualScmPanelProps & { parts: GitHubRootRef }) {
  const { root, parts, shown, onOpenFile } = props;
  const { owner, repo, ref } = parts;
  const pending = usePendingChanges(root);
  const { shownRef, branches } = useBranches(root);
  const upstream = useUpstreamHead(root, pending, shown);
  // The root is part of the key, so each repository and branch has a draft of its own.
  const [message, setMessage] = useDraft(`commit in ${root}`, "");
  const work = useWork();
  const web = `${githubWebBase()}/${owner}/${repo}`;

  /** Answers whether it's on GitHub now. */
  const commit = async (newBranch?: string) => {
    // Turns the service's result into the shape that `work.run` takes; the commit's id travels as
    // `output` and comes back as the argument of `done`.
    const send = async () => {
      const result = await commitPendingChanges(root, message, newBranch);
      return result.ok ? { ok: true, output: result.oid } : { ok: false, output: result.error };
    };
    const done = (oid: string) => `Committed ${oid.slice(0, 7)}.`;
    if (!(await work.run(send, done, "Committing…"))) {
      // A branch that has moved is a likely reason for a refused commit, so this is looked up
      // right away. The message and the pending changes are left for another try.
      await upstream.check();
      return false;
    }
    // Cleared only after success. The upstream head is accepted next, so that the user's own
    // commit isn't announced as somebody else's.
    setMessage("");
    await upstream.accept();
    notifyWorkspaceChanged();
    return true;
  };
  /** For a branch that others protect, or that isn't the user's to change. */
  const propose = async () => {
    // Suggests a name made from the first line of the message: "Fix login" followed by details
    // uses just "Fix login". If that leaves nothing to build on, "my-change" is suggested.
    const branch = await askText("Name of the new branch", slug(message.split("\n")[0] ?? "", "my-change"));
    // Stops if the dialog was dismissed or the commit failed, so neither the new branch nor the
    // browser is opened for something that isn't on GitHub.
    if (!branch || !(await commit(branch))) return;
    openGitHubRemote(owner, repo, branch);
    // A pull request can't go into a tag, nor into a branch that is gone.
    const isBranch = await getBranchHeadSha(root).catch(() => ref);
    // With the ref "main" and the new branch "my-change" this gives "main...my-change". If the ref
    // is no branch, or is empty, only "my-change" remains and GitHub chooses the base. A failed
    // lookup falls back to the ref itself, so it counts as a branch.
    const compared = [isBranch ? ref : "", branch].filter(Boolean).map(encodePath).join("...");
    await openExternalUrl(`${web}/compare/${compared}?expand=1`);
  };
  const reload = async () => {
    const bringIn = async () => {
      await bringInCommits(root);
      return { ok: true, output: "" };
    };
    // A function and not a fixed text, because the conflicts are known only after the new commits
    // have been brought in.
    const done = () =>
      listPendingChanges(root).some(({ inConflict }) => inConflict)
        ? "You and somebody else have changed the same lines. Open the files in conflict, keep what is right between the marks, and commit."
        : "Up to date with the branch.";
    // If bringing in fails, the new head isn't accepted and the notice with the Reload button
    // stays.
    if (!(await work.run(bringIn, done, "Reloading…"))) return;
    await upstream.accept();
    notifyWorkspaceChanged();
  };
  const switchTo = async (branch: string) => {
    // Choosing the present branch again must not ask about, or throw away, pending changes.
    if (branch === shownRef) return;
    if (pending.length > 0 && !(await ask("Discard staged changes and switch branch?", "Discard"))) return;
    // The changes belong to the old root and are dropped only after the user has agreed. Declining
    // above leaves both them and the branch as they are.
    discardAllPendingChanges(root);
    openGitHubRemote(owner, repo, branch);
  };
  // Offered when the list has reached `MOST_BRANCHES` and may be incomplete. A typed name is
  // checked on GitHub before switching, so a mistyped one can't cost the user the pending changes.
  const chooseOther = async () => {
    const branch = (await askText("Name of the branch"))?.trim();
    if (!branch) return;
    const found = await validateGitHubRepo(owner, repo, branch);
    if (found.ok) await switchTo(branch);
    else showError(found.error);
  };
  const clone = async () => {
    const question = "Staged remote changes won't be included in the clone. Continue?";
    // The clone comes from GitHub, which doesn't have the pending changes yet, so the user is
    // asked only if there are some.
    if (pending.length > 0 && !(await ask(question, "Clone", false))) return;
    const get = async () => {
      // An empty ref stands for the default branch and is passed as undefined, since "" would be
      // taken for a branch name.
      const result = await cloneFromUrl(`${web}.git`, { branch: ref || undefined });
      return result.ok ? { ok: true, output: "" } : { ok: false, output: result.error || "Clone failed." };
    };
    await work.run(get, "Cloned. Switched to local checkout.", "Cloning locally…");
  };
  return (
    <section className="vscm" aria-label="Source Control">
      <header className="vscm-repo">
        <Icon name="cloud" size={15} />
        <strong>
          {owner}/{repo}
        </strong>
      </header>
      <Dropdown
        className="is-framed"
        label="Branch"
        placeholder="Default branch"
        value={shownRef}
        groups={[{ options: branches.map((name) => ({ value: name, label: name })) }]}
        onChange={(branch) => void switchTo(branch)}
        lastRow={
          branches.length < MOST_BRANCHES
            ? undefined
            : { label: "Another branch…", icon: "git-branch", run: () => void chooseOther() }
        }
      />
      {upstream.hasMoved && (
        <div className="note-line" role="status">
          <Icon name="triangle-alert" size={14} />
          <div>This branch has new commits upstream.</div>
          <Button disabled={work.busy} onClick={() => void reload()}>
            Reload
          </Button>
        </div>
      )}
      <CommitMessageBox
        root={root}
        value={message}
        disabled={work.busy}
        placeholder="Commit message (commits directly to GitHub)"
        showGenerate={false}
        onChange={setMessage}
      />
      <Button
        variant="primary"
        busy={work.busy}
        disabled={!message.trim() || pending.length === 0}
        onClick={() => void commit()}
      >
        Commit{pending.length > 0 && ` (${pending.length})`}
      </Button>
      {pending.length > 0 && (
        <Button
          icon="git-branch"
          disabled={work.busy || !message.trim()}
          data-tip="Leaves this branch as it is, and opens a pull request"
          onClick={() => void propose()}
        >
          Commit to a new branch…
        </Button>
      )}
      <NoteLine note={work.note} onDismiss={() => work.setNote(null)} />
      <PendingList root={root} pending={pending} busy={work.busy} onOpenFile={onOpenFile} />
      <footer className="vscm-foot">
        <Button
          icon="external-link"
          onClick={() => void openExternalUrl(ref ? `${web}/compare/${ref}` : `${web}/compare`)}
        >
          Create Pull Request
        </Button>
        <Button
          icon="cloud"
          disabled={work.busy}
          data-tip="Clone this repository locally and switch to the full checkout"
          onClick={() => void clone()}
        >
          Continue locally (clone)
        </Button>
        <Button
          variant="quiet"
          data-tip="Reopen the same remote repository/branch"
          onClick={() => openGitHubRemote(owner, repo, ref)}
        >
          {root}
        </Button>
      </footer>
    </section>
  );
}

function usePendingChanges(root: string): PendingChange[] {
  // Read during the first render, so the list doesn't start out empty and fill a moment later.
  const [pending, setPending] = useState(() => listPendingChanges(root));
  useEffect(() => {
    const read = () => setPending(listPendingChanges(root));
    // The initial state is computed only at mount. Reading again here covers a new root, and
    // changes made between rendering and subscribing.
    read();
    // What subscribing returns serves as the effect's cleanup, so the listener for the old root
    // goes when the root changes.
    return onPendingChangesChanged(read);
  }, [root]);
  return pending;
}

/** `shownRef`: "" until it is known which one is the default branch. */
function useBranches(root: string): { shownRef: string; branches: string[] } {
  const [shownRef, setShownRef] = useState("");
  const [listed, setListed] = useState<string[]>([]);
  useEffect(() => {
    let left = false;
    // Wraps a setter so that it does nothing once the root has changed or the panel is gone. Both
    // requests below use it, and a slow answer for the former root can't replace the new one.
    const show =
      <T,>(set: (value: T) => void) =>
      (value: T) =>
        left || set(value);
    // The former branch must not be shown for the new root while its ref is being resolved.
    setShownRef("");
    // Without GitHub the panel still shows what waits for a commit.
    resolveGitHubRef(requireGitHubRoot(root)).then(show(setShownRef), () => {});
    listGitHubBranches(root).then(show(setListed), () => {});
    return () => {
      left = true;
    };
  }, [root]);
  // The shown branch comes first and is included even if the listing failed or left it out. "main"
  // with the list "dev", "main" gives "main", "dev"; a still unknown "" is filtered out.
  return { shownRef, branches: [...new Set([shownRef, ...listed])].filter(Boolean) };
}

interface PendingListProps {
  root: string;
  pending: readonly PendingChange[];
  busy: boolean;
  onOpenFile(path: string): void;
}

function PendingList({ root, pending, busy, onOpenFile }: PendingListProps) {
  // Open files then show what is on GitHub.
  const discard = (path: string) => {
    // Discarding returns the function that undoes it, which the notice keeps for its button. Both
    // directions notify the workspace, since both change what open files should show.
    const bringBack = discardPendingChange(root, path);
    notifyWorkspaceChanged();
    showUndo(`Changes to “${path}” discarded`, () => {
      bringBack();
      notifyWorkspaceChanged();
    });
  };
  const discardAll = async () => {
    // There is no undo for discarding everything, unlike for a single file, so the user is asked
    // beforehand.
    if (!(await ask("Discard all staged changes?", "Discard All"))) return;
    discardAllPendingChanges(root);
    notifyWorkspaceChanged();
  };
  return (
    <section className="changes" aria-label="Changes">
      <header>
        <h3>Changes</h3>
        <small className="changes-count">({pending.length})</small>
        {pending.length > 0 && (
          <Button
            variant="quiet"
            disabled={busy}
            data-tip="Discard all staged changes"
            onClick={() => void discardAll()}
          >
            Discard all
          </Button>
        )}
      </header>
      {pending.length === 0 && <p className="changes-none">No staged changes.</p>}
      {pending.map(({ path, deleted, inConflict }) => (
        <div key={path} className="change">
          <span className={`change-letter is-${deleted ? "D" : "M"}`}>{deleted ? "D" : "M"}</span>
          <button
            type="button"
            className="change-name"
            data-tip={path}
            disabled={deleted}
            onClick={() => onOpenFile(path)}
          >
            <span className="change-file">{path}</span>
            {inConflict && <span className="new-badge">Conflict</span>}
          </button>
          <IconButton icon="x" size={13} label="Discard" disabled={busy} onClick={() => discard(path)} />
        </div>
      ))}
    </section>
  );
}
