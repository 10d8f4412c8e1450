import { getDesktopBridge } from "./desktopBridge.ts";

/** Opens an address in the system's browser; where the shell can't, in a new window. Never fails. */
export async function openExternalUrl(url: string): Promise<void> {
  const opened = await getDesktopBridge()
    ?.openExternal(url)
    .catch(() => false);
  if (!opened) window.open(url, "_blank", "noopener,noreferrer");
}
