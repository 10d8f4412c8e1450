/** What of the changes in a folder is a session's own, ready to be committed; and what stays, to be named. */

import type { ChangesOfFile, OwnPart } from "../../lib/fileChanges.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { joinPath, pathWithin } from "../../lib/paths.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { shortList } from "../../lib/shortList.ts";
import type { FileToCommit } from "../../services/git/commit.ts";
import { liesApart, placesOfChanges } from "../../services/git/commitActions.ts";
import { getGitStatus } from "../../services/git/status.ts";
import type { GitStatus } from "../../services/git/statusParser.ts";
import { findOwnParts } from "../../services/orchestrator/index.ts";
import { changesByFile, historyByFile, unclearFiles } from "./agentEdits.ts";

export interface OwnWork {
  status: GitStatus;
  files: FileToCommit[];
  /** For the message. */
  diff: string;
  /** Sentences to stand behind others, that name what is left out; "" when nothing is. */
  rest: string;
}

const sentence = (start: string, paths: readonly string[]) =>
  paths.length > 0 ? ` ${start}: ${shortList(paths)}.` : "";

export const pathToCommit = (file: FileToCommit): string => (typeof file === "string" ? file : file.path);

/** Where a moved file is left out, it would be lost if the commit told that it is gone from its old place. */
function withWholeMoves(parts: readonly OwnPart[], files: readonly ChangesOfFile[]): OwnPart[] {
  const leftOut = new Set(
    parts.flatMap(({ path, part, isMixed }) => (part === "none" && isMixed ? [path] : [])),
  );
  const stay = new Set(
    files.flatMap(({ path, origins = [] }) =>
      leftOut.has(path) ? origins.map((origin) => origin.path) : [],
    ),
  );
  return parts.map((part) =>
    part.part === "all" && !part.hash && stay.has(part.path)
      ? { path: part.path, part: "none", isMixed: true, unified: "" }
      : part,
  );
}

/** Those of the files that wait for a commit in other folders than `root`. */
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

/**
 * Whatever is staged: agents stage what they move or add, and the rest of their work belongs to it. `news`: those of the
 * events that no commit has been tried with, or only in vain. Null where there is no repository.
 */
export async function findOwnWork(
  events: readonly SessionEvent[],
  news: readonly SessionEvent[],
  folder: string,
  extraRoots: readonly string[] = [],
): Promise<OwnWork | null> {
  const status = await getGitStatus(folder);
  if (!status.isRepo) return null;
  const changed = await placesOfChanges(status.changes, folder);
  const isChanged = (path: string) =>
    changed.some((file) => (path.endsWith("/") ? file.startsWith(path) : file === path));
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
  const found = await findOwnParts(folder, own);
  // Git doesn't list where the agent has moved a file when somebody has moved it on, nor when it ignores that place.
  const known = found.filter(({ path, part, isMixed }) => listed.has(path) || (part === "none" && isMixed));
  const parts = withWholeMoves(known, own);
  const mixed = parts.flatMap(({ path, isMixed }) => (isMixed ? [path] : []));
  const unclear = unclearFiles(news);
  const leftOut = [...new Set([...mixed, ...unclear.filter(isChanged)])];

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
    files: parts.flatMap(({ path, part, text = "", hash }) => {
      if (part === "none") return [];
      return part === "part" ? { path, text } : hash ? { path, hash } : path;
    }),
    diff: parts.map(({ unified }) => unified).join("\n"),
    rest:
      sentence("Changes that aren't surely the agent's own were left out", leftOut) +
      sentence("To be committed elsewhere", [...elsewhere]),
  };
}
