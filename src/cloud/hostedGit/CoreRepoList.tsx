/*
 * Lists the hosted repositories, narrows them by the typed filter and leads to the other screens.
 * The loaded list and the switch for archived ones belong to the parent; only the filter and
 * whether the form for a new repository is open are kept here. Filtering works on the loaded list
 * at each render and sends no request. A newly created repository is not put into the list: it is
 * opened at once, just as a click on its row would do.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import type { CloudQuery } from "../../app/useCloudQuery.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import type { CoreRepository } from "../../lib/hostedGit/records.ts";
import { CoreNewRepoForm } from "./CoreNewRepoForm.tsx";
import { coreTimeAgo } from "./coreTimeAgo.ts";

/**
 * `showsArchived` is the parent's because it changes what is requested, unlike the filter, which
 * only hides rows.
 */
interface CoreRepoListProps {
  repositories: CloudQuery<CoreRepository[]>;
  showsArchived: boolean;
  onShowArchived(shows: boolean): void;
  onOpen(id: string): void;
  onSearch(): void;
  onSshKeys(): void;
  onCloudServices(): void;
}

export function CoreRepoList(props: CoreRepoListProps) {
  const { repositories, showsArchived, onShowArchived, onOpen, onSearch, onSshKeys, onCloudServices } = props;
  const { data: all, error, busy, reload } = repositories;
  const [isCreating, setCreating] = useState(false);
  const [filter, setFilter] = useState("");
  // A filter of nothing but spaces becomes an empty text, which every name includes, so all rows
  // stay. It also decides which message an empty list gets: no match, or no repositories yet.
  const words = filter.trim().toLowerCase();
  // The filter is looked for as one piece and without regard to case: “MENTS-a” finds
  // “payments-api”, but “pay api” does not. `shown` stays undefined until there is a list, so “No
  // repositories yet.” can't appear while the first one is loading or after it has failed.
  const shown = all?.filter(({ name, slug, description }) =>
    [name, slug, description ?? ""].some((text) => text.toLowerCase().includes(words)),
  );
  return (
    <>
      <SuiteHeader
        title="Core"
        summary="Repositories hosted here. Clone them, push to them, and review the result without leaving the editor."
      >
        <Button icon="search" onClick={onSearch}>
          Search code
        </Button>
        <Button icon="lock" onClick={onSshKeys}>
          SSH keys
        </Button>
        <Button icon="cloud" onClick={onCloudServices}>
          Cloud services
        </Button>
        <Button icon="refresh" disabled={busy} onClick={() => void reload()}>
          Refresh
        </Button>
        <Button
          variant="primary"
          icon="plus"
          aria-expanded={isCreating}
          onClick={() => setCreating(!isCreating)}
        >
          New repository
        </Button>
      </SuiteHeader>
      {isCreating && (
        <CoreNewRepoForm onCreated={({ id }) => onOpen(id)} onCancel={() => setCreating(false)} />
      )}
      <div className="suite-bar core-bar">
        <TextField
          icon="search"
          aria-label="Filter repositories"
          placeholder="Filter repositories"
          value={filter}
          onChange={({ target }) => setFilter(target.value)}
        />
        <CheckField checked={showsArchived} onChange={onShowArchived}>
          Show archived
        </CheckField>
      </div>
      <SuiteError text={error} />
      {!shown && busy && <p className="suite-hint">Loading repositories…</p>}
      {shown?.length === 0 &&
        (words ? (
          <EmptyState icon="folder" title="No repository matches that filter." />
        ) : (
          <EmptyState icon="folder" title="No repositories yet.">
            <p>Create one, then push an existing project to it.</p>
          </EmptyState>
        ))}
      {shown && shown.length > 0 && (
        <ul className="core-list">
          {shown.map((repository) => (
            <li key={repository.id}>
              <RepositoryRow repository={repository} onOpen={() => onOpen(repository.id)} />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * The whole row is one button, so it holds spans only, as block elements are not allowed inside a
 * button. The count of pull requests is compared with 0 because React would print a bare 0.
 * `pushed_at` may be null or missing, and `coreTimeAgo` has to cope with that.
 */
const RepositoryRow = ({ repository, onOpen }: { repository: CoreRepository; onOpen(): void }) => (
  <button type="button" className="core-row" onClick={onOpen}>
    <Icon name="folder" size={15} />
    <span className="core-row-text">
      <span className="core-row-title">
        <strong>{repository.name}</strong>
        {repository.archived && <Tag>Archived</Tag>}
        {repository.empty && <Tag>Empty</Tag>}
      </span>
      {repository.description && <span className="core-row-more">{repository.description}</span>}
      <span className="core-chips">
        <span>
          <Icon name="git-branch" size={12} />
          {repository.default_branch}
        </span>
        {repository.open_pulls > 0 && (
          <span data-tip="Open pull requests">
            <Icon name="git-pull-request" size={12} />
            {repository.open_pulls}
          </span>
        )}
        <span>{formatByteSize(repository.size_bytes)}</span>
        <span>pushed {coreTimeAgo(repository.pushed_at)}</span>
      </span>
    </span>
  </button>
);
