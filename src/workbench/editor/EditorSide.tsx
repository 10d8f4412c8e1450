/*
 * Fills the side column with the file explorer and, below it, the unsaved files other than the
 * open one. The folders are read again when the refresh key changes, while the unsaved list
 * follows its own store. A click in either part goes to `onOpen`, and discarding asks the user
 * before the text is dropped.
 */
import { useMemo } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { discardChanges } from "../../app/documents/documents.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { getUnsavedTexts, onUnsavedTextsChange } from "../../app/documents/unsavedTexts.ts";
import { confirmAction, showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { baseName, joinPath } from "../../lib/paths.ts";
import {
  addFoldersFromDialog,
  getWorkspaceFolders,
  removeWorkspaceFolder,
} from "../../services/workspace/index.ts";
import { FileExplorer } from "../files/FileExplorer.tsx";
import { FileHit } from "./FileHit.tsx";
import { letterOf } from "./gitLetters.ts";
import type { OpenedFile } from "./useFileHistory.ts";
import type { RepositoryOf } from "./useRepositories.ts";
import "./editorSide.css";

interface EditorSideProps {
  file: OpenedFile | undefined;
  /**
   * Asked with a folder's root; its letters give the explorer the status of each path.
   */
  repositoryOf: RepositoryOf;
  refreshKey: number;
  /**
   * `keysStay` is passed on from the explorer. The unsaved list leaves it out.
   */
  onOpen(file: OpenedFile, keysStay?: boolean): void;
  onOpenTerminal(folder: string): void;
  onOpenFolder(): void;
}

/** All files of the workspace, and those that wait to be saved. */
export function EditorSide({ file, repositoryOf, refreshKey, onOpen, ...actions }: EditorSideProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key grows when the folders change
  const folders = useMemo(getWorkspaceFolders, [refreshKey]);
  // Path and root must both match for a file to be left out: with src/a.ts open from one folder,
  // an unsaved src/a.ts of another folder is still listed. With no open file the first comparison
  // holds for each entry, so `file.root` is never read from undefined.
  const unsaved = useStored(onUnsavedTextsChange, getUnsavedTexts).filter(
    ({ path, root }) => path !== file?.path || root !== file.root,
  );
  /** Where it isn't, the path alone would seem to lead into this workspace. */
  const isOpen = (root: string) => !hostOfFolder(root) && folders.some((folder) => folder.root === root);
  // An unsaved file whose folder isn't open here is shown with its root joined to the path. The
  // list keys contain the root as well, since two folders can hold the same path.
  return (
    <>
      <FileExplorer
        roots={folders}
        activePath={file?.path}
        activeFileRoot={file?.root}
        refreshKey={refreshKey}
        statusOf={(path, root) => letterOf(repositoryOf(root).letters, path)}
        onOpen={(path, root, keysStay) => onOpen({ path, root }, keysStay)}
        {...actions}
        onAddFolder={() => void addFoldersFromDialog().catch(showError)}
        onRemoveFolder={removeWorkspaceFolder}
      />
      {unsaved.length > 0 && (
        <section className="fside-unsaved" aria-label="Unsaved files">
          <h3>Unsaved</h3>
          {unsaved.map(({ path, root }) => (
            <div key={`${root}/${path}`} className="fside-file">
              <FileHit
                path={isOpen(root) ? path : joinPath(root, path)}
                onOpen={() => onOpen({ path, root })}
              />
              <IconButton
                icon="undo"
                size={13}
                label={`Discard the unsaved changes of ${baseName(path)}`}
                tip="Discard unsaved changes"
                onClick={() => void discard({ path, root }).catch(showError)}
              />
            </div>
          ))}
        </section>
      )}
    </>
  );
}

/**
 * Catches nothing itself: a failure of the question or of the discarding reaches the caller, which
 * shows it.
 */
async function discard(file: FilePlace): Promise<void> {
  const yes = await confirmAction({
    title: `Discard the unsaved changes of “${baseName(file.path)}”?`,
    message: "This cannot be undone.",
    confirmLabel: "Discard",
    danger: true,
  });
  if (yes) await discardChanges(file);
}
