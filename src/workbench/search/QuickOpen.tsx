import { useEffect, useMemo, useState } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { CommandPalette, type PaletteCommand } from "../../app/palette/CommandPalette.tsx";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { baseName } from "../../lib/paths.ts";
import { CUT_LIST_TEXT, filesOf, isCutList, lastFilesOf } from "../../services/search/filesOf.ts";
import { rankPaths } from "../../services/search/rankPaths.ts";
import type { WorkspaceFolder } from "../../services/workspace/index.ts";

interface QuickOpenProps {
  folders: readonly WorkspaceFolder[];
  onOpen(path: string, root: string): void;
  onClose(): void;
}

interface ListedFile {
  path: string;
  root: string;
  /** With the folder's name where several are open. */
  shown: string;
}

const MAX_SHOWN = 50;
const RETRY_MS = 2000;

/** Goes to a file by some letters of its path. */
export function QuickOpen({ folders, onOpen, onClose }: QuickOpenProps) {
  const { files, isCut, failure } = useFiles(folders);
  // biome-ignore lint/correctness/useExhaustiveDependencies: opening a file is the same for the palette's short life
  const rank = useMemo(() => rankIn(files ?? [], onOpen), [files]);
  return (
    <CommandPalette
      title="Go to file"
      placeholder="Go to file…"
      emptyText={failure ?? (files ? "No matches." : "Reading the names of the files…")}
      note={isCut ? CUT_LIST_TEXT : undefined}
      commands={[]}
      rank={rank}
      onClose={onClose}
    />
  );
}

const rankIn =
  (files: readonly ListedFile[], onOpen: QuickOpenProps["onOpen"]) =>
  (query: string): PaletteCommand[] =>
    rankPaths(query, files, ({ shown }) => shown)
      .slice(0, MAX_SHOWN)
      .map(({ path, root, shown }) => ({
        id: `${root}\0${path}`,
        title: baseName(path),
        detail: shown,
        section: "Files",
        mark: <FileIcon name={baseName(path)} size={15} />,
        run: () => onOpen(path, root),
      }));

interface FoundFiles {
  /** null while they are read. */
  files: readonly ListedFile[] | null;
  /** There are more. */
  isCut: boolean;
  /** Why files may be missing. */
  failure?: string | undefined;
}

function useFiles(folders: readonly WorkspaceFolder[]): FoundFiles {
  const changes = useWorkspaceRefresh(true);
  const [found, setFound] = useState<FoundFiles>(() =>
    combine(
      folders,
      folders.map(({ root }) => lastFilesOf(root)),
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: files come and go while it is open
  useEffect(() => {
    let left = false;
    let timer: ReturnType<typeof setTimeout>;
    let pause = RETRY_MS;
    const read = async () => {
      let failure: string | undefined;
      const list = ({ root }: WorkspaceFolder) =>
        filesOf(root).catch((error: unknown) => {
          failure = messageOf(error);
          return lastFilesOf(root) ?? [];
        });
      const lists = await Promise.all(folders.map(list));
      if (left) return;
      setFound({ ...combine(folders, lists), failure });
      if (lists.some(({ length }) => length > 0)) return;
      // The service may have been away. GitHub locks out whoever goes on asking at once.
      timer = setTimeout(read, pause);
      pause *= 2;
    };
    void read();
    return () => {
      left = true;
      clearTimeout(timer);
    };
  }, [folders, changes]);
  return found;
}

function combine(folders: readonly WorkspaceFolder[], lists: readonly (string[] | undefined)[]): FoundFiles {
  const files = folders.flatMap(({ root, name }, index) =>
    (lists[index] ?? []).map((path) => ({
      path,
      root,
      shown: folders.length > 1 ? `${name}/${path}` : path,
    })),
  );
  const isKnown = lists.some((list) => list !== undefined);
  return {
    files: isKnown ? files : null,
    isCut: lists.some((list) => list !== undefined && isCutList(list)),
  };
}
