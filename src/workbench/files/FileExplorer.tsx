import { useVirtualizer } from "@tanstack/react-virtual";
import { type KeyboardEvent, type MouseEvent, useEffect, useId, useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { showError } from "../../app/notices/notices.ts";
import type { Box } from "../../app/popup/place.ts";
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { getDropHandler, registerDropZone } from "../../services/dragAndDrop/index.ts";
import { listTree, registerRoot } from "../../services/orchestrator/index.ts";
import { addWorkspaceFolders, type WorkspaceFolder } from "../../services/workspace/index.ts";
import { confirmDelete, FileMenu, type FileMenuActions } from "./FileMenu.tsx";
import { FileTreeRow } from "./FileTreeRow.tsx";
import type { TreeRow } from "./treeRows.ts";
import { useFileTree } from "./useFileTree.ts";
import "./fileExplorer.css";

interface FileExplorerProps extends FileMenuActions {
  roots: readonly WorkspaceFolder[];
  /** The open file. */
  activePath?: string | undefined;
  activeFileRoot?: string | undefined;
  /** A change has the shown folders read again. */
  refreshKey?: unknown;
  /** Letter of a file's git status. */
  statusOf?(path: string, root: string): string | undefined;
  onOpenFolder(): void;
  onAddFolder(): void;
  onRemoveFolder(root: string): void;
}

const ROW_HEIGHT = 24;

export function FileExplorer(props: FileExplorerProps) {
  const { roots, onOpenFolder, onAddFolder } = props;
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => (frame.current ? registerDropZone(frame.current, takeDroppedFolders) : undefined), []);
  const [only] = roots;
  return (
    <div ref={frame} className="fx">
      <header className="fx-head">
        <span data-tip={roots.length === 1 ? only?.root : undefined}>
          {roots.length > 1 ? "Workspace" : (only?.name ?? "Explorer")}
        </span>
        {roots.length > 1 ? (
          <IconButton
            icon="plus"
            size={14}
            label="Add Folder"
            tip="Add folder to workspace"
            onClick={onAddFolder}
          />
        ) : (
          <IconButton
            icon="folder-open"
            size={14}
            label="Open Folder"
            tip="Open a folder as the active workspace"
            onClick={onOpenFolder}
          />
        )}
      </header>
      {only ? (
        <FileTree {...props} />
      ) : (
        <EmptyState title="No folder is open.">
          <Button onClick={onOpenFolder}>Open Folder…</Button>
        </EmptyState>
      )}
    </div>
  );
}

/** Files are the window's to open. */
async function takeDroppedFolders(paths: string[]): Promise<void> {
  const folders: string[] = [];
  for (const path of paths) {
    await registerRoot(path);
    const listed = await listTree("", path).catch(() => null);
    if (listed) folders.push(path);
  }
  if (folders.length > 0) addWorkspaceFolders(folders);
  else getDropHandler(document.body)?.(paths);
}

function FileTree(props: FileExplorerProps) {
  const { roots, activePath, activeFileRoot, refreshKey, statusOf, onOpen, onOpenFolder, onRemoveFolder } =
    props;
  const { rows, toggle } = useFileTree(roots, refreshKey);
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ entry: TreeEntry; root: string; at: Box } | null>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const ids = useId();
  const virtual = useVirtualizer({
    count: rows.length,
    estimateSize: () => ROW_HEIGHT,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => rows[index]?.key ?? index,
    overscan: 12,
  });
  const focusedIndex = rows.findIndex(({ key }) => key === focusedKey);

  const press = (row: TreeRow) => {
    setFocusedKey(row.key);
    if (row.kind === "root" || (row.kind === "entry" && row.entry.is_dir)) toggle(row.key);
    else if (row.kind === "entry") onOpen(row.entry.path, row.root);
  };
  const openMenu = (row: TreeRow, at: Box) => {
    setFocusedKey(row.key);
    if (row.kind === "entry") setMenu({ entry: row.entry, root: row.root, at });
  };
  const onMenu = (row: TreeRow) => (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    const { clientX, clientY } = event;
    openMenu(row, { left: clientX, right: clientX, top: clientY, bottom: clientY });
  };
  const moveTo = (index: number) => {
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
      ArrowRight: () => {
        if (isFolder && !isOpen) toggle(row.key);
        else if (isFolder) moveTo(focusedIndex + 1);
      },
      ArrowLeft: () => {
        if (isFolder && isOpen) toggle(row.key);
        else if (row) moveTo(rows.findLastIndex(({ depth }, at) => at < focusedIndex && depth < row.depth));
      },
      Enter: () => row && press(row),
      Delete: () => {
        if (row?.kind === "entry") void confirmDelete(row.entry, row.root).catch(showError);
      },
    };
    const action = keys[event.key];
    if (!action || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    action();
  };

  const [first] = rows;
  if (roots.length === 1 && first?.kind === "error")
    return <Unreadable error={first.error} onOpenFolder={onOpenFolder} />;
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
        onFocus={() => focusedIndex < 0 && setFocusedKey(rows[0]?.key ?? null)}
      >
        <div style={{ height: virtual.getTotalSize(), position: "relative" }}>
          {virtual.getVirtualItems().map(({ index, key, start }) => {
            const row = rows[index];
            if (!row) return null;
            const entry = row.kind === "entry" ? row.entry : null;
            return (
              <div key={key} className="fx-slot" style={{ transform: `translateY(${start}px)` }}>
                <FileTreeRow
                  id={`${ids}-${index}`}
                  row={row}
                  active={entry !== null && entry.path === activePath && row.root === activeFileRoot}
                  focused={row.key === focusedKey}
                  status={entry && !entry.is_dir ? statusOf?.(entry.path, row.root) : undefined}
                  onPress={() => press(row)}
                  onMenu={onMenu(row)}
                  onRemoveRoot={row.kind === "root" ? () => onRemoveFolder(row.root) : undefined}
                />
              </div>
            );
          })}
        </div>
      </div>
      {menu && (
        <FileMenu
          {...menu}
          onOpen={onOpen}
          onOpenTerminal={props.onOpenTerminal}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}

function Unreadable({ error, onOpenFolder }: { error: string; onOpenFolder(): void }) {
  const answered = error.startsWith("listTree failed");
  return (
    <EmptyState
      icon="circle-alert"
      title={answered ? "This folder can’t be read." : "Can’t reach the local workspace service."}
    >
      <p>
        {answered
          ? "It may have been moved or deleted."
          : "It starts by itself with the application; the files appear as soon as it answers."}
      </p>
      <Button onClick={onOpenFolder}>Open Folder…</Button>
    </EmptyState>
  );
}
