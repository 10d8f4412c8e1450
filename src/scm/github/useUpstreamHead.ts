import { useCallback, useEffect, useState } from "react";
import { getBranchHeadSha } from "../../services/github/index.ts";

const CHECK_MS = 120_000;

interface UpstreamHead {
  /** The commit that the user's edits are based on. */
  known: string | null;
  /** Somebody has committed since. */
  hasMoved: boolean;
  check(): Promise<void>;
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
  const check = useCallback(async () => {
    const head = await getBranchHeadSha(root).catch(() => null);
    if (head && known && head !== known) setMoved(true);
  }, [root, known]);
  useEffect(() => void accept(), [accept]);
  useEffect(() => {
    if (!shown) return;
    const timer = setInterval(() => !document.hidden && void check(), CHECK_MS);
    return () => clearInterval(timer);
  }, [check, shown]);
  return { known, hasMoved, check, accept };
}
