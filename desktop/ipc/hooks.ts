/*
 * Lets the UI run a hook's shell command, in the home folder unless the request names another.
 */
import { handle } from "../bridge.ts";
import { runHookCommand } from "../hookCommand.ts";
import type { Platform } from "../platform/types.ts";

export function registerHookIpc(platform: Platform): void {
  const home = platform.app.folder("home");
  handle(platform.ipc, "hook:run", (_event, request) => runHookCommand(request, home));
}
