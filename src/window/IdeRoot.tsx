import { useEffect, useState } from "react";
import { sessionDisplayTitle } from "../agents/session/record.ts";
import { listSessions, onSessionsPersisted } from "../agents/storage/sessionFiles.ts";
import { showError } from "../app/notices/notices.ts";
import { followOrgMcpPolicy } from "../connect/index.ts";
import { ShellApprovalModal } from "../home/dialogs/ShellApprovalModal.tsx";
import { subscribeSettings } from "../services/buses.ts";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import {
  getSelectedRepo,
  onSelectedRepoChanged,
  reopenLastRepo,
  rootDisplayName,
} from "../services/repos/index.ts";
import { loadSettings, onSettingsChange } from "../services/settings/appSettings.ts";
import { getWorkspaceModel, onWorkspaceModelChanged, restoreWorkspace } from "../services/workspace/index.ts";
import { LanguageModelsModal, SettingsWindow } from "../settings/index.ts";
import { AgentsWindow } from "./AgentsWindow.tsx";
import { handleMenuCommands } from "./menuCommands.ts";
import { routeMenuCommand } from "./menuRouter.ts";

/** What lies over the window; one at a time. */
type Panel = { name: "palette" | "models" } | { name: "settings"; page: string };
const FIRST_PAGE = "general";

/** The main window of a signed-in user, with what it tells the shell and takes from it. */
export function IdeRoot() {
  const [panel, setPanel] = useState<Panel | null>(null);
  useEffect(() => {
    const showSettings = () => setPanel({ name: "settings", page: FIRST_PAGE });
    const stops = [
      handleMenuCommands((command) => {
        // What the command shows would stay behind the panel.
        setPanel(null);
        void routeMenuCommand(command, { showSettings }).catch(showError);
      }),
      subscribeSettings((page) => setPanel({ name: "settings", page })),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  const close = () => setPanel(null);
  const showModels = () => setPanel({ name: "models" });
  useEffect(followWorkspaceTitle, []);
  useEffect(followRecentAgents, []);
  useEffect(followOrgMcpPolicy, []);
  useEffect(followTrayIcon, []);
  useEffect(() => {
    reopenLastRepo();
    restoreWorkspace().catch(showError);
  }, []);
  return (
    <>
      <AgentsWindow
        paletteOpen={panel?.name === "palette"}
        // A command of the palette may have opened another panel before the palette closes.
        setPaletteOpen={(open) =>
          setPanel((now) => (open ? { name: "palette" } : now?.name === "palette" ? null : now))
        }
        onLanguageModels={showModels}
      />
      {panel?.name === "settings" && (
        <SettingsWindow
          page={panel.page}
          onShowPage={(page) => setPanel({ name: "settings", page })}
          onManageModels={showModels}
          onClose={close}
        />
      )}
      {panel?.name === "models" && <LanguageModelsModal onClose={close} />}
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

function followTrayIcon(): () => void {
  const tell = ({ menuBarIcon } = loadSettings()) => getDesktopBridge()?.tray.setShown(menuBarIcon);
  tell();
  return onSettingsChange(tell);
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
