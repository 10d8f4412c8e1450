/*
 * Browses one branch of a repository, as a folder listing or as a single highlighted file.
 * CoreCodeBrowser holds the folder and the open file; Folder and File fetch what they show and
 * report clicks back through callbacks. The branch belongs to the parent, which gets the user's
 * choice through onChooseBranch. Both queries have the time of the last push in their keys, so
 * they are read again after a push and not on a timer.
 */
import { Fragment, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { HighlightedCode } from "../../../app/highlight/HighlightedCode.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { formatByteSize } from "../../../lib/format/size.ts";
import type { CoreBranch, CoreRepository, CoreTreeEntry } from "../../../lib/hostedGit/records.ts";
import { highlightLangForPath } from "../../../lib/languageIds.ts";
import { listCoreTree, readCoreBlob } from "../../../services/hostedGit/client.ts";

interface CoreCodeBrowserProps {
  repository: CoreRepository;
  branches: readonly CoreBranch[];
  branch: string;
  onChooseBranch(branch: string): void;
}

/** The folders and files of one branch. */
export function CoreCodeBrowser({ repository, branches, branch, onChooseBranch }: CoreCodeBrowserProps) {
  const { slug, empty } = repository;
  // A path without a slash at either end; the empty string is the root. Nothing here resets the
  // folder or the file when the branch changes, so the same path is then looked up in the new
  // branch.
  const [folder, setFolder] = useState("");
  // While this is null the folder is shown. Closing a file sets it back to null and leaves the
  // folder as it was.
  const [file, setFile] = useState<string | null>(null);
  if (empty) {
    return (
      <EmptyState icon="files" title="This repository has no commits yet.">
        <p>Push a branch to it and the files will appear here.</p>
      </EmptyState>
    );
  }
  // Also closes the open file, since a crumb can be clicked while a file is shown and the folder
  // would otherwise stay hidden behind it.
  const goTo = (path: string) => {
    setFolder(path);
    setFile(null);
  };
  // The root needs its own case because splitting an empty string gives one empty name, which
  // would add a blank crumb.
  const names = folder ? folder.split("/") : [];
  return (
    <>
      <div className="suite-bar core-bar">
        <Dropdown
          className="is-framed"
          label="Branch"
          value={branch}
          groups={toOptions(
            branches.map(({ name, is_default }) => [name, is_default ? `${name} (default)` : name]),
          )}
          onChange={onChooseBranch}
        />
        <nav className="core-crumbs" aria-label="Folder">
          <button type="button" onClick={() => goTo("")}>
            {slug}
          </button>
          {names.map((name, index) => {
            // The path up to and including this crumb: in "src/app/icons" the crumb at index 1
            // leads to "src/app". It also serves as the key, since a name such as "src" can occur
            // twice in one path.
            const path = names.slice(0, index + 1).join("/");
            return (
              <Fragment key={path}>
                /
                <button type="button" onClick={() => goTo(path)}>
                  {name}
                </button>
              </Fragment>
            );
          })}
        </nav>
      </div>
      {file === null ? (
        <Folder repository={repository} branch={branch} path={folder} onGoTo={goTo} onOpenFile={setFile} />
      ) : (
        <File repository={repository} branch={branch} path={file} onClose={() => setFile(null)} />
      )}
    </>
  );
}

interface FolderProps {
  repository: CoreRepository;
  branch: string;
  path: string;
  onGoTo(path: string): void;
  onOpenFile(path: string): void;
}

/**
 * Lists one directory. Entries of type "tree" are entered, and entries of another type are opened
 * as files.
 */
function Folder({ repository: { id, pushed_at }, branch, path, onGoTo, onOpenFile }: FolderProps) {
  // Everything that can change the listing is in the key: repository, branch, path and last push.
  // That is what makes it sound to turn the timed refresh off.
  const { data, error } = useCloudQuery(
    ["core-tree", id, branch, path, pushed_at],
    () => listCoreTree(id, { ref: branch, path }),
    { refreshEvery: false },
  );
  // "src/app" gives "src". For "src" lastIndexOf is -1, and the lower bound of 0 turns that into
  // the root; a bare slice(0, -1) would give "sr".
  const parent = path.slice(0, Math.max(0, path.lastIndexOf("/")));
  // An error doesn't stop here: the list is still drawn below it, so ".." remains as a way out of
  // a folder that can't be read.
  if (!data && !error) return <p className="suite-hint">Loading files…</p>;
  return (
    <>
      <SuiteError text={error} />
      {data?.length === 0 && <p className="suite-hint">This directory is empty.</p>}
      <ul className="core-list is-files">
        {path && (
          <li>
            <button type="button" className="core-row" onClick={() => onGoTo(parent)}>
              <Icon name="arrow-left" size={14} />
              ..
            </button>
          </li>
        )}
        {data?.map((entry) => (
          <li key={entry.path}>
            <EntryRow
              entry={entry}
              onOpen={() => (entry.type === "tree" ? onGoTo(entry.path) : onOpenFile(entry.path))}
            />
          </li>
        ))}
      </ul>
    </>
  );
}

/**
 * The size is shown for blobs alone.
 */
const EntryRow = ({ entry: { type, name, size }, onOpen }: { entry: CoreTreeEntry; onOpen(): void }) => (
  <button type="button" className="core-row" onClick={onOpen}>
    <Icon name={type === "tree" ? "folder" : "files"} size={14} />
    <span className="core-row-text">{name}</span>
    {type === "blob" && <span className="core-row-more">{formatByteSize(size)}</span>}
  </button>
);

interface FileProps {
  repository: CoreRepository;
  branch: string;
  path: string;
  onClose(): void;
}

/**
 * Hides the browser's global File within this module. The language for highlighting is taken from
 * the path, and a truncated text is shown as far as it goes, with a hint below.
 */
function File({ repository: { id, pushed_at }, branch, path, onClose }: FileProps) {
  const { data, error } = useCloudQuery(
    ["core-blob", id, branch, path, pushed_at],
    () => readCoreBlob(id, path, branch),
    { refreshEvery: false },
  );
  return (
    <section className="core-file" aria-label={path}>
      <header>
        <strong className="selectable">{path}</strong>
        <Button icon="arrow-left" onClick={onClose}>
          Back to files
        </Button>
      </header>
      <SuiteError text={error} />
      {data && <HighlightedCode code={data.text} lang={highlightLangForPath(path)} />}
      {data?.truncated && <p className="suite-hint">This file is too large to show in full.</p>}
    </section>
  );
}
