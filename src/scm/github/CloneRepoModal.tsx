/*
 * Shows the dialog that clones a repository from the account's list or from a typed address, or
 * opens a folder that is already there. These ways all run through `attempt`, so they share one
 * busy state, one error line and one success callback. Two flags, `byUrl` and `connectsApp`,
 * together with the account's status decide which body is visible: the picker, the address field
 * or the connect panel. Whatever changes the connection ends with `account.reload`, which brings
 * the new status and repositories into the same view.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { disconnectGitHub, githubWebBase, isPersonalGitHubToken } from "../../services/github/index.ts";
import { type CloneResult, cloneFromUrl, cloneGitHubRepo, openFolder } from "../../services/repos/index.ts";
import { AccountLine } from "./AccountLine.tsx";
import { GitHubConnectPanel } from "./GitHubConnectPanel.tsx";
import { RepoPicker } from "./RepoPicker.tsx";
import { useGitHubAccount } from "./useGitHubAccount.ts";
import "./cloneRepo.css";

interface CloneRepoModalProps {
  onClose(): void;
  /** The folder is open now. */
  onCloned(path: string): void;
}

/**
 * Takes the place of a repository name in `target` while a folder is being opened. The NUL
 * character can't occur in an `owner/repo` name, so the picker doesn't mark a row as cloning for
 * it.
 */
const LOCAL_FOLDER = "\0folder";

