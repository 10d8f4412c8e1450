/** What of the changes in a folder is a session's own, ready to be committed; and what stays, to be named. */

import type { OwnPart } from "../../lib/fileChanges.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { joinPath, pathWithin } from "../../lib/paths.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { shortList } from "../../lib/shortList.ts";
import { liesApart, placesOfChanges } from "../../services/git/commitActions.ts";
import { readGit } from "../../services/git/run.ts";
import { getGitStatus } from "../../services/git/status.ts";
import type { GitStatus } from "../../services/git/statusParser.ts";
import { findOwnParts } from "../../services/orchestrator/index.ts";
import { changesByFile, historyByFile } from "./agentEdits.ts";

/** A file that can be committed whole. */
export interface OwnFile {
  path: string;
  /** SHA-256 of what was seen; not of what is gone, nor of links. */
  hash?: string | undefined;
  /** Against the last commit. */
  unified: string;
  /**
   * Others had begun in it before the agent, or have gone on in it since, or it changed while the agent's commands ran and
   * nobody can tell by whom.
   */
  doubt?: "begun" | "edited" | "unclear" | undefined;
  /** The folder that is named in its place, where there are too many. */
  folder?: string;
}

export interface OwnWork {
  status: GitStatus;
  files: OwnFile[];
  /** Files that can't be committed, as nobody can tell what others have done to them. */
  lost: string[];
  /** Files that wait for a commit in other folders. */
  elsewhere: string[];
  /** The files that the agent has moved, with their earlier places. */
  moves: { path: string; from: string[] }[];
}

/** What of it is committed, and sentences that name the rest, to stand behind others; "" when there is none. */
export interface Choice {
  files: OwnFile[];
  rest: string;
}

const sentence = (start: string, paths: readonly string[]) =>
  paths.length > 0 ? ` ${start}: ${shortList([...new Set(paths)])}.` : "";

export const shownName = ({ path, folder }: OwnFile): string => folder ?? path;

export function chooseFiles(work: OwnWork, isTaken: (file: OwnFile) => boolean): Choice {
  const { files, lost, elsewhere, moves } = work;
  const left = new Set([...lost, ...files.filter((file) => !isTaken(file)).map(({ path }) => path)]);
  // Where a moved file is left out, it would be lost if the commit told that it is gone from its old place.
  const gone = new Set(files.flatMap(({ path, hash }) => (hash ? [] : path)));
  for (const { path, from } of moves)
    if (left.has(path)) for (const place of from) if (gone.has(place)) left.add(place);
  const chosen = files.filter(({ path }) => !left.has(path));
  const leftOut = files.filter(({ path }) => left.has(path)).map(shownName);
  const edited = chosen.filter(({ doubt }) => doubt === "edited").map(shownName);
  return {
    files: chosen,
    rest:
      sentence("With what others have changed there since", edited) +
      sentence("Changes that aren't surely the agent's own were left out", [...leftOut, ...lost]) +
      sentence("To be committed elsewhere", elsewhere),
  };
}

/** The files among these that wait for a commit in other folders than `root`. */
async function waitingIn(
  folders: readonly string[],
  files: ReadonlySet<string>,
  root: string,
): Promise<string[]> {
  const waiting = folders.map(async (folder) => {
    const inside = [...files].flatMap((path) => {
      const name = pathWithin(pathOnHost(folder), path.startsWith("/") ? path : joinPath(root, path));
      return name ? [{ path, name }] : [];
    });
    if (inside.length === 0) return [];
    // The folder may be there no longer.
    const status = await getGitStatus(folder).catch(() => null);
    const changed = status ? await placesOfChanges(status.changes, folder) : [];
    return inside.flatMap(({ path, name }) =>
      changed.includes(name) || liesApart(name, changed) ? [path] : [],
    );
  });
  return (await Promise.all(waiting)).flat();
}

/** Files that changed beside the agent's commands, but for those that somebody has committed since. */
async function findUnclear(events: readonly SessionEvent[], root: string): Promise<string[]> {
  const times = new Map<string, number>();
  for (const event of events)
    if (event.type === "unclear_changes")
      for (const path of event.paths) times.set(path, Date.parse(event.at) || 0);
  if (times.size === 0) return [];
  const since = new Date(Math.min(...times.values())).toISOString();
  const log = await readGit(
    `-c core.quotePath=false log --since=${since} --format=%x01%ct --name-only --relative --`,
    root,
  );
  for (const commit of log?.split("\x01") ?? []) {
    const [time, ...names] = commit.split("\n");
    for (const name of names) if (Number(time) * 1000 > (times.get(name) ?? Infinity)) times.delete(name);
  }
  return [...times.keys()];
}

