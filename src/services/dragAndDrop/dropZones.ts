/** Elements that take dropped files and folders. */
import { getDesktopBridge, isDesktopApp } from "../desktopBridge.ts";

/** `paths` are absolute; `files` come only with a drop from outside the window. */
export type DropHandler = (paths: string[], files?: File[]) => void;

const HOVER_CLASS = "is-drop-hover";
const zones = new Map<Element, DropHandler>();
let uninstall: (() => void) | null = null;

export function registerDropZone(element: Element, handler: DropHandler): () => void {
  zones.set(element, handler);
  installFileDropHandling();
  return () => {
    element.classList.remove(HOVER_CLASS);
    if (zones.get(element) === handler) zones.delete(element);
    if (zones.size) return;
    uninstall?.();
    uninstall = null;
  };
}

export const countDropZones = (): number => zones.size;
export const getDropHandler = (zone: Element | null): DropHandler | undefined =>
  zone ? zones.get(zone) : undefined;

/** The smallest zone around a point of the window: zones may lie within others. */
export function findDropZone(x: number, y: number): Element | null {
  let best: { element: Element; area: number } | null = null;
  for (const element of zones.keys()) {
    const { left, right, top, bottom, width, height } = element.getBoundingClientRect();
    const area = width * height;
    const contains = area > 0 && x >= left && x <= right && y >= top && y <= bottom;
    if (contains && (!best || area < best.area)) best = { element, area };
  }
  if (best) return best.element;
  // Content may stick out of its zone.
  let element = document.elementFromPoint?.(x, y) ?? null;
  while (element && !zones.has(element)) element = element.parentElement;
  return element;
}

export function clearDropHover(): void {
  for (const element of zones.keys()) element.classList.remove(HOVER_CLASS);
}

export function showDropHover(x: number, y: number): void {
  clearDropHover();
  findDropZone(x, y)?.classList.add(HOVER_CLASS);
}

const holdsFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") ?? false;

/** Only the shell can tell where on disk a dropped file lies. */
export function installFileDropHandling(): void {
  if (uninstall || !isDesktopApp()) return;
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  // A file that is let go right where the pointer came in never moved over anything.
  window.addEventListener("dragenter", onDragOver, options);
  window.addEventListener("dragover", onDragOver, options);
  window.addEventListener("drop", onDrop, options);
  window.addEventListener("dragleave", clearDropHover, options);
  uninstall = () => listening.abort();
}

function onDragOver(event: DragEvent): void {
  if (!holdsFiles(event)) return;
  event.preventDefault();
  showDropHover(event.clientX, event.clientY);
}

function onDrop(event: DragEvent): void {
  const files = [...(event.dataTransfer?.files ?? [])];
  if (!files.length) return;
  const handler = getDropHandler(findDropZone(event.clientX, event.clientY));
  clearDropHover();
  if (!handler) return;
  event.preventDefault();
  event.stopPropagation();
  const bridge = getDesktopBridge();
  const paths = files.map((file) => bridge?.pathForFile(file) ?? "").filter(Boolean);
  handler(paths, files);
}
