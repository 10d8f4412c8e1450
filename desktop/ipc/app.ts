/** What the UI asks about the application itself, and the few system actions that belong to no other family. */
import { mkdir, readdir, symlink } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { AboutInfo, FetchInit } from "../../src/lib/bridgeTypes.ts";
import type { BuildSettings } from "../../src/lib/buildSettings.ts";
import { handle } from "../bridge.ts";
import { guardedFetch } from "../fetchGuard.ts";
import type { Platform } from "../platform/types.ts";
import { isWebAddress } from "../security.ts";

const TRACE_MS = 7000;
/** Without the fields that mail programs take, some of them files to attach. */
const MAIL_ADDRESS = /^mailto:[^?&\s]+$/;

export function registerAppIpc(platform: Platform, settings: BuildSettings, orchestratorBase: string): void {
  const { ipc, app } = platform;
  handle(ipc, "app:version", () => settings.version);
  handle(ipc, "app:about", () => aboutInfo(settings, app.components));
  handle(ipc, "app:orchestratorUrl", () => orchestratorBase);
  handle(ipc, "app:openExternal", async (_event, url) => {
    // The page may send anything, so a value that is not text, or an address of another kind, is
    // answered with false and not opened. A mail address followed by "?subject=x" is refused too,
    // because the pattern allows no question mark.
    if (typeof url !== "string" || !(isWebAddress(url) || MAIL_ADDRESS.test(url))) return false;
    await platform.openExternal(url);
    return true;
  });
  handle(ipc, "net:fetch", (_event, url, init) => guardedFetch(String(url), (init ?? {}) as FetchInit));
}

export function registerFolderIpc(platform: Platform): void {
  const { ipc, app } = platform;
  // Creating the folder first lets the menu entry work before anything has been written there;
  // with recursive set, an existing folder is no error.
  const openFolder = async (folder: string) => {
    await mkdir(folder, { recursive: true });
    return platform.openPath(folder);
  };
  handle(ipc, "app:openLogsFolder", async () => {
    // The links are made before the folder opens, so the service logs are already there when the
    // user sees it.
    await showServiceLogs(app.folder("userData"), app.folder("logs"));
    return openFolder(app.folder("logs"));
  });
  handle(ipc, "app:openUserDataFolder", () => openFolder(app.folder("userData")));
  handle(ipc, "app:openConfigFolder", () => openFolder(path.join(app.folder("home"), ".tarnwick")));

  // Shared by all calls of the handler below, so that one recording runs at a time and a second
  // request meanwhile gets null.
  let tracing = false;
  handle(ipc, "app:captureTrace", async () => {
    if (tracing) return null;
    // No await stands between the check and this line, so two requests can't both pass.
    tracing = true;
    try {
      const logs = app.folder("logs");
      await mkdir(logs, { recursive: true });
      const file = path.join(logs, `tarnwick-trace-${Date.now()}.json`);
      await platform.recordTrace(file, TRACE_MS);
      platform.revealFile(file);
      return file;
    } catch {
      return null;
    } finally {
      // Also reached after a failure; otherwise one failed recording would block later ones until
      // the next start.
      tracing = false;
    }
  });
}

function aboutInfo(settings: BuildSettings, components: Record<string, string>): AboutInfo {
  // The components come first, so the fixed fields below win if a component has the same name.
  return {
    ...components,
    name: "Tarnwick",
    version: settings.version,
    commit: settings.commit,
    channel: "stable",
    buildTime: settings.buildTime,
    os: `${os.type()} ${os.release()} (${os.arch()})`,
  };
}

/** The services write beside the user's other data; whoever looks for logs finds them here as well. */
async function showServiceLogs(userData: string, logs: string): Promise<void> {
  await mkdir(logs, { recursive: true });
  // A folder that can't be read counts as one without logs.
  const names = (await readdir(userData).catch(() => [])).filter((name) => name.endsWith(".log"));
  // From the second opening on, links that already exist make symlink fail. Those failures are
  // ignored, since the earlier link still leads to the same file.
  await Promise.allSettled(names.map((name) => symlink(path.join(userData, name), path.join(logs, name))));
}
