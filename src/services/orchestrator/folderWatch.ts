import type { FolderNews } from "../../lib/orchestratorApi.ts";
import { holdSocket } from "./heldSocket.ts";

/** Reports changes in a folder, whoever made them, until the answered function is called. */
export const watchFolder = (root: string, changed: (news: FolderNews) => void): (() => void) =>
  holdSocket("/v1/workspace/watch", { root }, (message) => changed(JSON.parse(message) as FolderNews));
