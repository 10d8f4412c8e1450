import type { ModelViewerElement } from "@google/model-viewer";
import { createElement, lazy, Suspense } from "react";

interface ModelViewer3DProps {
  url: string;
  className?: string;
}

/** Half a megabyte, which only those load who have such a model. */
const Viewer = lazy(async () => {
  await import("@google/model-viewer");
  return {
    default: ({ url, className }: ModelViewer3DProps) =>
      createElement("model-viewer", {
        className,
        src: url,
        alt: "3D model",
        "camera-controls": true,
        "auto-rotate": true,
        "shadow-intensity": 1,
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
