import { useEffect, useState } from "react";
import { sessionDisplayTitle } from "../agents/session/record.ts";
import { listSessions, onSessionsPersisted } from "../agents/storage/sessionFiles.ts";
import { showError } from "../app/notices/notices.ts";
import { ShellApprovalModal } from "../home/dialogs/ShellApprovalModal.tsx";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import { getSelectedRepo, onSelectedRepoChanged, rootDisplayName } from "../services/repos/index.ts";
import { getWorkspaceModel, onWorkspaceModelChanged, restoreWorkspace } from "../services/workspace/index.ts";
import { AgentsWindow } from "./AgentsWindow.tsx";
import { handleMenuCommands } from "./menuCommands.ts";
import { routeMenuCommand } from "./menuRouter.ts";

/** The main window of a signed-in user, with what it tells the shell and takes from it. */
export function IdeRoot() {
  const [paletteOpen, setPaletteOpen] = useState(false);
  useEffect(() => {
    // The settings are in the palette.
    const views = { showSettings: () => setPaletteOpen(true) };
    return handleMenuCommands((command) => void routeMenuCommand(command, views).catch(showError));
  }, []);
  useEffect(followWorkspaceTitle, []);
  useEffect(followRecentAgents, []);
  useEffect(() => {
    restoreWorkspace().catch(showError);
  }, []);
  return (
    <>
      <AgentsWindow paletteOpen={paletteOpen} setPaletteOpen={setPaletteOpen} />
      <ShellApprovalModal />
    </>
  );
}

/** An empty title leaves the product's name. */
function followWorkspaceTitle(): () => void {
  const show = () => {
    const { name, isWorkspace } = getWorkspaceModel();
    const shown = isWorkspace ? `${name} (Workspace)` : rootDisplayName(getSelectedRepo());
    const title = shown ? `${shown} — Tarnwick` : "";
    void getDesktopBridge()
      ?.window.setTitle(title)
      .catch(() => {});
  };
  show();
  const stops = [onWorkspaceModelChanged(show), onSelectedRepoChanged(show)];
  return () => {
    for (const stop of stops) stop();
  };
}

const RECENT_AGENTS = 5;

function followRecentAgents(): () => void {
  const send = () => {
    const recent = listSessions().slice(0, RECENT_AGENTS);
    getDesktopBridge()?.tray.setRecentAgents(
      recent.map((session) => ({ id: session.id, name: sessionDisplayTitle(session) })),
    );
  };
  send();
  return onSessionsPersisted(send);
}
