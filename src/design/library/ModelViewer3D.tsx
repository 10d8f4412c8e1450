import type { ModelViewerElement } from "@google/model-viewer";
import { createElement, lazy, Suspense } from "react";

interface ModelViewer3DProps {
  url: string;
  className?: string;
}

/** Without a graphics card, a model that turns by itself would slow down the whole window. */
function canTurn(): boolean {
  if (matchMedia("(prefers-reduced-motion: reduce)").matches) return false;
  const gl = document.createElement("canvas").getContext("webgl");
  const info = gl?.getExtension("WEBGL_debug_renderer_info");
  const renderer = String((info && gl?.getParameter(info.UNMASKED_RENDERER_WEBGL)) ?? "");
  gl?.getExtension("WEBGL_lose_context")?.loseContext();
  return !/swiftshader|llvmpipe|software|basic render/i.test(renderer);
}

/** Half a megabyte, which only those load who have such a model. */
const Viewer = lazy(async () => {
  await import("@google/model-viewer");
  const turns = canTurn();
  return {
    default: ({ url, className }: ModelViewer3DProps) =>
      createElement("model-viewer", {
        className,
        src: url,
        alt: "3D model",
        "camera-controls": true,
        "auto-rotate": turns,
        "shadow-intensity": 1,
        // A hand that keeps turning the model until somebody takes over.
        "interaction-prompt": "none",
      } satisfies Record<string, unknown> & Partial<Pick<ModelViewerElement, "src" | "alt">>),
  };
});

export const ModelViewer3D = ({ url, className = "" }: ModelViewer3DProps) => (
  <Suspense
    fallback={
      <div className={`${className} is-waiting`} aria-busy="true">
        Loading 3D viewer…
      </div>
    }
  >
    <Viewer url={url} className={className} />
  </Suspense>
);
