/*
 * Draws all roots as one flat list of rows, of which only those near the visible part are in the
 * page, and lets the user work in it by mouse or keys. useFileTree supplies the rows and
 * withNameField adds the field for a name being written. The chosen row is remembered by key and
 * its index looked up on each render, so it survives rows coming and going above it. The keyboard
 * focus itself stays on the scrolling element. A name goes from the field through endNaming to
 * giveName, which changes the files.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type KeyboardEvent, type MouseEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { showError } from "../../app/notices/notices.ts";
import type { Box } from "../../app/popup/place.ts";
import { isCodeFile } from "../../lib/fileKind.ts";
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { baseName, joinPath, parentPath } from "../../lib/paths.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { dropEarlyKeys, expectText } from "../editor/earlyKeys.ts";
import type { FileExplorerProps } from "./FileExplorer.tsx";
import { confirmDelete, FileMenu, type FileMenuActions, pasteTaken, takeEntry } from "./FileMenu.tsx";
import { FileTreeRow } from "./FileTreeRow.tsx";
import { createFile, createFolder, renameEntry } from "./fileOperations.ts";
import { NameField } from "./NameField.tsx";
import {
  type FolderFailure,
  folderKey,
  type Naming,
  placeOfKey,
  type TreeRow,
  withNameField,
} from "./treeRows.ts";
import { useFileTree } from "./useFileTree.ts";

interface FileTreeProps extends FileExplorerProps {
  /** The name that the user is writing. */
  naming: Naming | null;
  setNaming(naming: Naming | null): void;
}

/**
 * In pixels. Rows aren't measured, so the style sheet must give them this same height: row 100 is
 * placed at 2400 whatever it really takes up.
 */
const ROW_HEIGHT = 24;

/** JavaScript's and Python's packages. */
const LIBRARY = /(^|\/)(node_modules|site-packages)\//;

