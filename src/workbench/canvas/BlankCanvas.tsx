/*
 * Offers a toolbar and a canvas whose strokes are kept by a Drawing object outside React's state.
 * The Drawing is made once the sheet has been measured, and later measurements only resize it.
 * Pointer events pass to it as start, continue and end, while colour and size are React state
 * handed over with each move. Undo and clear go straight to the Drawing, and export reads the
 * canvas element itself.
 */
import { useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { downloadFile } from "../../services/downloadTextFile.ts";
import { Drawing } from "./drawing.ts";
import { hue } from "./hue.ts";
import { useElementSize } from "./useElementSize.ts";
import "./blankCanvas.css";

/**
 * The values serve as React keys and as spoken labels too, so each may stand here only once.
 */
const CANVAS_COLORS = ["#e6edf3", "#f85149", "#d29922", "#3fb950", "#58a6ff", "#bc8cff", "#0d1117"];
const CANVAS_BRUSH_SIZES = [2, 4, 8, 16];

function exportPicture(surface: HTMLCanvasElement): void {
  // The picture is encoded asynchronously, and the blob is null when that fails, for example on a
  // canvas without width or height; then nothing is downloaded.
  surface.toBlob((blob) => {
    if (blob) downloadFile(`canvas-${Date.now()}.png`, blob);
  }, "image/png");
}

/** A sheet to sketch on with the pointer. */
export function BlankCanvas({ title, onBack }: { title: string; onBack(): void }) {
  // Matches an entry of CANVAS_COLORS, as the size below matches one of CANVAS_BRUSH_SIZES;
  // otherwise no button would be marked at the start.
  const [color, setColor] = useState("#e6edf3");
  const [size, setSize] = useState(4);
  const [area, room] = useElementSize<HTMLDivElement>();
  const surface = useRef<HTMLCanvasElement>(null);
  const drawing = useRef<Drawing>(null);
  useEffect(() => {
    if (!surface.current || !room) return;
    // Created on the first measurement only. A new Drawing at each resize would take the place of
    // the one that undo and clear act on.
    drawing.current ??= new Drawing(surface.current);
    drawing.current.resize(room.width, room.height);
  }, [room]);

  return (
    <section className="cv-blank" aria-label={title}>
      <div className="cv-blank-bar" role="toolbar" aria-label="Drawing">
        <IconButton icon="arrow-left" label="Back to Canvas skills" onClick={onBack} />
        <span className="cv-blank-title" data-tip={title}>
          {title}
        </span>
        {CANVAS_COLORS.map((value) => (
          <button
            key={value}
            type="button"
            className={`cv-swatch ${value === color ? "is-on" : ""}`}
            style={hue(value)}
            aria-label={value}
            aria-pressed={value === color}
            data-tip={value}
            onClick={() => setColor(value)}
          />
        ))}
        {CANVAS_BRUSH_SIZES.map((value) => (
          <button
            key={value}
            type="button"
            className={`cv-brush ${value === size ? "is-on" : ""}`}
            aria-label={`${value}px brush`}
            aria-pressed={value === size}
            data-tip={`${value}px brush`}
            onClick={() => setSize(value)}
          >
            <i style={{ width: value, height: value }} />
          </button>
        ))}
        <span className="cv-space" />
        <IconButton icon="undo" label="Undo" onClick={() => drawing.current?.undo()} />
        <IconButton icon="trash" label="Clear canvas" onClick={() => drawing.current?.clear()} />
        <IconButton
          icon="cloud-download"
          label="Export as PNG"
          onClick={() => surface.current && exportPicture(surface.current)}
        />
      </div>
      <div ref={area} className="cv-sheet">
        <canvas
          ref={surface}
          style={room ?? undefined}
          onPointerDown={(event) => {
            // After this the canvas keeps receiving the pointer's moves and its release even when
            // it is dragged outside the sheet.
            event.currentTarget.setPointerCapture(event.pointerId);
            drawing.current?.start(event.nativeEvent);
          }}
          onPointerMove={(event) => drawing.current?.continue(event.nativeEvent, { color, size })}
          onPointerUp={() => drawing.current?.end()}
          onPointerCancel={() => drawing.current?.end()}
          onPointerLeave={() => drawing.current?.end()}
        />
      </div>
    </section>
  );
}
