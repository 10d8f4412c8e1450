/** HTML pages that the UI registers for live previews, served on an origin of their own. */
import { handle } from "./bridge.ts";
import type { Platform, SchemeResponse } from "./platform/types.ts";
import { ARTIFACT_CSP } from "./security.ts";

const MAX_PAGES = 256;
const UNKNOWN_PAGE = "<!doctype html><title>artifact</title>";

export function createArtifactStore() {
  const pages = new Map<string, string>();
  let sequence = 0;
  return {
    register(html: string): string {
      const id = `a${sequence++}`;
      pages.set(id, html);
      const [oldest] = pages.keys();
      if (pages.size > MAX_PAGES && oldest) pages.delete(oldest);
      return id;
    },
    /** The page behind an `artifact:` address. */
    read(url: string): string {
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
    return {
      status: 200,
      headers: { "Content-Type": "text/html; charset=utf-8", "Content-Security-Policy": ARTIFACT_CSP },
      body: artifacts.read(url),
    };
  });
}

export function registerArtifactIpc(platform: Platform, artifacts: ArtifactStore): void {
  handle(platform.ipc, "artifact:register", (_event, html) => artifacts.register(String(html ?? "")));
}
