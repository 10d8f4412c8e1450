/** What is open in this window: one folder, or a workspace of several. */
import { createListeners } from "../../lib/listeners.ts";
import { lastSegment, withoutTrailingSeparators } from "../../lib/paths.ts";
import { readStorage, writeStorage } from "../localStore.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { rootDisplayName } from "../repos/names.ts";
import { getWorkspaceRoot } from "./root.ts";

export interface WorkspaceFolder {
  root: string;
  name: string;
}
export interface WorkspaceModel {
  /** The `.code-workspace` file; null for an unsaved workspace and for a single folder. */
  file: string | null;
  name: string;
  /** Empty while a single folder is open. */
  folders: WorkspaceFolder[];
  settings: Record<string, unknown>;
  isWorkspace: boolean;
}

export const UNTITLED_WORKSPACE = "Untitled (Workspace)";
const KEYS = {
  file: "tarnwick.workspaceFile",
  folders: "tarnwick.workspaceFolders",
  settings: "tarnwick.workspaceSettings",
};

const noWorkspace = (): WorkspaceModel => ({
  file: null,
  name: "",
  folders: [],
  settings: {},
  isWorkspace: false,
});
let model = noWorkspace();
const listeners = createListeners<WorkspaceModel>();

/** A copy. */
export const getWorkspaceModel = (): WorkspaceModel => ({
  ...model,
  folders: model.folders.map((folder) => ({ ...folder })),
  settings: { ...model.settings },
});

export const onWorkspaceModelChanged = (listener: (model: WorkspaceModel) => void): (() => void) =>
  listeners.add(() => listener(getWorkspaceModel()));

export const notifyWorkspaceModelChanged = (): void => listeners.notify(model);

/** A repository on GitHub is called by its own name, not by that of its branch. */
const folderName = (root: string) => (isVirtualRoot(root) && rootDisplayName(root)) || lastSegment(root);

/** The open folders, also for a window with a single one. */
export function getWorkspaceFolders(): WorkspaceFolder[] {
  if (model.isWorkspace) return getWorkspaceModel().folders;
  const root = getWorkspaceRoot();
  return root ? [{ root, name: folderName(root) }] : [];
}

export function updateModel(change: Partial<WorkspaceModel>): void {
  model = { ...model, ...change };
}

export function resetModel(): void {
  model = noWorkspace();
  storeModel();
}

/** Each folder once, without separators at the end, and with a name. */
export function cleanFolders(folders: readonly { root: string; name?: string }[]): WorkspaceFolder[] {
  const byRoot = new Map<string, WorkspaceFolder>();
  for (const folder of folders) {
    const root = withoutTrailingSeparators(folder.root);
    if (root && !byRoot.has(root)) byRoot.set(root, { root, name: folder.name || folderName(root) });
  }
  return [...byRoot.values()];
}

export function storeModel(): void {
  const { file, folders, settings, isWorkspace } = model;
  writeStorage(KEYS.file, file);
  writeStorage(KEYS.folders, isWorkspace ? JSON.stringify(folders) : null);
  writeStorage(KEYS.settings, isWorkspace ? JSON.stringify(settings) : null);
}

export function readStoredModel(): Pick<WorkspaceModel, "file" | "folders" | "settings"> {
  const parse = (key: string): unknown => {
    try {
      return JSON.parse(readStorage(key) ?? "null");
    } catch {
      return null;
    }
  };
  const folders = parse(KEYS.folders);
  const isFolder = (value: unknown): value is WorkspaceFolder =>
    typeof (value as Partial<WorkspaceFolder> | null)?.root === "string";
  return {
    file: readStorage(KEYS.file) || null,
    folders: Array.isArray(folders) ? folders.filter(isFolder) : [],
    settings: asSettings(parse(KEYS.settings)),
  };
}

export function asSettings(value: unknown): Record<string, unknown> {
  return value && typeof value === "object" && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : {};
}
