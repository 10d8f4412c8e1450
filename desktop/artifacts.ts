/** HTML pages that the UI registers for live previews, served on an origin of their own. */
import { canvasHeaders } from "../src/lib/canvas/canvasRules.ts";
import { uiOrigins } from "../src/lib/uiOrigins.ts";
import { handle } from "./bridge.ts";
import type { Platform, SchemeResponse } from "./platform/types.ts";

const MAX_PAGES = 256;
const UNKNOWN_PAGE: ArtifactPage = { html: "<!doctype html><title>artifact</title>", mayUseNetwork: false };

interface ArtifactPage {
  html: string;
  mayUseNetwork: boolean;
}

export function createArtifactStore() {
  const pages = new Map<string, ArtifactPage>();
  let sequence = 0;
  return {
    register(html: string, mayUseNetwork = false): string {
      const id = `a${sequence++}`;
      pages.set(id, { html, mayUseNetwork });
      const [oldest] = pages.keys();
      if (pages.size > MAX_PAGES && oldest) pages.delete(oldest);
      return id;
    },
    /** The page behind an `artifact:` address. */
    read(url: string): ArtifactPage {
      const id = URL.parse(url)?.pathname.replace(/^\/+/, "") ?? "";
      return pages.get(id) ?? UNKNOWN_PAGE;
    },
  };
}
export type ArtifactStore = ReturnType<typeof createArtifactStore>;

/** `readBundle` answers for the libraries that the pages load, so that they need no network. */
export function registerArtifactProtocol(
  platform: Platform,
  artifacts: ArtifactStore,
  readBundle: (url: string) => Promise<SchemeResponse | null>,
): void {
  platform.serveScheme("artifact", async (url) => {
    if (URL.parse(url)?.pathname.startsWith("/canvas/")) return readBundle(url);
    const { html, mayUseNetwork } = artifacts.read(url);
    const { "content-security-policy": policy, ...headers } = canvasHeaders(mayUseNetwork);
    // A site in the browser pane could show it as well, and take what it tells the page around it.
    const ancestors = `frame-ancestors ${uiOrigins(process.env).join(" ")}`;
    return {
      status: 200,
      headers: {
        "Content-Type": "text/html; charset=utf-8",
        "content-security-policy": `${policy}; ${ancestors}`,
        ...headers,
      },
      body: html,
    };
  });
}

export function registerArtifactIpc(platform: Platform, artifacts: ArtifactStore): void {
  handle(platform.ipc, "artifact:register", (_event, html, mayUseNetwork) =>
    artifacts.register(String(html ?? ""), mayUseNetwork === true),
  );
}
