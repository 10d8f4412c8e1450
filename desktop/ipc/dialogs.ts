/*
 * Answers the UI's requests for open and save dialogs. The window is asked for at each request, so
 * a dialog belongs to the one present then. Single choices go through pickOne, while adding
 * folders to a workspace passes on the whole list.
 */
import { handle } from "../bridge.ts";
import type { HostWindow, OpenDialogOptions, Platform } from "../platform/types.ts";

const WORKSPACES = { name: "Workspaces", extensions: ["code-workspace"] };

export function registerDialogIpc(platform: Platform, getWindow: () => HostWindow | null): void {
  const { ipc, dialogs } = platform;
  // An empty choice becomes null, so the UI gets either one path or null.
  const pickOne = async (options: OpenDialogOptions) => (await dialogs.open(getWindow(), options))[0] ?? null;

  handle(ipc, "dialog:pickFolder", (_event, purpose) =>
    pickOne({ title: purpose === "clone" ? "Choose where to clone to" : "Open folder", kind: "folder" }),
  );
  handle(ipc, "dialog:pickFile", () => pickOne({ title: "Add file as context", kind: "file" }));
  handle(ipc, "dialog:pickWorkspaceFile", () =>
    pickOne({ title: "Open Workspace", kind: "file", filter: WORKSPACES }),
  );
  handle(ipc, "dialog:pickFolders", () =>
    dialogs.open(getWindow(), { title: "Add Folder to Workspace", kind: "folder", multiple: true }),
  );
  handle(ipc, "dialog:saveWorkspaceFile", (_event, name) =>
    dialogs.save(getWindow(), {
      title: "Save Workspace As",
      defaultName: proposedWorkspaceFile(name),
      filter: WORKSPACES,
    }),
  );
}

function proposedWorkspaceFile(name: unknown): string {
  const given = typeof name === "string" && name ? name : "workspace";
  // Removing the ending first keeps it from being doubled: "Team.CODE-WORKSPACE" and "Team" both
  // become "Team.code-workspace".
  return `${given.replace(/\.code-workspace$/i, "")}.code-workspace`;
}
