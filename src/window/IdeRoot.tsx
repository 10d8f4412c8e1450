/*
 * Puts the agents view and the editor view together and lays at most one panel over them. On mount
 * it brings back the last place of work, and only then takes menu commands, so that a command
 * given at launch isn't overridden by the restoring. Targets and settings requests from elsewhere
 * reach the same panel state. The remaining effects tell the desktop shell the title, the tray
 * state and the recent agents, and finish what an earlier window left unsaved or unsent. Their
 * functions stand below the component.
 */
import { type ComponentProps, useEffect, useState } from "react";
import { sessionDisplayTitle } from "../agents/session/record.ts";
import { listSessions, onSessionsPersisted } from "../agents/storage/sessionFiles.ts";
import { saveWaitingTexts } from "../app/documents/documents.ts";
import { showError, showToast } from "../app/notices/notices.ts";
import { isCoveredByDialog, onCommandKey, onDialogsChange, useLatest } from "../app/popup/dismiss.ts";
import { useStored } from "../app/useStored.ts";
import { openConnect } from "../connect/openConnect.ts";
import { useSessionAutomation } from "../home/automation/useAutomation.ts";
import { CloudSpendLimitModal } from "../home/dialogs/CloudSpendLimitModal.tsx";
import { ShellApprovalModal } from "../home/dialogs/ShellApprovalModal.tsx";
import { subscribeSettings } from "../services/buses.ts";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import { followNotifications } from "../services/notifications/feed.ts";
import { resumeRemoteSsh } from "../services/remote/index.ts";
import { reopenLastRepo, rootDisplayName } from "../services/repos/index.ts";
import { loadSettings, onSettingsChange } from "../services/settings/appSettings.ts";
import { subscribeTargets } from "../services/targets.ts";
import {
  followOpenFolders,
  getWorkspaceModel,
  getWorkspaceRoot,
  onWorkspaceModelChanged,
  onWorkspaceRootChanged,
  restoreWorkspace,
} from "../services/workspace/index.ts";
import { hasUnsentDocs } from "../team/documents/sync/unsentDocs.ts";
import { followWorkspaceTabs } from "../workbench/index.ts";
import { useSignOut } from "./AccountMenu.tsx";
import { AgentsWindow } from "./AgentsWindow.tsx";
import { AutomationTriggers } from "./AutomationTriggers.tsx";
import { ChangedFileDialog } from "./ChangedFileDialog.tsx";
import { CloudRuns } from "./CloudRuns.tsx";
import { takeDroppedPaths } from "./droppedPaths.ts";
import { EditorView } from "./editorLayout/EditorView.tsx";
import { followLater } from "./followLater.ts";
import { getMainView, onMainViewChange, showMainView } from "./mainView.ts";
import { goOnWithCommands, handleMenuCommands } from "./menuCommands.ts";
import { routeMenuCommand } from "./menuRouter.ts";
import { showTarget } from "./showTarget.ts";
import { whenOpened } from "./whenOpened.tsx";

/**
 * Both dynamic imports name the same module, which the runtime loads once, at the first of them.
 */
const LanguageModelsModal = whenOpened(
  async () => (await import("../settings/index.ts")).LanguageModelsModal,
);
const SettingsWindow = whenOpened(async () => (await import("../settings/index.ts")).SettingsWindow);

/** What lies over the window; one at a time. */
type Panel =
  { name: "palette" | "models" | "files" | "commands" | "checkpoints" } | { name: "settings"; page: string };
/**
 * Used when a menu command opens the settings; a request over the settings bus names its own page.
 */
const FIRST_PAGE = "general";

const tellWatchesLack = () =>
  showToast({
    text: "The system has no file watches left for Tarnwick, so it looks through your folders every few seconds instead: what other programs change shows later. For more watches, run: sudo sysctl fs.inotify.max_user_watches=1048576",
    duration: 0,
  });

