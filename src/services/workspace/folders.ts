/** Opening, extending, saving and closing workspaces. */
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { lastSegment, withoutTrailingSeparators } from "../../lib/paths.ts";
import { getDesktopBridge } from "../desktopBridge.ts";
import { chooseFolders } from "../desktopDialogs.ts";
import { getHost } from "../orchestrator/baseUrl.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { registerRoot } from "../orchestrator/workspace.ts";
import { addRepo, removeRepo } from "../repos/registry.ts";
import { emitRepoOpened, selectRepo } from "../repos/selection.ts";
import {
  asSettings,
  cleanFolders,
  getWorkspaceFolders,
  getWorkspaceModel,
  notifyWorkspaceModelChanged,
  readStoredModel,
  resetModel,
  storeModel,
  UNTITLED_WORKSPACE,
  updateModel,
  type WorkspaceFolder,
} from "./model.ts";
import { recordRecentWorkspace } from "./recent.ts";
import { getWorkspaceRoot } from "./root.ts";

export interface WorkspaceResult {
  ok: boolean;
  /** Absent when the user cancelled. */
  error?: string;
}

const NEEDS_SHELL: WorkspaceResult = { ok: false, error: "Workspace files require the desktop app" };

/**
 * The file is read before anything closes, so a failed read leaves the open workspace as it was.
 */
export async function openWorkspaceFile(path: string): Promise<WorkspaceResult> {
  const bridge = getDesktopBridge();
  if (!bridge) return NEEDS_SHELL;
  const data = await bridge.workspace.readWorkspaceFile(path);
  if (!data || "error" in data) return { ok: false, error: data?.error || "read failed" };
  const { file, folders, settings } = data;
  const name = data.name || lastSegment(file);
  // Has to come before the update, because it resets the model and would wipe the new values.
  closeQuietly();
  updateModel({ file, name, settings: asSettings(settings), isWorkspace: true });
  setFolders(folders.map((folder) => ({ root: folder.path, name: folder.name })));
  // Only now does the model hold the new folders; closing has stored an empty one.
  storeModel();
  recordRecentWorkspace({ file, name });
  // Comes last, so that listeners see the finished model: updating it tells nobody.
  notifyWorkspaceModelChanged();
  return { ok: true };
}

export async function openWorkspaceFromPicker(): Promise<WorkspaceResult> {
  const bridge = getDesktopBridge();
  if (!bridge) return NEEDS_SHELL;
  const file = await bridge.dialog.pickWorkspaceFile();
  return file ? openWorkspaceFile(file) : { ok: false };
}

/** A second folder turns a window with one into an unsaved workspace. */
export function addWorkspaceFolders(paths: readonly string[]): void {
  const added = cleanFolders(paths.map((root) => ({ root })));
  if (!added.length) return;
  // No workspace spans two computers.
  if (hostOfFolder(added[0]?.root ?? "") !== getHost()) closeWorkspace();
  // After a change of computer the model has just been reset, so the new folders take the other
  // branch.
  if (getWorkspaceModel().isWorkspace) {
    setFolders([...getWorkspaceFolders(), ...added]);
    storeModel();
  } else {
    // With /a open, adding /b gives two folders and so an untitled workspace. Adding /a again
    // gives one after cleaning, and the window keeps its single folder.
    openFolders(cleanFolders([...getWorkspaceFolders(), ...added]));
  }
  notifyWorkspaceModelChanged();
}

export async function addFoldersFromDialog(): Promise<void> {
  const paths = await chooseFolders();
  if (paths.length === 0) return;
  addWorkspaceFolders(paths);
  emitRepoOpened(getWorkspaceRoot());
}

/**
 * Removing the last folder closes the whole workspace. Otherwise the selection moves to the first
 * remaining folder, but only if the active one was removed.
 */
