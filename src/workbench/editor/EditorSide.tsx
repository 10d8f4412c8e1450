import { useMemo } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import { baseName } from "../../lib/paths.ts";
import {
  addFoldersFromDialog,
  getWorkspaceFolders,
  removeWorkspaceFolder,
} from "../../services/workspace/index.ts";
import { addDockTab } from "../dock/dockTabs.ts";
import { FileExplorer } from "../files/FileExplorer.tsx";
import { getUnsavedTexts, onUnsavedTextsChange } from "./unsavedTexts.ts";
import type { OpenedFile } from "./useFileHistory.ts";
import type { RepositoryState } from "./useRepositoryState.ts";

interface EditorSideProps {
  file: OpenedFile | undefined;
  repository: RepositoryState;
  refreshKey: number;
  onOpen(file: OpenedFile): void;
  onOpenFolder(): void;
}

/** Files that wait to be saved, and all files of the workspace. */
export function EditorSide({ file, repository, refreshKey, onOpen, onOpenFolder }: EditorSideProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key grows when the folders change
  const folders = useMemo(getWorkspaceFolders, [refreshKey]);
  const unsaved = useStored(onUnsavedTextsChange, getUnsavedTexts).filter(
    ({ path, root }) => path !== file?.path || root !== file.root,
  );
  return (
    <>
      {unsaved.length > 0 && (
        <section className="dfe-unsaved" aria-label="Unsaved files">
          <h3>Unsaved</h3>
          {unsaved.map(({ path, root }) => (
            <button
              key={`${root}/${path}`}
              type="button"
              className="dfe-hit"
              onClick={() => onOpen({ path, root })}
            >
              <FileIcon name={baseName(path)} size={14} />
              <span>{baseName(path)}</span>
              <small>
                <bdi>{path}</bdi>
              </small>
            </button>
          ))}
        </section>
      )}
      <FileExplorer
        roots={folders}
        activePath={file?.path}
        activeFileRoot={file?.root}
        refreshKey={refreshKey}
        statusOf={(path, root) => (root === repository.root ? repository.letters.get(path) : undefined)}
        onOpen={(path, root) => onOpen({ path, root })}
        onOpenTerminal={(cwd) => addDockTab("terminal", { cwd })}
        onOpenFolder={onOpenFolder}
        onAddFolder={() => void addFoldersFromDialog().catch(showError)}
        onRemoveFolder={removeWorkspaceFolder}
      />
    </>
  );
}
