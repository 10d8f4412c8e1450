import { safeDecode } from "../../lib/safeDecode.ts";

/** Paths in the data of a native drag. */
const PATHS_TYPE = "application/x-tarnwick-paths";
/** Id of a session from the list; the agents home opens it beside the others. */
export const SESSION_DRAG_TYPE = "application/x-tarnwick-session";

export function setDraggedPaths(data: DataTransfer, paths: readonly string[]): void {
  data.setData(PATHS_TYPE, paths.join("\n"));
  data.effectAllowed = "copy";
}

export const hasDraggedPaths = (data: DataTransfer): boolean =>
  data.types.includes(PATHS_TYPE) || data.types.includes("Files");

export function readDraggedPaths(data: DataTransfer): string[] {
  return (data.getData(PATHS_TYPE) || data.getData("text/uri-list"))
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => (line.startsWith("file://") ? safeDecode(line.slice("file://".length)) : line));
}
