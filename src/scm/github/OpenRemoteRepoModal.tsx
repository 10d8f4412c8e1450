/*
 * Shows the dialog that opens a GitHub repository for browsing without cloning it. One text field
 * serves two purposes: text that parses as a repository reference is opened directly, while other
 * words start a delayed search whose hits can be opened or forked. Opening, forking and choosing a
 * folder go through `attempt`, which reports and closes only if something was really opened. The
 * user's own repositories are listed as well, or the connect panel if no account is connected.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useAction } from "../../app/useAction.ts";
import { messageOf } from "../../lib/messageOf.ts";
import {
  type GitHubSearchHit,
  githubWebBase,
  openGitHubRemote,
  searchGitHubRepos,
  validateGitHubRepo,
} from "../../services/github/index.ts";
import { emitRepoOpened, forkAndClone, openFolder } from "../../services/repos/index.ts";
import { WhyNotConnected } from "./AccountLine.tsx";
import { GitHubConnectPanel } from "./GitHubConnectPanel.tsx";
import { parseRepoRef } from "./repoRef.ts";
import { useGitHubAccount } from "./useGitHubAccount.ts";
import "./cloneRepo.css";

interface OpenRemoteRepoModalProps {
  onClose(): void;
  /** A repository, or a folder in its place, is open now. */
  onOpened(): void;
}

/**
 * The pause after the last keystroke before a search is sent, in milliseconds.
 */
const TYPING_MS = 350;
/**
 * Further repositories are left out of the list without a note, but can still be found by typing.
 */
const MAX_OWN = 40;
const DESCRIPTION_LENGTH = 40;

/** Opens a repository on GitHub without a clone. */
export function OpenRemoteRepoModal({ onClose, onOpened }: OpenRemoteRepoModalProps) {
  const account = useGitHubAccount();
  // `authed` stays undefined until the status is known. Checks for a missing connection therefore
  // also look at `account.status`.
  const { authed, login = "" } = account.status ?? {};
  const [text, setText] = useState("");
  const { busy, error, run, forget } = useAction();
  const [offersFolder, setOffersFolder] = useState(false);
  const { hits, searching, problem } = useSearch(text, authed);
  // The field has room for one message, and the failure of an action goes before that of the
  // search.
  const trouble = error || problem;

  /** Answers whether something was opened. */
  const attempt = (action: () => Promise<boolean>) =>
    run(async () => {
      // False stands for a cancelled action: no error appears and the dialog stays open for
      // another try. Failures don't get this far, since they are thrown.
      if (!(await action())) return;
      onOpened();
      onClose();
    });
  // The text is parsed, the repository is looked up on GitHub, and only then is it opened. A wrong
  // name therefore ends as an error in the dialog and not as an empty workspace.
  const open = (reference: string) => {
    setOffersFolder(false);
    return attempt(async () => {
      const parts = parseRepoRef(reference);
      if (!parts) throw new Error("Enter owner/repo, a GitHub URL, or owner/repo@branch.");
      const { owner, repo, ref } = parts;
      const found = await validateGitHubRepo(owner, repo, ref);
      if (!found.ok) {
        // The folder is offered only when GitHub gave no such repository or refused it, not for
        // text that couldn't be parsed.
        setOffersFolder(true);
        throw new Error(found.error);
      }
      // The result of opening is passed straight on to whoever listens for opened repositories,
      // before `attempt` closes the dialog.
      emitRepoOpened(openGitHubRemote(owner, repo, ref));
      return true;
    });
  };
  const fork = (name: string) =>
    attempt(async () => {
      const result = await forkAndClone(name);
      // Cancelling, as in the clone dialog, is no error; the false returned below keeps this
      // dialog open.
      if (!result.ok && result.error !== "cancelled") throw new Error(result.error || "Fork failed.");
      return result.ok;
    });
  // Forking one's own repository makes no sense, so the owner is compared with the login, ignoring
  // case. For the login "octo", "Octo/site" gets no button and "other/site" does.
  const canFork = (name: string) => authed && name.split("/", 1)[0]?.toLowerCase() !== login.toLowerCase();
  const own = account.repos.slice(0, MAX_OWN);
  return (
    <Modal
      title="Open Remote Repository"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button variant="primary" disabled={busy} onClick={() => void open(text)}>
            {busy ? "Opening…" : "Open"}
          </Button>
        </>
      }
    >
      <div className="clone">
        <p className="clone-hint">
          Browse a GitHub repository’s files directly — no clone, no disk. Edits commit straight to the branch
          via the GitHub API.
        </p>
        <TextField
          data-autofocus
          aria-label="Repository"
          placeholder={`owner/repo · ${githubWebBase()}/owner/repo · owner/repo@branch`}
          value={text}
          error={trouble && <LinkedText text={trouble} own />}
          onChange={(event) => {
            // A message about the former text would mislead once the text has changed, so the
            // error and the folder offer go with it.
            setText(event.target.value);
            forget();
            setOffersFolder(false);
          }}
          onKeyDown={(event) => event.key === "Enter" && void open(text)}
        />
        {offersFolder && (
          <Button
            icon="folder"
            disabled={busy}
            onClick={() => void attempt(async () => (await openFolder()) !== null)}
          >
            Open a local folder instead…
          </Button>
        )}
        {(searching || hits.length > 0) && (
          <section className="clone-repos" aria-label="Search results">
            <h3>{searching ? "Searching…" : "Search results"}</h3>
            {hits.map(({ nameWithOwner, description, isPrivate }) => (
              <div key={nameWithOwner} className="clone-hit">
                <RepoButton
                  name={nameWithOwner}
                  isPrivate={isPrivate}
                  tip={description || nameWithOwner}
                  detail={description?.slice(0, DESCRIPTION_LENGTH)}
                  disabled={busy}
                  onClick={() => void open(nameWithOwner)}
                />
                {canFork(nameWithOwner) && (
                  <Button
                    icon="git-branch"
                    disabled={busy}
                    data-tip="Fork & clone to your account"
                    onClick={() => void fork(nameWithOwner)}
                  >
                    Fork & clone
                  </Button>
                )}
              </div>
            ))}
          </section>
        )}
        {authed && own.length > 0 && (
          <section className="clone-repos" aria-label="Your repositories">
            <h3>Your repositories</h3>
            {own.map(({ nameWithOwner, isPrivate }) => (
              <RepoButton
                key={nameWithOwner}
                name={nameWithOwner}
                isPrivate={isPrivate}
                tip={nameWithOwner}
                disabled={busy}
                onClick={() => void open(nameWithOwner)}
              />
            ))}
          </section>
        )}
        {account.status?.ended && <WhyNotConnected status={account.status} />}
        {account.status && !authed && <GitHubConnectPanel onConnected={account.reload} />}
      </div>
    </Modal>
  );
}

