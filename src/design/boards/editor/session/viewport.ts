import { createState } from "../../../../lib/createState.ts";

/** The part of the board that the canvas shows: the place of its top left corner, and the scale. */
export interface BoardView {
  x: number;
  y: number;
  zoom: number;
}

export interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

const MARGIN = 40;
const [MIN_ZOOM, MAX_ZOOM] = [0.05, 8];
/** Until the canvas has been measured. */
const ASSUMED = { width: 900, height: 600 };

/** Turns places on the canvas into places on the board, and back when the user scrolls or zooms. */
export function createViewport() {
  const state = createState<BoardView & { width: number; height: number }>({
    x: -80,
    y: -80,
    zoom: 0.5,
    ...ASSUMED,
  });
  /** The board that is shown as a whole, until the user looks elsewhere. */
  let fitted: Size | null = null;
  const look = (change: Parameters<typeof state.set>[0]) => {
    fitted = null;
    state.set(change);
  };
  const zoomTo = (zoom: number, at: Point) =>
    look((view) => ({
      x: at.x - ((at.x - view.x) * view.zoom) / zoom,
      y: at.y - ((at.y - view.y) * view.zoom) / zoom,
      zoom,
    }));

  function fitBoardToView(board: Size): void {
    const { width, height } = state.get();
    const room = Math.min((width - 2 * MARGIN) / board.width, (height - 2 * MARGIN) / board.height);
    const zoom = Math.min(1, Math.max(MIN_ZOOM, room));
    fitted = board;
    state.set({
      x: -(width / zoom - board.width) / 2,
      y: -(height / zoom - board.height) / 2,
      zoom,
    });
  }

  return {
    subscribe: state.subscribe,
    get: state.get,
    /** Shows all of the board, but never larger than it is. */
    fitBoardToView,
    measure(width: number, height: number) {
      state.set({ width: width || ASSUMED.width, height: height || ASSUMED.height });
      if (fitted) fitBoardToView(fitted);
    },
    /** `place` is in pixels from the canvas's top left corner. */
    toBoard(place: Point): Point {
      const { x, y, zoom } = state.get();
      return { x: x + place.x / zoom, y: y + place.y / zoom };
    },
    /** By a button: what is in the middle stays there. */
    scale(factor: number) {
      const { x, y, zoom, width, height } = state.get();
      zoomTo(zoom * factor, { x: x + width / zoom / 2, y: y + height / zoom / 2 });
    },
    /** By the wheel: the place under the pointer stays where it is. */
    zoomAround(at: Point, factor: number) {
      zoomTo(Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, state.get().zoom * factor)), at);
    },
    scroll: (dx: number, dy: number) => look(({ x, y, zoom }) => ({ x: x + dx / zoom, y: y + dy / zoom })),
    moveTo: (x: number, y: number) => look({ x, y }),
  };
}

export type Viewport = ReturnType<typeof createViewport>;
