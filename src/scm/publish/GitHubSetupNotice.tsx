/*
 * Offers to connect GitHub, or to publish once it is connected, for a repository without a remote.
 * The outer component decides whether the offer is shown and holds which dialog is open; the inner
 * one finds out about the connection and draws notice and dialogs. The split lets the dialog's
 * state take part in the decision: an open dialog keeps everything mounted though a remote has
 * appeared meanwhile.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { getRepoName } from "../../services/git/status.ts";
import { getGitHubAuthStatus } from "../../services/github/index.ts";
import { onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { GitHubConnectPanel } from "../github/GitHubConnectPanel.tsx";
import { Notice } from "../panel/Notice.tsx";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { AddGitHubRemoteDialog } from "./AddGitHubRemoteDialog.tsx";
import { PublishToGitHubDialog } from "./PublishToGitHubDialog.tsx";

/**
 * Only the publish dialog needs data to open, so the name is part of that variant and can't be
 * forgotten.
 */
type Open = { name: "connect" | "remote" } | { name: "publish"; repoName: string };

/** Offers a home on GitHub to a repository that exists on this computer only. */
export function GitHubSetupNotice({ repository }: RepositoryProps) {
  const { remote, status } = useRepositoryState(repository);
  const [dismissed, setDismissed] = useState(false);
  const [open, setOpen] = useState<Open | null>(null);
  // Where only the push was refused, there is a remote by now, but the dialog isn't done.
  if ((remote && !open) || dismissed || !status) return null;
  return (
    <SetupNotice repository={repository} open={open} onOpen={setOpen} onDismiss={() => setDismissed(true)} />
  );
}

interface SetupNoticeProps extends RepositoryProps {
  /**
   * Held by the parent, whose condition for showing anything depends on it.
   */
  open: Open | null;
  onOpen(dialog: Open | null): void;
  onDismiss(): void;
}

function SetupNotice({ repository, open, onOpen, onDismiss }: SetupNoticeProps) {
  const { busy } = useRepositoryState(repository);
  // Null until the first answer. The connect notice is then drawn as pending, which holds the
  // space; true changes it to the publish notice.
  const [connected, setConnected] = useState<boolean | null>(null);
  useEffect(() => {
    // Answers under way can't be called back, so a late one is ignored after the unmount instead.
    let left = false;
    const look = () => void getGitHubAuthStatus().then(({ authed }) => !left && setConnected(authed));
    look();
    // The user may have connected elsewhere.
    window.addEventListener("focus", look);
    // The sign-in state is read again when the workspace's root changes, besides the first look
    // and each return to the window.
    const stop = onWorkspaceRootChanged(look);
    return () => {
      left = true;
      window.removeEventListener("focus", look);
      stop();
    };
  }, []);

  const close = () => onOpen(null);
  // The name is fetched before the dialog opens, because the dialog copies it into its own state
  // at the first render and wouldn't follow a later value.
  const publish = async () => onOpen({ name: "publish", repoName: await getRepoName(repository.root) });
  return (
    <>
      {connected ? (
        <Notice
          icon="github"
          title="Publish to GitHub"
          action="Publish to GitHub"
          busy={busy}
          onAction={() => void publish()}
          onDismiss={onDismiss}
          more={
            <Button variant="quiet" disabled={busy} onClick={() => onOpen({ name: "remote" })}>
              Add an existing remote…
            </Button>
          }
        >
          Publish this repository to GitHub to back it up, sync, and open pull requests without leaving the
          editor.
        </Notice>
      ) : (
        <Notice
          icon="github"
          title="Connect GitHub"
          action="Connect GitHub"
          busy={busy}
          pending={connected === null}
          onAction={() => onOpen({ name: "connect" })}
          onDismiss={onDismiss}
        >
          Connect GitHub to publish this repository, push changes, and manage pull requests from the editor.
        </Notice>
      )}
      {open?.name === "connect" && (
        <Modal title="Connect GitHub" onClose={close}>
          <GitHubConnectPanel
            onConnected={() => {
              // Taken from the panel's word, without another look, so the publish notice is there
              // as soon as the dialog closes.
              setConnected(true);
              close();
            }}
          />
        </Modal>
      )}
      {open?.name === "publish" && (
        <PublishToGitHubDialog repository={repository} name={open.repoName} onClose={close} />
      )}
      {open?.name === "remote" && <AddGitHubRemoteDialog repository={repository} onClose={close} />}
    </>
  );
}
