import type { ModelViewerElement } from "@google/model-viewer";
import { createElement, lazy, Suspense, useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";

interface ModelViewer3DProps {
  url: string;
  className?: string;
}

let isFast: boolean | undefined;

/** Without a graphics card, each model that is drawn holds up the whole window, and one that turns slows it down. */
function hasGraphicsCard(): boolean {
  isFast ??= findGraphicsCard();
  return isFast;
}

function findGraphicsCard(): boolean {
  const gl = document.createElement("canvas").getContext("webgl");
  const info = gl?.getExtension("WEBGL_debug_renderer_info");
  const renderer = String((info && gl?.getParameter(info.UNMASKED_RENDERER_WEBGL)) ?? "");
  gl?.getExtension("WEBGL_lose_context")?.loseContext();
  return !/swiftshader|llvmpipe|software|basic render/i.test(renderer);
}

/** Half a megabyte, which only those load who have such a model. */
const Viewer = lazy(async () => {
  await import("@google/model-viewer");
  const turns = hasGraphicsCard() && !matchMedia("(prefers-reduced-motion: reduce)").matches;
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

export function ModelViewer3D({ url, className = "" }: ModelViewer3DProps) {
  const [isShown, setIsShown] = useState(hasGraphicsCard);
  if (!isShown)
    return (
      <button type="button" className={`${className} is-waiting`} onClick={() => setIsShown(true)}>
        <Icon name="box" size={28} />
        Show 3D model
      </button>
    );
  return (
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
}
