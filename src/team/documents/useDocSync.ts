import { useEffect, useReducer, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import { DocSync } from "./sync/docSync.ts";

/** The open document, drawn again whenever others change it. Null until it is there. */
export function useDocSync(id: string) {
  const [sync, setSync] = useState<DocSync | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const opened = new DocSync(id);
    const report = (reason: unknown) => setError(reason === null ? null : messageOf(reason));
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
  return { sync, error, redraw };
}