interface RepoButtonProps {
  name: string;
  isPrivate: boolean;
  /**
   * Shown on hover. Search hits put the whole description here, as `detail` holds only its first
   * 40 characters.
   */
  tip: string;
  detail?: string | undefined;
  disabled: boolean;
  onClick(): void;
}

const RepoButton = ({ name, isPrivate, tip, detail, disabled, onClick }: RepoButtonProps) => (
  <button type="button" className="menu-row" disabled={disabled} data-tip={tip} onClick={onClick}>
    <Icon name={isPrivate ? "lock" : "github"} size={14} />
    <span className="menu-row-label">
      {name} {isPrivate && <span className="new-badge">private</span>}
    </span>
    {detail && <small>{detail}</small>}
  </button>
);

/** Searches for words, once the user has stopped typing; a full name needs no search. */
function useSearch(
  text: string,
  authed: boolean | undefined,
): { hits: GitHubSearchHit[]; searching: boolean; problem: string } {
  const [problem, setProblem] = useState("");
  const [hits, setHits] = useState<GitHubSearchHit[]>([]);
  const [searching, setSearching] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever has just connected may find more
  useEffect(() => {
    // Each change of the text starts this effect anew, after the cleanup of the last one. Old hits
    // stay visible under “Searching…” until the new answer replaces them.
    const query = text.trim();
    setProblem("");
    // Both an empty field and a full reference such as "owner/repo" clear the results. A pending
    // search was already stopped by the cleanup, so nothing can fill them again.
    if (!query || parseRepoRef(query)) {
      setHits([]);
      setSearching(false);
      return;
    }
    // Belongs to this run of the effect alone, so a later run can't bring an outdated answer back
    // to life.
    let left = false;
    // Set before the delay, so the heading says “Searching…” while the user is still typing.
    setSearching(true);
    const timer = setTimeout(async () => {
      // Carries the message out of the `catch`, which itself answers with an empty list. Failure
      // and success then share the same path below, and a failure clears the old hits.
      let reason = "";
      const found = await searchGitHubRepos(query).catch((failure: unknown) => {
        reason = messageOf(failure);
        return [];
      });
      // Answers can arrive out of order. If "rea" is answered after the text became "react", its
      // hits are dropped here.
      if (left) return;
      setProblem(reason);
      setHits(found);
      setSearching(false);
    }, TYPING_MS);
    return () => {
      left = true;
      // Stops a search that hasn't been sent yet; one already on its way is only ignored through
      // `left`.
      clearTimeout(timer);
    };
  }, [text, authed]);
  return { hits, searching, problem };
}
