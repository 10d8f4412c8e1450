import { type PointerEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { pageZoom } from "../../../../app/popup/measure.ts";
import { useArrival } from "../../../../app/useArrival.ts";
import { useSelected } from "../../../../app/useSelected.ts";
import { isColor } from "../../../../lib/color.ts";
import { useBoardSession } from "../SessionContext.ts";
import type { Point } from "../session/viewport.ts";
import { BoardLayers } from "./BoardLayers.tsx";
import { CommentPins } from "./CommentPins.tsx";
import { PeerMarks } from "./PeerMarks.tsx";
import { SelectionMarks } from "./SelectionMarks.tsx";
import "./boardCanvas.css";

const WHEEL_ZOOM = 1.1;

/** The board with all that lies on it. What happens here goes to the session's pointer. */
export function BoardCanvas() {
  const session = useBoardSession();
  const { viewport, pointer } = session;
  const canvas = useRef<HTMLDivElement>(null);
  useArrival(canvas);
  const title = useSelected(session.document, (board) => board.title);
  const isDrawing = useSelected(session.selection, ({ tool }) => tool !== "select");
  const isPlacing = useSelected(session.comments, (comments) => comments.isPlacing);

  useLayoutEffect(() => {
    const element = canvas.current;
    if (!element) return;
    const measure = () => viewport.measure(element.clientWidth, element.clientHeight);
    measure();
    session.fit();
    const watcher = new ResizeObserver(measure);
    watcher.observe(element);
    return () => watcher.disconnect();
  }, [session, viewport]);

  useEffect(() => {
    // Enter draws here, and no longer presses the button by which the tool was chosen.
    if (isDrawing) canvas.current?.focus({ preventScroll: true });
  }, [isDrawing]);

  useEffect(() => {
    const element = canvas.current;
    const onBoardWheel = (event: WheelEvent) => {
      event.preventDefault();
      if (event.metaKey || event.ctrlKey) {
        const factor = event.deltaY < 0 ? WHEEL_ZOOM : 1 / WHEEL_ZOOM;
        viewport.zoomAround(viewport.toBoard(placeOf(event, element)), factor);
      } else viewport.scroll(event.deltaX, event.deltaY);
    };
    // React's own listener couldn't keep the page from being zoomed.
    element?.addEventListener("wheel", onBoardWheel, { passive: false });
    return () => element?.removeEventListener("wheel", onBoardWheel);
  }, [viewport]);

  const onBoardPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    const target = event.target as Element;
    const place = placeOf(event, event.currentTarget);
    const handle = target.closest<SVGElement>("[data-resizes]");
    const layerId = handle?.dataset.resizes ?? target.closest<SVGElement>("[data-layer]")?.dataset.layer;
    if (pointer.down({ place, shift: event.shiftKey, layerId, isResize: handle !== null }))
      event.currentTarget.setPointerCapture(event.pointerId);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields
    <div
      ref={canvas}
      role="group"
      aria-label={`Board ${title}`}
      // Takes the focus from text fields, whose keys are their own.
      tabIndex={-1}
      className={`board-canvas ${isDrawing || isPlacing ? "is-drawing" : ""}`}
      onPointerDown={onBoardPointerDown}
      onPointerMove={(event) => pointer.move(placeOf(event, event.currentTarget))}
      onPointerUp={pointer.up}
      onPointerCancel={pointer.up}
      onDoubleClick={pointer.doubleClick}
    >
      <BoardSvg>
        <Artboard />
        <BoardLayers />
        <Surroundings />
        <SelectionMarks />
        <PeerMarks />
        <CommentPins />
      </BoardSvg>
    </div>
  );
}

/** How long the view rests until the board is drawn anew. */
const REST_MS = 300;

/** While the view moves, the board is pushed about as it was drawn last. */
function BoardSvg({ children }: { children: ReactNode }) {
  const view = useSelected(useBoardSession().viewport, (state) => state);
  const [drawn, setDrawn] = useState(view);
  const { x, y, zoom, width, height } = view;
  const isSameScale = drawn.zoom === zoom;
  const start = isSameScale ? drawn : view;
  const isMoved = start.x !== x || start.y !== y;
  useEffect(() => {
    const timer = setTimeout(() => setDrawn(view), isSameScale ? REST_MS : 0);
    return () => clearTimeout(timer);
  }, [view, isSameScale]);
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: the canvas around it has the name
    <svg
      width={width}
      height={height}
      viewBox={`${start.x} ${start.y} ${width / zoom} ${height / zoom}`}
      style={
        isMoved
          ? {
              // Between two pixels all would be blurred.
              transform: `translate(${Math.round((start.x - x) * zoom)}px, ${Math.round((start.y - y) * zoom)}px)`,
              willChange: "transform",
              overflow: "visible",
            }
          : undefined
      }
    >
      {children}
    </svg>
  );
}

function Artboard() {
  const session = useBoardSession();
  const { width, height } = useSelected(session.record, (record) => record);
  const background = useSelected(session.document, (board) => board.background);
  return (
    <rect
      className="board-artboard"
      width={width}
      height={height}
      fill={isColor(background) ? background : "#FFFFFF"}
    />
  );
}

/** Veils what sticks out of the board: it isn't part of the picture. */
function Surroundings() {
  const { width, height } = useSelected(useBoardSession().record, (record) => record);
  const far = 20_000;
  return (
    <path
      className="board-surroundings"
      d={`M${-far} ${-far}H${width + far}V${height + far}H${-far}zM0 0V${height}H${width}V0z`}
    />
  );
}

function placeOf({ clientX, clientY }: { clientX: number; clientY: number }, canvas: Element | null): Point {
  const { left = 0, top = 0 } = canvas?.getBoundingClientRect() ?? {};
  return { x: (clientX - left) / pageZoom(), y: (clientY - top) / pageZoom() };
}
