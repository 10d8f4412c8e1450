/*
 * Lets the user paint over a picture and hands the painted area on as a mask. Pointer events draw
 * on a canvas that has the pixel size of the loaded preview, and when a stroke ends the whole
 * sheet is turned into a mask in the requested style. What a stroke needs is kept in refs, because
 * drawing on the canvas needs no new render; the brush width is state, because the slider shows
 * it.
 */
import { type PointerEvent, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import type { DesignAsset } from "../../lib/design/records.ts";
import { previewUrl } from "../../services/controlPlane/files.ts";
import { useAssetFileUrl } from "../library/useAssetFile.ts";
import { type MaskStyle, maskOf } from "./mask.ts";
import { RangeField } from "./ToolParamsFields.tsx";
import "./mask.css";

interface MaskPainterProps {
  asset: DesignAsset;
  style: MaskStyle;
  /** Takes a PNG as a data URL; null while nothing is painted. */
  onChange(mask: string | null): void;
}

/**
 * Translucent, so that the picture stays visible under the paint.
 */
const PAINT = "rgba(255, 64, 96, 0.55)";

/** The picture with a sheet over it, on which the user paints what is to change. */
export function MaskPainter({ asset, style, onChange }: MaskPainterProps) {
  const url = useAssetFileUrl(asset);
  const sheet = useRef<HTMLCanvasElement>(null);
  // Stays true over several strokes; only clearing resets it.
  const hasPaint = useRef(false);
  // The stroke's latest point in canvas pixels. Null means that no stroke is under way, which is
  // how moving and ending tell a drag from a mere hover.
  const last = useRef<{ x: number; y: number } | null>(null);
  const [brush, setBrush] = useState(48);

  const paint = (event: PointerEvent<HTMLCanvasElement>) => {
    const canvas = event.currentTarget;
    const context = canvas.getContext("2d");
    const frame = canvas.getBoundingClientRect();
    // A frame without width or height would make the scales below divide by zero.
    if (!context || !frame.width || !frame.height) return;
    const scale = canvas.width / frame.width;
    const x = (event.clientX - frame.left) * scale;
    const y = (event.clientY - frame.top) * (canvas.height / frame.height);
    // The first event of a stroke has no earlier point, so it starts and ends at the same place.
    const from = last.current ?? { x, y };
    last.current = { x, y };
    // A stroke is made of many short lines; round ends close the gaps where they meet at an angle.
    context.lineCap = "round";
    context.lineWidth = brush * scale;
    // The stroke's own paint is taken off first: where it crosses itself it must not get darker.
    for (const [mode, color] of [
      ["destination-out", "#000"],
      ["source-over", PAINT],
    ] as const) {
      // The first pass needs an opaque color, since "destination-out" removes only as much as the
      // alpha of what is drawn.
      context.globalCompositeOperation = mode;
      context.strokeStyle = color;
      context.beginPath();
      context.moveTo(from.x, from.y);
      context.lineTo(x, y);
      context.stroke();
    }
    hasPaint.current = true;
  };
  const end = () => {
    // Release and cancel both come here; without a stroke under way there is nothing new to
    // report.
    if (!last.current) return;
    last.current = null;
    if (sheet.current) onChange(hasPaint.current ? maskOf(sheet.current, style) : null);
  };
  // Reports null at once, so the caller doesn't keep a mask of paint that is gone.
  const clear = () => {
    const canvas = sheet.current;
    canvas?.getContext("2d")?.clearRect(0, 0, canvas.width, canvas.height);
    hasPaint.current = false;
    onChange(null);
  };

  // Stands after all the hooks, because React needs the same hooks in the same order on every
  // render.
  if (!url)
    return (
      <div className="asset-media is-waiting" aria-busy="true">
        Preparing…
      </div>
    );
  return (
    <div className="mask">
      <div className="mask-picture">
        <img
          // Painting on every pixel of a large photo would take seconds for a stroke, and no model sees that many.
          src={previewUrl(url, "large")}
          alt={asset.prompt}
          draggable={false}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
            // The canvas takes over the picture's own size, not its size on screen, so that the
            // paint lines up with the picture's pixels. Setting a canvas size also empties it.
            if (!sheet.current) return;
            sheet.current.width = naturalWidth;
            sheet.current.height = naturalHeight;
          }}
        />
        <canvas
          ref={sheet}
          role="img"
          aria-label="Paint the area to change"
          onPointerDown={(event) => {
            // With the pointer captured, moves and the release still arrive here when the pointer
            // leaves the canvas, so the stroke gets its end.
            event.currentTarget.setPointerCapture(event.pointerId);
            paint(event);
          }}
          onPointerMove={(event) => {
            if (last.current) paint(event);
          }}
          onPointerUp={end}
          onPointerCancel={end}
        />
      </div>
      <div className="mask-bar">
        <RangeField label="Brush" least={8} most={160} step={1} value={brush} onChange={setBrush} />
        <Button onClick={clear}>Clear</Button>
      </div>
    </div>
  );
}
