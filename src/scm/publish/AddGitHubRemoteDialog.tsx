/*
 * Connects the folder to an existing GitHub repository, by a typed URL or by a pick from the
 * user's own list. Both ways end in connect, which runs connectRemote through the repository and
 * closes the dialog on success. The list is read once when the dialog opens, and a failure there
 * leaves the URL field usable. Errors of the connecting itself arrive as the note in the
 * repository's state.
 */
import { type FormEvent, useEffect, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { messageOf } from "../../lib/messageOf.ts";
import { connectRemote } from "../../services/git/publish.ts";
import { type GitHubRepo, githubWebBase, listGitHubRepos } from "../../services/github/index.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import "./publish.css";

/**
 * Caps the rows drawn, not the search: the filter runs over the whole list first, so a repository
 * in place 250 can still be found by typing its name.
 */
const MAX_SHOWN = 100;

/** Attaches the folder to a repository that GitHub has already. */
export function AddGitHubRemoteDialog({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { busy, note } = useRepositoryState(repository);
  const [url, setUrl] = useState("");
  const [filter, setFilter] = useState("");
  // Null until the list has been read, which is different from an empty list: the first shows
  // “Loading”, the second “No repositories found”.
  const [repos, setRepos] = useState<GitHubRepo[] | null>(null);
  /** Why there is no list, or not all of it. */
  const [problem, setProblem] = useState("");
  // Ties the submit button to the form, because the button sits in the footer, outside the form
  // element.
  const form = useId();
  useEffect(() => {
    // Set by the cleanup, so that an answer that comes after the dialog has closed changes no
    // state.
    let left = false;
    listGitHubRepos().then(
      ({ repos: found, missing }) => {
        if (left) return;
        setRepos(found);
        // A list may arrive together with a reason why it is incomplete; then the reason and the
        // rows are both shown.
        setProblem(missing);
      },
      (error: unknown) => !left && setProblem(messageOf(error)),
    );
    return () => {
      left = true;
    };
  }, []);

  const connect = async (address: string) => {
    // Guards the typed address, which may be blank. Rows of the list pass their page address with
    // “.git” added.
    if (!address.trim()) return;
    const texts = { working: "Connecting to GitHub…", done: (output: string) => output };
    const { ok } = await repository.run(() => connectRemote(address, repository.root), {
      ...texts,
      files: [],
    });
    // After a failure the dialog stays, with the note telling why and the typed URL kept for
    // another try.
    if (ok) onClose();
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void connect(url);
  };
  const query = filter.trim().toLowerCase();
  // Matches anywhere in “owner/name”, whatever the case: “ Ada ” becomes “ada” and finds
  // “ada/fresh” as well as “canada/maps”. An empty query matches everything.
  const shown = repos?.filter(({ nameWithOwner }) => nameWithOwner.toLowerCase().includes(query));
  return (
    <Modal
      title="Add a GitHub remote"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form={form} variant="primary" busy={busy} disabled={!url.trim()}>
            Add Remote
          </Button>
        </>
      }
    >
      <form id={form} className="publish" onSubmit={submit}>
        <TextField
          aria-label="Repository URL"
          placeholder={`Repository URL (${githubWebBase()}/owner/repo.git)`}
          value={url}
          onChange={(event) => setUrl(event.target.value)}
        />
        <p>or pick one of your repositories</p>
        <TextField
          icon="search"
          aria-label="Filter repositories"
          placeholder="Filter repositories…"
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
      </form>
      <div className="publish-repos">
        {problem && <p role="alert">{problem}</p>}
        {!repos && !problem && <p>Loading repositories…</p>}
        {repos?.length === 0 && !problem && <p>No repositories found. Paste a URL above instead.</p>}
        {shown?.slice(0, MAX_SHOWN).map(({ nameWithOwner, isPrivate, url: page }) => (
          <button
            key={nameWithOwner}
            type="button"
            className="menu-row"
            disabled={busy}
            data-tip={`Connect origin → ${nameWithOwner}`}
            onClick={() => void connect(`${page}.git`)}
          >
            <Icon name={isPrivate ? "lock" : "book"} size={14} />
            <span className="menu-row-label">{nameWithOwner}</span>
          </button>
        ))}
      </div>
      <NoteLine note={note} />
    </Modal>
  );
}
