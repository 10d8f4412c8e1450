/*
 * Loads the pages of a run, again every few seconds while it is live, and changes who may see
 * them. Sharing also copies the link and marks the page as copied for a moment.
 */
import { useEffect, useState } from "react";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { CloudCanvas } from "../../lib/cloudRuns/records.ts";
import { copyToClipboard } from "../../services/clipboard.ts";
import { listSessionCanvases, setCanvasShared } from "../../services/cloudRuns/index.ts";

const REFRESH_MS = 5000;
const COPIED_MS = 2000;

/** The pages that a run has made, and who may see them. */
export function useSessionCanvases(sessionId: string, live: boolean) {
  const canvases = useCloudQuery(
    ["runs", sessionId, "canvases", live],
    () => listSessionCanvases(sessionId),
    {
      refreshEvery: live && REFRESH_MS,
      keepsAnswer: true,
    },
  );
  /** Of which the link was copied a moment ago. */
  const [copied, setCopied] = useState<string | null>(null);
  // Copying another link within the two seconds cancels the first timer, which would otherwise
  // clear the new mark too early.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  const share = ({ id }: CloudCanvas, shared: boolean) =>
    canvases.act(async () => {
      const { share_url } = await setCanvasShared(id, shared);
      // Unsharing ends here, as does sharing that yields no link. The mark is set only after
      // copying has succeeded.
      if (!shared || !share_url) return;
      await copyToClipboard(share_url);
      setCopied(id);
    });
  return { list: canvases.data ?? [], copied, error: canvases.error, share };
}
