import { getDesktopBridge } from "./desktopBridge.ts";
import { openInside } from "./targets.ts";

/**
 * Opens an address in the system's browser, or here what this window can show by itself. Without a shell it opens in a
 * new window; what the shell refuses opens nowhere. Never fails.
 */
export async function openExternalUrl(url: string): Promise<void> {
  if (openInside(url)) return;
  const answered = await getDesktopBridge()
    ?.openExternal(url)
    .then(() => true)
    .catch(() => false);
  if (!answered) window.open(url, "_blank", "noopener,noreferrer");
}