export function FileTree(props: FileTreeProps) {
  const { roots, activePath, activeFileRoot, refreshKey, statusOf, onOpen, onOpenFolder, onRemoveFolder } =
    props;
  const { naming, setNaming } = props;
  const { rows: entries, toggle, unfold, load } = useFileTree(roots, refreshKey);
  const rows = useMemo(() => withNameField(entries, naming), [entries, naming]);
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ entry: TreeEntry; root: string; at: Box } | null>(null);
  const scroller = useRef<HTMLDivElement>(null);
  // Sets the row ids of this tree apart from those of another on the same page.
  const ids = useId();
  const virtual = useVirtualizer({
    count: rows.length,
    estimateSize: () => ROW_HEIGHT,
    getScrollElement: () => scroller.current,
    // Keyed by row and not by position, so a row keeps its element when a folder above it opens.
    getItemKey: (index) => rows[index]?.key ?? index,
    overscan: 12,
  });
  const { scrollToIndex } = virtual;
  // The field for a new item stands inside its folder, which has to be open for that. A renamed
  // entry has its row already.
  useEffect(() => {
    if (naming && naming.what !== "rename") unfold(naming);
  }, [naming, unfold]);
  const namingIndex = rows.findIndex(({ kind }) => kind === "naming");
  useEffect(() => {
    if (namingIndex >= 0) scrollToIndex(namingIndex);
  }, [namingIndex, scrollToIndex]);

  // The tree shows where the open file lies, once for each file that the user turns to.
  const activeKey = activePath && activeFileRoot ? folderKey({ root: activeFileRoot, path: activePath }) : "";
  // The file that was last scrolled to. Without it, each change of activeIndex, as when a folder
  // above opens, would pull the view back to the open file.
  const shownKey = useRef("");
  const isInTree = roots.some(({ root }) => root === activeFileRoot);
  useEffect(() => {
    const { root, path } = placeOfKey(activeKey);
    // A look into a library is no reason to unfold all of them.
    if (activeKey && isInTree && !LIBRARY.test(path)) unfold({ root, path: parentPath(path) });
  }, [activeKey, isInTree, unfold]);
  const activeIndex = rows.findIndex(({ key }) => key === activeKey);
  useEffect(() => {
    // The index is -1 until the folders above the file are read; the effect runs again once the
    // row turns up.
    if (activeIndex < 0 || shownKey.current === activeKey) return;
    shownKey.current = activeKey;
    // Keys pressed in the tree then mean the file that the user was in.
    setFocusedKey(activeKey);
    scrollToIndex(activeIndex);
  }, [activeIndex, activeKey, scrollToIndex]);

  // A null name means that the user gave up, and nothing is changed on disk.
  const endNaming = (naming: Naming, name: string | null) => {
    // Whoever ended it by a key goes on in the new file, else in the tree, and who clicked elsewhere does so there.
    const isByKey = scroller.current?.contains(document.activeElement);
    // Where the focus is must be read before setNaming(null) removes the field, which would take
    // the focus with it.
    const goOn = () => isByKey && scroller.current?.focus();
    // Only a new code file gets the keys next. After a new folder, a rename or giving up, they go
    // back to the tree at once.
    const isNewText = naming.what === "file" && name !== null && isCodeFile(name);
    if (!isNewText) goOn();
    else if (isByKey) expectText();
    setNaming(null);
    if (name === null) return;
    const choose = async (path: string) => {
      const { root } = naming;
      // Without its row, the next key would mean nothing or the first one.
      await load(folderKey({ root, path: parentPath(path) }));
      setFocusedKey(folderKey({ root, path }));
    };
    // Runs after success and failure alike. If the focus is still on the body, no editor has taken
    // it, so the waiting keys are dropped and the tree takes over.
    const returnKeys = () => {
      if (!isNewText || document.activeElement !== document.body) return;
      dropEarlyKeys();
      goOn();
    };
    const fail = (error: unknown) => {
      // Keys that wait for the new file must not go into the next one that is opened.
      dropEarlyKeys();
      showError(error);
    };
    void giveName(naming, name, onOpen).then(choose, fail).then(returnKeys);
  };
  // -1 when the chosen row isn't in the list, for instance because a folder above it was closed.
  const focusedIndex = rows.findIndex(({ key }) => key === focusedKey);

  // Folders open or close, files open, and rows of another kind are merely chosen.
  const press = (row: TreeRow, keysStay = false) => {
    setFocusedKey(row.key);
    if (row.kind === "root" || (row.kind === "entry" && row.entry.is_dir)) toggle(row.key);
    else if (row.kind === "entry") onOpen(row.entry.path, row.root, keysStay);
  };
  const openMenu = (row: TreeRow, at: Box) => {
    setFocusedKey(row.key);
    if (row.kind === "entry") setMenu({ entry: row.entry, root: row.root, at });
  };
  const onMenu = (row: TreeRow) => (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    const { clientX, clientY } = event;
    // A box without size puts the menu at the pointer; openMenuByKey uses the box of the row
    // instead.
    openMenu(row, { left: clientX, right: clientX, top: clientY, bottom: clientY });
  };
  const openMenuByKey = () => {
    const row = rows[focusedIndex];
    // Finds only rows that are drawn at the moment. With the chosen one scrolled far away, nothing
    // opens.
    const element = document.getElementById(`${ids}-${focusedIndex}`);
    if (row && element) openMenu(row, element.getBoundingClientRect());
  };
  const moveTo = (index: number) => {
    // Keeps the index in the list: of 10 rows, 12 gives the last and -1 the first. An empty list
    // gives no row, and the move ends there.
    const row = rows[Math.max(0, Math.min(rows.length - 1, index))];
    if (!row) return;
    setFocusedKey(row.key);
    virtual.scrollToIndex(rows.indexOf(row));
  };
  const onKey = (event: KeyboardEvent) => {
    const row = rows[focusedIndex];
    const isOpen = row && "open" in row && row.open;
    const isFolder = row && (row.kind === "root" || (row.kind === "entry" && row.entry.is_dir));
    const keys: Record<string, () => void> = {
      ArrowDown: () => moveTo(focusedIndex + 1),
      ArrowUp: () => moveTo(focusedIndex - 1),
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      // Opens a closed folder; on an open one, steps to the row after it.
      ArrowRight: () => {
        if (isFolder && !isOpen) toggle(row.key);
        else if (isFolder) moveTo(focusedIndex + 1);
      },
      // Closes an open folder, else goes to the parent, the nearest row above with a smaller
      // depth. With depths 0, 1, 2, 2 the last row leads to the second. If there is none, the -1
      // becomes the first row.
      ArrowLeft: () => {
        if (isFolder && isOpen) toggle(row.key);
        else if (row) moveTo(rows.findLastIndex(({ depth }, at) => at < focusedIndex && depth < row.depth));
      },
      Enter: () => row && press(row),
      F2: () => {
        if (row?.kind === "entry" && !isVirtualRoot(row.root))
          setNaming({ what: "rename", root: row.root, path: row.entry.path, isFolder: row.entry.is_dir });
      },
      Delete: () => {
        if (row?.kind === "entry") void confirmDelete(row.entry, row.root).catch(showError);
      },
    };
    // Null for roots, virtual files and an empty choice, for which the clipboard keys then do
    // nothing.
    const entry = row?.kind === "entry" && !isVirtualRoot(row.root) ? row.entry : null;
    const clipboardKeys: Record<string, () => void> = {
      x: () => entry && takeEntry("cut", entry, row?.root ?? ""),
      c: () => entry && takeEntry("copy", entry, row?.root ?? ""),
      v: () => entry && void pasteTaken(entry, row?.root ?? "").catch(showError),
    };
    const isCommand = event.ctrlKey || event.metaKey;
    const isMenuKey = event.key === "ContextMenu" || (event.shiftKey && event.key === "F10");
    // With Ctrl or Cmd held only the clipboard table counts, so Ctrl+Home isn't taken for Home.
    const action = isMenuKey ? openMenuByKey : (isCommand ? clipboardKeys : keys)[event.key];
    // Keys without an action keep their usual effect in the browser, as do those pressed with Alt.
    if (!action || event.altKey) return;
    event.preventDefault();
    action();
  };

  const [first] = rows;
  // A single folder that can't be read fills the whole panel with its failure; among several it
  // stays a row, and the others can still be used.
  if (roots.length === 1 && first?.kind === "failure")
    return <Unreadable {...first.failure} onOpenFolder={onOpenFolder} />;
  return (
    <>
      <div
        ref={scroller}
        className="fx-tree"
        role="tree"
        tabIndex={0}
        aria-label="Files"
        aria-activedescendant={focusedIndex >= 0 ? `${ids}-${focusedIndex}` : undefined}
        onKeyDown={onKey}
        // While a name is written its field stands in the place of the row, which stays chosen.
        onFocus={() => focusedIndex < 0 && !naming && setFocusedKey(rows[0]?.key ?? null)}
      >
        <div style={{ height: virtual.getTotalSize(), position: "relative" }}>
          {virtual.getVirtualItems().map(({ index, key, start }) => {
            const row = rows[index];
            if (!row) return null;
            const entry = row.kind === "entry" ? row.entry : null;
            return (
              <div key={key} className="fx-slot" style={{ transform: `translateY(${start}px)` }}>
                {row.kind === "naming" ? (
                  <NameField row={row} onEnd={(name) => endNaming(row.naming, name)} />
                ) : (
                  <FileTreeRow
                    id={`${ids}-${index}`}
                    row={row}
                    active={entry !== null && entry.path === activePath && row.root === activeFileRoot}
                    focused={row.key === focusedKey}
                    status={entry && !entry.is_dir ? statusOf?.(entry.path, row.root) : undefined}
                    // Delete and F2 mean the file until the user has gone into its text.
                    onPress={() => {
                      // Without preventScroll the browser might scroll to bring the tree into
                      // view, moving the row under the pointer.
                      scroller.current?.focus({ preventScroll: true });
                      press(row, true);
                    }}
                    onEnter={() => row.kind === "entry" && !row.entry.is_dir && press(row)}
                    onMenu={onMenu(row)}
                    onRemoveRoot={row.kind === "root" ? () => onRemoveFolder(row.root) : undefined}
                  />
                )}
              </div>
            );
          })}
        </div>
      </div>
      {menu && (
        <FileMenu
          {...menu}
          onName={setNaming}
          onOpen={onOpen}
          onOpenTerminal={props.onOpenTerminal}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}

/** Answers the path of what now has the name. */
async function giveName(
  { what, root, path, isFolder }: Naming,
  name: string,
  onOpen: FileMenuActions["onOpen"],
): Promise<string> {
  const entry = { path, name: baseName(path), is_dir: isFolder };
  // Renaming src/a.ts to b.ts gives src/b.ts, and so does a new b.ts in src: path is the entry
  // itself in the first case, and its future folder in the second.
  const named = joinPath(what === "rename" ? parentPath(path) : path, name);
  if (what === "rename") await renameEntry(entry, root, name);
  else if (what === "folder") await createFolder(entry, root, name);
  else onOpen(await createFile(entry, root, name), root);
  return named;
}

function Unreadable({ title, text, onOpenFolder }: FolderFailure & { onOpenFolder(): void }) {
  return (
    <EmptyState icon="circle-alert" title={title}>
      <p>
        <LinkedText text={text} own />
      </p>
      <Button onClick={onOpenFolder}>Open Folder…</Button>
    </EmptyState>
  );
}