/** Brings a repository onto this computer. */
export function CloneRepoModal({ onClose, onCloned }: CloneRepoModalProps) {
  const account = useGitHubAccount();
  const [byUrl, setByUrl] = useState(false);
  const [connectsApp, setConnectsApp] = useState(false);
  // Null until the user types, so that an untouched field follows `urlStart` when the host
  // changes.
  const [typedUrl, setUrl] = useState<string | null>(null);
  /** Another host may be connected while the dialog is open. */
  const urlStart = `${githubWebBase()}/`;
  // Only null falls back to the beginning. A field that the user has emptied holds "" and stays
  // empty.
  const url = typedUrl ?? urlStart;
  const [branch, setBranch] = useState("");
  const [shallow, setShallow] = useState(false);
  // `target` is the name that `attempt` hands to `run`: a repository, an address or
  // `LOCAL_FOLDER`. It tells the buttons and rows which of them is at work.
  const { busy, doing: target, error, run, forget } = useAction();
  // While the status is still unknown `authed` counts as false, but the connect panel also waits
  // for `account.status` and so doesn't flash up during loading.
  const { authed = false, viaApp } = account.status ?? {};
  useReloadOnFocus(authed, account.reload);

  // An action ends in one of three ways. Success reports the path, null or "cancelled" leaves the
  // dialog as it was without an error, and anything else is thrown so that `run` can turn it into
  // `error`.
  const attempt = (name: string, action: () => Promise<CloneResult | null>) =>
    run(async () => {
      const result = await action();
      if (result?.ok) onCloned(result.path);
      else if (result && result.error !== "cancelled") throw new Error(result.error || "Clone failed.");
    }, name);
  // The fields for these options are only rendered for a connected account, so without one nothing
  // is passed. Typing " dev " with the box ticked gives branch "dev" and depth 1; a blank branch
  // becomes undefined and leaves the choice to the clone.
  const options = authed ? { branch: branch.trim() || undefined, depth: shallow ? 1 : undefined } : {};
  // The prefilled beginning counts as no address: with "owner/repo" still missing behind it, the
  // Clone button stays disabled.
  const isUrlReady = url.trim() !== "" && url.trim() !== urlStart;
  // The Enter key gets here without passing the disabled button, so readiness is checked again.
  const cloneUrl = () => isUrlReady && attempt(url, () => cloneFromUrl(url.trim(), options));
  const openLocal = () =>
    attempt(LOCAL_FOLDER, async () => {
      // No path means that no folder was chosen, which `attempt` treats like a cancelled clone.
      const path = await openFolder();
      return path ? { ok: true, path } : null;
    });
  const disconnect = async () => {
    await disconnectGitHub();
    // Without this the dialog would go on showing the account and its repositories after the
    // connection is gone.
    await account.reload();
  };
  // The picker, the address field and the connect panel exclude one another. A connected user who
  // asks for the app sees the connect panel in place of the list.
  const showsPicker = authed && !byUrl && !connectsApp;
  return (
    <Modal
      title="Clone a repository"
      width={560}
      onClose={() => !busy && onClose()}
      footer={
        <>
          {authed && !connectsApp && (
            <Button
              variant="quiet"
              className="clone-switch"
              disabled={busy}
              onClick={() => {
                setByUrl(!byUrl);
                // An error from one way of cloning would otherwise stay visible under the other.
                forget();
              }}
            >
              {byUrl ? "← Pick from my repos" : "Paste a URL instead"}
            </Button>
          )}
          <Button
            disabled={busy}
            data-tip="Already have this repo on your machine? Open the existing folder instead of cloning"
            onClick={() => void openLocal()}
          >
            {target === LOCAL_FOLDER ? "Opening…" : "Open a local folder"}
          </Button>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          {byUrl && (
            <Button variant="primary" disabled={busy || !isUrlReady} onClick={() => void cloneUrl()}>
              {busy ? "Cloning…" : "Clone"}
            </Button>
          )}
        </>
      }
    >
      <div className="clone">
        {account.status && (
          <AccountLine
            status={account.status}
            disabled={busy}
            onUseApp={() => setConnectsApp(true)}
            onDisconnect={() => void disconnect()}
          />
        )}
        {account.status && (!authed || connectsApp) && !byUrl && (
          <GitHubConnectPanel
            onConnected={() => {
              // The flag has to be reset, or a user who came here by “Use Tarnwick App” would stay
              // on the connect panel. The promise of the reload is returned because the device
              // flow and the token form wait for it.
              setConnectsApp(false);
              return account.reload();
            }}
            footer={
              authed ? (
                <Button variant="quiet" onClick={() => setConnectsApp(false)}>
                  ← Back to my repositories
                </Button>
              ) : (
                <Button variant="quiet" onClick={() => setByUrl(true)}>
                  Or paste a clone URL
                </Button>
              )
            }
          />
        )}
        {showsPicker && (
          <RepoPicker
            account={account}
            viaApp={(viaApp && !isPersonalGitHubToken()) ?? false}
            target={target}
            onPick={(name) => void attempt(name, () => cloneGitHubRepo(name, options))}
          />
        )}
        {byUrl && (
          <>
            {!authed && (
              <Button variant="quiet" disabled={busy} onClick={() => setByUrl(false)}>
                ← Back
              </Button>
            )}
            <TextField
              label="Repository URL (https or ssh)"
              autoFocus
              placeholder={`${urlStart}owner/repo`}
              hint="You'll be asked to choose a destination folder to clone into."
              disabled={busy}
              value={url}
              // A whole address takes the place of its beginning.
              onFocus={(event) => event.target.select()}
              onChange={(event) => setUrl(event.target.value)}
              onKeyDown={(event) => event.key === "Enter" && void cloneUrl()}
            />
          </>
        )}
        <NoteLine note={error ? failureNote(error) : null} />
        {authed && !connectsApp && (
          <div className="clone-options">
            <TextField
              aria-label="Branch"
              placeholder="Branch (default)"
              disabled={busy}
              value={branch}
              onChange={(event) => setBranch(event.target.value)}
            />
            <label>
              <input
                type="checkbox"
                checked={shallow}
                disabled={busy}
                onChange={(event) => setShallow(event.target.checked)}
              />
              Shallow clone (depth 1)
            </label>
          </div>
        )}
      </div>
    </Modal>
  );
}

/** Repositories that the user has granted in the browser show up on return. */
function useReloadOnFocus(active: boolean, reload: () => Promise<void>): void {
  // The listener exists only while an account is connected. A `reload` with a new identity on each
  // render would remove and add it each time, so the hook relies on the caller passing a stable
  // function.
  useEffect(() => {
    if (!active) return;
    const onFocus = () => void reload();
    window.addEventListener("focus", onFocus);
    return () => window.removeEventListener("focus", onFocus);
  }, [active, reload]);
}
