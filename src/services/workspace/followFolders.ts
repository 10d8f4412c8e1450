import type { FolderNews } from "../../lib/orchestratorApi.ts";
import { getOrchestratorBaseUrl, onOrchestratorOverrideChanged } from "../orchestrator/baseUrl.ts";
import { watchFolder } from "../orchestrator/folderWatch.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { tellChangeHere, tellIgnoredChange } from "./changes.ts";
import { getWorkspaceFolders, onWorkspaceModelChanged } from "./model.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "./root.ts";

function tell(root: string, { changed, ignoredFolders }: FolderNews): void {
  if (changed) tellChangeHere();
  for (const path of ignoredFolders) tellIgnoredChange({ root, path });
}

/**
 * Views of the open folders learn of what other programs do in them. `tellLack` says that the system has no watches left, so
 * that they learn of it later; it answers how to take that back.
 */
export function followOpenFolders(tellLack: () => () => void): () => void {
  let takeBack: (() => void) | undefined;
  /** By the service and the folder. */
  const watches = new Map<string, () => void>();
  const follow = () => {
    const roots = [getWorkspaceRoot(), ...getWorkspaceFolders().map(({ root }) => root)];
    const open = roots.filter((root) => root && !isVirtualRoot(root));
    const wanted = new Map(open.map((root) => [`${getOrchestratorBaseUrl()}\0${root}`, root]));
    for (const [key, stop] of watches) {
      if (wanted.has(key)) continue;
      stop();
      watches.delete(key);
    }
    for (const [key, root] of wanted)
      if (!watches.has(key))
        watches.set(
          key,
          watchFolder(root, (news) => {
            tell(root, news);
            if (news.lacksWatches) takeBack ??= tellLack();
            else {
              takeBack?.();
              takeBack = undefined;
            }
          }),
        );
  };
  follow();
  const stops = [
    onWorkspaceRootChanged(follow),
    onWorkspaceModelChanged(follow),
    onOrchestratorOverrideChanged(follow),
  ];
  return () => {
    for (const stop of [...stops, ...watches.values()]) stop();
    watches.clear();
  };
}
