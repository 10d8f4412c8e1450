/** What a person draws by hand on a surface of pixels, with the way back. */

interface Point {
  x: number;
  y: number;
}
export interface Pen {
  color: string;
  /** Pixels on the screen. */
  size: number;
}

const MAX_UNDO = 30;

export class Drawing {
  private readonly surface: HTMLCanvasElement;
  private readonly context: CanvasRenderingContext2D;
  private readonly undoStack: ImageData[] = [];
  private last: Point | null = null;

  constructor(surface: HTMLCanvasElement) {
    const context = surface.getContext("2d", { willReadFrequently: true });
    if (!context) throw new Error("This window can't draw.");
    this.surface = surface;
    this.context = context;
  }

  /** In pixels of the screen. The picture stays at the top left; what no longer fits is cut. */
  resize(width: number, height: number): void {
    const ratio = window.devicePixelRatio || 1;
    const picture = this.picture();
    this.surface.width = Math.max(1, Math.round(width * ratio));
    this.surface.height = Math.max(1, Math.round(height * ratio));
    this.context.putImageData(picture, 0, 0);
    // A new size makes the context forget them.
    this.context.lineCap = "round";
    this.context.lineJoin = "round";
  }

  start(event: PointerEvent): void {
    this.remember();
    this.last = this.pointOf(event);
  }

  /** Does nothing between strokes. */
  continue(event: PointerEvent, { color, size }: Pen): void {
    if (!this.last) return;
    const next = this.pointOf(event);
    this.context.strokeStyle = color;
    this.context.lineWidth = size * (window.devicePixelRatio || 1);
    this.context.beginPath();
    this.context.moveTo(this.last.x, this.last.y);
    this.context.lineTo(next.x, next.y);
    this.context.stroke();
    this.last = next;
  }

  end(): void {
    this.last = null;
  }

  undo(): void {
    const picture = this.undoStack.pop();
    if (!picture) return;
    this.erase();
    this.context.putImageData(picture, 0, 0);
  }

  clear(): void {
    this.remember();
    this.erase();
  }

  private picture(): ImageData {
    return this.context.getImageData(0, 0, this.surface.width, this.surface.height);
  }

  private remember(): void {
    this.undoStack.push(this.picture());
    if (this.undoStack.length > MAX_UNDO) this.undoStack.shift();
  }

  private erase(): void {
    this.context.clearRect(0, 0, this.surface.width, this.surface.height);
  }

  /** From the surface's own size on the screen, so that it also fits in a zoomed window. */
  private pointOf({ clientX, clientY }: PointerEvent): Point {
    const { left, top, width, height } = this.surface.getBoundingClientRect();
    return {
      x: ((clientX - left) * this.surface.width) / width,
      y: ((clientY - top) * this.surface.height) / height,
    };
  }
}
