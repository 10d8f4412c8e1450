/*
 * Chooses what the source control view shows: the worktree picked through shownWorktree, an
 * invitation to open a folder, a single folder, or a foldable section for each folder of a
 * workspace. The worktree comes first, even when no folder is open. Each choice but the invitation
 * ends in FolderPanel, which picks the panel for a real or a virtual root. The panels are keyed by
 * root, since RepositoryPanel takes its repository at the first render only.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import { Disclosure } from "../../conversation/steps/Disclosure.tsx";
import { agentWorktreeOf, isAgentWorktree } from "../../lib/agentWorktrees.ts";
import { baseName } from "../../lib/paths.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { openFolder } from "../../services/repos/index.ts";
import {
  getWorkspaceFolders,
  onWorkspaceModelChanged,
  onWorkspaceRootChanged,
  type WorkspaceFolder,
} from "../../services/workspace/index.ts";
import { VirtualScmPanel } from "../github/VirtualScmPanel.tsx";
import { RepositoryPanel } from "./RepositoryPanel.tsx";
import { shownWorktree } from "./shownWorktree.ts";
import "./scm.css";

interface SourceControlPanelProps {
  /** On the screen: hidden, the panel looks for nothing. */
  shown: boolean;
  onOpenFile(path: string, root: string): void;
}

/**
 * Joins two events into one subscription, as useStored takes a single subscribe function. The
 * function returned has to end both, or a listener would outlive the panel.
 */
function onFoldersChanged(listener: () => void): () => void {
  const stops = [onWorkspaceModelChanged(listener), onWorkspaceRootChanged(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** The git state of the open folder, or of each folder of a workspace. */
export function SourceControlPanel(props: SourceControlPanelProps) {
  const folders = useStored(onFoldersChanged, getWorkspaceFolders);
  const { root: worktree } = useStored(shownWorktree.subscribe, shownWorktree.get);
  // The first folder, or undefined when none is open. With several folders it still serves as the
  // name on the “Back to” button.
  const [only] = folders;
  if (worktree) {
    return (
      <div className="scm">
        <p className="scm-worktree" data-tip={worktree}>
          {isAgentWorktree(worktree) ? "Worktree" : "Folder"}{" "}
          {baseName(agentWorktreeOf(worktree) ?? worktree)}
          <Button onClick={() => shownWorktree.set({ root: "" })}>
            Back to {only?.name ?? "the folder"}
          </Button>
        </p>
        <FolderPanel
          key={worktree}
          {...props}
          folder={{ root: worktree, name: baseName(worktree) }}
          heading="Source Control"
        />
      </div>
    );
  }
  // Tested after the worktree, so that an agent's folder can be looked at without an open project.
  // Below this point there is at least one folder.
  if (!only) {
    return (
      <EmptyState icon="git-branch" title="No folder is open">
        <p>Open a project to see and commit its changes.</p>
        <Button icon="folder-open" onClick={() => openFolder().catch(showError)}>
          Open Folder…
        </Button>
      </EmptyState>
    );
  }
  return (
    <div className="scm">
      {folders.length === 1 ? (
        <FolderPanel key={only.root} {...props} folder={only} heading="Source Control" />
      ) : (
        <>
          <h2 className="scm-heading">Source Control</h2>
          {folders.map((folder) => (
            <FolderSection key={folder.root} {...props} folder={folder} />
          ))}
        </>
      )}
    </div>
  );
}

interface FolderProps extends SourceControlPanelProps {
  folder: WorkspaceFolder;
  /**
   * Left out for the folders of a workspace, whose name stands in the Disclosure already.
   */
  heading?: string;
}

function FolderSection(props: FolderProps) {
  // Folding a section unmounts its FolderPanel rather than hiding it, which also ends the watching
  // of that repository. Unfolding mounts a new one.
  const [expanded, setExpanded] = useState(true);
  const { root, name } = props.folder;
  return (
    <section className="scm-folder" aria-label={name}>
      <Disclosure open={expanded} data-tip={root} onClick={() => setExpanded(!expanded)}>
        {name}
      </Disclosure>
      {expanded && <FolderPanel {...props} />}
    </section>
  );
}

function FolderPanel({ folder: { root }, heading, shown, onOpenFile }: FolderProps) {
  // The panels below report a path alone. The root is added here, because the same path may exist
  // in several folders.
  const open = (path: string) => onOpenFile(path, root);
  if (isVirtualRoot(root)) return <VirtualScmPanel root={root} shown={shown} onOpenFile={open} />;
  return <RepositoryPanel root={root} heading={heading} shown={shown} onOpenFile={open} />;
}
