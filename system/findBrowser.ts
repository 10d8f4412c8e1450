import { accessSync, constants, realpathSync } from "node:fs";
import os from "node:os";
import path from "node:path";

const LINUX_NAMES = [
  "chromium",
  "google-chrome-stable",
  "google-chrome",
  "chrome",
  "chromium-browser",
  "microsoft-edge-stable",
  "microsoft-edge",
];

const MAC_APPS = ["Google Chrome", "Chromium", "Microsoft Edge"];

const WINDOWS_PROGRAMS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

function candidates(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === "darwin") {
    return MAC_APPS.flatMap((name) =>
      ["/", os.homedir()].map((root) =>
        path.join(root, "Applications", `${name}.app/Contents/MacOS/${name}`),
      ),
    );
  }
  if (process.platform === "win32") {
    const roots = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA].filter(
      (root) => root !== undefined,
    );
    return WINDOWS_PROGRAMS.flatMap((program) => roots.map((root) => path.join(root, program)));
  }
  const folders = (env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute);
  return LINUX_NAMES.flatMap((name) => folders.map((folder) => path.join(folder, name)));
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Snaps read no hidden folders of the user's home, so they can't use a profile in ours. */
export const isSnap = (file: string): boolean =>
  file.startsWith("/snap/") || realpathSync(file) === "/usr/bin/snap";

/** Program file of an installed Chromium, Chrome or Edge. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string {
  const named = env.TARNWICK_CHROMIUM;
  if (named) {
    if (isProgram(named)) return named;
    throw new Error(`TARNWICK_CHROMIUM names no program that can be started: ${named}`);
  }
  const found = candidates(env).filter(isProgram);
  const browser = found.find((file) => !isSnap(file)) ?? found[0];
  if (browser) return browser;
  throw new Error(
    "Tarnwick draws its windows with Chromium, Chrome or Edge, and none of them is installed.\n" +
      "Install one of them, or name its program file in the environment variable TARNWICK_CHROMIUM.",
  );
}
