/*
 * Draws the file panel: a header with buttons, and below it the tree, or an offer to open a folder
 * while there are no roots. The name being written is held here, because the header's buttons
 * start one as well as the tree, which gets the state together with its setter. Folders dropped on
 * the panel join the workspace, and a drop without folders goes on to the handler of the page's
 * body.
 */
import { useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { getDropHandler, registerDropZone } from "../../services/dragAndDrop/index.ts";
import { listTree, registerRoot } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { addWorkspaceFolders, type WorkspaceFolder } from "../../services/workspace/index.ts";
import type { FileMenuActions } from "./FileMenu.tsx";
import { FileTree } from "./FileTree.tsx";
import type { Naming } from "./treeRows.ts";
import "./fileExplorer.css";

export interface FileExplorerProps extends FileMenuActions {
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

export function FileExplorer(props: FileExplorerProps) {
  const { roots, onOpenFolder, onAddFolder } = props;
  const frame = useRef<HTMLDivElement>(null);
  const [naming, setNaming] = useState<Naming | null>(null);
  // Registered once, for the life of the panel; what registerDropZone returns serves as the
  // effect's cleanup.
  useEffect(() => (frame.current ? registerDropZone(frame.current, takeDroppedFolders) : undefined), []);
  const [only] = roots;
  /** New files come beside the open one's folder, at its top. */
  const target = roots.find(({ root }) => root === props.activeFileRoot) ?? only;
  // The empty path means the root itself. With roots /a and /b and the open file in /b, the new
  // name is asked for in /b; with no open file, in /a.
  const add = (what: "file" | "folder") =>
    target && setNaming({ what, root: target.root, path: "", isFolder: what === "folder" });
  return (
    <div ref={frame} className="fx">
      <header className="fx-head">
        <span data-tip={roots.length === 1 ? only?.root : undefined}>
          {roots.length > 1 ? "Workspace" : (only?.name ?? "Explorer")}
        </span>
        {target && !isVirtualRoot(target.root) && (
          <>
            <IconButton icon="file-plus" size={14} label="New File" onClick={() => add("file")} />
            <IconButton icon="folder-plus" size={14} label="New Folder" onClick={() => add("folder")} />
          </>
        )}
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
        <FileTree {...props} naming={naming} setNaming={setNaming} />
      ) : (
        <EmptyState title="No folder is open.">
          <Button onClick={onOpenFolder}>Open Folder…</Button>
        </EmptyState>
      )}
    </div>
  );
}

/** Files are the window's to open. */
async function takeDroppedFolders(paths: string[], files?: File[]): Promise<void> {
  if (!files) return;
  const folders: string[] = [];
  for (const path of paths) {
    await registerRoot(path);
    // Listing is the test for a folder: a path that can't be listed gives null and isn't counted
    // as one.
    const listed = await listTree("", path).catch(() => null);
    if (listed) folders.push(path);
  }
  // One folder among the dropped paths decides for the workspace; the window's handler gets the
  // drop only when there is none, and then with all the paths.
  if (folders.length > 0) addWorkspaceFolders(folders);
  else getDropHandler(document.body)?.(paths, files);
}
