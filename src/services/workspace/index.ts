/** Where this window works: the active root, its change bus, and the workspace of one or several folders. */
export { languageForPath } from "../../lib/languageIds.ts";
export * from "./changes.ts";
export * from "./files.ts";
export * from "./folders.ts";
export * from "./followFolders.ts";
export {
  getWorkspaceFolders,
  getWorkspaceModel,
  onWorkspaceModelChanged,
  type WorkspaceFolder,
  type WorkspaceModel,
} from "./model.ts";
export * from "./recent.ts";
export * from "./root.ts";
export * from "./rootPaths.ts";
export * from "./viewState.ts";
