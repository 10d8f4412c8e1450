/**
 * What a page that an agent wrote may do, wherever it is shown. Such code may hold what the agent has read, and whoever
 * got words into that could have them sent away.
 */
import type { CanvasKind } from "./canvasDocument.ts";

const OFFLINE = [
  "default-src 'self' data: blob: 'unsafe-inline' 'unsafe-eval'",
  "connect-src data: blob:",
  "frame-src 'none'",
  "form-action 'none'",
].join("; ");
const ONLINE =
  "default-src * data: blob: 'unsafe-inline' 'unsafe-eval'; img-src * data: blob:; style-src * 'unsafe-inline'; script-src * 'unsafe-inline' 'unsafe-eval'; font-src * data:";

/** Rights of the page's frame. A new window would take its address, and what stands in it, to the network. */
export function canvasSandbox(kind: CanvasKind, mayUseNetwork = false): string {
  // No more than text with links, which lead where the reader sees.
  if (kind === "markdown") return "allow-popups";
  return `allow-scripts allow-modals${mayUseNetwork ? " allow-popups" : ""}`;
}

export const canvasPolicy = (mayUseNetwork = false): string => (mayUseNetwork ? ONLINE : OFFLINE);

/** Headers of the page. Browsers that know the second one keep calls between browsers in as well, of inner frames too. */
export const canvasHeaders = (mayUseNetwork = false): Record<string, string> => ({
  "content-security-policy": canvasPolicy(mayUseNetwork),
  ...(!mayUseNetwork && { "connection-allowlist": "(response-origin)" }),
});

/** Runs before all other scripts of a page: calls between browsers follow no policy. */
export const WITHOUT_CALLS =
  "for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection', 'mozRTCPeerConnection']) delete window[name];";
