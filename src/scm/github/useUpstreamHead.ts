import { useCallback, useEffect, useState } from "react";
import { getBranchHeadSha, type PendingChange } from "../../services/github/index.ts";

const CHECK_MS = 120_000;

interface UpstreamHead {
  /** Somebody has committed since the user has looked, or since the edited files were read. */
  hasMoved: boolean;
  check(): Promise<void>;
  /** Takes the branch as it is now. */
  accept(): Promise<void>;
}

/** Watches the branch of a `github://` root. A failed look changes nothing. */
export function useUpstreamHead(
  root: string,
  pending: readonly PendingChange[],
  shown: boolean,
): UpstreamHead {
  const [{ head, known }, setHeads] = useState({ head: "", known: "" });
  const look = useCallback(
    async (accepts: boolean) => {
      const found = await getBranchHeadSha(root).catch(() => null);
      if (found) setHeads((now) => ({ head: found, known: accepts ? found : now.known || found }));
    },
    [root],
  );
  const check = useCallback(() => look(false), [look]);
  const accept = useCallback(() => look(true), [look]);
  useEffect(() => void accept(), [accept]);
  useEffect(() => {
    if (!shown) return;
    const timer = setInterval(() => !document.hidden && void check(), CHECK_MS);
    return () => clearInterval(timer);
  }, [check, shown]);
  const hasMoved = head !== known || pending.some(({ base }) => head && base && base !== head);
  return { hasMoved, check, accept };
}
