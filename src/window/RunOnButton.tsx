/*
 * Offers the other places to work in: known repositories, a folder, a clone, a remote repository,
 * an SSH host or a cloud run. The button holds the repository list and whether its menu is open,
 * while the dialogs for cloning, connecting and cloud runs live elsewhere and are opened through
 * shared state.
 */
import { useRef, useState } from "react";
import { IconButton } from "../app/controls/Button.tsx";
import { showError } from "../app/notices/notices.ts";
import { useStored } from "../app/useStored.ts";
import { baseName } from "../lib/paths.ts";
import { RunOnMenu } from "../scm/runOn/RunOnMenu.tsx";
import { dismissRepo, listRepos, openFolder, type RepoEntry, selectRepo } from "../services/repos/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../services/workspace/index.ts";
import { showCloudLaunch } from "./CloudRuns.tsx";
import { showRepositoryDialog } from "./RepositoryDialogs.tsx";

/** The way to another place to work in. */
export function RunOnButton({ showHome }: { showHome(): void }) {
  const active = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  const [repos, setRepos] = useState<readonly RepoEntry[]>([]);
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const close = () => setOpen(false);
  // On failure the error is shown and the list stays as it was.
  const read = () => void listRepos().then(setRepos, showError);
  return (
    <>
      <IconButton
        ref={button}
        icon="folder-plus"
        size={14}
        label={active ? `Run Tarnwick anywhere, now in ${baseName(active)}` : "Run Tarnwick anywhere"}
        tip="Run Tarnwick anywhere…"
        aria-haspopup="menu"
        aria-expanded={open}
        active={open}
        onClick={() => {
          if (open) return close();
          // The menu doesn't wait for this. It opens at once with the list of the last time, empty
          // at first, and renders again when the new one arrives.
          read();
          setOpen(true);
        }}
      />
      {open && (
        <RunOnMenu
          anchor={button}
          repos={repos}
          active={active}
          onClose={close}
          onSelectRepo={(path) => {
            selectRepo(path);
            showHome();
          }}
          onCloseRepo={(path) => {
            // The list is a copy in this component's state, so it has to be read again after an
            // entry is dismissed.
            dismissRepo(path);
            read();
          }}
          onOpenFolder={() => void openFolder().catch(showError)}
          onCloneGitHub={() => showRepositoryDialog("clone")}
          onOpenRemote={() => showRepositoryDialog("remote")}
          onConnectSsh={() => showRepositoryDialog("ssh")}
          onRunInCloud={() => showCloudLaunch()}
        />
      )}
    </>
  );
}
