/** Dragging entries of a file tree to a drop zone, by pointer events. */
import { logDragDebug } from "./debugLog.ts";
import { clearDropHover, countDropZones, findDropZone, getDropHandler, showDropHover } from "./dropZones.ts";

export const DRAG_THRESHOLD_PX = 5;
const GHOST_OFFSET = { x: 14, y: 10 };
const BODY_CLASS = "is-dragging-file";

const at = (event: MouseEvent) => `@${Math.round(event.clientX)},${Math.round(event.clientY)}`;

/** Called on a press; a press that stays in place remains a click. */
export function startPathDrag(press: PointerEvent, paths: readonly string[], label: string): void {
  if (press.button !== 0) return;
  const { clientX: startX, clientY: startY, pointerId } = press;
  const page = document.documentElement;
  const listening = new AbortController();
  let ghost: HTMLElement | null = null;
  logDragDebug(`down ${at(press)} zones=${countDropZones()} "${label}"`);

  const releasePointer = () => {
    if (page.hasPointerCapture?.(pointerId)) page.releasePointerCapture(pointerId);
  };
  const begin = (event: MouseEvent) => {
    try {
      page.setPointerCapture(pointerId);
    } catch {
      // The pointer is gone already; mouse events carry the drag on.
    }
    logDragDebug(`DRAG start ${at(event)}`);
    document.body.classList.add(BODY_CLASS);
    const element = document.createElement("div");
    element.className = "drag-ghost";
    element.textContent = label;
    // The label must never take the place of what is under the pointer, whatever the view's style sheet says.
    Object.assign(element.style, { position: "fixed", pointerEvents: "none", zIndex: "1000" });
    document.body.append(element);
    return element;
  };
  const move = (event: MouseEvent) => {
    const distance = Math.hypot(event.clientX - startX, event.clientY - startY);
    if (!ghost && distance < DRAG_THRESHOLD_PX) return;
    ghost ??= begin(event);
    ghost.style.left = `${event.clientX + GHOST_OFFSET.x}px`;
    ghost.style.top = `${event.clientY + GHOST_OFFSET.y}px`;
    showDropHover(event.clientX, event.clientY);
    event.preventDefault();
  };
  const finish = () => {
    listening.abort();
    releasePointer();
    document.body.classList.remove(BODY_CLASS);
    ghost?.remove();
    clearDropHover();
  };
  const release = (event: MouseEvent) => {
    const zone = ghost && findDropZone(event.clientX, event.clientY);
    logDragDebug(
      `drop ${at(event)} drag=${ghost !== null} zone=${zone ? zone.className || zone.tagName : "none"}`,
    );
    finish();
    if (!ghost) return;
    const handler = getDropHandler(zone);
    logDragDebug(`handler=${handler ? "YES" : "no"} paths=${paths.length}`);
    swallowNextClick();
    handler?.([...paths]);
  };
  const cancel = () => {
    logDragDebug(`pointercancel drag=${ghost !== null}`);
    // The system may take the pointer away during a drag; the mouse still tells where it goes.
    if (ghost) releasePointer();
    else finish();
  };

  const options = { capture: true, signal: listening.signal };
  window.addEventListener("pointermove", move, options);
  window.addEventListener("mousemove", move, options);
  window.addEventListener("pointerup", release, options);
  window.addEventListener("mouseup", release, options);
  window.addEventListener("pointercancel", cancel, options);
}

/** The release of a drag is no click on what lies below. */
function swallowNextClick(): void {
  const listening = new AbortController();
  const swallow = (event: MouseEvent) => {
    event.stopPropagation();
    event.preventDefault();
    listening.abort();
  };
  window.addEventListener("click", swallow, { capture: true, signal: listening.signal });
  setTimeout(() => listening.abort(), 0);
}
