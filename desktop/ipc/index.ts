/** Registers the shell's side of every bridge channel that has no service of its own. */
import type { BuildSettings } from "../../src/lib/buildSettings.ts";
import { type ArtifactStore, registerArtifactIpc } from "../artifacts.ts";
import type { MainWindow } from "../mainWindow.ts";
import type { Platform } from "../platform/types.ts";
import { registerWorkGuard } from "../runningWork.ts";
import { registerAppIpc, registerFolderIpc } from "./app.ts";
import { registerDialogIpc } from "./dialogs.ts";
import { registerEditorImportIpc } from "./editorImport.ts";
import { registerHookIpc } from "./hooks.ts";
import { registerMailIpc } from "./mail.ts";
import { registerNotifyIpc } from "./notify.ts";
import { registerPtyIpc } from "./pty.ts";
import { registerSecretIpc } from "./secrets.ts";
import { registerSessionIpc } from "./sessions.ts";
import { registerUserFsIpc } from "./userFs.ts";
import { registerWindowIpc } from "./window.ts";
import { registerWorkspaceIpc } from "./workspace.ts";

/**
 * What the registrations need besides the platform. The settings and the address of the
 * orchestrator are fixed values, while the main window is reached through functions, because it
 * can be absent when a request arrives.
 */
export interface IpcOptions {
  settings: BuildSettings;
  orchestratorBase: string;
  artifacts: ArtifactStore;
  main: MainWindow;
}

export function registerIpc(platform: Platform, options: IpcOptions): void {
  // Taken out of their object and passed on alone, so both must work without being called as
  // methods of main.
  const { getWindow, focusWindow } = options.main;
  registerAppIpc(platform, options.settings, options.orchestratorBase);
  registerArtifactIpc(platform, options.artifacts);
  registerDialogIpc(platform, getWindow);
  registerWorkspaceIpc(platform);
  registerWindowIpc(platform, getWindow);
  registerFolderIpc(platform);

  // Terminals come before the work guard, which needs what their registration returns. The page is
  // looked up anew whenever it is needed and is null without a window, so terminals don't hold on
  // to a page that has gone.
  const terminals = registerPtyIpc(platform, () => getWindow()?.page ?? null);
  registerWorkGuard(platform, options.main, terminals, options.orchestratorBase);
  registerHookIpc(platform);
  registerUserFsIpc(platform);
  registerEditorImportIpc(platform);
  registerSecretIpc(platform);
  registerSessionIpc(platform);
  registerMailIpc(platform);
  registerNotifyIpc(platform, getWindow, focusWindow);
}
