/** The page that the browser pane shows, or showed last. */
import type { FramedPage } from "../../lib/orchestratorApi.ts";
import { onceStarted } from "../orchestrator/baseUrl.ts";
import { sendJson } from "../orchestrator/http.ts";

/** Where development servers usually are. */
export const BROWSER_HOME = "http://localhost:3000";

let current: string | null = null;

/** null before the first page. */
export const getShownBrowserUrl = (): string | null => current;
export const getBrowserUrl = (): string => current ?? BROWSER_HOME;
export function setBrowserUrl(url: string): void {
  current = url;
}

/** Address at which a frame can show the page. Throws in the service's own words when it can't. */
export async function framedPageUrl(url: string): Promise<string> {
  const reply = await onceStarted(() => sendJson("POST", "/v1/browser/pages", { url }));
  if (!reply.ok) throw new Error(await reply.text());
  return ((await reply.json()) as FramedPage).url;
}
