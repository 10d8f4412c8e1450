/** The page that the browser pane shows, or showed last. */
import { getOrchestratorBaseUrl } from "../orchestrator/baseUrl.ts";

/** Where development servers usually are. */
export const BROWSER_HOME = "http://localhost:3000";

let current = BROWSER_HOME;

export const getBrowserUrl = (): string => current;
export function setBrowserUrl(url: string): void {
  current = url;
}

/** Address at which a frame can show the page. */
export const browserProxyUrl = (url: string): string =>
  `${getOrchestratorBaseUrl()}/v1/browser/proxy?url=${encodeURIComponent(url)}`;
