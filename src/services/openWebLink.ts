import { isLocalServerUrl } from "./browser/localServerUrl.ts";
import { requestPage } from "./buses.ts";
import { openExternalUrl } from "./openExternal.ts";
import { reachableUrl } from "./remote/pages.ts";
import { loadSettings } from "./settings/appSettings.ts";
import { openInside } from "./targets.ts";

/** Follows a link of a terminal or an answer to where the user wants such pages: the browser pane or the system's. */
export function openWebLink(url: string): void {
  if (openInside(url)) return;
  const { showLocalhostLinks, openWebLinksInBrowser } = loadSettings();
  const isInPane = isLocalServerUrl(url) ? showLocalhostLinks : openWebLinksInBrowser;
  if (isInPane && /^https?:/i.test(url)) requestPage(url);
  else
    void reachableUrl(url)
      .catch(() => url)
      .then(openExternalUrl);
}
