/*
 * Takes a query with include and exclude fields, runs it over the open folders and turns the hits
 * into rows for ResultList. Typing searches nothing: Enter or the button calls run, which hands
 * useSearch a function to call for each folder. The answers come back as state and pass through
 * textRows or fileRows, whose rows call onOpen when chosen. Text and file searches keep separate
 * results, so switching between them shows what the other found last.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { useStored } from "../../app/useStored.ts";
import { baseName } from "../../lib/paths.ts";
import { createLocalStore } from "../../services/localStore.ts";
import { CUT_LIST_TEXT } from "../../services/search/filesOf.ts";
import { searchText, type TextSearchHit } from "../../services/search/textSearch.ts";
import type { WorkspaceFolder } from "../../services/workspace/index.ts";
import { searchFileNames } from "./fileNames.ts";
import { type FoundText, foundIn } from "./foundText.ts";
import { ResultList, type ResultRow } from "./ResultList.tsx";
import { type SearchResults, useSearch } from "./useSearch.ts";
import "./searchPanel.css";

interface SearchPanelProps {
  folders: readonly WorkspaceFolder[];
  /** Grows when the user asks to search: the field takes the focus. */
  focusKey: number;
  /**
   * The root goes along because the same path can exist in several folders. A file found by its
   * name comes without a line.
   */
  onOpen(path: string, root: string, line?: number): void;
}

/**
 * The marked part is worked out once, when the answer arrives, and not at each render.
 */
type ShownHit = TextSearchHit & { shown: FoundText };
interface FoundFile {
  path: string;
  root: string;
}

/**
 * Lives outside the component, so the excluded files outlast an unmounted panel, while query and
 * include start empty again.
 */
const excludeStore = createLocalStore<string>({
  key: "tarnwick.search.exclude",
  // A stored value of another type counts as empty, so the input is given a string in any case.
  read: (stored) => (typeof stored === "string" ? stored : ""),
  encode: (text) => text,
  decode: (text) => text,
});

/** Finds text, or files by their names, in all open folders. */
export function SearchPanel({ folders, focusKey, onOpen }: SearchPanelProps) {
  const [kind, setKind] = useState<"text" | "files">("text");
  const [query, setQuery] = useState("");
  const [include, setInclude] = useState("");
  const exclude = useStored(excludeStore.subscribe, excludeStore.get);
  const [regex, setRegex] = useState(false);
  const [caseSensitive, setCaseSensitive] = useState(false);
  // Each of the two has its own abort controller: a new text search ends the last text search and
  // leaves a file search running.
  const texts = useSearch<ShownHit>(folders);
  const files = useSearch<FoundFile>(folders);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // A key of 0 leaves the field alone at mount. Each later change selects the old query, so that
    // typing replaces it.
    if (focusKey > 0) field.current?.select();
  }, [focusKey]);

  const several = folders.length > 1;
  const shownPath = ({ path, root }: FoundFile) => {
    // With one folder this is false and the bare path is shown. With folders "app" and "lib" open,
    // src/a.ts of the first reads app/src/a.ts.
    const name = several && folders.find((folder) => folder.root === root)?.name;
    return name ? `${name}/${path}` : path;
  };
  const run = () => {
    // Enter gets here even where the button is disabled or, for files, not drawn, so a blank query
    // has to be stopped here too.
    if (!query.trim()) return;
    const fields = { query, include, exclude };
    if (kind === "text")
      void texts.run(async (root, signal) => {
        // One object serves both the search and the marking of its hits. If the user changes the
        // query or a switch meanwhile, the marks still fit the search that found these lines.
        const search = { ...fields, regex, caseSensitive };
        const { hits, isCut } = await searchText(search, root, signal);
        return { hits: hits.map((hit) => ({ ...hit, shown: foundIn(hit.text, search) })), isCut };
      });
    else void files.run((root) => searchFileNames(fields, root));
  };
  const onKey = (event: KeyboardEvent) => {
    // Key presses bubble up from the inputs inside, so one handler serves them all. For files,
    // which have no button, this is the way to start.
    if (event.key === "Enter") run();
  };
  // For what both kinds share: problem, running and cut. The rows below read from texts or files
  // directly, since their hits have different types.
  const { results } = kind === "text" ? texts : files;
  const rows =
    kind === "text"
      ? textRows(texts.results.hits, shownPath, onOpen)
      : fileRows(files.results.hits, shownPath, onOpen);
  const examples = several ? "./folder/, **/*.ts" : "src/, **/*.ts";
  return (
    <section className="search" aria-label="Search">
      <header className="search-head">
        <h2>Search</h2>
        <div className="search-kinds" role="tablist" aria-label="What to search">
          {(["text", "files"] as const).map((id) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={kind === id}
              className={kind === id ? "is-active" : ""}
              onClick={() => setKind(id)}
            >
              {id === "text" ? "Text" : "Files"}
            </button>
          ))}
        </div>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: one key for all fields inside */}
      <div className="search-fields" onKeyDown={onKey}>
        <div className="search-query">
          <input
            ref={field}
            aria-label={kind === "text" ? "Text to find" : "Part of a filename"}
            placeholder={kind === "text" ? "Search text…" : "Search filenames…"}
            spellCheck={false}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
          />
          {kind === "text" && (
            <>
              <IconButton
                icon="case-sensitive"
                label="Match case"
                aria-pressed={caseSensitive}
                active={caseSensitive}
                onClick={() => setCaseSensitive(!caseSensitive)}
              />
              <IconButton
                icon="regex"
                label="Regular expression"
                aria-pressed={regex}
                active={regex}
                onClick={() => setRegex(!regex)}
              />
            </>
          )}
        </div>
        <input
          aria-label="Files to include"
          placeholder={`files to include (e.g. ${examples})`}
          spellCheck={false}
          value={include}
          onChange={(event) => setInclude(event.target.value)}
        />
        <input
          aria-label="Files to exclude"
          placeholder="files to exclude (e.g. dist, *.min.js, d.ts)"
          spellCheck={false}
          value={exclude}
          onChange={(event) => excludeStore.set(event.target.value)}
        />
        {kind === "text" && (
          <Button disabled={!query.trim() || folders.length === 0} busy={results.isRunning} onClick={run}>
            Search
          </Button>
        )}
      </div>
      {results.problem && (
        <p className="search-note is-problem" role="alert">
          {results.problem}
        </p>
      )}
      {rows.length > 0 ? (
        <>
          <p className="search-note" role="status">
            {summary(kind, results)}
          </p>
          <ResultList key={kind} label="Results" rows={rows} />
        </>
      ) : (
        <p className="search-note" role="status">
          {results.isRunning
            ? "Searching…"
            : results.isAnswered && !results.problem && (kind === "text" ? "No results." : "No files.")}
          {results.isCut && ` ${CUT_LIST_TEXT}`}
        </p>
      )}
    </section>
  );
}

