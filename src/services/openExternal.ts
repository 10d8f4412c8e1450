import { getDesktopBridge } from "./desktopBridge.ts";
import { openInside } from "./targets.ts";

/**
 * Opens an address in the system's browser, and what this window can show by itself here; in a new window where there is no shell to do it. What the shell
 * refuses opens nowhere. Never fails.
 */
export async function openExternalUrl(url: string): Promise<void> {
  if (openInside(url)) return;
  const answered = await getDesktopBridge()
    ?.openExternal(url)
    .then(() => true)
    .catch(() => false);
  if (!answered) window.open(url, "_blank", "noopener,noreferrer");
}
