/** The files that a session's diffs have changed: how many lines, and in which folder. */
import { changedFilesOf, type WithChanges } from "../../agents/session/changedFiles.ts";
import type { ListedSession } from "../../agents/types.ts";
import type { LineCounts } from "../../app/diff/diffText.ts";
import { addressBeside, pathOnHost } from "../../lib/folderAddress.ts";
import { joinPath, pathWithin, withoutTrailingSeparators } from "../../lib/paths.ts";

export function countSessionDiff(session: ListedSession, mode: "total" | "unreviewed"): LineCounts {
  const { reviewed = {}, reverted = {} } = session;
  const total = { add: 0, del: 0 };
  for (const [path, { add, del }] of changedFilesOf(session)) {
    if (Object.hasOwn(reverted, path) || (mode === "unreviewed" && Object.hasOwn(reviewed, path))) continue;
    total.add += add;
    total.del += del;
  }
  return total;
}

interface ChangedPlaces {
  files: ReadonlySet<string>;
  newFolders: readonly string[];
}
/** All sessions of a folder ask about the same list, which may hold many thousands. */
const placesOf = new WeakMap<readonly string[], ChangedPlaces>();

function readChangedPlaces(changed: readonly string[]): ChangedPlaces {
  let places = placesOf.get(changed);
  if (!places) {
    // "./" and "../" stand for a new folder around the files.
    const newFolders = changed
      .filter((path) => path.endsWith("/"))
      .map((path) => path.replace(/^(?:\.{1,2}\/)+$/, ""));
    places = { files: new Set(changed), newFolders };
    placesOf.set(changed, places);
  }
  return places;
}

/** Whether a file that the session's agent has changed is one of these, which are relative to a folder. */
export function hasChangesAmong(session: ListedSession, folder: string, changed: readonly string[]): boolean {
  const { reverted = {}, worktree, workspaceRoot = "" } = session;
  const root = pathOnHost(worktree || workspaceRoot);
  const { files, newFolders } = readChangedPlaces(changed);
  return changedFilesOf(session).some(([path]) => {
    const absolute = path.startsWith("/") ? path : joinPath(root, path);
    const own = !Object.hasOwn(reverted, path) && pathWithin(pathOnHost(folder), absolute);
    return own && (files.has(own) || newFolders.some((start) => own.startsWith(start)));
  });
}

const segmentsOf = (path: string) => path.split("/").filter(Boolean);

/** The folder strictly below the workspace root in which all changes lie, if there is one. */
export function commonChangedDir(
  session: WithChanges & Pick<ListedSession, "workspaceRoot">,
): string | undefined {
  const { workspaceRoot = "" } = session;
  const root = withoutTrailingSeparators(pathOnHost(workspaceRoot));
  let shared: string[] | undefined;
  for (const [path] of changedFilesOf(session)) {
    if (!path.startsWith("/") && !root) continue;
    const absolute = path.startsWith("/") ? path : `${root}/${path}`;
    if (root && !absolute.startsWith(`${root}/`)) continue;
    const folder = segmentsOf(absolute).slice(0, -1);
    const differs = shared?.findIndex((segment, i) => segment !== folder[i]) ?? -1;
    shared = differs === -1 ? (shared ?? folder) : shared?.slice(0, differs);
  }
  const common = `/${shared?.join("/") ?? ""}`;
  return shared?.length && common.length > root.length ? addressBeside(workspaceRoot, common) : undefined;
}
