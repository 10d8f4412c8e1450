/** What a linked phone needs of this computer: its name, and that it stays awake. */
import os from "node:os";
import { handle } from "./bridge.ts";
import type { Platform } from "./platform/types.ts";

/**
 * A platform not listed here is reported as an empty text.
 */
const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, "mac" | "win" | "linux">> = {
  darwin: "mac",
  win32: "win",
  linux: "linux",
};

/**
 * "studio.local" becomes "studio".
 */
const machineName = (hostName: string): string => hostName.replace(/\.local$/, "").slice(0, 120);

export function registerRemoteControl(platform: Platform): void {
  // Shared by all calls of the handler below: at most one hold exists at a time.
  let releaseBlocker: (() => void) | null = null;

  handle(platform.ipc, "remote:machine", () => ({
    name: machineName(os.hostname()),
    platform: PLATFORM_NAMES[process.platform] ?? "",
  }));
  handle(platform.ipc, "remote:keepAwake", (_event, on) => {
    if (on === true) {
      // A repeated request keeps the first hold, whose release function would otherwise be lost.
      // After a null the answer is false, and the next request tries again.
      releaseBlocker ??= platform.keepAwake();
    } else {
      releaseBlocker?.();
      releaseBlocker = null;
    }
    return releaseBlocker !== null;
  });
}
