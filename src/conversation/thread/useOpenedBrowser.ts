import { useEffect, useRef } from "react";
import { showToast } from "../../app/notices/notices.ts";
import { noteAgentPage } from "../../services/browser/index.ts";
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
    if (browserAutomation === "browser-tab") {
      noteAgentPage(url);
      open?.(url);
    }
    if (browserAutomation !== "system-browser") return;
    const openThere = () => void openExternalUrl(url);
    // There, nothing keeps a page that the agent may have written from sending away what the agent has read.
    if (/^https?:\/\/(localhost|127\.|\[::1\])/.test(url))
      showToast({ text: `The agent has a page for you: ${url}`, action: { label: "Open", run: openThere } });
    else openThere();
  }, [sessionId, url, open]);
}
