import { artifactUrl } from "../../lib/artifactUrl.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { buildCanvasDocument, type CanvasKind } from "./canvasDocument.ts";

/** What a frame loads: the address of a registered page or, outside the desktop shell, the page itself. */
export type CanvasSource = { src: string } | { srcDoc: string };

export async function resolveCanvasSource(kind: CanvasKind, code: string): Promise<CanvasSource> {
  const page = buildCanvasDocument(kind, code);
  try {
    const id = await getDesktopBridge()?.registerArtifact(page);
    return id ? { src: artifactUrl(id) } : { srcDoc: page };
  } catch {
    return { srcDoc: page };
  }
}
