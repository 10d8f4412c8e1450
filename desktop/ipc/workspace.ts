/*
 * Answers the page's requests to read and save workspace files, passing on only absolute paths; a
 * bad path comes back as an error value, not as a rejected call.
 */
import path from "node:path";
import type { WorkspaceSaveModel } from "../../src/lib/bridgeTypes.ts";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";
import { readWorkspaceFile, writeWorkspaceFile } from "../workspaceFiles.ts";

const NOT_ABSOLUTE = "The path of a workspace file must be absolute.";
const isAbsolute = (file: unknown): file is string => typeof file === "string" && path.isAbsolute(file);

export function registerWorkspaceIpc({ ipc }: Platform): void {
  handle(ipc, "workspace:readWorkspaceFile", (_event, file) =>
    isAbsolute(file) ? readWorkspaceFile(file) : { error: NOT_ABSOLUTE },
  );
  // A null or absent model is passed on as an empty object.
  handle(ipc, "workspace:saveWorkspaceFile", (_event, file, model) =>
    isAbsolute(file)
      ? writeWorkspaceFile(file, (model ?? {}) as WorkspaceSaveModel)
      : { ok: false, error: NOT_ABSOLUTE },
  );
}
