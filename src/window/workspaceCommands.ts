/** Opening, extending and closing workspaces, as the palettes of both views offer it. */
import { showError } from "../app/notices/notices.ts";
import type { PaletteCommand } from "../app/palette/CommandPalette.tsx";
import { openFolder } from "../services/repos/index.ts";
import {
  addFoldersFromDialog,
  closeWorkspace,
  getRecentWorkspaces,
  openWorkspaceFile,
  openWorkspaceFromPicker,
  saveWorkspaceAs,
  type WorkspaceResult,
} from "../services/workspace/index.ts";

/**
 * A failure comes in two ways, as `error` in a fulfilled result or as a rejection, and both end in
 * showError. Without an error nothing is shown.
 */
const tellFailure = (work: Promise<WorkspaceResult>) =>
  void work.then(({ error }) => error && showError(error), showError);

/**
 * The caller names the section, so each palette can group the same commands under its own heading.
 * The ids stay the same wherever they are offered.
 */
export const workspaceCommands = (section: string): PaletteCommand[] => [
  {
    id: "open-folder",
    title: "Open Folder…",
    section,
    icon: "folder-open",
    shortcut: "⌘O",
    detail: "connect a project / git repo",
    keywords: "project directory",
    run: () => void openFolder().catch(showError),
  },
  {
    id: "open-workspace",
    title: "Open Workspace from File…",
    section,
    icon: "layers",
    detail: ".code-workspace",
    run: () => tellFailure(openWorkspaceFromPicker()),
  },
  {
    id: "add-folder",
    title: "Add Folder to Workspace…",
    section,
    icon: "folder-plus",
    run: () => void addFoldersFromDialog().catch(showError),
  },
  {
    id: "save-workspace-as",
    title: "Save Workspace As…",
    section,
    icon: "layers",
    run: () => tellFailure(saveWorkspaceAs()),
  },
  { id: "close-workspace", title: "Close Workspace", section, icon: "x", run: closeWorkspace },
];

/**
 * The list is read at each call, so a palette has to call again to offer a workspace opened since.
 * The id is built from the file, as two workspaces in different folders may share a name.
 */
export const recentWorkspaceCommands = (): PaletteCommand[] =>
  getRecentWorkspaces().map(({ file, name }) => ({
    id: `recent-ws:${file}`,
    title: `Open Recent: ${name} (Workspace)`,
    section: "Recent",
    icon: "history",
    detail: file,
    run: () => tellFailure(openWorkspaceFile(file)),
  }));