export function removeWorkspaceFolder(root: string): void {
  const path = withoutTrailingSeparators(root);
  const wasActive = path === getWorkspaceRoot();
  const remaining = getWorkspaceFolders().filter((folder) => folder.root !== path);
  removeRepo(path);
  if (!remaining.length) {
    closeWorkspace();
    return;
  }
  // Outside a workspace the model's list stays empty, even if a folder remains because the path
  // named another one.
  if (getWorkspaceModel().isWorkspace) updateModel({ folders: remaining });
  if (wasActive) selectRepo(remaining[0]?.root ?? null);
  storeModel();
  notifyWorkspaceModelChanged();
}

export function closeWorkspace(): void {
  closeQuietly();
  notifyWorkspaceModelChanged();
}

/** Whoever opens something else wants to see that, and agents to start there. */
export function leaveWorkspaceWithout(root: string): void {
  const { isWorkspace, folders } = getWorkspaceModel();
  if (isWorkspace && !folders.some((folder) => folder.root === root)) closeWorkspace();
}

export async function saveWorkspaceAs(): Promise<WorkspaceResult> {
  const bridge = getDesktopBridge();
  if (!bridge) return NEEDS_SHELL;
  const { name, settings } = getWorkspaceModel();
  // The placeholder name of an unsaved workspace is not offered as a file name.
  const defaultName = name === UNTITLED_WORKSPACE ? "workspace" : name || "workspace";
  const target = await bridge.dialog.saveWorkspaceFile(defaultName);
  if (!target) return { ok: false };
  // Also holds the folder of a window with a single one, so saving turns that window into a
  // workspace.
  const folders = getWorkspaceFolders();
  const saved = await bridge.workspace.saveWorkspaceFile(target, {
    folders: folders.map((folder) => ({ path: folder.root, name: folder.name })),
    settings,
  });
  if (!saved?.ok) return { ok: false, error: saved?.error || "save failed" };
  const file = saved.file || target;
  // The shell may answer with another path or name than was asked for, and its answer wins.
  updateModel({ file, name: saved.name || name, folders, isWorkspace: true });
  storeModel();
  recordRecentWorkspace({ file, name: getWorkspaceModel().name });
  notifyWorkspaceModelChanged();
  return { ok: true };
}

/** Opens the workspace again that was open when the window was last closed. Answers whether there was one. */
export async function restoreWorkspace(): Promise<boolean> {
  // Taken before anything opens, since opening closes first and that overwrites the stored model.
  const { file, folders, settings } = readStoredModel();
  // The file wins over the stored folders. These serve when it can't be read, or when there is no
  // desktop app to read it.
  if (file && (await openWorkspaceFile(file).catch(() => null))?.ok) return true;
  if (!folders.length) return false;
  // "/code/shop.code-workspace" gives "shop".
  const name = file ? lastSegment(file).replace(/\.code-workspace$/i, "") : UNTITLED_WORKSPACE;
  updateModel({ file, name, settings, isWorkspace: true });
  setFolders(folders);
  notifyWorkspaceModelChanged();
  return true;
}

/**
 * Two or more folders make a workspace. With one or none the model stays as the reset left it, and
 * only the selection tells what is open.
 */
function openFolders(folders: WorkspaceFolder[]): void {
  closeQuietly();
  if (folders.length > 1) {
    updateModel({ name: UNTITLED_WORKSPACE, isWorkspace: true });
    setFolders(folders);
    storeModel();
  } else {
    showFolders(folders);
  }
}

/**
 * The model and the repository list get the same cleaned roots; removing a folder later compares
 * them letter by letter.
 */
function setFolders(folders: readonly { root: string; name?: string }[]): void {
  const cleaned = cleanFolders(folders);
  updateModel({ folders: cleaned });
  showFolders(cleaned);
}

/** The first folder becomes the active one. */
function showFolders(folders: readonly WorkspaceFolder[]): void {
  // Registering is not waited for, and virtual roots skip it.
  for (const { root } of folders) {
    if (!isVirtualRoot(root)) void registerRoot(root);
    addRepo(root);
  }
  if (folders[0]) selectRepo(folders[0].root);
}

/**
 * Tells no listeners of the model, so that whoever opens something next can do it once at the end.
 * The folders are read before the reset empties their list.
 */
function closeQuietly(): void {
  for (const { root } of getWorkspaceModel().folders) removeRepo(root);
  selectRepo(null);
  resetModel();
}
