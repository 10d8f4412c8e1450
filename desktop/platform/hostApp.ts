/** The application as the system sees it: name, folders, one instance, beginning and end. */
import { accessSync, constants, existsSync, readdirSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { plainFailure } from "../../src/lib/plainFailure.ts";
import { isInstalled } from "../release.ts";
import { createEvents } from "./events.ts";
import { sayFatal } from "./system/fatal.ts";
import { acquireInstance, type InstanceLock } from "./system/singleInstance.ts";
import type { AppEvents, HostApp } from "./types.ts";

/**
 * Limits the whole way out, not each step of it: `end` starts one timer and uses it for both
 * waits.
 */
const QUIT_PATIENCE_MS = 5000;
/** The source checkout or the installed application. */
export const APP_ROOT = path.resolve(import.meta.dirname, "../..");

type About = Parameters<HostApp["setAbout"]>[0];

export interface HostAppOptions {
  /**
   * A function, because the version is known only after the browser has started.
   */
  browserVersion(): string;
  ready(): Promise<void>;
  closeWindows(): Promise<void>;
  registerLinkHandler(scheme: string, name: string): void;
}

export interface HostAppControl {
  app: HostApp;
  about(): About;
  emit: ReturnType<typeof createEvents<AppEvents>>["emit"];
  isQuitting(): boolean;
  quit(exitCode?: number): void;
}

/**
 * For the name "App" this gives ~/Library/Application Support/App on macOS, App under APPDATA on
 * Windows and ~/.config/App elsewhere.
 */
function defaultUserData(name: string): string {
  const home = os.homedir();
  if (process.platform === "darwin") return path.join(home, "Library", "Application Support", name);
  if (process.platform === "win32")
    return path.join(process.env.APPDATA ?? path.join(home, "AppData", "Roaming"), name);
  // An empty XDG_CONFIG_HOME counts as unset, hence `||` and not `??`.
  return path.join(process.env.XDG_CONFIG_HOME || path.join(home, ".config"), name);
}

/** Files are named from where this launch happened, which another instance knows nothing of, or by an address. */
function launchArguments(): string[] {
  // Options and addresses are sorted out before the disk is asked. Started in /home/a, an existing
  // "b.txt" becomes /home/a/b.txt, while "--flag" or a name that doesn't exist passes unchanged.
  const isFile = (arg: string) => !arg.startsWith("-") && !arg.includes("://") && existsSync(arg);
  return process.argv.slice(2).map((arg) => {
    if (isFile(arg)) return path.resolve(arg);
    try {
      return /^file:/i.test(arg) ? fileURLToPath(arg) : arg;
    } catch {
      // It is on another computer.
      return arg;
    }
  });
}

/** Of the folder and what lies directly in it, the first that this user may not change. */
function closedFileIn(folder: string): string | undefined {
  const isClosed = (file: string) => {
    try {
      accessSync(file, constants.W_OK);
      return false;
    } catch (error) {
      // Only a refused permission counts. A file that is missing gives another code, so a first
      // start, where the folder doesn't exist yet, passes.
      return (error as NodeJS.ErrnoException).code === "EACCES";
    }
  };
  if (isClosed(folder)) return folder;
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return names.map((name) => path.join(folder, name)).find(isClosed);
}

export function createHostApp(options: HostAppOptions): HostAppControl {
  const events = createEvents<AppEvents>();
  const args = launchArguments();
  let name = "";
  // While this is null, the folder is derived from the name. The name must therefore be set before
  // anyone asks for a folder.
  let userData: string | null = null;
  let about: About = { name: "", version: "", commit: "", credits: "", copyright: "" };
  let lock: InstanceLock | null = null;
  let quitting = false;

  function folder(which: Parameters<HostApp["folder"]>[0]): string {
    if (which === "home") return os.homedir();
    if (which === "resources") return APP_ROOT;
    const data = userData ?? defaultUserData(name);
    if (which === "userData") return data;
    // macOS has a place of its own for logs. With a data folder set by the application, the logs
    // stay inside that folder there too.
    const hasOwnPlace = process.platform === "darwin" && !userData;
    return hasOwnPlace ? path.join(os.homedir(), "Library", "Logs", name) : path.join(data, "logs");
  }

  async function end(exitCode: number): Promise<void> {
    // A second signal or a repeated quit ends here, so the first exit code stands and the
    // listeners hear `before-quit` once.
    if (quitting) return;
    quitting = true;
    lock?.retire();
    // If the listeners take 3 of the 5 seconds, the windows have 2 left to close.
    const patience = new Promise((resolve) => setTimeout(resolve, QUIT_PATIENCE_MS));
    // `emit` returns what the listeners returned, promises among them. `allSettled` waits for
    // these without letting a rejected one cut the way short.
    await Promise.race([Promise.allSettled(events.emit("before-quit")), patience]);
    await Promise.race([options.closeWindows().catch(() => {}), patience]);
    // Released after the windows have closed or the time is up, as the browser may use the data
    // folder until then.
    lock?.release();
    process.exit(exitCode);
  }
  const quit = (exitCode = 0) => void end(exitCode);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => quit());

  const app: HostApp = {
    isPackaged: isInstalled(APP_ROOT),
    args,
    // A getter, so that each reading asks for the browser's version anew instead of keeping the
    // one from before its start.
    get components() {
      return { chromium: options.browserVersion(), node: process.versions.node, v8: process.versions.v8 };
    },
    setName(next) {
      name = next;
      process.title = next;
    },
    setUserDataFolder(next) {
      userData = next;
    },
    // Both schemes are served from secure origins of their own, which gives them all privileges asked for.
    registerSchemes() {},
    folder,
    async requestSingleInstance(onSecondInstance) {
      const data = folder("userData");
      // Looked at before the lock is taken, so that a folder with foreign files is reported with a
      // remedy and not as a failed lock.
      const closed = closedFileIn(data);
      if (closed) {
        sayFatal(
          `Tarnwick can't keep its data: ${closed} belongs to another user, as after a start with sudo. Make all of it yours again:\n  sudo chown -R ${process.getuid?.()} "${data}"`,
        );
        process.exit(1);
      }
      try {
        lock = await acquireInstance(data, args, (later) => {
          onSecondInstance(later);
          // Started once more, the application comes back though its last window is closed.
          events.emit("activate");
        });
      } catch (error) {
        sayFatal(`Tarnwick can't keep its data in ${data}: ${plainFailure(error)}`);
        process.exit(1);
      }
      // Null from `acquireInstance` is no failure: it means that this process didn't get the
      // instance, and the caller learns it as false.
      return lock !== null;
    },
    whenReady: options.ready,
    on: events.on,
    quit,
    setAbout(next) {
      about = next;
    },
    registerLinkHandler: (scheme) => options.registerLinkHandler(scheme, name),
  };
  // `about` and `isQuitting` are functions because the variables behind them are reassigned later;
  // plain values would stay as they are now.
  return { app, about: () => about, emit: events.emit, isQuitting: () => quitting, quit };
}
