/*
 * Lets the user browse the workspace folders and edit one file at a time. The tree, the search, a
 * new file, a request from outside and a jump to a definition all end in `open`, which hands the
 * file to the history; the history's current file is what the main pane shows. Back and forward
 * move within that history. The side column holds either the tree or the search results, and one
 * refresh key reaches the tree, the repository lookup and the file view, so that they follow the
 * same changes.
 */
import type { editor } from "monaco-editor";
import { useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Splitter } from "../../app/controls/Splitter.tsx";
import { usePaneSize } from "../../app/controls/usePaneSize.ts";
import { type FileRequest, placeOfFile, wholeRoot } from "../../app/documents/filePlaces.ts";
import { showError } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { openFolder } from "../../services/repos/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { guardTool } from "../closing.ts";
import { addDockTab } from "../dock/dockTabs.ts";
import { DockFileTab } from "./DockFileTab.tsx";
import { EditorSide } from "./EditorSide.tsx";
import { FileSearch } from "./FileSearch.tsx";
import { FileView } from "./FileView.tsx";
import { revealAt } from "./lineReveal.ts";
import { NewFileBar } from "./NewFileBar.tsx";
import { type OpenedFile, useFileHistory } from "./useFileHistory.ts";
import { useRepositories } from "./useRepositories.ts";
import "./dockFileEditor.css";

/**
 * A new `request` object counts as a new request, even when it names the file and line that are
 * open already.
 */
interface DockFileEditorProps {
  /** Tells its tab from all others of the window. */
  name: string;
  /** What the editor was asked to show last. */
  request: FileRequest | undefined;
  /** On the screen. */
  shown: boolean;
  /** Goes on with a file where there is more room. */
  onOpenInEditor?: ((path: string, root: string) => void) | undefined;
}

const SIDE_WIDTH = { min: 150, def: 220, max: 520 };
/**
 * Compared with the width of the whole frame, side column included: at 439 opening a file hides
 * the tree, at 440 the tree stays.
 */
const ROOM_FOR_TREE = 440;

