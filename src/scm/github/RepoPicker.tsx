/*
 * Lists the connected account's repositories, filters them as the user types and reports the one
 * that is clicked. The list comes loaded from `account`, so the search runs over what is in memory
 * and asks GitHub for nothing. Rows are rendered up to a count that grows, and the messages for
 * loading, errors, missing grants and no matches take their place where they apply.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import { formatRelativeTime } from "../../lib/format/time.ts";
import { githubAppLinks, MAX_REPOS } from "../../services/github/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import type { GitHubAccount } from "./useGitHubAccount.ts";

interface RepoPickerProps {
  account: GitHubAccount;
  /** Connected by the application's own token, which sees only what it was granted. */
  viaApp: boolean;
  /** What is being cloned. */
  target: string | null;
  /**
   * Gets the full "owner/repo" name, the same string that `target` must hold for the row to say
   * “Cloning…”.
   */
  onPick(nameWithOwner: string): void;
}

export function RepoPicker({ account, viaApp, target, onPick }: RepoPickerProps) {
  // `loading` can be true while `repos` still has entries, as during a reload. The rows then stay,
  // and the loading text appears only for an empty list.
  const { repos, loading, error } = account;
  const [search, setSearch] = useState("");
  // An empty query is contained in each name, so a blank field shows the whole list.
  const query = search.trim().toLowerCase();
  // Names and descriptions are lowered like the query: "API" finds "octo/my-api". A repository
  // without a description is matched by its name alone.
  const found = repos.filter(
    ({ nameWithOwner, description }) =>
      nameWithOwner.toLowerCase().includes(query) || description?.toLowerCase().includes(query),
  );
  // `end` is attached to the “…” element behind the last row. With a count of 60 and 100 matches,
  // that element is present; once the count reaches 100 it goes, and the note about the limit may
  // appear instead.
  const [count, end] = useGrowingCount(found.length, 60);
  return (
    <>
      <TextField
        icon="search"
        data-autofocus
        aria-label="Search repositories"
        placeholder="Search your repositories…"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      <div className="clone-repos">
        {loading && repos.length === 0 && <p>Loading repositories…</p>}
        {error && (
          <p role="alert">
            <LinkedText text={error} own />
          </p>
        )}
        {!loading &&
          !error &&
          found.length === 0 &&
          (viaApp && repos.length === 0 ? (
            <NothingGranted onRefresh={account.reload} />
          ) : (
            <p>No repositories match.</p>
          ))}
        {found.slice(0, count).map(({ nameWithOwner, description, isPrivate, updatedAt }) => (
          <button
            key={nameWithOwner}
            type="button"
            className="clone-repo"
            disabled={target !== null}
            data-tip={`Clone ${nameWithOwner}`}
            onClick={() => onPick(nameWithOwner)}
          >
            <Icon name={isPrivate ? "lock" : "github"} size={15} />
            <span>
              <strong>{nameWithOwner}</strong>
              {isPrivate && <span className="new-badge">private</span>}
              {description && <small>{description}</small>}
            </span>
            <small>{target === nameWithOwner ? "Cloning…" : formatRelativeTime(updatedAt)}</small>
          </button>
        ))}
        {count < found.length && <div ref={end}>…</div>}
        {count >= found.length && repos.length >= MAX_REPOS && (
          <p>These are {repos.length} of your repositories. Others open by “Paste a URL instead”.</p>
        )}
      </div>
    </>
  );
}

function NothingGranted({ onRefresh }: { onRefresh(): Promise<void> }) {
  // Without links to the app only Refresh is offered. It reads the account again, so repositories
  // granted in the meantime can appear.
  const links = githubAppLinks();
  return (
    <div className="gh-connect-box">
      <strong>No repositories granted yet.</strong>
      <p>Choose which repositories the Tarnwick App can access — one repo, several, or all of them.</p>
      <div className="gh-connect-actions">
        {links && (
          <Button icon="github" onClick={() => void openExternalUrl(links.install)}>
            Grant repository access
          </Button>
        )}
        <Button onClick={() => void onRefresh()}>Refresh</Button>
      </div>
    </div>
  );
}
