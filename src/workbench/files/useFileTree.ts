import { useCallback, useEffect, useMemo, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { checkOrchestratorHealth, listTree, registerRoot } from "../../services/orchestrator/index.ts";
import { getExcludedNames, type WorkspaceFolder } from "../../services/workspace/index.ts";
import {
  type FolderContent,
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
    const entries = await listTree(path, root).catch(async () => {
      await registerRoot(root);
      return listTree(path, root);
    });
    return { entries };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

/** Loads folders when they are first shown, and all shown ones again when `refreshKey` changes. */
export function useFileTree(roots: readonly WorkspaceFolder[], refreshKey: unknown) {
  const [contents, setContents] = useState<ReadonlyMap<FolderKey, FolderContent>>(new Map());
  const [open, setOpen] = useState<ReadonlySet<FolderKey>>(new Set());
  const rootKeys = roots.map(({ root }) => folderKey({ root, path: "" })).join("\n");
  const latest = useLatest({ contents, open });

  const load = useCallback(async (key: FolderKey) => {
    const content = await loadFolder(placeOfKey(key));
    setContents((all) => new Map(all).set(key, content));
  }, []);

  // Folders of a workspace are open at first.
  useEffect(() => {
    setOpen((now) => new Set([...now, ...rootKeys.split("\n")]));
  }, [rootKeys]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key asks for a new look at the disk
  useEffect(() => {
    const shown = new Set([...rootKeys.split("\n"), ...latest.current.open]);
    const known = [...latest.current.contents.keys()];
    if (known.some((key) => !shown.has(key)))
      setContents((all) => new Map([...all].filter(([key]) => shown.has(key))));
    if (rootKeys) for (const key of shown) void load(key);
  }, [rootKeys, refreshKey, load, latest]);

  const failed = rootKeys.split("\n").filter((key) => "error" in (contents.get(key) ?? {}));
  const failedKeys = failed.join("\n");
  useEffect(() => {
    if (!failedKeys) return;
    const probe = setInterval(async () => {
      if (await checkOrchestratorHealth()) for (const key of failedKeys.split("\n")) void load(key);
    }, PROBE_MS);
    return () => clearInterval(probe);
  }, [failedKeys, load]);

  const toggle = useCallback(
    (key: FolderKey) => {
      if (!latest.current.open.has(key)) void load(key);
      setOpen((now) => toggleFolder(now, key));
    },
    [latest, load],
  );
  /** Opens a folder and all above it. */
  const unfold = useCallback(
    (place: FolderPlace) => {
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
  return { rows, toggle, unfold };
}
