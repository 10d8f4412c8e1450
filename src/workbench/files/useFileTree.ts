/*
 * Keeps the state of the file tree, that is the contents of loaded folders and the set of open
 * ones, and derives the visible rows from both. Each folder is read through its own `Looks`, and
 * the result, entries or failure, lands in `contents` under the folder's key. Effects follow the
 * outside world: changed roots, a new refresh key, changes to ignored paths, and timers that try
 * failed roots again. Opening a folder starts its loading and marks it open at once, so a loading
 * row stands in until the contents arrive.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { isInFolder } from "../../lib/paths.ts";
import { GitHubRefused } from "../../services/github/index.ts";
import { createLooks, type Looks } from "../../services/looks.ts";
import { UnreachableError } from "../../services/orchestrator/baseUrl.ts";
import {
  checkOrchestratorHealth,
  isRefused,
  listTree,
  registerRoot,
} from "../../services/orchestrator/index.ts";
import { isVirtualRoot, VIRTUAL_RETRY_MS } from "../../services/orchestrator/virtualFiles.ts";
import { getExcludedNames, onIgnoredChange, type WorkspaceFolder } from "../../services/workspace/index.ts";
import {
  type FolderContent,
  type FolderFailure,
  type FolderKey,
  type FolderPlace,
  folderKey,
  foldersTo,
  placeOfKey,
  toggleFolder,
  treeRows,
} from "./treeRows.ts";

const PROBE_MS = 2000;

/** The service may have forgotten the root, so a refusal is followed by a second try. */
async function loadFolder({ root, path }: FolderPlace): Promise<FolderContent> {
  try {
    const entries = await listTree(path, root).catch(async (error: unknown) => {
      // Virtual roots aren't registered with the service, so their first error is final.
      if (isVirtualRoot(root)) throw error;
      await registerRoot(root);
      return listTree(path, root);
    });
    return { entries };
  } catch (error) {
    // A failure is returned as content too, so the tree can show it as a row in the folder's
    // place.
    return { failure: whyUnreadable(error, { root, path }) };
  }
}

function whyUnreadable(error: unknown, { root, path }: FolderPlace): FolderFailure {
  const host = hostOfFolder(root);
  // This must come before the general case below, which would otherwise blame the local service
  // for a host that is out of reach.
  if (error instanceof UnreachableError && host)
    return {
      title: `Can’t reach ${host}.`,
      text: "The files appear as soon as the connection is back.",
    };
  if (error instanceof UnreachableError)
    return {
      title: "Can’t reach the local workspace service.",
      text: "It starts by itself with the application; the files appear as soon as it answers.",
    };
  const title = "This folder can’t be read.";
  if (isVirtualRoot(root))
    return { title, text: error instanceof GitHubRefused ? error.reason : messageOf(error) };
  // The empty path is the root itself. It can't lie outside of itself, so a refusal there gets the
  // other text.
  const text =
    path && isRefused(error) ? "It lies outside the open folders." : "It may have been moved or deleted.";
  return { title, text };
}

/**
 * Passes the keys of the given roots and of everything in them: "/r\0src" is looked up as "/r\0".
 */
const isBelow = (roots: readonly FolderKey[]) => (key: FolderKey) =>
  roots.includes(folderKey({ root: placeOfKey(key).root, path: "" }));

