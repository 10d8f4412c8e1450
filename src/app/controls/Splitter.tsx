import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { pageZoom } from "../popup/measure.ts";
import "./splitter.css";

export interface SplitterProps {
  /** "vertical": a standing bar that changes widths. */
  orientation: "vertical" | "horizontal";
  /** Pixels since the last call; the owner decides the sign and keeps the bounds. */
  onResize(delta: number): void;
  onResizeStart?(): void;
  onResizeEnd?(): void;
  /** Double click. */
  onReset?(): void;
  title?: string;
}

const KEY_STEP = 16;
const KEYS: Record<SplitterProps["orientation"], Record<string, number>> = {
  vertical: { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP },
  horizontal: { ArrowUp: -KEY_STEP, ArrowDown: KEY_STEP },
};

export function Splitter(props: SplitterProps) {
  const { orientation, title = "Drag to resize (double-click to reset)" } = props;
  const last = useRef(0);
  const along = (event: PointerEvent) =>
    (orientation === "vertical" ? event.clientX : event.clientY) / pageZoom();

  const start = (event: PointerEvent<HTMLElement>) => {
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    last.current = along(event);
    props.onResizeStart?.();
    markResizing(orientation);
  };
  const move = (event: PointerEvent<HTMLElement>) => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    const delta = along(event) - last.current;
    if (delta === 0) return;
    last.current = along(event);
    props.onResize(delta);
  };
  // This is also called when the press ends elsewhere, or is taken away by the system.
  const end = () => {
    markResizing(null);
    props.onResizeEnd?.();
  };
  const onKey = (event: KeyboardEvent) => {
    const delta = KEYS[orientation][event.key];
    if (delta === undefined) return;
    event.preventDefault();
    props.onResize(delta);
    props.onResizeEnd?.();
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> can't be focused and moved
    <div
      role="separator"
      tabIndex={0}
      aria-orientation={orientation}
      aria-label={title}
      aria-valuenow={50}
      data-tip={title}
      className={`splitter is-${orientation}`}
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={end}
      onKeyDown={onKey}
      onDoubleClick={props.onReset}
    >
      <span className="splitter-grip" />
    </div>
  );
}

/** The cursor and the text selection belong to the drag until it ends, wherever the pointer goes. */
function markResizing(orientation: SplitterProps["orientation"] | null): void {
  const { style } = document.body;
  style.cursor = orientation === null ? "" : orientation === "vertical" ? "col-resize" : "row-resize";
  style.userSelect = orientation === null ? "" : "none";
}
