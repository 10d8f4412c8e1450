import { artifactUrl } from "../../lib/artifactUrl.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { buildCanvasDocument, type CanvasKind } from "./canvasDocument.ts";

/** What a frame loads: the address of a registered page or, outside the desktop shell, the page itself. */
export type CanvasSource = { src: string } | { srcDoc: string };

/** Canvases come and go with the scrolling of a thread; the shell holds a limited number of pages. */
const MAX_HELD = 64;
/** Last used last. */
const held = new Map<string, Promise<CanvasSource>>();

export function resolveCanvasSource(kind: CanvasKind, code: string): Promise<CanvasSource> {
  const page = buildCanvasDocument(kind, code);
  const source = held.get(page) ?? registerPage(page);
  held.delete(page);
  held.set(page, source);
  const [oldest] = held.keys();
  if (held.size > MAX_HELD && oldest) held.delete(oldest);
  return source;
}

async function registerPage(page: string): Promise<CanvasSource> {
  try {
    const id = await getDesktopBridge()?.registerArtifact(page);
    return id ? { src: artifactUrl(id) } : { srcDoc: page };
  } catch {
    return { srcDoc: page };
  }
}
