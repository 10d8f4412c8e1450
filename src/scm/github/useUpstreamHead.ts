import { useCallback, useEffect, useState } from "react";
import { getBranchHeadSha } from "../../services/github/index.ts";

const CHECK_MS = 120_000;

export interface UpstreamHead {
  /** The commit that the user's edits are based on. */
  known: string | null;
  /** Somebody has committed since. */
  hasMoved: boolean;
  /** Takes the branch as it is now. */
  accept(): Promise<void>;
}

/** Watches the branch of a `github://` root. A failed look changes nothing. */
export function useUpstreamHead(root: string, shown: boolean): UpstreamHead {
  const [known, setKnown] = useState<string | null>(null);
  const [hasMoved, setMoved] = useState(false);
  const accept = useCallback(async () => {
    const head = await getBranchHeadSha(root).catch(() => null);
    if (head) setKnown(head);
    setMoved(false);
  }, [root]);
  useEffect(() => void accept(), [accept]);
  useEffect(() => {
    if (!shown || !known) return;
    const timer = setInterval(async () => {
      if (document.hidden) return;
      const head = await getBranchHeadSha(root).catch(() => null);
      if (head && head !== known) setMoved(true);
    }, CHECK_MS);
    return () => clearInterval(timer);
  }, [root, known, shown]);
  return { known, hasMoved, accept };
}
