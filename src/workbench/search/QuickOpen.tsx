/*
 * Lets the user pick a file from all open folders by typing part of its path. The hook collects
 * the file names of each folder, starting with the lists known from before, and the palette calls
 * the ranking function with each query. Failures don't empty the palette where an earlier list
 * exists; they are kept as text for when nothing matches. If the answer has no files at all, it is
 * asked for again after growing pauses.
 */
import { useEffect, useMemo, useState } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { CommandPalette, type PaletteCommand } from "../../app/palette/CommandPalette.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { baseName } from "../../lib/paths.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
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

/**
 * Applied after ranking, so the best matches are the ones kept.
 */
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

/**
 * Takes the files first and the query later, so the palette can hold one function for as long as
 * the list is the same.
 */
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
  const [tries, setTries] = useState(0);
  // Read once, on opening: these names fill the palette until the first answer is there.
  const [known] = useState(() =>
    combine(
      folders,
      folders.map(({ root }) => lastFilesOf(root)),
    ),
  );
  const found = useAnswer([folders], [changes, tries], async () => {
    let failure: string | undefined;
    // Each folder catches its own failure and falls back to its last list, so one that can't be
    // read doesn't take the others' files away. If several fail, the text of the last failure is
    // shown.
    const list = ({ root }: WorkspaceFolder) =>
      filesOf(root).catch((error: unknown) => {
        failure = plainFailure(error);
        return lastFilesOf(root) ?? [];
      });
    return { ...combine(folders, await Promise.all(folders.map(list))), failure };
  });
  // False while there is no answer yet, so no retry starts during the first read.
  const isEmpty = found?.files?.length === 0;
  // The pause doubles with each try: 2, 4, then 8 seconds. Raising `tries` has the files read
  // again and also runs this effect anew, which sets the next timer if the list is still empty.
  useEffect(() => {
    if (!isEmpty) return;
    // The service may have been away. GitHub locks out whoever goes on asking at once.
    const timer = setTimeout(() => setTries(tries + 1), RETRY_MS * 2 ** tries);
    return () => clearTimeout(timer);
  }, [isEmpty, tries]);
  return found ?? known;
}

/**
 * The lists must be in the order of the folders, as they are matched by index. With several
 * folders open, "src/a.ts" in the folder "web" is shown and searched as "web/src/a.ts".
 */
function combine(folders: readonly WorkspaceFolder[], lists: readonly (string[] | undefined)[]): FoundFiles {
  const files = folders.flatMap(({ root, name }, index) =>
    (lists[index] ?? []).map((path) => ({
      path,
      root,
      shown: folders.length > 1 ? `${name}/${path}` : path,
    })),
  );
  // One known list is enough, even an empty one. If none is known, `files` is null and the palette
  // says it is still reading instead of "No matches."
  const isKnown = lists.some((list) => list !== undefined);
  return {
    files: isKnown ? files : null,
    isCut: lists.some((list) => list !== undefined && isCutList(list)),
  };
}