/**
 * Needs just path and root of a hit, so text hits fit as well. Three hits in two files give "3
 * results in 2 files"; for the kind "files" it is "2 files".
 */
function summary(kind: "text" | "files", { hits, isCut }: SearchResults<FoundFile>): string {
  // Text hits repeat their file, hence the set. The NUL character can't occur in a path, so root
  // and path can't run together: "/a" with "b/c" stays apart from "/a/b" with "c".
  const count = new Set(hits.map(({ path, root }) => `${root}\0${path}`)).size;
  const inFiles = `${count} file${count === 1 ? "" : "s"}`;
  const text =
    kind === "files" ? inFiles : `${hits.length} result${hits.length === 1 ? "" : "s"} in ${inFiles}`;
  return isCut ? `${text} · the first ones only` : text;
}

type Open = SearchPanelProps["onOpen"];
type PathText = (file: FoundFile) => string;

function textRows(hits: readonly ShownHit[], shownPath: PathText, onOpen: Open): ResultRow[] {
  // The map keeps the order in which files first appear, and the hits of a file keep theirs. Hits
  // of one file end up under one heading even if they did not arrive side by side.
  const groups = Map.groupBy(hits, ({ root, path }) => `${root}\0${path}`);
  return [...groups].flatMap(([key, inFile]) => {
    // A group exists because a hit was put into it, so there is a first one; the cast tells the
    // compiler so.
    const first = inFile[0] as ShownHit;
    const path = shownPath(first);
    const heading: ResultRow = {
      key,
      tip: path,
      content: (
        <>
          <FileIcon name={baseName(first.path)} size={14} />
          <span className="result-path">
            <bdi>{path}</bdi>
          </span>
          <small>{inFile.length}</small>
        </>
      ),
    };
    // The heading has no open function, which is how ResultList knows to skip it. Two files with
    // three and one hits make six rows.
    return [
      heading,
      ...inFile.map((hit) => ({
        key: `${key}\0${hit.line}`,
        tip: hit.text.trim(),
        content: (
          <>
            <small className="result-line">{hit.line}</small>
            <code>
              {hit.shown.before}
              <mark>{hit.shown.found}</mark>
              {hit.shown.after}
            </code>
          </>
        ),
        // Uses the hit's own path and root, not the shown path, which may have the folder's name
        // in front.
        open: () => onOpen(hit.path, hit.root, hit.line),
      })),
    ];
  });
}

/**
 * One row for each file and no headings, so the arrow keys stop at every row.
 */
const fileRows = (files: readonly FoundFile[], shownPath: PathText, onOpen: Open): ResultRow[] =>
  files.map((file) => ({
    key: `${file.root}\0${file.path}`,
    tip: shownPath(file),
    content: (
      <>
        <FileIcon name={baseName(file.path)} size={14} />
        <span>{baseName(file.path)}</span>
        <small className="result-path">
          <bdi>{shownPath(file)}</bdi>
        </small>
      </>
    ),
    open: () => onOpen(file.path, file.root),
  }));
