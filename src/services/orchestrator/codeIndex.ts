import { holdSocket } from "./heldSocket.ts";

/**
 * Has the service keep the cloud's search index of a folder up to date until the answered function is called.
 * `startsNew`: also when the index holds nothing of the repository yet.
 */
export const followCodeIndex = (root: string, repoId: string, startsNew: boolean): (() => void) =>
  holdSocket("/v1/code-index/follow", { root, repo: repoId, new: String(startsNew) });
