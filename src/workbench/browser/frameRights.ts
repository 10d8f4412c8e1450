import { policyOf } from "../../services/browser/index.ts";
import { isDesktopApp } from "../../services/desktopBridge.ts";

/**
 * Everything but leading the whole window elsewhere, and the browser's own dialogs. Nobody else would show them in a plain
 * browser.
 */
const LIMITED = `allow-scripts allow-same-origin allow-forms ${isDesktopApp() ? "" : "allow-modals"}`;
export const FRAME_RIGHTS = `${LIMITED} allow-downloads allow-popups allow-popups-to-escape-sandbox`;

/** Reading is left out: the window itself may do that unasked, and its frames would, too. */
export const FRAME_FEATURES = "clipboard-write *; focus-without-user-activation 'none'";

/**
 * Before the frame shows this page: what it demands holds for all that comes into it from then on. The shell sees the
 * demand with each page's request (`keptHere.ts`). New windows and downloads would be free of it.
 */
export function limitFrame(frame: HTMLIFrameElement, url: string, address: string): void {
  const policy = isDesktopApp() ? policyOf(url, address) : null;
  if (policy) frame.setAttribute("csp", policy);
  else frame.removeAttribute("csp");
  frame.setAttribute("sandbox", policy ? LIMITED : FRAME_RIGHTS);
  // By this the scripts that the shell puts into every page know those that may call no other browser.
  frame.allow = policy ? `${FRAME_FEATURES}; gamepad 'none'` : FRAME_FEATURES;
}