/** The files among these in which the agent has changed nothing since the last commit. */
export async function findOthersFiles(
  events: readonly SessionEvent[],
  folder: string,
  files: readonly string[],
): Promise<string[]> {
  const history = historyByFile(events, folder).filter(({ path }) => files.includes(path));
  const parts = await findOwnParts(folder, history);
  return parts.flatMap(({ path, part, isOwn }) => (part === "all" && !isOwn ? path : []));
}

/**
 * Whatever is staged: agents stage what they move or add, and the rest of their work belongs to it. `news`: those of the
 * events that no commit has been tried with, or only in vain. `seen`: the folder's status, where that was just read. Null
 * where there is no repository.
 */
export async function findOwnWork(
  events: readonly SessionEvent[],
  news: readonly SessionEvent[],
  folder: string,
  extraRoots: readonly string[] = [],
  seen?: GitStatus,
): Promise<OwnWork | null> {
  const status = seen ?? (await getGitStatus(folder));
  if (!status.isRepo) return null;
  const changed = await placesOfChanges(status.changes, folder);
  const left = new Set(changesByFile(events, folder).map(({ path }) => path));
  const history = historyByFile(events, folder);
  const touched = new Set(changesByFile(news, folder).flatMap(({ path }) => (left.has(path) ? path : [])));
  // A file belongs to its move, whenever that was: else the commit would hold it in both places.
  for (const { path, origins = [] } of history)
    if (touched.has(path)) for (const origin of origins) touched.add(origin.path);
  const listed = new Set(changed);
  const own = history.filter(
    ({ path, origins = [] }) =>
      touched.has(path) && [path, ...origins.map((origin) => origin.path)].some((place) => listed.has(place)),
  );
  const unclear = await findUnclear(news, folder);
  const isUnclear = (path: string) =>
    unclear.some((name) => path === name || (name.endsWith("/") && path.startsWith(name)));
  // Single ones are read, to be seen before they are committed.
  const others = unclear.filter((path) => listed.has(path) && !own.some((file) => file.path === path));
  const found = await findOwnParts(folder, [...own, ...others.map((path) => ({ path, changes: [] }))]);
  // Git doesn't list where the agent has moved a file when somebody has moved it on, nor when it ignores that place.
  const parts = found.filter(({ path, part, isOwn, isBegun }) =>
    part === "none" ? isBegun : listed.has(path) && (isOwn || isUnclear(path)),
  );
  const doubtOf = ({ path, isBegun, isEdited }: OwnPart): OwnFile["doubt"] =>
    (isBegun || isEdited) && isUnclear(path)
      ? "unclear"
      : isBegun
        ? "begun"
        : isEdited
          ? "edited"
          : undefined;
  const read = new Set(found.map(({ path }) => path));
  const inFolders = unclear.flatMap((folder) =>
    folder.endsWith("/")
      ? changed
          .filter((path) => path.startsWith(folder) && !path.endsWith("/") && !read.has(path))
          .map((path): OwnFile => ({ path, unified: "", doubt: "unclear", folder }))
      : [],
  );

  // What lies beside the folder, in another one, or in a repository within, which has commits of its own.
  const apart = new Set([...touched, ...unclear].filter((path) => liesApart(path, changed)));
  const repositories = changed.filter((place) => [...apart].some((path) => liesApart(path, [place])));
  const root = pathOnHost(folder);
  const isBeside = (path: string) =>
    pathWithin(root, path) === null &&
    changed.some((file) => pathWithin("/", joinPath(root, file)) === pathWithin("/", path));
  const elsewhere = new Set([
    ...unclear.filter((path) => pathWithin(root, path) === null),
    ...[...touched].filter(isBeside),
    ...(await waitingIn(extraRoots, touched, root)),
    ...(await waitingIn(
      repositories.map((place) => joinPath(folder, place)),
      apart,
      root,
    )),
  ]);
  return {
    status,
    files: [
      ...parts.flatMap((part) =>
        part.part === "all"
          ? { path: part.path, hash: part.hash, unified: part.unified, doubt: doubtOf(part) }
          : [],
      ),
      ...inFolders,
    ],
    lost: parts.flatMap(({ path, part }) => (part === "none" ? path : [])),
    elsewhere: [...elsewhere],
    moves: own.map(({ path, origins = [] }) => ({ path, from: origins.map((origin) => origin.path) })),
  };
}