/** The main window of a signed-in user, with what it tells the shell and takes from it. */
export function IdeRoot() {
  const [panel, setPanel] = useState<Panel | null>(null);
  // Read by isCovered at the moment of the question, so that opening or closing a panel doesn't
  // register the menu handler anew.
  const latestPanel = useLatest(panel);
  const [isReopened, setReopened] = useState(false);
  useEffect(() => {
    // An error is shown and then counts as done: isReopened turns true either way, or menu
    // commands would wait forever.
    void reopenLast()
      .catch(showError)
      .then(() => setReopened(true));
    // Starts without waiting for the reopening, and its return value ends it on unmount.
    return followWorkspaceTabs();
  }, []);
  useEffect(() => {
    // What a launch names takes the place of what was open last.
    if (!isReopened) return;
    const showSettings = () => setPanel({ name: "settings", page: FIRST_PAGE });
    const stops = [
      handleMenuCommands({
        // A panel makes way; other dialogs ask for an answer, or hold what was typed.
        isCovered: () => isCoveredByDialog(latestPanel.current ? 1 : 0),
        act(command) {
          // The panel closes before the command runs, so a command that opens the settings sets
          // its panel after this and keeps it.
          setPanel(null);
          void routeMenuCommand(command, { showSettings }).catch(showError);
        },
      }),
      onDialogsChange(goOnWithCommands),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [isReopened, latestPanel]);
  useEffect(() => {
    // Unlike the menu commands, these subscriptions start at mount and don't wait for isReopened.
    const stops = [
      subscribeTargets((target) => {
        // The panel would otherwise go on covering the target that is shown now.
        setPanel(null);
        void showTarget(target).catch(showError);
      }),
      subscribeSettings((page) => setPanel({ name: "settings", page })),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  const close = () => setPanel(null);
  const showModels = () => setPanel({ name: "models" });
  const view = useStored(onMainViewChange, getMainView);
  // A command of the palette may have opened another panel before the palette closes.
  const closeOnly = (name: Panel["name"]) => setPanel((now) => (now?.name === name ? null : now));
  // Functions handed straight to useEffect have to return their cleanup or nothing, so each
  // follower below gives back its unsubscribe function.
  useEffect(followViewKey, []);
  useEffect(followWorkspaceTitle, []);
  useEffect(followRecentAgents, []);
  useEffect(
    () => followLater(async () => (await import("../connect/policy/follow.ts")).followOrgMcpPolicy),
    [],
  );
  useEffect(followNotifications, []);
  useEffect(sendLeftDocs, []);
  useEffect(saveLeftTexts, []);
  useEffect(followTrayIcon, []);
  useEffect(() => takeDroppedPaths(showError), []);
  useEffect(() => followOpenFolders(tellWatchesLack), []);
  // Both views stay mounted and are told by a flag whether they are shown, so swapping them
  // doesn't throw away their component state. The panels are mounted only while they are open.
  return (
    <>
      <AgentsWindow
        shown={view === "agents"}
        paletteOpen={panel?.name === "palette"}
        setPaletteOpen={(open) => (open ? setPanel({ name: "palette" }) : closeOnly("palette"))}
        onGoToFile={() => setPanel({ name: "files" })}
        onLanguageModels={showModels}
      />
      <EditorView
        shown={view === "editor"}
        dialog={panel?.name}
        setDialog={(name) => setPanel({ name })}
        closeDialog={closeOnly}
        onLanguageModels={showModels}
      />
      <ChangedFileDialog />
      {panel?.name === "settings" && (
        <Settings
          page={panel.page}
          onShowPage={(page) => setPanel({ name: "settings", page })}
          onManageModels={showModels}
          onBrowseMarketplace={(query = "") => {
            // The settings lie over both views, so they close before the agents view comes forward
            // and the connect page gets its query.
            close();
            showMainView("agents");
            openConnect({ query });
          }}
          onClose={close}
        />
      )}
      {panel?.name === "models" && <LanguageModelsModal onClose={close} />}
      <ShellApprovalModal />
      <CloudSpendLimitModal />
      <CloudRuns />
      <AutomationTriggers />
      <SessionAutomation />
    </>
  );
}

/**
 * A component of its own, because useSignOut is a hook and is needed only while the settings are
 * open.
 */
const Settings = (props: Omit<ComponentProps<typeof SettingsWindow>, "onSignOut">) => (
  <SettingsWindow {...props} onSignOut={useSignOut()} />
);

/**
 * Kept apart from IdeRoot so that state changes inside the hook render only this empty component
 * again.
 */
function SessionAutomation() {
  useSessionAutomation();
  return null;
}

async function reopenLast(): Promise<void> {
  // The first that succeeds wins: a resumed SSH connection, then the saved workspace, then the
  // last repository. Being async, the function also turns a synchronous throw into a rejection,
  // which the caller shows.
  if (!resumeRemoteSsh() && !(await restoreWorkspace())) reopenLastRepo();
}

/** What the last window couldn't send. */
function sendLeftDocs(): void {
  // This check comes first so that the sending code is loaded only when something is left to send.
  if (!hasUnsentDocs()) return;
  void import("../team/documents/sync/leftDocs.ts").then((documents) => documents.sendLeftDocs());
}

/** Saves unsaved texts of the page before. Those on a host have to wait until the window works there again. */
function saveLeftTexts(): () => void {
  // Runs once now, and again whenever the root changes, for texts that couldn't be saved under the
  // earlier root.
  saveWaitingTexts();
  return onWorkspaceRootChanged(saveWaitingTexts);
}

/** An empty title leaves the product's name. */
function followWorkspaceTitle(): () => void {
  const show = () => {
    // With a workspace file and the name “shop” the title starts with “shop (Workspace)”; a
    // workspace without a file gives just “shop”. When no workspace is open, the name comes from
    // the root.
    const { file, name, isWorkspace } = getWorkspaceModel();
    const workspace = file ? `${name} (Workspace)` : name;
    const shown = isWorkspace ? workspace : rootDisplayName(getWorkspaceRoot());
    const title = shown ? `${shown} — Tarnwick` : "";
    // Without a desktop bridge nothing happens. A title that can't be set isn't worth an error, so
    // the rejection is dropped.
    void getDesktopBridge()
      ?.window.setTitle(title)
      .catch(() => {});
  };
  // Sets the title for the present state; the two subscriptions take care of later changes.
  show();
  const stops = [onWorkspaceModelChanged(show), onWorkspaceRootChanged(show)];
  return () => {
    for (const stop of stops) stop();
  };
}

function followTrayIcon(): () => void {
  // The default value loads the settings for the first call, which passes none, so one function
  // serves both the start and later changes.
  const tell = ({ menuBarIcon } = loadSettings()) => getDesktopBridge()?.tray.setShown(menuBarIcon);
  tell();
  return onSettingsChange(tell);
}

/** ⇧⌘A swaps the two faces of the window. It is heard before the code editor, which has another use for it. */
function followViewKey(): () => void {
  const onKey = (event: KeyboardEvent) => {
    if (!event.shiftKey || event.altKey) return;
    // With Shift held the key arrives as “A”, hence the lower case.
    if (event.key.toLowerCase() !== "a") return;
    // Both calls are needed: one keeps the browser's default away, the other keeps the key from
    // listeners further along.
    event.preventDefault();
    event.stopPropagation();
    showMainView(getMainView() === "editor" ? "agents" : "editor");
  };
  return onCommandKey(onKey, { early: true });
}

const RECENT_AGENTS = 5;

function followRecentAgents(): () => void {
  const send = () => {
    // Takes the first five in the order of listSessions, or fewer when there are fewer sessions.
    const recent = listSessions().slice(0, RECENT_AGENTS);
    getDesktopBridge()?.tray.setRecentAgents(
      recent.map((session) => ({ id: session.id, name: sessionDisplayTitle(session) })),
    );
  };
  send();
  return onSessionsPersisted(send);
}
