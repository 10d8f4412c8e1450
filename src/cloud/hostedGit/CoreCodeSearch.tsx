/*
 * Searches the code of the hosted repositories and lists the lines that match. Submitting the form
 * sends the trimmed text to the service, and the answer is kept together with the query it belongs
 * to. The hits are then cut into runs of the same repository, and each run gets a heading with a
 * button that hands the repository's id to `onOpen`.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { useAction } from "../../app/useAction.ts";
import type { CoreSearchHit, CoreSearchResult } from "../../lib/hostedGit/records.ts";
import { searchCoreCode } from "../../services/hostedGit/client.ts";

/**
 * Compared with the trimmed text, so “ a ” counts as 1 and is not sent, while “ab” is.
 */
const SHORTEST = 2;

/**
 * Keeps the query with its answer, since the field may already hold other text by the time the
 * summary is drawn.
 */
interface Found extends CoreSearchResult {
  query: string;
}

export function CoreCodeSearch({ onOpen }: { onOpen(repositoryId: string): void }) {
  const [text, setText] = useState("");
  const [found, setFound] = useState<Found | null>(null);
  const { busy, error, run } = useAction();
  const query = text.trim();
  const search = () =>
    run(async () => {
      // Takes the earlier hits away first, so none of them stand under a new query while it runs
      // or after it fails.
      setFound(null);
      setFound({ ...(await searchCoreCode(query)), query });
    });
  return (
    <>
      <SuiteHeader
        title="Search code"
        summary="Every repository in this workspace, searched at its default branch."
      />
      <form
        className="suite-bar core-bar"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          if (query.length >= SHORTEST) void search();
        }}
      >
        <TextField
          icon="search"
          autoFocus
          aria-label="Find in code"
          placeholder="Find in code"
          maxLength={200}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit" variant="primary" busy={busy} disabled={query.length < SHORTEST}>
          {busy ? "Searching…" : "Search"}
        </Button>
      </form>
      <SuiteError text={error} />
      {found && (
        <>
          <p className="suite-hint" role="status">
            {summaryOf(found)}
          </p>
          {groupHits(found.hits).map((hits, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a repository may come more than once
            <HitGroup key={index} hits={hits} onOpen={onOpen} />
          ))}
        </>
      )}
    </>
  );
}

/**
 * Counts the hits that came, not all there are: 50 hits of a truncated result give “50 matches for
 * “foo” (first results only)”.
 */
function summaryOf({ hits, truncated, query }: Found): string {
  if (hits.length === 0) return `No match for “${query}”.`;
  const matches = hits.length === 1 ? "match" : "matches";
  return `${hits.length} ${matches} for “${query}”${truncated ? " (first results only)" : ""}`;
}

/** Neighbors of the same repository. */
export function groupHits(hits: readonly CoreSearchHit[]): [CoreSearchHit, ...CoreSearchHit[]][] {
  const groups: [CoreSearchHit, ...CoreSearchHit[]][] = [];
  for (const hit of hits) {
    // Only the last group is compared, so the order of the service is kept: hits from A, A, B, A
    // give the three groups [A, A], [B], [A]. That is why a repository's id can't serve as the key
    // of a group.
    const last = groups.at(-1);
    if (last?.[0].repo_id === hit.repo_id) last.push(hit);
    else groups.push([hit]);
  }
  return groups;
}

/**
 * The tuple type promises at least one hit, which lets the heading be read from `hits[0]` without
 * a check.
 */
interface HitGroupProps {
  hits: [CoreSearchHit, ...CoreSearchHit[]];
  onOpen(repositoryId: string): void;
}

function HitGroup({ hits, onOpen }: HitGroupProps) {
  const { repo_id, repo_name } = hits[0];
  return (
    <section className="core-section" aria-label={repo_name}>
      <header>
        <h3>{repo_name}</h3>
        <Button aria-label={`Open ${repo_name}`} onClick={() => onOpen(repo_id)}>
          Open
        </Button>
      </header>
      <ul className="core-list selectable">
        {hits.map(({ path, line, text }) => (
          <li key={`${path}:${line}`} className="core-hit">
            <span>
              <Icon name="files" size={13} />
              {path}:{line}
            </span>
            <pre>{text}</pre>
          </li>
        ))}
      </ul>
    </section>
  );
}
