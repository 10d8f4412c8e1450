/**
 * Scripts that run in the visited page: the user points at elements and draws on them. The functions are sent as text,
 * so each stands alone.
 */
export interface PageRect {
  x: number;
  y: number;
  width: number;
  height: number;
}
export interface PickedElement {
  selector: string;
  tag: string;
  text: string;
  html: string;
  rect: PageRect;
  styles: Record<string, string>;
}
export interface DrawnMark {
  rect: PageRect;
  /** What lies below the middle of the mark. */
  under: PickedElement | null;
}

/**
 * The picker's handle on the page's window, by which later scripts reach it. Both lists are
 * changed in place and stay in the page until they are read out.
 */
interface DesignPicker {
  sel: PickedElement[];
  strokes: DrawnMark[];
  draw(on: boolean): boolean;
  off(): void;
}

/**
 * Installs the picker once per document and returns true. Listeners on the document fill sel, a
 * canvas that exists only while drawing fills strokes, and off takes everything away again.
 */
function installPicker(): boolean {
  const page = window as unknown as { __twDesign?: DesignPicker };
  // A second install keeps the running picker with its selection, and avoids doubled listeners.
  if (page.__twDesign) return true;
  const MOST = 10;
  const ON_TOP = "2147483647";
  const STYLES = [
    "display",
    "position",
    "width",
    "height",
    "margin",
    "padding",
    "color",
    "background-color",
    "font-family",
    "font-size",
    "font-weight",
    "line-height",
    "border",
    "border-radius",
    "gap",
    "flex-direction",
    "justify-content",
    "align-items",
    "grid-template-columns",
  ];
  const round = ({ x, y, width, height }: PageRect): PageRect => ({
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
  });

  // Gives one step of a selector. An id suffices alone; otherwise the position is added if
  // siblings share the tag, then up to two classes: the second of three li elements with class
  // item gives "li:nth-of-type(2).item".
  const stepTo = (element: Element): string => {
    if (element.id) return `${element.localName}#${CSS.escape(element.id)}`;
    const alike = [...(element.parentElement?.children ?? [])].filter(
      ({ localName }) => localName === element.localName,
    );
    const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : "";
    const classes = [...element.classList].slice(0, 2).map((name) => `.${CSS.escape(name)}`);
    return element.localName + place + classes.join("");
  };
  // Climbs from the element towards the root and stops at the first id or after six steps, as in
  // "main#app > ul > li:nth-of-type(2)". Without an id on the way, the result may match several
  // elements.
  const selectorOf = (element: Element): string => {
    const steps: string[] = [];
    let at: Element | null = element;
    while (at && steps.length < 6) {
      steps.unshift(stepTo(at));
      at = at.id ? null : at.parentElement;
    }
    return steps.join(" > ");
  };
  const describe = (element: Element): PickedElement => {
    const computed = getComputedStyle(element);
    // These are computed values, whichever rule set them. Blank ones and normal, none or auto are
    // dropped below to keep the prompt short.
    const styles = STYLES.map((name) => [name, computed.getPropertyValue(name)] as const);
    return {
      selector: selectorOf(element),
      tag: element.localName,
      // biome-ignore lint/performance/useDomNodeTextContent: what the user sees, without hidden parts
      text: ((element as HTMLElement).innerText ?? element.textContent ?? "").trim().slice(0, 200),
      html: element.outerHTML.slice(0, 1500),
      rect: round(element.getBoundingClientRect()),
      styles: Object.fromEntries(
        styles.filter(([, value]) => value && !["normal", "none", "auto"].includes(value)),
      ),
    };
  };

  // The fixed position matches the viewport coordinates of getBoundingClientRect, and border-box
  // keeps the border within the given size. Without pointerEvents "none" the box itself would
  // become the target of the next click.
  const addBox = (style: Partial<CSSStyleDeclaration>): HTMLElement => {
    const box = document.createElement("div");
    Object.assign(box.style, { position: "fixed", pointerEvents: "none", boxSizing: "border-box", ...style });
    document.documentElement.append(box);
    return box;
  };
  const cover = (box: HTMLElement, { x, y, width, height }: PageRect) =>
    Object.assign(box.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
  const hover = addBox({
    zIndex: ON_TOP,
    border: "2px solid #7c5cff",
    background: "rgba(124, 92, 255, 0.08)",
    transition: "all 0.05s",
    visibility: "hidden",
  });
  const marks: HTMLElement[] = [];
  let layer: HTMLCanvasElement | null = null;

  const onOver = ({ target }: Event) => {
    if (!(target instanceof Element) || target === layer) return;
    cover(hover, target.getBoundingClientRect());
    hover.style.visibility = "visible";
  };
  const onClick = (event: MouseEvent) => {
    const { target } = event;
    // While drawing, clicks land on the layer and must not pick anything.
    if (target === layer || !(target instanceof Element)) return;
    // Keeps a picked link or button from doing its work. Since this runs in the capture phase on
    // the document, handlers further down don't see the click either.
    event.preventDefault();
    event.stopImmediatePropagation();
    // A plain click starts the elements over, while a shift-click adds to them. Strokes are left
    // alone in both cases. The list and its green boxes are emptied together so that they stay in
    // step.
    if (!event.shiftKey) {
      picker.sel.length = 0;
      for (const mark of marks.splice(0)) mark.remove();
    }
    if (picker.sel.length >= MOST) return;
    picker.sel.push(describe(target));
    // One below ON_TOP, so that the hover box and the drawing layer stay above the marks.
    const mark = addBox({ zIndex: "2147483646", border: "2px solid #22c55e" });
    cover(mark, target.getBoundingClientRect());
    marks.push(mark);
  };

  const addLayer = (): HTMLCanvasElement => {
    const canvas = document.createElement("canvas");
    // The canvas holds device pixels but is laid out in CSS pixels: at a ratio of 2, a window 800
    // wide gets 1600 pixels. Scaling the context then lets the strokes use clientX and clientY as
    // they are. The size has to be set first, as setting it resets the context.
    const ratio = window.devicePixelRatio;
    canvas.width = innerWidth * ratio;
    canvas.height = innerHeight * ratio;
    Object.assign(canvas.style, {
      position: "fixed",
      inset: "0",
      width: `${innerWidth}px`,
      height: `${innerHeight}px`,
      zIndex: ON_TOP,
      cursor: "crosshair",
      touchAction: "none",
    });
    const ink = canvas.getContext("2d");
    ink?.scale(ratio, ratio);
    if (ink)
      Object.assign(ink, { strokeStyle: "#ff3b30", lineWidth: 3, lineCap: "round", lineJoin: "round" });
    let points: [x: number, y: number][] | null = null;
    canvas.addEventListener("pointerdown", (event) => {
      // Keeps the moves coming to the canvas when the pointer leaves it in mid-stroke.
      canvas.setPointerCapture(event.pointerId);
      points = [[event.clientX, event.clientY]];
    });
    canvas.addEventListener("pointermove", ({ clientX, clientY }) => {
      // There are no points unless the pointer is down, so mere hovering draws nothing.
      const last = points?.at(-1);
      if (!last) return;
      points?.push([clientX, clientY]);
      ink?.beginPath();
      ink?.moveTo(...last);
      ink?.lineTo(clientX, clientY);
      ink?.stroke();
    });
    canvas.addEventListener("pointerup", () => {
      const drawn = points ?? [];
      points = null;
      if (drawn.length < 2 || picker.strokes.length >= MOST) return;
      const [xs, ys] = [drawn.map(([x]) => x), drawn.map(([, y]) => y)];
      const [x, y] = [Math.min(...xs), Math.min(...ys)];
      // The box around all points: (10,20), (50,80) and (30,40) give x 10, y 20, width 40, height
      // 60, and so the middle (30,50) that is looked up below.
      const rect = { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
      // The layer covers the whole viewport, so elementFromPoint would find the layer itself if it
      // took pointer events.
      canvas.style.pointerEvents = "none";
      const under = document.elementFromPoint(x + rect.width / 2, y + rect.height / 2);
      canvas.style.pointerEvents = "";
      const isPage = !under || under === document.documentElement;
      picker.strokes.push({ rect: round(rect), under: isPage ? null : describe(under) });
    });
    document.documentElement.append(canvas);
    return canvas;
  };

  const picker: DesignPicker = {
    sel: [],
    strokes: [],
    // Switching on twice keeps the layer and its ink. Switching off removes the canvas, but the
    // recorded strokes remain in the list.
    draw(on) {
      if (on) layer ??= addLayer();
      else {
        layer?.remove();
        layer = null;
      }
      return on;
    },
    off() {
      picker.draw(false);
      // The capture flag must match the one given to addEventListener, or the listener stays.
      document.removeEventListener("mouseover", onOver, true);
      document.removeEventListener("click", onClick, true);
      for (const box of [hover, ...marks]) box.remove();
      // Lets a later install begin with a new picker, as the check at its start looks for this
      // property.
      delete page.__twDesign;
    },
  };
  document.addEventListener("mouseover", onOver, true);
  document.addEventListener("click", onClick, true);
  page.__twDesign = picker;
  return true;
}

/**
 * The template inserts the function's source text and calls it in the page, where the variables
 * and imports of this module don't exist.
 */
export const DESIGN_PICKER_SCRIPT = `(${installPicker})()`;
export const DESIGN_PICKER_OFF_SCRIPT = "window.__twDesign?.off(); true";
/**
 * Without a picker in the page the value is false, so the caller sees drawing as off.
 */
export const toggleDrawScript = (on: boolean): string => `window.__twDesign?.draw(${on}) ?? false`;
/**
 * The lists cross over as one JSON string, the form that readSelection takes apart.
 */
export const READ_DESIGN_SELECTION_SCRIPT =
  "JSON.stringify({ items: window.__twDesign?.sel ?? [], strokes: window.__twDesign?.strokes ?? [] })";
