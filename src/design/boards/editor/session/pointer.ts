import { changeLayers, createLayer, frameAtPoint, moveLayers } from "../../../../lib/design/layers/index.ts";
import type { BoardLayer } from "../../../../lib/design/records.ts";
import type { BoardDocument } from "./boardDocument.ts";
import type { Selection } from "./selection.ts";
import type { BoardView, Point, Viewport } from "./viewport.ts";

type PointerGesture =
  | { kind: "pan"; from: Point; view: BoardView }
  | { kind: "move"; from: Point; ids: readonly string[] }
  | { kind: "resize"; from: Point; layer: BoardLayer };

export interface Press {
  /** In pixels from the canvas's top left corner. */
  place: Point;
  shift: boolean;
  layerId?: string | undefined;
  /** On the handle of the selected layer. */
  isResize?: boolean;
}

export interface PointerOptions {
  document: BoardDocument;
  selection: Selection;
  viewport: Viewport;
  /** Of the brand kit, for new layers. */
  colors(): readonly string[];
  /** Whether the press was taken for something else, such as the place of a comment. */
  takePress(at: Point, layerId: string | undefined): boolean;
  onPoint(at: Point): void;
}

const MIN_SIDE = 4;

/** The layer's box after its corner was drawn that far; the opposite corner stays where it is seen. */
function resize({ x, y, w, h, rotation = 0, type }: BoardLayer, dx: number, dy: number) {
  const angle = (rotation * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const side = (length: number) => {
    const rounded = Math.round(length);
    return type === "line" ? rounded : Math.max(MIN_SIDE, rounded);
  };
  const size = { w: side(w + dx * cos + dy * sin), h: side(h + dy * cos - dx * sin) };
  if (rotation === 0) return size;
  // A layer turns around its middle, which has moved by half of this.
  const [dw, dh] = [size.w - w, size.h - h];
  return {
    ...size,
    x: Math.round(x + (dw * cos - dh * sin - dw) / 2),
    y: Math.round(y + (dw * sin + dh * cos - dh) / 2),
  };
}

/** Turns presses and moves on the canvas into drawing, moving, resizing and panning, with one change a frame. */
export function createPointer(options: PointerOptions) {
  const { document, selection, viewport } = options;
  let gesture: PointerGesture | null = null;
  let latest: Point | null = null;
  let frame = 0;
  let drawnText: string | null = null;
  /** The layer of the last press: the canvas, which holds the pointer, is all that a double click names. */
  let pressed: string | undefined;

  /** `isMiddle`: of the new layer, not its corner. */
  function draw(at: Point, isMiddle = false): void {
    const { tool } = selection.get();
    if (tool === "select") return;
    const layers = document.layers();
    const drawn = createLayer(tool, Math.round(at.x), Math.round(at.y), options.colors());
    const layer = isMiddle
      ? { ...drawn, x: Math.round(at.x - drawn.w / 2), y: Math.round(at.y - drawn.h / 2) }
      : drawn;
    // A frame with a layout would carry it off to its own place.
    const parent = isMiddle ? undefined : frameAtPoint(layers, at.x, at.y)?.id;
    if (document.commit([...layers, parent ? { ...layer, parent } : layer])) {
      selection.set([layer.id]);
      if (tool === "text") drawnText = layer.id;
    }
    selection.use("select");
  }

  /** Alone: the panel is about the last of several. */
  function typeText(id: string): void {
    selection.set([id]);
    selection.type(id);
  }

  function follow(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    const place = latest;
    latest = null;
    if (!place) return;
    const at = viewport.toBoard(place);
    options.onPoint(at);
    if (!gesture) return;
    const { from } = gesture;
    const [dx, dy] = [at.x - from.x, at.y - from.y];
    if (gesture.kind === "pan") {
      const { x, y, zoom } = gesture.view;
      // A plain click moves nothing, though the hand may tremble.
      if (
        viewport.get().x === x &&
        viewport.get().y === y &&
        Math.hypot(place.x - from.x, place.y - from.y) < 4
      )
        return;
      viewport.moveTo(x - (place.x - from.x) / zoom, y - (place.y - from.y) / zoom);
    } else if (gesture.kind === "move") {
      const { ids } = gesture;
      document.drag((start) => moveLayers(start, ids, dx, dy));
    } else {
      const { id } = gesture.layer;
      const box = resize(gesture.layer, dx, dy);
      document.drag((start) =>
        changeLayers(start, (layer) => (layer.id === id ? { ...layer, ...box } : layer)),
      );
    }
  }

  return {
    /** Answers whether moves are to be followed beyond the canvas. */
    down({ place, shift, layerId, isResize }: Press): boolean {
      const at = viewport.toBoard(place);
      pressed = undefined;
      if (options.takePress(at, layerId)) return false;
      const layer = document.layers().find(({ id }) => id === layerId);
      // Drawing may begin on a layer: a text belongs on a shape, a shape into a frame.
      if (selection.get().tool !== "select" && !isResize) {
        draw(at);
      } else if (layer && !layer.locked) {
        pressed = layer.id;
        if (isResize) selection.set([layer.id]);
        else if (shift || !selection.ids().includes(layer.id)) selection.press(layer.id, shift);
        gesture = isResize
          ? { kind: "resize", from: at, layer }
          : { kind: "move", from: at, ids: selection.ids() };
        document.startDrag();
      } else {
        selection.clear();
        gesture = { kind: "pan", from: place, view: viewport.get() };
      }
      return true;
    },
    move(place: Point) {
      latest = place;
      frame ||= requestAnimationFrame(follow);
    },
    up() {
      follow();
      if (gesture && gesture.kind !== "pan") document.endDrag();
      gesture = null;
      // Not before: the press itself takes the focus.
      if (drawnText) typeText(drawnText);
      drawnText = null;
    },
    /** A text is typed by a double click on it. */
    doubleClick() {
      const text = document.layers().find(({ id, type }) => id === pressed && type === "text");
      if (text) typeText(text.id);
    },
    /** Draws with the chosen tool where the user looks. */
    drawInMiddle() {
      const { x, y, zoom, width, height } = viewport.get();
      draw({ x: x + width / zoom / 2, y: y + height / zoom / 2 }, true);
      if (drawnText) typeText(drawnText);
      drawnText = null;
    },
    /** The board was replaced: what was held is no longer there as it was. */
    drop() {
      gesture = null;
    },
    dispose() {
      cancelAnimationFrame(frame);
      gesture = null;
    },
  };
}

export type BoardPointer = ReturnType<typeof createPointer>;
