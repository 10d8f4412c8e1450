/*
 * Shows a repository's open pull requests beside the selected one. `PullRequestsMode` holds the
 * filter, the list and the selected number; `useLoadedPullRequest` turns that number into the full
 * data and hands back a function to read it again. The list is read at the start, then on Enter,
 * on a retry or when the detail view reports a change, but not while typing. Failures are kept in
 * the same state as the data, so list and detail each show their own notice.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { TextField } from "../../app/controls/TextField.tsx";
import { listPullRequests, type PullRequestSummary } from "../../services/git/pullRequests.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { type LoadedPullRequest, loadPullRequest } from "./loadPullRequest.ts";
import { Failure, MoreOnGitHub, NotRead } from "./NotRead.tsx";
import { PullRequestDetailView } from "./PullRequestDetailView.tsx";
import { inWords } from "./reviews.ts";

export function PullRequestsMode({ root, first }: { root: string; first: number | undefined }) {
  const [query, setQuery] = useState(() => loadSettings().prQuery);
  const [list, setList] = useState<PullRequestSummary[] | Failure | null>(null);
  // `first` counts only at the first render; after that clicks decide, or the list when nothing is
  // selected.
  const [selected, setSelected] = useState(first);
  const [loaded, reload] = useLoadedPullRequest(selected, root);
  // The filter comes as an argument and not from state, so typing doesn't make a new `loadList`
  // and set off the effect below.
  const loadList = useCallback(
    async (search: string) => {
      const found = await listPullRequests("open", search, root).catch((error) => new Failure(error));
      setList(found);
      // An existing choice stays: with 12 selected, a list that starts with 15 changes nothing,
      // even if 12 isn't in it.
      if (!(found instanceof Failure)) setSelected((now) => now ?? found[0]?.number);
    },
    [root],
  );
  // `void` makes the effect return undefined; React would take a returned promise for a cleanup
  // function.
  useEffect(() => void loadList(loadSettings().prQuery), [loadList]);

  return (
    <>
      <div className="prs-list">
        <TextField
          icon="search"
          aria-label="Filter pull requests"
          placeholder="Filter (gh search syntax, e.g. author:me)…"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={(event) => event.key === "Enter" && void loadList(query)}
        />
        <div className="prs-rows">
          {!list && <p>Loading…</p>}
          {list instanceof Failure ? (
            <NotRead failure={list} onRetry={() => void loadList(query)} />
          ) : (
            list?.map((summary) => (
              <SummaryRow
                key={summary.number}
                summary={summary}
                selected={summary.number === selected}
                onSelect={() => setSelected(summary.number)}
              />
            ))
          )}
          {Array.isArray(list) && list.length === 0 && <p>No open pull requests.</p>}
          {Array.isArray(list) && <MoreOnGitHub list={list} />}
        </div>
      </div>
      {loaded instanceof Failure ? (
        <NotRead failure={loaded} onRetry={() => void reload()} />
      ) : loaded && loaded !== "loading" ? (
        <PullRequestDetailView
          key={loaded.detail.number}
          pullRequest={loaded}
          onChanged={reload}
          onListChanged={() => void loadList(query)}
        />
      ) : (
        <p className="prs-none">{loaded ? "Loading…" : "Select a pull request."}</p>
      )}
    </>
  );
}

/**
 * Null means that nothing is selected. `"loading"` stands only for the first reading of a
 * selection, as a reload keeps what is shown.
 */
type Loaded = LoadedPullRequest | Failure | "loading" | null;

/** What belongs to an earlier selection is never shown. */
function useLoadedPullRequest(number: number | undefined, root: string): [Loaded, () => Promise<void>] {
  const [loaded, setLoaded] = useState<Loaded>(null);
  const turn = useRef(0);
  const load = useCallback(async () => {
    // If a reload of 7 holds turn 3 and the user selects 8, the cleanup raises the counter to 4
    // and the new load to 5, so the late answer for 7 is dropped.
    const mine = ++turn.current;
    const next =
      number === undefined
        ? null
        : await loadPullRequest(number, root).catch((error: unknown) => new Failure(error));
    if (mine !== turn.current) return;
    // While it can't be read again, what the user is writing stays, and what their last action came to.
    const keeps = (now: Loaded) => next instanceof Failure && now !== "loading" && now !== null;
    // The updater form sees the state at the moment of the answer, not the one from when the
    // request began.
    setLoaded((now) => (keeps(now) ? now : next));
  }, [number, root]);
  useEffect(() => {
    // Done here and not in `load`, so a reload after an action leaves the detail view mounted.
    setLoaded(number === undefined ? null : "loading");
    void load();
    return () => {
      // Makes a request still under way stale, on a new selection as well as on unmount.
      turn.current++;
    };
  }, [number, load]);
  return [loaded, load];
}

interface SummaryRowProps {
  summary: PullRequestSummary;
  selected: boolean;
  onSelect(): void;
}

const SummaryRow = ({ summary, selected, onSelect }: SummaryRowProps) => (
  <button type="button" className="prs-row" aria-current={selected || undefined} onClick={onSelect}>
    <span className="prs-title">
      {summary.isDraft && <span className="prs-badge">Draft</span>}#{summary.number} {summary.title}
    </span>
    <small>
      {summary.author} · {summary.headRef} → {summary.baseRef}
      {summary.reviewDecision && ` · ${inWords(summary.reviewDecision)}`}
    </small>
  </button>
);
