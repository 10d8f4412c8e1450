/*
 * Shows one repository with tabs for code, commits, pull requests and settings, or a single pull
 * request in place of all that. The outer component reads the repository and, if a number was
 * given, that pull request. It mounts the inner one only when the first is there and the second
 * has settled, because the inner one takes its starting tab, branch and pull request from its
 * first props. Changes made further down come back through onChanged, which reloads the
 * repository; a new push time or default branch then renews the branch list.
 */
import { useState } from "react";
import { Tag } from "../../../app/controls/Tag.tsx";
import { BackButton } from "../../../app/suite/BackButton.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../../app/suite/SuiteHeader.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { formatByteSize } from "../../../lib/format/size.ts";
import type { CorePullRequest, CoreRepository } from "../../../lib/hostedGit/records.ts";
import { getCorePull, getCoreRepo, listCoreBranches } from "../../../services/hostedGit/client.ts";
import { coreTimeAgo } from "../coreTimeAgo.ts";
import { CorePullList } from "../pulls/CorePullList.tsx";
import { CorePullPage } from "../pulls/CorePullPage.tsx";
import { CoreCloneCommands } from "./CoreCloneCommands.tsx";
import { CoreCodeBrowser } from "./CoreCodeBrowser.tsx";
import { CoreCommitList } from "./CoreCommitList.tsx";
import { CoreRepoSettings } from "./CoreRepoSettings.tsx";

type Tab = "code" | "commits" | "pulls" | "settings";

interface CoreRepoPageProps {
  id: string;
  /** Number of the pull request to begin with. */
  pull?: number | undefined;
  onBack(): void;
}

export function CoreRepoPage({ id, pull, onBack }: CoreRepoPageProps) {
  const { data: repository, error, reload } = useCloudQuery(["core-repo", id], () => getCoreRepo(id));
  // Without a number this resolves to null with no request. It must be null and not undefined,
  // since the check below takes undefined to mean that the answer is still on its way.
  const first = useCloudQuery(["core-pull", id, pull], async () => (pull ? getCorePull(id, pull) : null));
  // A pull request that can't be read doesn't block the page: it opens on the code tab with the
  // error shown. A missing repository does block it.
  if (repository && (first.data !== undefined || first.error)) {
    return (
      <LoadedRepository
        repository={repository}
        first={first.data ?? null}
        error={error ?? first.error}
        onChanged={reload}
        onBack={onBack}
      />
    );
  }
  return (
    <>
      <BackButton to="All repositories" onClick={onBack} />
      {error ? <SuiteError text={error} /> : <p className="suite-hint">Loading…</p>}
    </>
  );
}

interface LoadedRepositoryProps {
  repository: CoreRepository;
  first: CorePullRequest | null;
  error: string | null;
  onChanged(): Promise<void>;
  onBack(): void;
}

function LoadedRepository({ repository, first, error, onChanged, onBack }: LoadedRepositoryProps) {
  const { id, name, description, default_branch, pushed_at, open_pulls } = repository;
  // The initial value counts on mount only. Starting on the pulls tab means that going back from
  // the first pull request lands on the list of them.
  const [tab, setTab] = useState<Tab>(first ? "pulls" : "code");
  const [chosenRef, setChosenRef] = useState(default_branch);
  // Holds the whole record as it was when opened, not just its number; later changes to the first
  // prop don't reach it. Null shows the tabs.
  const [pull, setPull] = useState(first);
  const branches = useCloudQuery(
    ["core-branches", id, default_branch, pushed_at],
    () => listCoreBranches(id),
    { refreshEvery: false },
  );
  const list = branches.data ?? [];
  // The branch may be gone since it was chosen.
  const isGone = list.length > 0 && !list.some((branch) => branch.name === chosenRef);
  // Worked out on each render and not stored, so the earlier choice counts again if its branch
  // comes back.
  const ref = isGone ? default_branch : chosenRef;

  // This early return has to stay below the hooks, as React needs the same hooks to run on every
  // render.
  if (pull) {
    return (
      <CorePullPage
        repositoryId={id}
        listed={pull}
        onBack={() => setPull(null)}
        onChanged={() => void onChanged()}
      />
    );
  }
  return (
    <>
      <BackButton to="All repositories" onClick={onBack} />
      <SuiteHeader
        title={
          <>
            {name} {repository.archived && <Tag>Archived</Tag>}
          </>
        }
        summary={description}
      />
      <p className="core-chips">
        <span>{formatByteSize(repository.size_bytes)}</span>
        <span>pushed {coreTimeAgo(pushed_at)}</span>
      </p>
      <CoreCloneCommands repository={repository} />
      <SuiteError text={error ?? branches.error} />
      <SuiteTabs
        label="Parts of the repository"
        tabs={[
          ["code", "code"],
          ["commits", "commits"],
          ["pulls", open_pulls > 0 ? `pull requests (${open_pulls})` : "pull requests"],
          ["settings", "settings"],
        ]}
        value={tab}
        onChange={setTab}
      />
      {tab === "code" && (
        <CoreCodeBrowser
          key={ref}
          repository={repository}
          branches={list}
          branch={ref}
          onChooseBranch={setChosenRef}
        />
      )}
      {tab === "commits" && <CoreCommitList repository={repository} branch={ref} />}
      {tab === "pulls" && (
        <CorePullList
          repository={repository}
          branches={list}
          onOpen={setPull}
          onAdded={() => void onChanged()}
        />
      )}
      {tab === "settings" && (
        <CoreRepoSettings repository={repository} branches={list} onChanged={onChanged} onDeleted={onBack} />
      )}
    </>
  );
}
