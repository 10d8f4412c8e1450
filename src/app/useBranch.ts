import { useEffect } from "react";
import {
  followRepoStatus,
  getRepoStatus,
  onRepoStatusChanged,
  refreshRepoStatus,
} from "../services/repos/index.ts";
import { useStored } from "./useStored.ts";

/** The branch that is checked out in a folder, "" while none is known. */
export function useBranch(root: string): string {
  useEffect(() => {
    if (!root) return;
    void refreshRepoStatus(root);
    return followRepoStatus([root]);
  }, [root]);
  return useStored(onRepoStatusChanged, () => getRepoStatus(root)?.branch ?? "");
}
