import { useEffect, useReducer, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import { CloudError } from "../../services/controlPlane/client.ts";
import { DocSync } from "./sync/docSync.ts";

const GONE =
  "This document was deleted, or isn't shared with you any more. What you wrote stays here until you leave: export or copy it.";

/** The open document, drawn again whenever others change it. Null until it is there. */
export function useDocSync(id: string) {
  const [sync, setSync] = useState<DocSync | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isGone, setGone] = useState(false);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const opened = new DocSync(id);
    const report = (reason: unknown) => {
      const hasGone = opened.meta !== null && reason instanceof CloudError && reason.status === 404;
      setGone(hasGone);
      setError(hasGone ? GONE : reason === null ? null : messageOf(reason));
    };
    opened.onError = report;
    opened.onRemote = redraw;
    opened.open().then(() => setSync(opened), report);
    return () => {
      opened.onError = () => {};
      opened.onRemote = () => {};
      setSync(null);
      void opened.close();
    };
  }, [id]);
  return { sync, error, isGone, redraw };
}
