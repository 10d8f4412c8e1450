/** The page that the browser pane shows, or showed last. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { FRAMED_PAGE_REFUSAL } from "../../lib/framedPage.ts";
import type { FramedPage } from "../../lib/orchestratorApi.ts";
import { getDesktopBridge, isDesktopApp } from "../desktopBridge.ts";
import { createLocalStore } from "../localStore.ts";
import { getOrchestratorBaseUrl, getOwnOrchestratorUrl, onceStarted } from "../orchestrator/baseUrl.ts";
import { sendJson } from "../orchestrator/http.ts";
import { reachableUrl } from "../remote/pages.ts";

/** Where development servers usually are. */
export const BROWSER_HOME = "http://localhost:3000";

let current: string | null = null;
/**
 * Whoever starts the application again goes on with the same one under development. Written in good order only: a page
 * that has held up the whole window must not do so again.
 */
const lastPage = createLocalStore<string>({
  key: "tw.browser.lastPage",
  read: (stored) => (typeof stored === "string" ? stored : BROWSER_HOME),
});

/** null before the first page. */
export const getShownBrowserUrl = (): string | null => current;
export const getBrowserUrl = (): string => current ?? lastPage.get();
export function setBrowserUrl(url: string): void {
  current = url;
}
globalThis.window?.addEventListener("pagehide", () => {
  // What comes after the path may be a secret, as after a sign-in.
  const { protocol, origin, pathname } = URL.parse(current ?? "") ?? {};
  if (protocol?.startsWith("http")) lastPage.set(`${origin}${pathname}`);
});

/** Where each pane is, by its name. */
const addresses = new Map<string, string>();
export const addressIn = (pane: string): string | undefined => addresses.get(pane);
/** Returns how to forget it. */
export function noteAddress(pane: string, url: string): () => void {
  addresses.set(pane, url);
  return () => addresses.delete(pane);
}

export const isLocal = ({ hostname }: URL) => /^(127\.0\.0\.1|\[::1\]|(.+\.)?localhost)$/.test(hostname);

function isOwnService(url: URL): boolean {
  const bases = [getOrchestratorBaseUrl(), buildSettings.controlPlaneBase].map((base) => new URL(base));
  return isLocal(url) && bases.some((base) => isLocal(base) && base.port === url.port);
}

/**
 * In the desktop application a frame shows pages as a browser does. Not so from a secure page those of other computers
 * without encryption, nor any with a certificate that a developer has signed: these come through the service.
 */
const isShownAsItIs = (url: URL): boolean =>
  isDesktopApp() && url.protocol === (isLocal(url) ? "http:" : "https:");

/** Not with a browser that is too old for it. Ends a script that holds up all pages of this host. */
const arePagesPrepared = ({ hostname }: URL) =>
  getDesktopBridge()
    ?.window.prepareWebPages(hostname)
    .then(
      () => true,
      () => false,
    );

/** Titles of the web pages that would lose what was typed into them, in one pane or in all. */
export const unsavedPages = async (pane?: string): Promise<string[]> =>
  (await getDesktopBridge()?.window.unsavedPages(pane)) ?? [];

/** Asks the user before the page in this pane loses what was typed into it. */
export const mayLeavePage = async (pane: string): Promise<boolean> =>
  (await getDesktopBridge()?.window.mayLeavePage(pane)) ?? true;

/** Address at which a frame can show the page. Throws in the service's own words when it can't. */
export async function framedPageUrl(url: string): Promise<string> {
  const asked = URL.parse(url);
  if (asked && isOwnService(asked)) throw new Error(FRAMED_PAGE_REFUSAL);
  const page = { url: await reachableUrl(url) };
  const target = URL.parse(page.url);
  if (target && isShownAsItIs(target) && (await arePagesPrepared(target))) return page.url;
  const reply = await onceStarted(() =>
    sendJson("POST", "/v1/browser/pages", page, undefined, getOwnOrchestratorUrl()),
  );
  if (!reply.ok) throw new Error(await reply.text());
  return ((await reply.json()) as FramedPage).url;
}
