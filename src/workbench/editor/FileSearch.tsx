/*
 * Finds files of the workspace root by the typed text. The list of paths is fetched on mount and
 * after workspace changes, while the ranking runs on each render, so typing needs no new fetch.
 */
import { useEffect, useState } from "react";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { CUT_LIST_TEXT, filesOf, isCutList, lastFilesOf } from "../../services/search/filesOf.ts";
import { rankPaths } from "../../services/search/rankPaths.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { FileHit } from "./FileHit.tsx";

interface FileSearchProps {
  text: string;
  activePath: string | undefined;
  onOpen(path: string): void;
}

const MAX_SHOWN = 200;

/** Files of the open folder by some letters of their path. */
export function FileSearch({ text, activePath, onOpen }: FileSearchProps) {
  // Starts with the list known from before, if there is one, so that results show at once.
  // Undefined means that no list has come yet.
  const [paths, setPaths] = useState<readonly string[] | undefined>(() => lastFilesOf(getWorkspaceRoot()));
  const [failure, setFailure] = useState<string>();
  const changes = useWorkspaceRefresh(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: files come and go while somebody looks for one
  useEffect(() => {
    filesOf(getWorkspaceRoot()).then(setPaths, (error: unknown) => {
      setFailure(messageOf(error));
      // A known list outlives a failed fetch. With none, the empty list ends the indexing note and
      // lets the failure show.
      setPaths((known) => known ?? []);
    });
  }, [changes]);
  if (!paths) return <p className="fside-note">Indexing files…</p>;
  // Cut after the ranking, so the first 200 of the ranked paths stay, not the first 200 of the
  // folder.
  const found = rankPaths(text, paths, String).slice(0, MAX_SHOWN);
  return (
    <div className="fside-found">
      {found.map((path) => (
        <FileHit key={path} path={path} active={path === activePath} onOpen={() => onOpen(path)} />
      ))}
      {found.length === 0 && <p className="fside-note">{failure ?? "No file has this in its name."}</p>}
      {isCutList(paths) && <p className="fside-note">{CUT_LIST_TEXT}</p>}
    </div>
  );
}
