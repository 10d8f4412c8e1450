import { artifactUrl } from "../../lib/artifactUrl.ts";
import { buildCanvasDocument, type CanvasKind } from "../../lib/canvas/canvasDocument.ts";
import { canvasPolicy } from "../../lib/canvas/canvasRules.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";

/** What a frame loads: the address of a registered page or, outside the desktop shell, the page itself. */
export type CanvasSource = { src: string } | { srcDoc: string };

/** Canvases come and go with the scrolling of a thread; the shell holds a limited number of pages. */
const MAX_HELD = 64;
/** Last used last. */
const held = new Map<string, Promise<CanvasSource>>();

export function resolveCanvasSource(
  kind: CanvasKind,
  code: string,
  mayUseNetwork: boolean,
): Promise<CanvasSource> {
  const page = buildCanvasDocument(kind, code);
  const key = `${mayUseNetwork} ${page}`;
  const source = held.get(key) ?? registerPage(page, mayUseNetwork);
  held.delete(key);
  held.set(key, source);
  const [oldest] = held.keys();
  if (held.size > MAX_HELD && oldest) held.delete(oldest);
  return source;
}

async function registerPage(page: string, mayUseNetwork: boolean): Promise<CanvasSource> {
  const id = await getDesktopBridge()
    ?.registerArtifact(page, mayUseNetwork)
    .catch(() => "");
  if (id) return { src: artifactUrl(id) };
  const policy = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${canvasPolicy()}">`;
  return { srcDoc: mayUseNetwork ? page : policy + page };
}