/** Browses the open folders and edits one file at a time. */
export function DockFileEditor({ name, request, shown, onOpenInEditor }: DockFileEditorProps) {
  const history = useFileHistory();
  // Undefined while no file is open. The main pane then shows the choices of `NoFile`, and the
  // tree and the search mark nothing as active.
  const { file } = history;
  const frame = useRef<HTMLDivElement>(null);
  // Opening a file in a narrow frame sets this to false, and only the list button sets it back.
  const [treeShown, setTreeShown] = useState(true);
  // Null means that the search field is closed. An open field without text leaves the tree where
  // it is; the first letter puts the results in its place, and shows the side column even if the
  // tree is hidden. For the same reason the results stay when a hit is opened in a narrow frame.
  const [search, setSearch] = useState<string | null>(null);
  // Not tied to the open file: the bar can stand above a file or above the empty state, and it
  // stays while other files are opened from the tree.
  const [creating, setCreating] = useState(false);
  const [sideWidth, splitter] = usePaneSize("dockEditorSideW", SIDE_WIDTH);
  const refreshKey = useWorkspaceRefresh(shown);
  const repositoryOf = useRepositories(refreshKey, file?.root);
  // The one way by which new files enter the history. A frame that has no layout measures 0, which
  // counts as too narrow, so the tree is hidden then too.
  const open = (next: OpenedFile) => {
    history.open(next);
    // Without room for both the text comes first.
    if ((frame.current?.offsetWidth ?? 0) < ROOM_FOR_TREE) setTreeShown(false);
  };
  // Serves the `request` property and also the definitions that `FileView` wants to open. Both may
  // come without a root; `placeOfFile` then gets undefined and settles the place from the path.
  const openRequested = ({ path, root = "", line, column }: FileRequest) => {
    const place = placeOfFile(path, wholeRoot(root) || undefined);
    // The reveal also decides about the focus: `FileView` takes the focus and keeps early keys
    // only for a file that has one. Files from `openHere` carry none.
    open({ ...place, reveal: revealAt(line, column) });
  };
  // Both functions belong to one render. As a dependency, `openRequested` would run the request
  // effect after each render and open the same file over and over; through the ref the effects
  // reach the current functions without depending on them.
  const latest = useLatest({ openRequested, close: history.close });
  // `FileView` gets the setter itself, whose identity never changes. A fresh arrow function would
  // renew the callback that `FileView` memoizes on it with each render.
  const [widget, setWidget] = useState<editor.IStandaloneCodeEditor | null>(null);
  // Registers again when the widget changes, since the focus callback holds the widget of its own
  // render. With no widget it does nothing.
  useEffect(
    // What was typed outlives the tab.
    () => guardTool(name, { focus: () => widget?.focus() }),
    [name, widget],
  );

  // Runs on mount as well, so a tab that is made with a request starts with that file. Without a
  // request the open file is left alone.
  useEffect(() => {
    if (request) latest.current.openRequested(request);
  }, [request, latest]);
  // What was typed is kept: it is back when the file is opened again.
  useEffect(() => onWorkspaceRootChanged(() => latest.current.close()), [latest]);

  // Search results and new files are paths below the workspace root, which is read when the file
  // is opened and not when the view was drawn.
  const openHere = (path: string) => open({ path, root: getWorkspaceRoot() });
  const pickFolder = () => void openFolder().catch(showError);
  return (
    <div ref={frame} className="dfe">
      <div className="dfe-bar">
        <IconButton
          icon="list"
          label={treeShown ? "Hide file tree" : "Show file tree"}
          active={treeShown}
          onClick={() => setTreeShown(!treeShown)}
        />
        <IconButton
          icon="search"
          label="Search files"
          active={search !== null}
          onClick={() => setSearch(search === null ? "" : null)}
        />
        <IconButton icon="arrow-left" label="Back" disabled={!history.back} onClick={history.back} />
        <IconButton
          icon="arrow-right"
          label="Forward"
          disabled={!history.forward}
          onClick={history.forward}
        />
        {search !== null && (
          <input
            // biome-ignore lint/a11y/noAutofocus: the search opens to be typed in
            autoFocus
            className="dfe-search"
            aria-label="Search files by name"
            placeholder="Search files by name…"
            value={search}
            spellCheck={false}
            onChange={(event) => setSearch(event.target.value)}
            onKeyDown={(event) => event.key === "Escape" && setSearch(null)}
          />
        )}
        {file && search === null && <span className="dfe-path">{file.path}</span>}
      </div>
      <div className="dfe-body">
        {(treeShown || search) && (
          <>
            <aside className="dfe-side" style={{ width: sideWidth }}>
              {search ? (
                <FileSearch text={search} activePath={file?.path} onOpen={openHere} />
              ) : (
                <EditorSide
                  file={file}
                  repositoryOf={repositoryOf}
                  refreshKey={refreshKey}
                  onOpen={open}
                  onOpenTerminal={(cwd) => addDockTab("terminal", { cwd })}
                  onOpenFolder={pickFolder}
                />
              )}
            </aside>
            <Splitter
              orientation="vertical"
              title="Drag to resize the file tree · double-click to reset"
              {...splitter}
            />
          </>
        )}
        <section className="dfe-main">
          {creating && (
            <NewFileBar root={getWorkspaceRoot()} onCreated={openHere} onClose={() => setCreating(false)} />
          )}
          {file ? (
            <FileView
              file={file}
              shown={shown}
              refreshKey={refreshKey}
              inRepository={repositoryOf(file.root).isRepo}
              onWidget={setWidget}
              head={(saving) => (
                <DockFileTab
                  path={file.path}
                  saving={saving}
                  onNewFile={() => setCreating(true)}
                  onOpenInEditor={onOpenInEditor && (() => onOpenInEditor(file.path, file.root))}
                />
              )}
              onOpen={openRequested}
            />
          ) : (
            <NoFile onNewFile={() => setCreating(true)} onOpenFolder={pickFolder} />
          )}
        </section>
      </div>
    </div>
  );
}

/**
 * New File is offered only with a folder, because `NewFileBar` creates its file below the
 * workspace root.
 */
function NoFile({ onNewFile, onOpenFolder }: { onNewFile(): void; onOpenFolder(): void }) {
  const hasFolder = getWorkspaceRoot() !== "";
  return (
    <EmptyState
      icon="files"
      title={hasFolder ? "Select a file from the tree to start editing." : "No workspace folder open."}
    >
      <div className="dfe-choices">
        {hasFolder && <Button onClick={onNewFile}>New File</Button>}
        <Button onClick={onOpenFolder}>Open Folder</Button>
      </div>
    </EmptyState>
  );
}
