import { useEffect, useRef } from "react";
import { openExternalUrl } from "../../services/openExternal.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";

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
    if (!url || before.sessionId !== sessionId || before.url === url) return;
    const { browserAutomation } = loadSettings();
    if (browserAutomation === "browser-tab") open?.(url);
    if (browserAutomation === "system-browser") void openExternalUrl(url);
  }, [sessionId, url, open]);
}