/** Loads folders when they are first shown, and all shown ones again when `refreshKey` changes. */
export function useFileTree(roots: readonly WorkspaceFolder[], refreshKey: unknown) {
  const [contents, setContents] = useState<ReadonlyMap<FolderKey, FolderContent>>(new Map());
  const [open, setOpen] = useState<ReadonlySet<FolderKey>>(new Set());
  // One string instead of an array, so the effects compare it by value and don't run again when
  // the caller passes a new array with the same folders.
  const rootKeys = roots.map(({ root }) => folderKey({ root, path: "" })).join("\n");
  // Lets effects and callbacks read the current state without depending on it; otherwise each
  // loaded folder would set off the refresh effect again.
  const latest = useLatest({ contents, open });

  const looks = useRef(new Map<FolderKey, Looks>());
  const looksAt = useCallback((key: FolderKey) => {
    const read = async () => {
      const content = await loadFolder(placeOfKey(key));
      // Builds on the newest map, not on the one from when the read began, so folders that load at
      // the same time don't wipe out each other's results.
      setContents((all) => new Map(all).set(key, content));
    };
    // One `Looks` per folder for the life of the component, so repeated requests for a folder go
    // through the same object.
    const known = looks.current.get(key) ?? createLooks(read, 0);
    looks.current.set(key, known);
    return known;
  }, []);
  const load = useCallback((key: FolderKey) => looksAt(key).now(), [looksAt]);

  // Folders of a workspace are open at first.
  const formerRoots = useRef<readonly FolderKey[]>([]);
  useEffect(() => {
    const keys = rootKeys.split("\n");
    const added = keys.filter((key) => !formerRoots.current.includes(key));
    formerRoots.current = keys;
    // Only roots that are new get opened; one that the user has closed stays closed when another
    // is added. Open folders of removed roots are dropped.
    setOpen((now) => new Set([...now].filter(isBelow(keys)).concat(added)));
  }, [rootKeys]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key asks for a new look at the disk
  useEffect(() => {
    const keys = rootKeys.split("\n");
    // Roots count as shown even when they are closed; other folders only when they are open.
    const shown = new Set([...keys, ...[...latest.current.open].filter(isBelow(keys))]);
    const known = [...latest.current.contents.keys()];
    // Folders closed in the meantime lose their contents here instead of being read again. The
    // check avoids a needless render when there is nothing to drop.
    if (known.some((key) => !shown.has(key)))
      setContents((all) => new Map([...all].filter(([key]) => shown.has(key))));
    // Splitting the empty string gives one empty key, not none, and that is no folder to load.
    if (!rootKeys) return;
    for (const key of shown)
      if (known.includes(key)) looksAt(key).soon();
      else void load(key);
  }, [rootKeys, refreshKey, load, looksAt, latest]);

  useEffect(
    () =>
      onIgnoredChange(({ root, path }) => {
        // Closed folders can be left out, because opening one reads it anyway.
        for (const key of latest.current.open) {
          const place = placeOfKey(key);
          if (place.root === root && isInFolder(place.path, path)) looksAt(key).soon();
        }
      }),
    [looksAt, latest],
  );

  // Only roots are tried again by the timers, not the folders below them. A root that hasn't
  // loaded yet doesn't count as failed.
  const failed = rootKeys.split("\n").filter((key) => "failure" in (contents.get(key) ?? {}));
  // A string again, so the timers keep running across renders and start anew only when the set of
  // failed roots changes.
  const failedKeys = failed.join("\n");
  useEffect(() => {
    if (!failedKeys) return;
    const { github = [], own = [] } = Object.groupBy(failedKeys.split("\n"), (key) =>
      isVirtualRoot(placeOfKey(key).root) ? "github" : "own",
    );
    const loadAll = (keys: readonly FolderKey[]) => keys.forEach((key) => void load(key));
    // A cheap health check comes first; the folders are read only once the service answers. When a
    // root loads, it leaves `failedKeys`, and with the last one the timers end.
    const probe = setInterval(async () => {
      if (own.length > 0 && (await checkOrchestratorHealth())) loadAll(own);
    }, PROBE_MS);
    // Virtual roots don't wait for the local service's health: they are simply read again, at a
    // pace of their own.
    const githubProbe = setInterval(() => loadAll(github), VIRTUAL_RETRY_MS);
    return () => {
      clearInterval(probe);
      clearInterval(githubProbe);
    };
  }, [failedKeys, load]);

  const toggle = useCallback(
    (key: FolderKey) => {
      // Tested before the state changes: a folder that isn't open yet is about to be opened and
      // needs its contents; closing needs none.
      if (!latest.current.open.has(key)) void load(key);
      setOpen((now) => toggleFolder(now, key));
    },
    [latest, load],
  );
  /** Opens a folder and all above it. */
  const unfold = useCallback(
    (place: FolderPlace) => {
      // For "src/lib" these are the root, "src" and "src/lib", less those that are open already.
      const closed = foldersTo(place).filter((key) => !latest.current.open.has(key));
      if (closed.length === 0) return;
      for (const key of closed) void load(key);
      setOpen((now) => new Set([...now, ...closed]));
    },
    [latest, load],
  );
  const rows = useMemo(
    () => treeRows({ roots, contents, open, excludes: new Set(getExcludedNames()) }),
    [roots, contents, open],
  );
  return { rows, toggle, unfold, load };
}
