import { useEffect, useRef } from "react";

/** Opens each page that the agent opens, once; pages from before the thread was shown stay closed. */
export function useOpenedBrowser(
  sessionId: string,
  url: string | undefined,
  open: ((url: string) => void) | undefined,
): void {
  const seen = useRef({ sessionId, url });
  useEffect(() => {
    const before = seen.current;
    seen.current = { sessionId, url };
    if (url && before.sessionId === sessionId && before.url !== url) open?.(url);
  }, [sessionId, url, open]);
}
